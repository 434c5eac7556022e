// Small sparse matrices on standard output.
#include <cfloat>
#include <cstdio>

#include "ZEPH/corelib/matrices/smat_utils.hpp"

namespace veldris::zeph {
namespace {

// cell(i, j) for every place, with a line for each row and an empty one after them.
template <class Cell>
void print_grid(const smat& a, Cell cell) {
    for (Index i = 0; i < a.m; ++i) {
        for (Index j = 0; j < a.n; ++j) cell(i, j);
        std::putchar('\n');
    }
    std::putchar('\n');
}

template <class T>
void print_array(const char* record, const char* name, std::span<const T> array, const char* format) {
    if (!array.data()) return;
    constexpr size_t shown = 20;  // at each end
    std::printf("*%s->%s = {", record, name);
    for (size_t k = 0; k < array.size(); ++k) {
        if (k == shown && array.size() > 2 * shown) {
            std::fputs(", ...", stdout);
            k = array.size() - shown;
        }
        std::fputs(k == 0 ? " " : ", ", stdout);
        std::printf(format, array[k]);
    }
    std::puts(" }");
}

}  // namespace

void print(const smat& a) {
    if (a.n > widest_printed) return;
    constexpr Complex missing(DBL_MIN, DBL_MIN);  // as smat_get_ij_elem_ex gives it
    print_grid(a, [&](Index i, Index j) {
        const Complex value = stored_entry(a, i, j).value_or(missing);
        if (value == missing)
            std::fputs("  .    ", stdout);
        else if (std::abs(float(value.real())) < 1e-16)
            std::fputs("  0    ", stdout);
        else
            std::printf("% 6.2f % 6.2f ", value.real(), value.imag());
    });
}

void print_arrays(const char* record, std::span<const Index> ia, std::span<const Index> ja, std::span<const double> a) {
    print_array(record, "ia", ia, "%d");
    print_array(record, "ja", ja, "%d");
    print_array(record, "a", a, "%e");
    std::putchar('\n');
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

void smat_print(const smat* A) { print(*A); }

void smat_print_named(const smat* A, const char* name) {
    std::printf("Matrix %s (%dx%d):\n", name, A->m, A->n);
    print(*A);
}

void smat_print_structure(const smat* A) {
    if (A->m > 90) return;
    const Csr<NoValue> a = pattern(*A);
    print_grid(*A, [&](Index i, Index j) { std::fputs(a.find(i, j) == a.absent ? " ." : "[]", stdout); });
}

void smat_print_raw(const smat* A) {
    std::printf("*A     = { %d, %d, %d, %s };\n", A->m, A->n, A->nnz, A->sym ? "symmetric" : "non-symmetric");
    print_arrays("A", {A->ia, size_t(A->m) + 1}, {A->ja, A->nnz}, {A->a, A->nnz});
}
