// The two dense records seen as one view: that of a dm shows its transpose.
#pragma once

#include "ZEPH/corelib/matrices/smat.hpp"
#include "common/blas.hpp"
#include "zeph/dense.h"

template <>
void veldris::destroy(dm* a) noexcept;
template <>
void veldris::destroy(dmat* a) noexcept;

namespace veldris::zeph {

using Dense = DenseView<double>;

// BLAS refuses a stride of 0 even for an empty matrix.
inline Dense dense_view(const dmat& a) { return {a.a, int(a.m), int(a.n), std::max(int(a.n), 1)}; }
inline Dense transposed_view(const dm& a) { return {a.a, a.n, a.m, std::max(a.ld, 1)}; }

// f(i, j, entry)
template <class F>
void for_each_entry(Dense a, F f) {
    for (int i = 0; i < a.rows; ++i)
        for (int j = 0; j < a.cols; ++j) f(i, j, a(i, j));
}
inline void fill(Dense a, double value) {
    for (int i = 0; i < a.rows; ++i) std::fill_n(a.row(i), a.cols, value);
}
// Into the top left corner.
inline void copy(Dense to, Dense from) {
    for_each_entry(from, [&](int i, int j, double value) { to(i, j) = value; });
}

double inf_norm(Dense a);

// By BLAS on one thread, with its characters for op: C = alpha op(A) op(B) + beta C and y = alpha op(A) x + beta y.
void gemm(double alpha, Dense a, char op_a, Dense b, char op_b, double beta, Dense c);
void gemv(double alpha, Dense a, bool transposed, const double* x, double beta, double* y);

// The second of these in own loops, for blocks too small for a call. With beta 0, y is not read.
inline void small_gemv(double alpha, Dense a, bool transposed, const double* x, double beta, double* y) {
    const int outer = transposed ? a.cols : a.rows, inner = transposed ? a.rows : a.cols;
    for (int i = 0; i < outer; ++i) {
        double sum = 0;
        for (int k = 0; k < inner; ++k) sum += (transposed ? a(k, i) : a(i, k)) * x[k];
        y[i] = beta == 0 ? alpha * sum : alpha * sum + beta * y[i];
    }
}

// The slots of eigenvalues in dgeev's form by increasing modulus, and one modulus for each real value or pair.
void order_eigenvalues(const double* real, const double* imaginary, double* moduli, int* slots, int n);

Owned<dmat> new_dmat(Index m, Index n);  // values not set
void assign(dmat& to, const smat& a, bool transposed);

// These stop for a singular matrix. The factors are those of the transpose, and so is the system that is solved.
void factorize_transpose(dmat& a);
void solve_transposed(dmat& factors, vec& x);

// These return LAPACK's info and destroy the matrix.
int symmetric_eigenvalues(dmat& a, double* values, dmat& vectors_by_rows);
int solve_least_squares(dmat& a, vec& b, double* work = nullptr, int work_size = 0);

}  // namespace veldris::zeph
