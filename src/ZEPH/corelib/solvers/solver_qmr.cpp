// QMR without look-ahead, by coupled two-term recurrences (Freund and Nachtigal 1994), with the preconditioner on the
// left. v and w are the two Lanczos sequences, p and q their search directions.
#include "ZEPH/corelib/solvers/krylov.hpp"

namespace veldris::zeph {
namespace {

constexpr Source here{"src/ZEPH/corelib/solver_qmr"};

enum class Status { fine, step_limit, rho_zero, beta_zero, gamma_zero, delta_zero, epsilon_zero, xi_zero };

class Qmr {
public:
    explicit Qmr(Run& run) : run_(run) {
        start();
        log_statistics("Initial residual: %e", xi_);
    }

    void start() {
        run_.residual(*r_);
        copy(*v_, *r_);
        copy(*w_, *r_);
        clear(*p_);
        clear(*q_);
        epsilon_ = gamma_ = 1;
        theta_ = 0;
        eta_ = -1;
        measure_lanczos_vectors();
        run_.start(xi_);
    }

    Status step() {
        if (!usable(rho_)) return Status::rho_zero;
        if (!usable(xi_)) return Status::xi_zero;
        scale(*y_, 1 / rho_);
        scale(*w_, 1 / xi_);
        const double delta = dot(*w_, *y_);
        if (!usable(delta)) return Status::delta_zero;

        axpby(*p_, 1.0, *y_, -xi_ * delta / epsilon_, *p_);
        precondition_transposed(*y_, run_.task.m, *w_);
        axpby(*q_, 1.0, *y_, -rho_ * delta / epsilon_, *q_);
        run_.multiply(*a_p_, *p_);
        epsilon_ = dot(*q_, *a_p_);
        if (!usable(epsilon_)) return Status::epsilon_zero;
        const double beta = epsilon_ / delta, rho = rho_;
        if (!usable(beta)) return Status::beta_zero;

        axpby(*v_, 1.0, *a_p_, -beta / rho, *v_);
        transpose_.multiply(*w_, *q_, 1, -beta);
        measure_lanczos_vectors();
        return minimise(rho, beta);
    }

private:
    void measure_lanczos_vectors() {
        run_.precondition(*y_, *v_);
        rho_ = norm(*y_);
        xi_ = norm(*w_);
    }

    // One more rotation, and the step of x and r that it gives.
    Status minimise(double old_rho, double beta) {
        const double theta = rho_ / (beta * gamma_), gamma = 1 / std::sqrt(1 + theta * theta);
        if (!usable(gamma)) return Status::gamma_zero;
        eta_ *= -old_rho * gamma * gamma / (beta * gamma_ * gamma_);
        const double kept = squared_modulus(theta_ * gamma);
        axpby(*d_, kept, *d_, eta_, *p_);
        axpby(*a_d_, kept, *a_d_, eta_, *a_p_);
        add_scaled(run_.x, 1, *d_);
        add_scaled(*r_, -1, *a_d_);
        theta_ = theta;
        gamma_ = gamma;
        run_.step(norm(*r_));
        return Status::fine;
    }

    Run& run_;
    RepeatedProduct transpose_{*run_.task.a, true};
    Owned<vec> r_ = run_.zeros(), v_ = run_.zeros(), w_ = run_.zeros();
    Owned<vec> y_ = run_.zeros();  // inv(M) v
    Owned<vec> p_ = run_.zeros(), q_ = run_.zeros(), a_p_ = run_.zeros();
    Owned<vec> d_ = run_.zeros(), a_d_ = run_.zeros();  // the last step of x
    double rho_, xi_;                                   // the norms of y and w
    double epsilon_, theta_, gamma_, eta_;
};

}  // namespace

Result qmr(const Task& task) {
    Run run(here, task);
    log_statistics("[QMR solving (%s prec.)...]", name_of(task.m));
    Qmr method(run);
    if (task.m && !task.m->apply_trans) {
        log_error(no_transposed_apply);
        return run.finish(0, run.solved());
    }

    int64_t step = 1;
    Status status = Status::fine;
    for (; step <= task.maxiter; ++step) {
        status = method.step();
        if (status != Status::fine) break;
        if (run.solved()) {
            if (!run.resumes()) break;
            method.start();
        }
        run.keep_if_best();
        if (run.stalls()) break;
        run.log_step("QMR", step);
    }
    const Result result = run.finish(step, run.solved());
    log_statistics(" QMR status: %d.", int(step > task.maxiter ? Status::step_limit : status));
    log_statistics("[QMR took %f secs., %3d its., rel.res.: %e]", run.seconds(), result.count, result.relres);
    return result;
}

}  // namespace veldris::zeph

using namespace veldris::zeph;

int solve_qmr(const smat* A, vec* x, const vec* b, precon* P, int maxiter, solver* S, double eps) {
    return qmr(plain_task(A, x, b, P, maxiter, S, eps)).count;
}

int solve_qmr_param(const smat* A, vec* x, vec* x_best, const vec* b, precon* P, int maxiter, int max_no_improve,
                    int sc, solver* S, double eps) {
    return qmr({A, x, x_best, b, P, maxiter, max_no_improve, sc, S, eps}).count;
}
