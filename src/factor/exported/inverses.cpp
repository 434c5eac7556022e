// The exported inverse of a dense block from P A Q = L U: LAPACK inverts A Q, and Q is then applied to the rows.
#include "common/threads.hpp"
#include "factor/exported/arguments.hpp"

using namespace veldris;
using namespace veldris::kernels;

extern "C" void dgetri_(const int* n, double* a, const int* lda, const int* ipiv, double* work, const int* lwork,
                        int* info);
extern "C" void zgetri_(const int* n, Complex* a, const int* lda, const int* ipiv, Complex* work, const int* lwork,
                        int* info);

namespace {

// LAPACK's convention: with this lwork, getri only writes the best size of `work` into its first
// entry.
constexpr int size_query = -1;

// From A Q = P' L U, getri forms the inverse of A Q, which is Q' times the inverse of A. After a
// query or a failure there is no inverse whose rows could be exchanged.
template <class V, class Getri>
void invert_factors(Getri getri, Columns<V> a, const int* ipiv, const int* jpiv, V* work, int lwork, int* info) {
    const SerialBlas serial;
    getri(&a.rows, a.data, &a.stride, ipiv, work, &lwork, info);
    if (*info != 0 || lwork == size_query) return;
    // Q is the product of the column interchanges in the order they were made, so on rows the last
    // one acts first. The loop starts at n - 2 because the final pivot had no other column to
    // choose.
    for (int j = a.rows - 2; j >= 0; --j) a.exchange_rows(j, jpiv[j] - 1, a.cols);
}

}  // namespace

void dgetci_veldris_(const int* n, double* a, const int* lda, const int* ipiv, const int* jpiv, double* work,
                     const int* lwork, int* info) {
    invert_factors<double>(dgetri_, {a, *n, *n, *lda}, ipiv, jpiv, work, *lwork, info);
}

void zgetci_veldris_(const int* n, void* a, const int* lda, const int* ipiv, const int* jpiv, void* work,
                     const int* lwork, int* info) {
    invert_factors<Complex>(zgetri_, {static_cast<Complex*>(a), *n, *n, *lda}, ipiv, jpiv, static_cast<Complex*>(work),
                            *lwork, info);
}
