// From the control arrays to the iterative library's route and back. Of the handle it uses the kept preconditioner
// only, and of the control arrays it writes the seven results only.
#include "entry/iterative_route.hpp"

#include "ZEPH/corelib/route/route.hpp"
#include "common/threads.hpp"
#include "entry/check.hpp"
#include "entry/messages.hpp"
#include "entry/print.hpp"

namespace veldris {
namespace {

constexpr Complaint refused_by_the_route{1603, "[VELDRIS] *** Input check: the iterative solver refuses this call"};

// Symmetric QMR needs a symmetric matrix.
int method_of(const Call& call) {
    switch (call.iparam[VELDRIS_IPARAM_KRYLOV_METHOD]) {
        case VELDRIS_BICGSTAB: return ZEPH_SOLVER_BICGSTAB;
        case VELDRIS_GMRES: return ZEPH_SOLVER_GMRES;
        default: return stores_triangle(call.type()) ? ZEPH_SOLVER_SQMR : ZEPH_SOLVER_BICGSTAB;
    }
}

zeph_pars read_parameters(const Call& call) {
    using zeph::truncated;
    constexpr int amd_and_equilibration = 2;
    const double* dparam = call.dparam;
    zeph_pars pars;
    InitZephPars(0, &pars);
    pars.solver = method_of(call);
    pars.preconditioner = stores_triangle(call.type()) ? ZEPH_PRECON_MILDLT : ZEPH_PRECON_ILUC;
    pars.maxiter = truncated(dparam[VELDRIS_DPARAM_ITERATION_LIMIT]);
    pars.tolerance = dparam[VELDRIS_DPARAM_TOLERANCE];
    pars.min_level_size = truncated(dparam[VELDRIS_DPARAM_COARSE_SIZE]);
    pars.max_levels = truncated(dparam[VELDRIS_DPARAM_LEVELS]);
    pars.drop_tolerance = dparam[VELDRIS_DPARAM_DROP_TOLERANCE];
    pars.schur_drop_tolerance = std::min(pars.drop_tolerance, dparam[VELDRIS_DPARAM_SECOND_DROP_TOLERANCE]);
    pars.fill = truncated(dparam[VELDRIS_DPARAM_FILL]);
    pars.kappa = dparam[VELDRIS_DPARAM_INVERSE_BOUND];
    pars.max_no_improve = truncated(dparam[VELDRIS_DPARAM_STEPS_WITHOUT_PROGRESS]);
    if (call.iparam[VELDRIS_IPARAM_ORDERING] == VELDRIS_APPROXIMATE_MINIMUM_DEGREE)
        pars.preorder_style = amd_and_equilibration;
    pars.message_level = call.message_level;
    pars.caller_iparam = call.iparam;
    pars.caller_dparam = call.dparam;
    return pars;
}

void store_results(const Call& call, const zeph::RouteOutcome& outcome) {
    if (outcome.began_setup) {
        const auto inertia = outcome.setup.inertia.value_or(zeph::SetupFigures::Inertia{});
        call.iparam[VELDRIS_IPARAM_PERTURBED_PIVOTS] = inertia.perturbed;
        call.iparam[VELDRIS_IPARAM_POSITIVE_EIGENVALUES] = inertia.positive;
        call.iparam[VELDRIS_IPARAM_NEGATIVE_EIGENVALUES] = inertia.negative;
        call.iparam[VELDRIS_IPARAM_FACTOR_ENTRIES] = outcome.setup.factor_entries.value_or(0);
        call.dparam[VELDRIS_DPARAM_LOG_DETERMINANT] = inertia.log_determinant;
    }
    if (outcome.began_setup || outcome.solve) {
        const auto solve = outcome.solve.value_or(zeph::RouteOutcome::Solve{});
        call.dparam[VELDRIS_DPARAM_RELATIVE_RESIDUAL] = solve.relative_residual;
        call.dparam[VELDRIS_DPARAM_ITERATIONS] = solve.steps;
    }
}

int report_outcome(const Call& call, const zeph::RouteOutcome& outcome) {
    int error = outcome.status;
    if (error == VELDRIS_ERROR_INPUT) error = report_complaint(call, refused_by_the_route);
    if (error == VELDRIS_ERROR_NUMERICAL) error = report_fault(call, {.failure = preconditioner_failed});
    if (call.message_level != 0 && !outcome.reason.empty()) print_line(stderr, "%s", outcome.reason.c_str());
    return error;
}

int run_steps(const Call& call) {
    check_iterative_call(call);
    zeph::KeptPreconditioner none;  // a solve on a fresh handle leaves it fresh
    zeph::KeptPreconditioner* kept = Solver::preconditioner_of(call.handle);
    if (!kept) kept = call.phase == VELDRIS_SOLVE ? &none : &Solver::add_preconditioner(call.handle);
    const std::lock_guard lock(kept->in_use);
    if (const auto order = kept->order(); order && call.phase == VELDRIS_SOLVE) check_same_order(call, *order);
    check_whole_pattern(call, usable_threads(call.iparam[VELDRIS_IPARAM_THREADS]));

    zeph_pars pars = read_parameters(call);
    const zeph::RouteOutcome outcome = zeph::run_route(
        pars, *kept,
        {call.phase, call.n, call.mtype, !is_real(call.type()), call.ia, call.ja, static_cast<const double*>(call.a),
         static_cast<double*>(call.b), static_cast<double*>(call.x), call.columns,
         call.iparam[VELDRIS_IPARAM_SOLUTION_IN_B] == 1, call.iparam[VELDRIS_IPARAM_EXPECTED_NEGATIVE]});
    zeph::publish(pars, outcome);
    store_results(call, outcome);
    return report_outcome(call, outcome);
}

}  // namespace

int take_iterative_route(const Call& call) noexcept {
    if (call.phase == VELDRIS_RELEASE_ALL) Solver::release(call.handle);
    if (!call.has_steps()) return 0;
    try {
        return run_steps(call);
    } catch (const Complaint& complaint) {
        return report_complaint(call, complaint);
    } catch (const std::bad_alloc&) {
        return VELDRIS_ERROR_ITERATIVE_MEMORY;
    }
}

}  // namespace veldris
