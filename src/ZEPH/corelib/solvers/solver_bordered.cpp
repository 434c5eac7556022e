// Block elimination of a symmetric system with a diagonal D and a square B of order m, and a dense border of order k:
//
//     D  .  B'     x1     b1        with J = inv(B) C and t = inv(B) b3:
//     .  H  C'     x2  =  b2            (H + J' D J) x2 = b2 - J' (b1 - D t)
//     B  C  .      x3     b3            x1 = t - J x2,   B' x3 = b1 - D x1
//
// What stands in the dotted blocks is ignored. Each of the two entries keeps one elimination for the whole process.
#include <cfloat>
#include <cstdio>

#include "ZEPH/corelib/matrices/callers_matrix.hpp"
#include "ZEPH/corelib/matrices/dense.hpp"
#include "ZEPH/corelib/matrices/smat_utils.hpp"
#include "ZEPH/corelib/solvers/sub_solver.hpp"
#include "zeph/saddle_point.h"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source here{"src/ZEPH/corelib/solver_veldris"};

enum class Border { in_place, sought };

struct Sizes {
    int n, k, m = (n - int64_t(k)) / 2;
};

// The first row but row 0 with an entry beside the diagonal of the leading m + k rows; 0 if there is none.
Index first_border_row(Csr<NoValue> a, Index leading) {
    for (Index i = 0; i < a.rows; ++i)
        for (Index k = a.starts[i] + 1; k < a.starts[i + 1]; ++k) {
            if (a.columns[k] >= leading) continue;
            log_statistics("Entry of first dense block is row %d and col %d", i, a.columns[k]);
            if (i > 0) return i;
            break;
        }
    return 0;
}

// Moves the border behind all rows of D.
Owned<perm> border_into_place(const smat& a, Sizes sizes) {
    const int first = first_border_row(pattern(a), sizes.m + sizes.k);
    log_statistics("Size of submatrices is nD %d, n1 %d ", first, sizes.m);
    here.require(first <= sizes.m, "perm_is_consistent (perm)");
    Owned<perm> old_index = identity_perm(sizes.n);
    std::rotate(old_index->p + first, old_index->p + first + sizes.k, old_index->p + sizes.m + sizes.k);
    return inverse_perm(*old_index);
}

Owned<vec> checked_diagonal(const smat& block) {
    const Csr<double> d = real_view(block);
    Owned<vec> values = diagonal(block);
    double least = DBL_MAX;
    bool is_diagonal = true;
    for (Index i = 0; i < d.rows; ++i) {
        for (Index k : d.row(i)) {
            if (d.columns[k] == i) continue;
            std::printf("Matrix D is not diagonal in row %d and col %d\n", i, d.columns[k]);
            is_diagonal = false;
        }
        if (values->v[i] == 0) {
            std::printf("Matrix element in D is zero row %d \n", i);
            stop(Ending::numerical);
        }
        least = std::min(least, std::abs(values->v[i]));
    }
    log_statistics("Minimal absolute matrix value of Diagonal matrix D is %e", least);
    if (!is_diagonal) stop(Ending::numerical);
    return values;
}

void require_dense(const smat& block, const char* name) {
    if (block.nnz == uint64_t(block.m) * block.n) return;
    std::printf("Matrix %s is not a dense matrix ... ", name);
    stop(Ending::numerical);
}

void require_consistent(const smat& block, const char* name) {
    if (is_consistent(block)) return;
    log_statistics("Smat consistency failed for %s ...", name);
    stop(Ending::numerical);
}

Owned<dmat> as_dense(const smat& block) {
    Owned<dmat> dense = new_dmat(block.m, block.n);
    assign(*dense, block, false);
    return dense;
}

Owned<direct_factorization> factorize_block(smat& block, const char* name) {
    log_statistics("Factorizing of Matrix %s with VELDRIS ...", name);
    return Owned<direct_factorization>(direct_factorize(&block));
}

void solve_in_place(const direct_factorization& factor, int columns, double* sides) {
    const int error = SubSolver::of(factor).solve_refined(columns, sides, sides);
    // A refinement that fails leaves its last iterate. Whether that will do shows the residual of the whole system.
    if (error != VELDRIS_ERROR_NUMERICAL) stop_unless_done(error);
}

class BlockElimination {
public:
    BlockElimination(const smat& matrix, Sizes sizes, Border border) : sizes_(sizes) {
        if (sizes.k < 0 || sizes.m < 0 || 2 * sizes.m + sizes.k != sizes.n)
            stop(Ending::numerical, "Matrix B is not a square matrix ... ");
        place_ = border == Border::sought ? border_into_place(matrix, sizes) : identity_perm(sizes.n);
        system_ = permuted(*expanded(matrix), *place_);
        drop_dotted_blocks();
        take_blocks(*system_, border);

        log_blank_line();
        b_factor_ = factorize_block(*b_, "B");
        bt_factor_ = factorize_block(*bt_, "BT");
        solve_in_place(*b_factor_, sizes.k, jt_->a);
        factorize_schur_complement();
    }

    bool fits(Sizes sizes) const { return sizes.n == sizes_.n && sizes.k == sizes_.k; }

    // Whether x solves the system. It need not if B is singular, or nearly so.
    bool solve(vec& x, const vec& b) {
        const auto [n, k, m] = sizes_;
        const Owned<vec> placed = new_vec(n), t = new_vec(m), u = new_vec(m);
        scatter(*placed, b, *place_);
        const Owned<vec> r = copy(*placed);
        vec first = part(*placed, 0, m), second = part(*placed, m, k), third = part(*placed, m + k, m);  // b, then x

        copy(*t, third);
        solve_in_place(*b_factor_, 1, t->v);
        subtract_d_times(*u, first, *t);
        small_gemv(-1, dense_view(*jt_), false, u->v, 1, second.v);
        if (k > 0) solve_transposed(*schur_, second);
        small_gemv(-1, dense_view(*jt_), true, second.v, 1, t->v);
        subtract_d_times(third, first, *t);
        solve_in_place(*bt_factor_, 1, third.v);
        copy(first, *t);
        gather(x, *placed, *place_);

        constexpr double largest_residual = 1e-6;
        precise_residual(*r, *system_, *placed, *r);
        return norm(*r) <= largest_residual * norm(b);
    }

private:
    void drop_dotted_blocks() {
        const Index border = sizes_.m, end = border + sizes_.k;
        const auto in_border = [=](Index i) { return i >= border && i < end; };
        resize(*system_, rebuild_rows(real_view(*system_), [&](Index i, Index j, double) {
            const bool beside_d = (i < border && in_border(j)) || (in_border(i) && j < border);
            const bool beside_b = i >= end && j >= end;
            return !beside_d && !beside_b;
        }));
    }

    void take_blocks(const smat& full, Border border) {
        const auto [n, k, m] = sizes_;
        d_ = checked_diagonal(*sub_matrix(full, 0, m, 0, m));
        const Owned<smat> h = sub_matrix(full, m, m + k, m, m + k), ct = sub_matrix(full, m, m + k, m + k, n);
        require_dense(*h, "H");
        if (border == Border::in_place) require_dense(*ct, "C");
        schur_ = as_dense(*h);
        jt_ = as_dense(*ct);
        bt_ = sub_matrix(full, 0, m, m + k, n);
        require_consistent(*bt_, "BT");
        b_ = sub_matrix(full, m + k, n, 0, m);
        require_consistent(*b_, "B");
    }

    void factorize_schur_complement() {
        if (sizes_.k == 0) return;
        const Owned<dmat> jt_d = new_dmat(sizes_.k, sizes_.m);
        const Dense jt = dense_view(*jt_);
        for_each_entry(dense_view(*jt_d), [&](int i, int j, double& entry) { entry = jt(i, j) * d_->v[j]; });
        gemm(1, dense_view(*jt_d), 'N', jt, 'T', 1, dense_view(*schur_));
        factorize_transpose(*schur_);  // it is symmetric
    }

    void subtract_d_times(vec& to, const vec& from, const vec& v) const {  // to = from - D v
        for (int i = 0; i < sizes_.m; ++i) to.v[i] = from.v[i] - d_->v[i] * v.v[i];
    }

    Sizes sizes_;
    Owned<perm> place_;
    Owned<smat> system_;  // in that order, without the dotted blocks
    Owned<vec> d_;
    Owned<smat> b_, bt_;
    Owned<direct_factorization> b_factor_, bt_factor_;
    Owned<dmat> jt_, schur_;  // C' and H at first
};

void release(std::optional<BlockElimination>& kept, Border border) {
    const int sparse_blocks = border == Border::in_place ? 5 : 3;
    for (int block = 0; !kept && block < sparse_blocks; ++block) smat_free(nullptr);  // for its warning
    kept.reset();
}

int solve_and_report(BlockElimination& elimination, const smat& a, vec x, const vec& given) {
    const Owned<vec> b = copy(given);  // x may be b
    const double b_norm = norm(*b);
    log_statistics("Norm of RHS before starting hyperspike:  %e", b_norm);
    const bool solved = elimination.solve(x, *b);
    if (logs(1)) {
        const Owned<vec> r = zeros_like(x);
        precise_residual(*r, a, x, *b);
        log_blank_line();
        log_statistics("Norm of RHS after solution process in hyperspike:  %e", b_norm);
        log_statistics("Residual against original matrix:  %e", norm(*r) / b_norm);
        log_blank_line();
    }
    if (!solved) log_error("HYPERPSPIKE has not solved the system: B may be singular.");
    return solved;
}

int run_phase(Border border, int phase, Sizes sizes, const int* ia, const int* ja, const double* a, const double* b,
              double* x) {
    static std::optional<BlockElimination> of_entry[2];
    std::optional<BlockElimination>& kept = of_entry[int(border)];
    log_blank_line();
    log_statistics("Initialize HYPERPSPIKE || phase = %d ", phase);
    log_statistics("...");
    log_statistics("Size of submatrices is n %d, k %d, and small n %d", sizes.n, sizes.k, sizes.m);

    const PhaseSteps steps(phase);
    if (steps.factorizes || phase == VELDRIS_RELEASE_ALL) release(kept, border);
    if (!steps.factorizes && !steps.solves) return 1;
    if (!steps.factorizes && !(kept && kept->fits(sizes))) {
        log_error("HYPERPSPIKE has no setup for this system.");
        return 0;
    }
    here.require(CallersMatrix::is_readable(sizes.n, ia), "mat->ia[0] == 1");
    CallersMatrix matrix(sizes.n, ia, ja, a, true, false);
    if (steps.factorizes) kept.emplace(*matrix, sizes, border);
    if (!steps.solves) return 1;
    return solve_and_report(*kept, *matrix, borrow(x, sizes.n), borrow(const_cast<double*>(b), sizes.n));
}

}  // namespace

int xxwrenxxhyperpspike_(const int* phase, const int* n, const int* k, const int* ia, const int* ja, const double* a,
                         const double* b, double* x) {
    return run_phase(Border::in_place, *phase, {*n, *k}, ia, ja, a, b, x);
}

int xxwrenxxhyperpspikebounds_(const int* phase, const int* n, const int* k, const int* ia, const int* ja,
                               const double* a, const double* b, double* x) {
    return run_phase(Border::sought, *phase, {*n, *k}, ia, ja, a, b, x);
}
