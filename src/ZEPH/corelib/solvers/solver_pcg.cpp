// Conjugate gradients (Hestenes and Stiefel 1952). The two entries differ in their tests, counts and messages only.
#include "ZEPH/corelib/solvers/krylov.hpp"

namespace veldris::zeph {
namespace {

constexpr Source here{"src/ZEPH/corelib/solver_pcg"};
constexpr Source second_form{"src/ZEPH/corelib/solver_pcg2"};

class ConjugateGradients {
public:
    explicit ConjugateGradients(Run& run) : run_(run) { start(); }

    void start() {
        run_.residual(*r_);
        run_.start(norm(*r_));
        rho_ = 0;
    }

    // False at a breakdown, which leaves x as it was.
    bool step() {
        vec &z = *work_, &a_p = *work_;
        run_.precondition(z, *r_);
        const double rho = dot(*r_, z);
        axpby(*p_, 1.0, z, rho_ == 0 ? 0 : rho / rho_, *p_);
        run_.multiply(a_p, *p_);
        const double alpha = rho / dot(*p_, a_p);
        if (!usable_step(alpha, *p_)) return false;
        add_scaled(run_.x, alpha, *p_);
        add_scaled(*r_, -alpha, a_p);
        rho_ = rho;
        run_.step(norm(*r_));
        return true;
    }

private:
    Run& run_;
    Owned<vec> r_ = run_.zeros(), p_ = run_.zeros(), work_ = run_.zeros();
    double rho_ = 0;
};

Result pcg2(const Task& task) {
    Run run(second_form, task);
    second_form.debug("[PCG2 start (%s prec.)]\n", name_of(task.m));
    ConjugateGradients method(run);
    const auto converged = [&] { return run.residual_norm() <= std::abs(run.tolerance()) * run.b_norm; };
    int steps = 0;
    while (!converged() && steps < task.maxiter && method.step()) {
        ++steps;
        log_statistics("[PCG2 step %3d,  rel.res.: %.3e,  rate: %2.3f]", steps, run.relres(), run.rate() * run.rate());
        if (converged() && run.resumes()) method.start();
    }
    const Result result = run.finish(steps, converged());
    log_statistics("[PCG2 took %f secs., %3d its., rel. res.: %e]", run.seconds(), result.count, result.relres);
    return result;
}

}  // namespace

Result pcg(const Task& task) {
    Run run(here, task);
    log_statistics("[PCG start (%s prec.)]", name_of(task.m));
    run.announce_criterion();
    ConjugateGradients method(run);
    log_statistics("Norm of RHS:       %e", run.reference());
    log_statistics("Residual norm:     %e", run.residual_norm());

    int step = 1;
    for (; step < task.maxiter && method.step(); ++step) {
        if (run.solved()) {
            if (!run.resumes()) break;
            method.start();
        }
        run.keep_if_best();
        if (run.stalls()) break;
        run.log_step("PCG", step);
    }
    const Result result = run.finish(step, run.solved());
    log_statistics("[PCG took %f secs., %3d its., rel. res.: %e]", run.seconds(), result.count, result.relres);
    return result;
}

}  // namespace veldris::zeph

using namespace veldris::zeph;

int solve_pcg(const smat* A, vec* x, const vec* b, precon* P, int maxiter, solver* S, double eps) {
    return pcg(plain_task(A, x, b, P, maxiter, S, eps)).count;
}

int solve_pcg_param(const smat* A, vec* x, vec* x_best, const vec* b, precon* P, int maxiter, int max_no_improve,
                    int sc, solver* S, double eps) {
    return pcg({A, x, x_best, b, P, maxiter, max_no_improve, sc, S, eps}).count;
}

int solve_pcg2(const smat* A, vec* x, const vec* b, precon* P, int maxiter, solver* S, double eps) {
    return pcg2(plain_task(A, x, b, P, maxiter, S, eps)).count;
}
