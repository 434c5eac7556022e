// BiCGSTAB (van der Vorst 1992) with the preconditioner on the right. Only the residuals of the half steps are
// measured, and a run stops at one of them.
#include "ZEPH/corelib/solvers/krylov.hpp"

namespace veldris::zeph {
namespace {

constexpr Source here{"src/ZEPH/corelib/solver_bicgstab"};

class Bicgstab {
public:
    explicit Bicgstab(Run& run) : run_(run) {
        start();
        log_start(run.x, *r_);
        log_statistics("Initial residual: %e", run.residual_norm());
    }

    bool converged() const { return converged_; }

    // False if the run is over.
    bool step(int number) {
        if (biconjugate_half(number)) return stabilizing_half();
        if (!converged_ || !run_.resumes()) return false;
        start();
        return true;
    }

private:
    void start() {
        run_.residual(*r_);
        copy(*shadow_, *r_);
        run_.start(norm(*r_));
        converged_ = run_.residual_norm() == 0;
        rho_ = 0;
    }

    // Both halves return whether the run can go on.
    bool biconjugate_half(int step) {
        const double rho = dot(*shadow_, *r_);
        if (!usable(rho)) {
            here.debug("Rho zero.\n");
            return false;
        }
        const double beta = rho_ == 0 ? 0 : (rho / rho_) * (alpha_ / omega_);
        add_scaled(*p_, -omega_, *v_);
        axpby(*p_, 1.0, *r_, beta, *p_);
        run_.precondition(*z_, *p_);
        run_.multiply(*v_, *z_);
        rho_ = rho;
        alpha_ = rho / dot(*shadow_, *v_);
        if (!usable_step(alpha_, *z_)) return false;

        add_scaled(*r_, -alpha_, *v_);
        const double half_norm = norm(*r_);
        run_.step(half_norm);
        converged_ = Run::hooked() ? ask_hook(step) || half_norm == 0 : run_.solved();  // the hook sees the old x
        add_scaled(run_.x, alpha_, *z_);
        if (!converged_) run_.keep_if_best();
        return !converged_;
    }

    bool stabilizing_half() {
        run_.precondition(*z_, *r_);
        run_.multiply(*t_, *z_);
        omega_ = dot(*t_, *r_) / dot(*t_, *t_);
        if (!usable_step(omega_, *z_)) {
            here.debug("Omega zero.\n");
            return false;
        }
        add_scaled(run_.x, omega_, *z_);
        add_scaled(*r_, -omega_, *t_);
        return true;
    }

    bool ask_hook(int step) const {
        const bool stops = run_.hook_stops(run_.x, *r_, step);
        log_statistics("[BICGSTAB rel_res_norm_prev %e rel_res_norm  %e ]", run_.best_relres(), run_.relres());
        return stops;
    }

    Run& run_;
    Owned<vec> r_ = run_.zeros(), shadow_ = run_.zeros(), p_ = run_.zeros();
    Owned<vec> z_ = run_.zeros();                     // inv(M) p, then inv(M) r
    Owned<vec> v_ = run_.zeros(), t_ = run_.zeros();  // A times these two
    double rho_ = 0, alpha_ = 0, omega_ = 0;
    bool converged_;
};

}  // namespace

Result bicgstab(const Task& task) {
    Run run(here, task);
    log_statistics("[BICGSTAB solving (%s prec.)...]", name_of(task.m));
    run.announce_criterion();
    run.announce_patience();
    Bicgstab method(run);
    log_statistics("Norm of RHS:      %e", run.reference());
    log_statistics("[BICGSTAB process with tolerance %.3e and non_improvement %d]", task.eps, task.max_no_improve);

    int64_t step = 1;
    for (; step <= task.maxiter && method.step(step) && !run.stalls(); ++step)
        log_statistics("[BICGSTAB step %3d,  rel.res.: %.3e,  rate: %2.3f]", int(step), run.relres(),
                       run.relres() / run.best_relres());
    const Result result = run.finish(step, method.converged());
    log_statistics("[BICGSTAB took %f secs., %3d its., rel.res.: %e]", run.seconds(), result.count, result.relres);
    return result;
}

}  // namespace veldris::zeph

using namespace veldris::zeph;

int solve_bicgstab(const smat* A, vec* x, const vec* b, precon* P, int maxiter, solver* S, double eps) {
    return bicgstab(plain_task(A, x, b, P, maxiter, S, eps)).count;
}

int solve_bicgstab_param(const smat* A, vec* x, vec* x_best, const vec* b, precon* P, int maxiter, int max_no_improve,
                         int sc, solver* S, double eps) {
    return bicgstab({A, x, x_best, b, P, maxiter, max_no_improve, sc, S, eps}).count;
}
