// A complex matrix R + i I as a real one of twice the size, and back.
#include "ZEPH/corelib/matrices/smat_utils.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source here{"src/ZEPH/corelib/smat_cpx"};

// [R -I; I R] for sign -1, and [R I; I -R] for sign 1. Only the second is symmetric if the matrix is.
NewCsr real_form(Csr<Complex> a, double sign) {
    const bool symmetric = a.symmetric && sign > 0;
    const Index rows = checked_count(2 * uint64_t(a.rows)), cols = checked_count(2 * uint64_t(a.cols));
    return collect<double>(rows, cols, symmetric, [&](auto put) {
        const auto put_block = [&](Index top, Index left, auto part) {
            a.for_each_full([&](Index i, Index j, Index k) {
                if (!symmetric || left + j >= top + i) put(top + i, left + j, part(a.values[k]));
            });
        };
        put_block(0, 0, [](Complex v) { return v.real(); });
        put_block(0, a.cols, [&](Complex v) { return sign * v.imag(); });
        put_block(a.rows, 0, [](Complex v) { return v.imag(); });
        put_block(a.rows, a.cols, [&](Complex v) { return -sign * v.real(); });
    });
}

}  // namespace

smat* smat_cpx_to_2x2(const smat* A, int formulation) {
    here.debug("Building 2x2 real matrix from is_complex one (formulation: %d)...\n", formulation);
    here.require(A->is_complex, "src->is_complex");
    if (formulation != 1 && formulation != 2) give_up(Ending::unavailable, "Unknown 2x2 real formulation.");
    return as_smat(real_form(view<Complex>(*A), formulation == 1 ? -1 : 1)).release();
}

smat* smat_2x2_to_cpx(const smat* A) {
    const Csr<double> a = real_view(*A);
    const Index m = a.rows / 2, n = a.cols / 2;
    const NewCsr left = copy_block(a, 0, m, 0, n, a.symmetric), right = copy_block(a, 0, m, n, 2 * n);
    const Csr<double> real = view<double>(*left), negated_imaginary = view<double>(*right);
    if (a.symmetric) rebuild_rows(negated_imaginary, [](Index i, Index j, double) { return j >= i; });
    for (Index i = 0; i < m; ++i)
        if (negated_imaginary.length(i) > real.length(i)) log_error("c_cnt > r_cnt: %d", i);
    return as_smat(merge(real, negated_imaginary, [](double re, double im) { return Complex(re, 0 - im); })).release();
}

void smat_insert_zero_diags_cpx(smat* A) {
    here.require(A->is_complex, "A->is_complex");
    if (!inspect_columns(pattern(*A), A->nnz).missing_diagonal) return;
    if (const Index added = insert_zero_diagonal(*A))
        log_warning("Filled in %d missing COMPLEX diagonal entries.", added);
}
