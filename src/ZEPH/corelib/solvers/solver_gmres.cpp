// Restarted GMRES (Saad and Schultz 1986) on inv(M) A x = inv(M) b.
#include "ZEPH/corelib/solvers/arnoldi.hpp"

namespace veldris::zeph {
namespace {

constexpr Source here{"src/ZEPH/corelib/solver_gmres"};

struct LastStep {
    int number;                   // of the step in which, or before which, the run stopped
    bool between_cycles = false;  // and the residual computed there met the criterion
};

LastStep iterate(Run& run, int restart) {
    const Owned<vec> plain = run.zeros(), r = run.zeros();
    const auto take_residual = [&] {
        run.residual(*plain);
        run.precondition(*r, *plain);
        return norm(*r);
    };
    const auto apply = [&](vec& w, const vec& v) {
        run.multiply(*plain, v);
        run.precondition(w, *plain);
    };

    run.precondition(*r, run.b);
    const double b_norm = norm(*r);
    log_statistics("Preconditioned norm of RHS: %e", b_norm);
    run.set_reference(b_norm);
    const double r_norm = take_residual();
    run.start(r_norm, norm(*plain));
    log_statistics("Preconditioned residual:    %e", run.residual_norm());
    if (run.task.maxiter < 1 || !usable(run.residual_norm())) return {1};

    Arnoldi arnoldi{run};
    Arnoldi::End end;
    do {
        arnoldi.start(*r);
        end = arnoldi.cycle(restart, "GMRES", apply, [&] { return run.crawls(5); });
        arnoldi.basis.add_to(run.x, arnoldi.problem.solve());
    } while (end != Arnoldi::End::stopped && arnoldi.goes_on(end, take_residual()));
    if (end == Arnoldi::End::stopped || end == Arnoldi::End::estimate || !run.solved()) return {arnoldi.steps};
    return {arnoldi.steps + 1, true};
}

}  // namespace

Result gmres(const Task& task, int restart) {
    Run run(here, task);
    here.require(restart >= 1, "m >= 1");
    log_statistics("[GMRES (%d) solving...]", restart);
    run.announce_criterion();
    run.announce_patience();
    log_statistics("Norm of RHS:                %e", run.b_norm);
    const auto [count, between_cycles] = iterate(run, restart);
    const Result result = run.finish(count, run.solved());
    if (between_cycles && result.converged) log_statistics("GMRES exit, rel.-res.: %e.", result.relres);
    log_statistics("[GMRES (%d) took %f secs., %3d its., rel.res.: %e]", restart, run.seconds(), count, result.relres);
    return result;
}

}  // namespace veldris::zeph

using namespace veldris::zeph;

int solve_gmres(const smat* A, vec* x, const vec* b, precon* P, int maxiter, solver* S, double eps) {
    return gmres(plain_task(A, x, b, P, maxiter, S, eps), 100).count;
}

int solve_gmres_param(const smat* A, vec* x, vec* x_best, const vec* b, precon* P, int maxiter, int max_no_improve,
                      int sc, int m, solver* S, double eps) {
    return gmres({A, x, x_best, b, P, maxiter, max_no_improve, sc, S, eps}, m).count;
}
