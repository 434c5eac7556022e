/*
 * Carries out one phase of the iterative route and turns failures into a status. run_route puts
 * the guards in place and catches; run_steps checks the arrays, wraps the caller's matrix, sets up
 * the preconditioner if the phase calls for it, and lets solve_columns take the right-hand sides
 * one by one. Set-up results enter the outcome before the solve begins, so they are still reported
 * if the solve fails. The KeptPreconditioner links the calls: a bare solve relies on what an
 * earlier one left in it.
 */
#include "ZEPH/corelib/route/route.hpp"

#include <stdexcept>

#include "ZEPH/corelib/matrices/callers_matrix.hpp"
#include "ZEPH/corelib/matrices/smat_utils.hpp"
#include "ZEPH/corelib/route/checked_solve.hpp"
#include "ZEPH/corelib/solvers/sub_solver.hpp"
#include "common/threads.hpp"
#include "zeph/solver.h"

namespace veldris::zeph {
namespace {

constexpr char inconsistent[] = "Matrix not consistent!";
constexpr char unfeasible_method[] = "Solver type unfeasible for scalar iterative solver.";
constexpr char unfeasible_kind[] = "Preconditioner unfeasible for scalar iterative solver.";

// Under the StopGuard of run_route a failed demand arrives there as a Stopped, and becomes
// VELDRIS_ERROR_INPUT with this text as the reason.
void demand(bool holds, const char* text) {
    if (!holds) stop(Ending::contract, text);
}

bool is_general(int mtype) { return mtype == VELDRIS_REAL_UNSYMMETRIC || mtype == VELDRIS_REAL_STRUCTURALLY_SYMMETRIC; }

bool serves_type(int mtype) {
    return is_general(mtype) || mtype == VELDRIS_REAL_POSITIVE_DEFINITE || mtype == VELDRIS_REAL_INDEFINITE ||
           mtype == VELDRIS_COMPLEX_SYMMETRIC;
}

void check_arrays(const RouteRequest& request) {
    demand(serves_type(request.mtype), "Matrix type unfeasible for scalar iterative solver.");
    demand(request.n > 0 && request.ia && request.ja && request.a, inconsistent);
    // This reads through ia, so the line above has to come first, and both before a CallersMatrix
    // is built.
    demand(CallersMatrix::is_readable(request.n, request.ia), inconsistent);
    demand(!PhaseSteps(request.phase).solves || (request.b && request.x), "Vector missing.");
}

void check_parameters(const zeph_pars& pars, const smat& a, bool sets_up, bool solves) {
    demand(pars.criterion >= 0 && pars.criterion <= ZEPH_SC_RESIDUAL_REDUCTION, "Stopping criterion unknown.");
    demand(pars.fill_max_mode == 0, "fill_max_mode unknown.");
    // A bare solve applies what is kept, whatever pars.preconditioner says, so the kind matters
    // only for a set-up.
    demand(!sets_up || KeptPreconditioner::knows(pars.preconditioner), unfeasible_kind);
    if (!solves) return;
    demand(pars.solver >= ZEPH_SOLVER_PCG && pars.solver <= ZEPH_SOLVER_SQMR, unfeasible_method);
    demand(!a.is_complex || pars.solver == ZEPH_SOLVER_SQMR, unfeasible_method);
}

// The inertia of an incomplete factor is an estimate: one that is near the expected count gives way to it.
void round_inertia(SetupFigures& figures, const zeph_pars& pars, const smat& a, int expected) {
    const int n = a.m, computed = figures.inertia->negative;
    // Near means above 99.9 % and below 100.05 % of the expected count. For 100000 expected,
    // 100040 computed gives 1000400000 < 1000500000 and is replaced by 100000, while 100060 is
    // returned as it is. An expected count of 0 replaces nothing. The products are 64 bits wide
    // because such counts times 10000 overflow an int.
    const bool near = 1000LL * computed > 999LL * expected && 10000LL * computed < 10005LL * expected;
    const int returned = figures.inertia->negative = pars.min_level_size < n && near ? expected : computed;
    log_blank_line();
    log_statistics("Eigenvalue distribution: Dimension %d Neg. %d Comp. %d Returned %d", n, expected, computed,
                   returned);
    log_blank_line();
    log_statistics("   Fill: %7.2f Dim: %d Eig Neg. %d Comp. %d Returned %d \n", 100. * *figures.factor_entries / a.nnz,
                   n, expected, computed, returned);
}

void solve_columns(zeph_pars& pars, const smat& a, precon* m, const RouteRequest& request, RouteOutcome& outcome) {
    RouteOutcome::Solve all{.bytes = 32 * (a.m + 3.) + outcome.setup.bytes + method_bytes(pars, a.m)};
    for (int column = 0; column < request.columns; ++column) {
        // Widened before the multiplication: column 3 of order 1000000000 starts at entry
        // 3000000000, which an int cannot hold.
        const size_t offset = doubles_for(a, size_t(column) * a.m);
        vec b = borrow(request.b + offset, a.m, a.is_complex);
        const vec x = borrow(request.x + offset, a.m, a.is_complex);
        const CheckedSolve solve = solve_checked(pars, a, m, x, b);
        if (request.solution_in_b && b.v != x.v) copy(b, x);
        // The first failure is the one returned; later columns are solved all the same.
        if (outcome.status == 0) outcome.status = solve.status;
        all.steps = std::max(all.steps, solve.steps);
        all.relative_residual = larger(all.relative_residual, solve.relative_residual);
    }
    outcome.solve = all;
}

void run_steps(zeph_pars& pars, KeptPreconditioner& kept, const RouteRequest& request, RouteOutcome& outcome) {
    check_arrays(request);
    CallersMatrix matrix(request.n, request.ia, request.ja, request.a, !is_general(request.mtype), request.complex);
    smat& a = *matrix;
    demand(is_consistent(a), inconsistent);

    int phase = request.phase;
    if (phase == VELDRIS_SOLVE) {
        // A bare solve has to take the preconditioner as it is, so a mismatch is refused. In the
        // other phases set_up discards the old one instead.
        demand(!kept.serves_another(a), "Preconditioner was set up for another order or type.");
        if (kept.is_only_analysed()) phase = VELDRIS_FACTORIZE_SOLVE;
    }
    const bool sets_up = phase != VELDRIS_SOLVE, solves = PhaseSteps(phase).solves;
    check_parameters(pars, a, sets_up, solves);

    // Needed for a bare solve too, as a preconditioner set up earlier still points to these
    // arrays.
    kept.renew_controls(pars);
    if (sets_up) {
        outcome.began_setup = true;
        outcome.setup = kept.set_up(pars, a, phase);
        if (outcome.setup.inertia) round_inertia(outcome.setup, pars, a, request.expected_negative);
    }
    if (!solves) return;
    const precon* m = kept.get();
    // Asked only now, since the preconditioner may have been made just above. Without one there is
    // nothing to apply transposed.
    demand(pars.solver != ZEPH_SOLVER_QMR || !m || m->apply_trans, no_transposed_apply);
    solve_columns(pars, a, kept.get(), request, outcome);
}

}  // namespace

RouteOutcome run_route(zeph_pars& pars, KeptPreconditioner& kept, const RouteRequest& request) noexcept {
    RouteOutcome outcome;
    if (!PhaseSteps(request.phase).any()) return outcome;
    const LogLevel log_level(pars.message_level > 0 ? 2 : 0);
    const ThreadBound bound(pars.caller_iparam ? pars.caller_iparam[VELDRIS_IPARAM_THREADS] : 0);
    const StopGuard guard;
    try {
        run_steps(pars, kept, request, outcome);
    } catch (Stopped& stopped) {
        outcome.status = stopped.ending == Ending::numerical ? VELDRIS_ERROR_NUMERICAL : VELDRIS_ERROR_INPUT;
        outcome.reason = std::move(stopped.text);
    } catch (const Refusal&) {
        outcome.status = VELDRIS_ERROR_NUMERICAL;
    } catch (const std::bad_alloc&) {
        outcome.status = VELDRIS_ERROR_ITERATIVE_MEMORY;
    } catch (const std::length_error&) {
        // A container asked for more than its max_size throws this instead of bad_alloc.
        outcome.status = VELDRIS_ERROR_ITERATIVE_MEMORY;
    }
    // This kind implies a preconditioner, because set_up and release change both together, so
    // get() is not null. It is read here and not in figures_of, as a bare solve reports it too.
    if (outcome.solve && kept.kind() == ZEPH_PRECON_ILDLT_PM) outcome.solve->fill = kept.get()->ipar[7];
    return outcome;
}

}  // namespace veldris::zeph
