#include "ZEPH/corelib/matrices/ldu.hpp"

#include <cstdio>

#include "ZEPH/corelib/matrices/smat_utils.hpp"
#include "common/export.hpp"

template <>
void veldris::destroy(ldu* factors) noexcept {
    discard(factors->L);
    discard(factors->U);
    discard(factors->D);
    std::free(factors);
}

namespace veldris::zeph {
namespace {

constexpr Source here{"src/ZEPH/corelib/ldu"};

// The sweeps work in x, which starts as b.
double* start_from(vec& x, const vec& b, const ldu& factors) {
    here.require(b.n >= std::max(factors.L->m, factors.L->n), "b->n >= L->m && b->n >= L->n");
    here.require(!x.is_complex, "x->is_complex == 0");
    copy(x, b);
    return x.v;
}

// Subtracts each column of F' from x, multiplied by solved(its own entry of x).
template <class Solved>
void sweep_forward(Csr<double> f, double* x, Solved solved) {
    for (Index i = 0; i < f.rows; ++i) {
        const double own = solved(i);
        for (Index k : f.row(i)) x[f.columns[k]] -= f.values[k] * own;
    }
}

double minus_row_product(double start, Csr<double> upper, Index i, const double* x) {
    for (Index k : upper.row(i)) start -= upper.values[k] * x[upper.columns[k]];
    return start;
}

// x = inv(D + upper) x
void sweep_backward(Csr<double> upper, const double* d, double* x) {
    for (Index i = upper.rows; i-- > 0;) x[i] = minus_row_product(x[i], upper, i, x) / d[i];
}

double entry_or_zero(const smat* a, Index i, Index j) { return a ? stored_entry(*a, i, j).value_or(0).real() : 0; }

}  // namespace

Owned<ldu> new_ldu(Index m, Index n, Index room) {
    Owned<ldu> factors = new_record<ldu>();
    factors->L = new_smat(n, m, room, SMAT_GENERAL).release();
    factors->U = new_smat(m, n, room, SMAT_GENERAL).release();
    factors->D = new_vec(m).release();
    return factors;
}

Owned<ldu> split_triangles(const smat& matrix, bool only_lower) {
    here.debug("Converting CSR -> LDU ...\n");
    const Timer timer;
    here.require(!matrix.sym, "A->sym == 0");
    const Csr<double> a = real_view(matrix);
    const auto lower_transposed = [&](auto put) {
        a.for_each([&](Index i, Index j, Index k) {
            if (j < i) put(j, i, a.values[k]);
        });
    };
    const auto upper = [&](auto put) {
        a.for_each([&](Index i, Index j, Index k) {
            if (j > i) put(i, j, a.values[k]);
        });
    };
    Owned<ldu> factors = new_record<ldu>();
    factors->L = as_smat(collect<double>(a.cols, a.rows, false, lower_transposed)).release();
    if (!only_lower) {
        factors->U = as_smat(collect<double>(a.rows, a.cols, false, upper)).release();
        factors->D = diagonal(matrix).release();
    }
    here.debug("Conversion took %f secs.\n", timer.seconds());
    return factors;
}

void solve_ldu(const ldu& factors, vec& solution, const vec& b) {
    double* x = start_from(solution, b, factors);
    sweep_forward(real_view(*factors.L), x, [x](Index i) { return x[i]; });
    sweep_backward(real_view(*factors.U), factors.D->v, x);
}

void solve_udut(const ldu& factors, vec& solution, const vec& b) {
    double *x = start_from(solution, b, factors), *d = factors.D->v;
    const Csr<double> f = real_view(*factors.L);
    sweep_forward(f, x, [x, d](Index i) { return x[i] / d[i]; });
    sweep_backward(f, d, x);
}

void solve_ldlt(const ldu& factors, vec& solution, const vec& b) {
    double *x = start_from(solution, b, factors), *d = factors.D->v;
    const Csr<double> f = real_view(*factors.L);
    sweep_forward(f, x, [x](Index i) { return x[i]; });
    for (Index i = f.rows; i-- > 0;) x[i] = minus_row_product(x[i] / d[i], f, i, x);
}

void print(const ldu& factors) {
    constexpr Index width = 10;
    if (factors.L->m > widest_printed) return;
    for (Index left = 0; left < factors.L->n; left += width) {
        for (Index i = 0; i < factors.L->m; ++i) {
            for (Index j = left; j < std::min(left + width, factors.L->n); ++j) {
                if (j == i)
                    std::printf("% 1.2e]", factors.D ? factors.D->v[i] : 0.0);
                else
                    std::printf("% 1.2e ", j < i ? entry_or_zero(factors.L, j, i) : entry_or_zero(factors.U, i, j));
            }
            std::putchar('\n');
        }
        std::putchar('\n');
    }
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

ldu* ldu_new() { return new_record<ldu>().release(); }
ldu* ldu_new_dim(uint32_t m, uint32_t n, uint32_t nnz) { return new_ldu(m, n, nnz).release(); }
void ldu_free(ldu* T) { discard(T); }
ldu* smat_to_ldu(const smat* A, int only_L) { return split_triangles(*A, only_L).release(); }

smat* ldu_to_smat(const ldu* T, int parts) {
    const bool lower = parts & LDU_LOWER, middle = parts & LDU_DIAGONAL, upper = parts & LDU_UPPER;
    const Index rows = upper ? T->U->m : middle ? T->D->n : T->L->m;
    const uint64_t expected = uint64_t(lower ? T->L->nnz : 0) + (middle ? T->D->n : 0) + (upper ? T->U->nnz : 0);
    NewCsr joined = collect<double>(rows, upper ? std::max(rows, T->U->n) : rows, false, [&](auto put) {
        if (lower)
            real_view(*T->L).for_each([&](Index j, Index i, Index k) {
                if (j < i && i < rows) put(i, j, T->L->a[k]);
            });
        for (Index i = 0; middle && i < std::min(rows, T->D->n); ++i) put(i, i, T->D->v[i]);
        if (upper) real_view(*T->U).for_each([&](Index i, Index j, Index k) { put(i, j, T->U->a[k]); });
    });
    here.require(joined->nnz == expected, "Annz == A->nnz");
    return as_smat(std::move(joined)).release();
}

void ldu_print(const ldu* T) { print(*T); }

void ldu_fw_bw_solve_ldu(const ldu* T, vec* x, const vec* b) { solve_ldu(*T, *x, *b); }
void ldu_fw_bw_solve_udut(const ldu* T, vec* x, const vec* b) { solve_udut(*T, *x, *b); }
void ldu_fw_bw_solve_ldlt(const ldu* T, vec* x, const vec* b) { solve_ldlt(*T, *x, *b); }
VELDRIS_ALIAS(ldu_fw_bw_solve_ldlt_V1, ldu_fw_bw_solve_ldlt)
