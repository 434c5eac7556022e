/*
 * Computes the entries before the pivot of one row of L, either by least squares or from the
 * principal sub-system on the pattern. RowCoefficients::of clears its buffer, sends the row down
 * one of the two ways, and turns a failed solve back into zeros, which leaves that row with its
 * unit diagonal alone. The buffer, the small problem and the size record belong to the object, so
 * a thread needs one of its own and must use a result before it asks for the next.
 */
#include "ZEPH/corelib/precons/inverses/fsai_coefficients.hpp"

#include "ZEPH/corelib/matrices/smat_utils.hpp"
#include "ZEPH/corelib/solvers/solvers.hpp"
#include "ZEPH/corelib/solvers/sub_solver.hpp"
#include "zeph/ildlt.h"

namespace veldris::zeph {
namespace {

// Rows and columns are renumbered by their place in the pattern: on {2, 5, 9}, entry (5, 9) of A
// becomes (1, 2). A row without entries is still ended, so the size stays right.
Owned<smat> principal_sub_matrix(Csr<double> a, std::span<const Index> pattern) {
    CsrBuilder<double> sub(pattern.size(), pattern.size(), false, pattern.size());
    for (Index i : pattern) {
        const Index before = sub.count();
        for_each_on_pattern(a, i, pattern, [&](Index j, double value) { sub.add(j, value); });
        if (sub.count() == before) log_warning("empty row %d.", int(i));
        sub.end_row();
    }
    return as_smat(sub.finish());
}

// The triangle is cut before the set-up, so that the preconditioner and GMRES see the same half of
// the matrix. This overwrites `a`, which is why it gets a temporary copy.
bool solve_iteratively(smat& a, vec& x, const vec& b) {
    const Owned<precon> p(precon_ildlt_bk_create_param(0, 0, 1, 2, 5, 1e-6, 1e-8));
    keep_upper_triangle(a);
    if (!p->setup(p.get(), &a)) return false;
    constexpr int most_steps = 50;
    return gmres(plain_task(&a, &x, &b, p.get(), most_steps, nullptr, 1e-5), most_steps).converged;
}

bool solve_directly(smat& a, vec& x, const vec& b) {
    const Owned<direct_factorization> direct = SubSolver::create(a);
    SubSolver& solver = SubSolver::of(*direct);
    return solver.factorize(a) == 0 && solver.solve(x, b) == 0;
}

}  // namespace

std::span<const double> RowCoefficients::of(Index row, Index pivot, std::span<const Index> pattern) {
    g_.assign(pattern.size(), 0);
    if (pattern.empty()) return g_;
    largest_.include({Index(pattern.size()), 0});
    const bool solved = options_.solution >= XFSAI_SUB_ITERATIVE ? solve_sub_system(row, pattern)
                                                                 : solve_least_squares(row, pivot, pattern);
    if (!solved) std::ranges::fill(g_, 0);
    laps_.end(Laps::solving);
    return g_;
}

bool RowCoefficients::solve_least_squares(Index row, Index pivot, std::span<const Index> pattern) {
    problem_.pose(pattern, options_.solution == XFSAI_RESTRICTED_LSQR ? options_.first_column(row) : 0, pivot);
    problem_.aim_against_row(row);
    largest_.include({0, problem_.equations()});
    laps_.end(Laps::building);
    if (problem_.equations() == 0) return false;
    // A pattern of 40 columns allows 50 steps. One of 1000 allows 1010, but only 300 if
    // restricted.
    const int steps = int(std::min<size_t>(pattern.size() + 10, INT32_MAX));
    switch (options_.solution) {
        case XFSAI_QR: return problem_.solve_by_qr(g_);
        case XFSAI_RESTRICTED_LSQR: return problem_.solve_by_lsqr(g_, std::min(steps, 300), 1e-20);
        case XFSAI_LSQR: return problem_.solve_by_lsqr(g_, steps, pattern.size() > 1000 ? 5e-5 : 1e-6);
        default: give_up(Ending::unavailable, "XFSAI_NE not implemented.");
    }
}

bool RowCoefficients::solve_sub_system(Index row, std::span<const Index> pattern) {
    const Owned<smat> sub = principal_sub_matrix(a_, pattern);
    const Owned<vec> b = zero_vec(pattern.size());
    for_each_on_pattern(a_, row, pattern, [&](Index j, double value) { b->v[j] -= value; });
    laps_.end(Laps::building);
    // The solvers write through g straight into g_, so nothing is copied back.
    vec g = borrow(g_.data(), g_.size());
    const LogLevel silence(0);
    const bool solved =
        options_.solution == XFSAI_SUB_ITERATIVE ? solve_iteratively(*sub, g, *b) : solve_directly(*sub, g, *b);
    // A solver can report success and still leave infinities, so the norm decides too.
    return solved && is_finite(inf_norm(g));
}

}  // namespace veldris::zeph
