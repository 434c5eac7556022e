// GMRES with deflated restarting (Morgan 2002) on A inv(M). A restart keeps the harmonic Ritz vectors of the smallest
// values together with the residual, so that later cycles need not find those eigenvalues again.
#include <cstdio>
#include <optional>

#include "ZEPH/corelib/basics/lapack.hpp"
#include "ZEPH/corelib/basics/numbers.hpp"
#include "ZEPH/corelib/matrices/dense.hpp"
#include "ZEPH/corelib/solvers/arnoldi.hpp"
#include "common/threads.hpp"

namespace veldris::zeph {
namespace {

constexpr Source here{"src/ZEPH/corelib/solver_gmresdr"};

constexpr int usual_restart = 50;
constexpr int most_kept = 20;

// The vectors to keep and the direction of the residual, as orthonormal coordinates in the old basis. With S the square
// part of H and h the entry below it, the first are eigenvectors of S + h^2 f e', where S' f = e, the last unit vector;
// the second is (-h f, 1).
std::optional<Basis> coordinates_to_keep(const Scratch<Coordinates>& columns) {
    const int m = columns.size();
    const double h = columns.back().back();
    Scratch<double> square(size_t(m) * m), f(m), real(m), imaginary(m), work(8 * size_t(m));
    Scratch<int> slots(m);
    for (int j = 0; j < m; ++j)
        std::copy_n(columns[j].begin(), std::min<size_t>(columns[j].size(), m), &square[size_t(j) * m]);

    const SerialBlas serial;
    Scratch<double> dense = square;  // first its factors, then the eigenvectors
    int info;
    lapack::dgetrf(m, m, dense.data(), m, slots.data(), info);
    if (info != 0) {
        std::printf("WARNING: dgetrf not successful: %i\n", info);
        return {};
    }
    f.back() = 1;
    lapack::dgetrs('T', m, 1, dense.data(), m, slots.data(), f.data(), m, info);
    for (int i = 0; i < m; ++i) square[size_t(m - 1) * m + i] += h * (h * f[i]);
    if (!all_finite(square)) return {};
    lapack::dgeev('N', 'V', m, square.data(), m, real.data(), imaginary.data(), nullptr, 1, dense.data(), m,
                  work.data(), work.size(), info);
    if (info != 0) return {};

    order_eigenvalues(real.data(), imaginary.data(), work.data(), slots.data(), m);
    int count = m > most_kept ? most_kept : m / 2;
    if (count > 0 && imaginary[slots[count - 1]] > 0) --count;  // a conjugate pair is not split
    Basis kept(m + 1);
    for (int k = 0; k <= count; ++k) {
        double* v = kept.next().v;
        for (int i = 0; i < m; ++i) v[i] = k < count ? dense[size_t(slots[k]) * m + i] : -h * f[i];
        v[m] = k < count ? 0 : 1;
        if (!(kept.append().back() > 1e-10)) return {};
    }
    return kept;
}

// False if only a plain restart can follow.
bool deflate(Arnoldi& arnoldi, const vec& r) {
    const Scratch<Coordinates>& columns = arnoldi.problem.columns();
    const std::optional<Basis> kept = coordinates_to_keep(columns);
    if (!kept) return false;
    arnoldi.basis.transform(*kept);

    // Near the attainable accuracy the true residual leaves the basis, and the next cycle would not see all of it.
    ProjectedProblem problem(arnoldi.basis.project(r));
    if (!(problem.residual_norm() > 0.999 * norm(r))) return false;

    const Owned<vec> product = new_vec(columns.size() + 1);
    for (size_t k = 0; k + 1 < kept->size(); ++k) {  // H = P' H P
        clear(*product);
        for (size_t j = 0; j < columns.size(); ++j)
            for (size_t i = 0; i < columns[j].size(); ++i) product->v[i] += columns[j][i] * (*kept)[k].v[j];
        if (!problem.add_column(kept->project(*product))) return false;
    }
    arnoldi.problem = std::move(problem);
    return true;
}

// Returns the number of steps.
int iterate(Run& run, vec& r, int restart) {
    const Owned<vec> z = run.zeros();
    const auto apply = [&](vec& w, const vec& v) {
        run.precondition(*z, v);
        run.multiply(w, *z);
    };
    Arnoldi arnoldi{run};
    arnoldi.start(r);
    for (;;) {
        const Arnoldi::End end = arnoldi.cycle(restart, "GMRESDR", apply, [] { return false; });
        clear(r);
        arnoldi.basis.add_to(r, arnoldi.problem.solve());
        run.precondition(*z, r);
        add_scaled(run.x, 1, *z);
        if (end == Arnoldi::End::stopped) return arnoldi.steps;
        run.residual(r);
        if (!arnoldi.goes_on(end, norm(r))) return arnoldi.steps;
        if (end != Arnoldi::End::full || !deflate(arnoldi, r)) arnoldi.start(r);
    }
}

}  // namespace

Result gmresdr(const Task& task, int restart) {
    log_statistics("[GMRESRD (%d) solving...]", restart);
    if (task.a && task.x && task.b) {
        here.require(task.a->m == task.x->n, "A->m == (unsigned) x->n");
        here.require(task.a->m == task.b->n, "A->m == (unsigned) b->n");
    }
    here.require(restart >= 1, "m >= 1");
    Run run(here, task);
    run.announce_criterion();
    run.announce_patience();
    if (run.b_norm == 0) clear(run.x);
    const Owned<vec> r = run.zeros();
    run.residual(*r);
    run.start(norm(*r));
    log_statistics("Preconditioned residual:    %e", run.residual_norm());
    log_statistics("Norm of RHS:                %e", run.b_norm);
    const int steps = task.maxiter >= 0 && usable(run.residual_norm()) ? iterate(run, *r, restart) : 0;
    const Result result = run.finish(steps, run.solved());
    log_statistics("[GMRESDR (%d) took %f secs., %3d its., rel.res.: %e]", restart, run.seconds(), steps,
                   result.relres);
    return result;
}

}  // namespace veldris::zeph

using namespace veldris::zeph;

int do_gmresdr(const smat* A, precon* P, const vec* b, vec* x, vec* x_best, int maxiter, int max_no_improve, int sc,
               int m, solver* S, double eps) {
    return gmresdr({A, x, x_best, b, P, maxiter, max_no_improve, sc, S, eps}, m).count;
}

int solve_gmresdr(const smat* A, vec* x, const vec* b, precon* P, int maxiter, solver* S, double eps) {
    return gmresdr(plain_task(A, x, b, P, maxiter, S, eps), usual_restart).count;
}

int solve_gmresdr_param(const smat* A, vec* x, vec* x_best, const vec* b, precon* P, int maxiter, int, int, int,
                        solver* S, double eps) {
    return gmresdr({A, x, x_best, b, P, maxiter, maxiter, ZEPH_SC_RELATIVE_RESIDUAL, S, eps}, usual_restart).count;
}
