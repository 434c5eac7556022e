/*
 * Builds a preconditioner of the requested kind and keeps it, so that later phases can refresh or
 * apply it. set_up chooses between the kept object and a new one, runs the set-up on the matrix,
 * and records kind and shape for the next call; figures_of then reads out the results.
 * renew_controls must come first, because the preconditioner is given pointers to the two arrays
 * that it fills. The kept state is emptied before a set-up and filled after it, so an exception
 * leaves nothing half done.
 */
#include "ZEPH/corelib/route/kept_preconditioner.hpp"

#include "ZEPH/corelib/precons/saddle_point.hpp"
#include "ZEPH/corelib/solvers/sub_solver.hpp"
#include "common/threads.hpp"
#include "zeph/ildlt.h"
#include "zeph/ilu.h"

namespace veldris::zeph {
namespace {

// What would make the coarse level solve another system, read arrays that it lacks, or count on an earlier call.
constexpr int entries_of_the_whole_system[] = {
    VELDRIS_IPARAM_KRYLOV,     VELDRIS_IPARAM_USER_PERM,        VELDRIS_IPARAM_SOLUTION_IN_B,
    VELDRIS_IPARAM_TRANSPOSED, VELDRIS_IPARAM_PERTURBED_PIVOTS, VELDRIS_IPARAM_DIAGNOSTIC,
    VELDRIS_IPARAM_STAGE,      VELDRIS_IPARAM_PARTIAL_SOLVE,    VELDRIS_IPARAM_ITERATIVE,
    VELDRIS_IPARAM_SCHUR_SIZE, VELDRIS_IPARAM_RETURN_ORDER,     VELDRIS_IPARAM_CHANGED_VALUES,
    VELDRIS_IPARAM_BLOCK_SIZE, VELDRIS_IPARAM_DENSE_COLUMNS};

constexpr int by_mean_row_length = 1;  // the fill strategy
constexpr int most_levels = 32;

precon* create_multilevel(const zeph_pars& pars, bool complex) {
    constexpr int delay_small_pivots = 2, tridiagonal_pivots = 1, no_compensation = 0;
    return precon_mildlt_create_param(ZEPH_DROP_BY_INVERSE, pars.preorder_style, std::min(pars.max_levels, most_levels),
                                      pars.min_level_size, by_mean_row_length, no_compensation, nullptr,
                                      pars.estimate_strategy, delay_small_pivots, tridiagonal_pivots, complex, nullptr,
                                      nullptr, pars.kappa, pars.fill, pars.drop_tolerance, pars.schur_drop_tolerance,
                                      pars.threshold1x1, pars.threshold2x2);
}

// The slots here and in figures_of are those that zeph/ildlt.h and zeph/ilu.h give to any caller.
void refresh_multilevel(precon& p, const zeph_pars& pars) {
    // A refresh renews these four alone. The rest of what create_multilevel passes, such as
    // max_levels and the pivot thresholds, is handed over only at creation.
    p.dpar[0] = pars.drop_tolerance;
    p.dpar[2] = pars.fill;
    p.dpar[3] = pars.kappa;
    p.dpar[4] = pars.schur_drop_tolerance;
}

void log_blocks(const smat& a) {
    if (!logs(1)) return;
    // With a.m = 10 and 3 guessed constraints, split is 7: the Hessian is the leading 7 by 7
    // block, the Jacobian the part beside it from column 7 on.
    const Index constraints = guess_constraints(a), split = a.m - constraints;
    for (const char* line : {"", "", "Analyse the Hessian of the inital matrix (pos./neg. eigenvalues)", "", ""})
        log_statistics("%s", line);
    log_statistics("Statistics of the Hessian  n = %d nnz = %d", split, sub_matrix(a, 0, split, 0, split)->nnz);
    log_statistics("Statistics of the Jacobian m = %d nnz = %d", constraints, sub_matrix(a, 0, split, split, a.n)->nnz);
    log_blank_line();
}

precon* create(const zeph_pars& pars, const smat& a) {
    const double drop = pars.drop_tolerance, fill = pars.fill;
    switch (pars.preconditioner) {
        case ZEPH_PRECON_DIAG: return precon_diag_create();
        case ZEPH_PRECON_ILDLT_BK:
            return precon_ildlt_bk_create_param(ZEPH_DROP_BY_DIAGONAL, truncated(pars.pivot2x2), by_mean_row_length,
                                                /* marker_mode */ 2, fill, drop, /* small_pivot */ 1e-4);
        case ZEPH_PRECON_ILDLT_PM:
            return precon_ildltpm_create_param(ZEPH_DROP_BY_DIAGONAL, by_mean_row_length, nullptr, drop, fill);
        case ZEPH_PRECON_MILDLT: return create_multilevel(pars, a.is_complex);
        case ZEPH_PRECON_AUGBLOCK: log_blocks(a); return precon_augblock_create_param();
        case ZEPH_PRECON_ILUT: return precon_ilut_create_param(truncated(fill), drop);
        case ZEPH_PRECON_ILUC:
            return precon_iluc_create_param(ZEPH_DROP_BY_DIAGONAL, by_mean_row_length, drop, fill, 1e-16);
        // Meant for MPS_DIAG. NONE does not get here, as set_up returns before. A kind added to
        // knows() but not to this switch would silently end up here.
        default: return precon_mps_diag_create();
    }
}

SetupFigures figures_of(int kind, const precon& p) {
    SetupFigures figures;
    switch (kind) {
        case ZEPH_PRECON_MILDLT:
            // round_inertia reads factor_entries whenever there is an inertia, so the two have to
            // be filled together.
            figures.inertia = {p.ipar[10], p.ipar[11], p.ipar[12], p.dpar[32]};
            figures.factor_entries = p.ipar[8];
            break;
        case ZEPH_PRECON_ILUC: figures.factor_entries = p.ipar[7]; break;
        case ZEPH_PRECON_ILDLT_BK: figures.bytes = precon_ildlt_bk_get_mem(&p); break;
        case ZEPH_PRECON_ILDLT_PM: figures.bytes = precon_ildltpm_get_mem(&p); break;
        case ZEPH_PRECON_AUGBLOCK: figures.bytes = augblock_bytes(p); break;
    }
    return figures;
}

}  // namespace

bool KeptPreconditioner::knows(int kind) {
    constexpr int kinds[] = {ZEPH_PRECON_NONE,     ZEPH_PRECON_DIAG,   ZEPH_PRECON_ILDLT_BK,
                             ZEPH_PRECON_ILDLT_PM, ZEPH_PRECON_MILDLT, ZEPH_PRECON_AUGBLOCK,
                             ZEPH_PRECON_ILUT,     ZEPH_PRECON_ILUC,   ZEPH_PRECON_MPS_DIAG};
    return std::ranges::count(kinds, kind) > 0;
}

void KeptPreconditioner::renew_controls(const zeph_pars& pars) {
    iparam_ = {};  // without iparam(1) the sub-solver takes its defaults
    dparam_ = {};
    if (pars.caller_iparam) std::copy_n(pars.caller_iparam, iparam_.size(), iparam_.begin());
    if (pars.caller_dparam) std::copy_n(pars.caller_dparam, dparam_.size(), dparam_.begin());
    for (int entry : entries_of_the_whole_system) iparam_[entry] = 0;
    // The direct solver's state has an iparam of its own, which the copies above do not reach.
    if (precon_ && precon_->direct_state) precon_->direct_state->iparam[VELDRIS_IPARAM_THREADS] = usable_threads(0);
}

bool KeptPreconditioner::can_refresh(const zeph_pars& pars, int phase) const {
    // An empty shape_ also stands for a preconditioner of the host, whose kind is not known here,
    // so that one is not refreshed.
    if (!shape_ || pars.preconditioner != kind_) return false;
    return kind_ == ZEPH_PRECON_MILDLT || (kind_ == ZEPH_PRECON_MPS_DIAG && phase == VELDRIS_FACTORIZE_SOLVE);
}

SetupFigures KeptPreconditioner::set_up(const zeph_pars& pars, smat& a, int phase) {
    if (PhaseSteps(phase).analyses || serves_another(a)) release();
    // Nothing is built, yet a preconditioner factored in an earlier call stays and serves the
    // solve, unless it was released just above.
    if (pars.preconditioner == ZEPH_PRECON_NONE) {
        if (only_analysed_) release();  // it cannot be applied
        return {};
    }

    // can_refresh reads kind_ and shape_, so it has to be asked before release() clears them. The
    // object is moved out first, or release() would destroy it; from here on p owns it, and a
    // throw frees it.
    Owned<precon> p = can_refresh(pars, phase) ? std::move(precon_) : nullptr;
    release();
    if (!p) {
        p.reset(create(pars, a));
        if (!PhaseSteps(phase).analyses) phase -= 10;  // 22 and 23 act as 12 and 13
    } else if (pars.preconditioner == ZEPH_PRECON_MILDLT) {
        refresh_multilevel(*p, pars);
    }
    p->phase = phase;
    p->caller_iparam = iparam_.data();
    p->caller_dparam = dparam_.data();
    if (!precon_setup(p.get(), &a)) throw Refusal();
    p->A = nullptr;  // it ends with this call, and none of these kinds reads it again

    precon_ = std::move(p);
    kind_ = pars.preconditioner;
    shape_.emplace(a);
    // Judged by the phase as shifted above. While this is set, run_steps turns a bare solve into
    // one that factorizes first.
    only_analysed_ = phase == VELDRIS_ANALYSE;
    return figures_of(kind_, *precon_);
}

void KeptPreconditioner::release() {
    precon_ = nullptr;
    kind_ = ZEPH_PRECON_NONE;
    shape_.reset();
    only_analysed_ = false;
}

void KeptPreconditioner::follow(precon* exported) {
    if (exported == precon_.get()) return;
    // Given up without a delete, so that release() below only clears the fields. The new pointer
    // may be null; otherwise it is owned from now on, and having no shape it passes
    // serves_another() for any matrix.
    static_cast<void>(precon_.release());  // the host has taken it
    release();
    precon_.reset(exported);
}

}  // namespace veldris::zeph
