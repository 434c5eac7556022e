// The exported records of the iterative route, and its entry for hosts that do not come through the main one.
#include <cstdio>

#include "ZEPH/corelib/route/route.hpp"
#include "common/process_lock.hpp"
#include "common/records.hpp"

using namespace veldris;
using namespace veldris::zeph;

zeph_pars zephPars;
zeph_info zephInfo;
// Equals kept.get() after each call of IterativeZephScalar. A host that stores another pointer
// here hands over its ownership, which follow() takes up at the next call.
precon* zeph_kept_precon = nullptr;

namespace {

void fill_info(zeph_info& info, const RouteOutcome::Solve& solve) {
    info.iterations = solve.steps;
    info.relative_residual = solve.relative_residual;
    info.reserved_1 = info.reserved_2 = 0;
    // Only ILDLT_PM brings a fill; for other kinds the record keeps the value it had.
    info.fill = solve.fill.value_or(info.fill);
    info.memory = solve.bytes / 1024;
}

// Never destroyed: the host may have freed the preconditioner by the time the process ends.
KeptPreconditioner& preconditioner_of_the_process() {
    alignas(KeptPreconditioner) static char room[sizeof(KeptPreconditioner)];
    // Placement new into static storage registers no destructor. The initialisation of a local
    // static runs once, even if first calls overlap.
    static KeptPreconditioner* const kept = new (room) KeptPreconditioner;
    return *kept;
}

template <class T>
void put(T* place, T value) {
    if (place) *place = value;
}

}  // namespace

void veldris::zeph::publish(const zeph_pars& pars, const RouteOutcome& outcome) {
    const ProcessLock<RouteOutcome> lock;
    // The pointers are copied, not what they point to: owned_array is then shared with pars, so
    // only one of the two records may go to FreeZephPars. zephInfo stays as it was if nothing was
    // solved.
    zephPars = pars;
    if (outcome.solve) fill_info(zephInfo, *outcome.solve);
}

// Fills the whole record. A mode other than 0 reads estimate_strategy from the old contents, so
// the caller must have set it before. The owned pointers are overwritten without being freed: a
// record in use has to go through FreeZephPars first.
int InitZephPars(int mode, zeph_pars* pars) {
    constexpr int no_such_preconditioner = 4;
    const bool usual = mode == 0;
    *pars = {.solver = ZEPH_SOLVER_SQMR,
             .maxiter = 190,
             .max_no_improve = 25,
             .restart = 100,
             .tolerance = usual ? 1e-6 : 1e-11,
             .criterion = 0,
             .spare = 0,
             .reserved = 0,
             .preconditioner = usual ? ZEPH_PRECON_MILDLT : no_such_preconditioner,
             .drop_tolerance = usual ? 0.01 : 0,
             .estimate_strategy = usual ? 3 : pars->estimate_strategy,
             .pivot2x2 = 1,
             .kappa = 50,
             .max_levels = 10,
             .min_level_size = 5000,
             .fill = 4,
             .schur_drop_tolerance = usual ? 0.01 : 0,
             .threshold1x1 = 1e-8,
             .threshold2x2 = 0.616,
             .fill_max_mode = 0,
             .message_level = 2,
             .owned_perm = nullptr,
             .owned_array = nullptr,
             .caller_iparam = nullptr,
             .caller_dparam = nullptr,
             .preorder_style = 3};
    return 1;
}

// Changes only the fields it has arguments for, so InitZephPars has to come first.
// schur_drop_tolerance, for one, stays at 0.01 after mode 0, whatever drop_tolerance is given
// here. Eleven int arguments in a row mean that the compiler does not notice two in the wrong
// order.
int SetZephPars(zeph_pars* pars, int solver, int maxiter, int max_no_improve, int restart, int criterion, int spare,
                int reserved, int preconditioner, int fill, int fill_max_mode, int message_level, double tolerance,
                double drop_tolerance) {
    pars->solver = solver;
    pars->maxiter = maxiter;
    pars->max_no_improve = max_no_improve;
    pars->restart = restart;
    pars->criterion = criterion;
    pars->spare = spare;
    pars->reserved = reserved;
    pars->preconditioner = preconditioner;
    pars->fill = fill;
    pars->fill_max_mode = fill_max_mode;
    pars->message_level = message_level;
    pars->tolerance = tolerance;
    pars->drop_tolerance = drop_tolerance;
    return 1;
}

int FreeZephPars(zeph_pars* pars) {
    // Both pointers are cleared as they are freed, so a second call frees nothing twice.
    // caller_iparam and caller_dparam are left alone.
    discard(std::exchange(pars->owned_perm, nullptr));
    std::free(std::exchange(pars->owned_array, nullptr));
    return 1;
}

int IterativeZephScalar(int, zeph_pars* pars, int n, int is_complex, int mtype, const int32_t* ia, const int32_t* ja,
                        const double* a, double* b, int phase, int solution_in_b, double* x, zeph_info* info,
                        const int32_t* expected_negative, int32_t* perturbed_pivots, int32_t* positive,
                        int32_t* negative, double* log_determinant, int32_t* factor_entries, double* relative_residual,
                        int32_t* iterations) {
    const NoTraps quiet;
    KeptPreconditioner& kept = preconditioner_of_the_process();
    // Before anything else, even a release: if the host has taken the old preconditioner, it must
    // not be touched or freed here.
    kept.follow(zeph_kept_precon);
    RouteOutcome outcome;
    if (phase == VELDRIS_RELEASE_ALL)
        kept.release();
    else
        outcome = run_route(*pars, kept,
                            {phase, n, mtype, is_complex != 0, ia, ja, a, b, x, 1, solution_in_b == 1,
                             expected_negative ? *expected_negative : 0});
    // Needed on every path, failures included. A stale pointer would look like a new one of the
    // host's at the next call, and follow() would adopt an object already freed.
    zeph_kept_precon = kept.get();

    if (!outcome.reason.empty()) std::printf("\n IterativeZephScalar: %s", outcome.reason.c_str());
    // Outputs are written only if this call produced them; after a bare solve the inertia
    // arguments keep what the caller had in them.
    if (const auto& inertia = outcome.setup.inertia) {
        put(perturbed_pivots, inertia->perturbed);
        put(positive, inertia->positive);
        put(negative, inertia->negative);
        put(log_determinant, inertia->log_determinant);
    }
    if (const auto& entries = outcome.setup.factor_entries) put(factor_entries, *entries);
    if (const auto& solve = outcome.solve) {
        put(relative_residual, solve->relative_residual);
        put(iterations, solve->steps);
        if (info) fill_info(*info, *solve);
    }
    // May be an error although the figures above were written, since a column that fails still
    // reports its steps and residual.
    return outcome.status;
}
