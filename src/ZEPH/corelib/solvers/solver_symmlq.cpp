// SYMMLQ and MINRES (Paige and Saunders 1975): the Lanczos process on a symmetric matrix, with the LQ or the QR
// factorization of its tridiagonal matrix. Norms of residuals are those of inv(M), norms of x those of M.
#include "ZEPH/corelib/basics/loops.hpp"
#include "ZEPH/corelib/solvers/krylov.hpp"

#define STOP_TEXTS(a_unsymmetric, m_unsymmetric, m_indefinite)                                                    \
    {                                                                                                             \
        "beta2 = 0.  If M = I, b and x are eigenvectors of A", "beta1 = 0.  The exact solution is  x = 0",        \
            "Requested accuracy achieved, as determined by rtol", "Reasonable accuracy achieved, given eps",      \
            "x has converged to an eigenvector", "Acond has exceeded 0.1/eps", "The iteration limit was reached", \
            a_unsymmetric, m_unsymmetric, m_indefinite                                                            \
    }
const char* const symmlq_msg[10] =
    STOP_TEXTS("A is not a symmetric matrix", "M is not a symmetric matrix", "M is not a pos-def preconditioner");
const char* const minres_msg[10] =
    STOP_TEXTS("A does not define a symmetric matrix", "M does not define a symmetric matrix",
               "M does not define a pos-def preconditioner");

namespace veldris::zeph {
namespace {

constexpr Source symmlq_source{"src/ZEPH/corelib/solver_symmlq"};
constexpr Source minres_source{"src/ZEPH/corelib/solver_minres"};

constexpr double epsm = 2.22e-16;

// Indices into the tables of texts.
enum class Stop {
    none = -1,
    eigenvector_b,
    zero_b,
    tolerance,
    precision,
    eigenvector_x,
    condition,
    step_limit,
    a_unsymmetric,
    m_unsymmetric,
    m_indefinite,
    false_claim,  // has no text in the tables
};

// Step k gives v(k), the diagonal entry alpha(k), and the entry beta(k + 1) below it.
class Lanczos {
public:
    explicit Lanczos(Run& run) : run_(run) {}

    // From zero, unless the run has resumed: b then stands for the residual, and the methods add to x.
    Stop start() {
        if (run_.resumed()) {
            run_.residual(*r_);
        } else {
            clear(run_.x);
            copy(*r_, run_.b);
        }
        if (run_.b_norm == 0) return Stop::zero_b;
        old_beta = matrix_norm = 0;
        if (!measure() || beta == 0) return Stop::m_indefinite;
        first_beta = beta;
        return Stop::none;
    }

    // Right after the start: y'(B B y) against |B y|^2, for B = inv(M) and for A.
    Stop check_symmetry() {
        const auto differ = [](double s, double t) { return std::abs(s - t) > (s + epsm) * 6.055776481222015e-06; };
        const Owned<vec> once = run_.zeros(), twice = run_.zeros();
        run_.precondition(*twice, *y_);
        if (differ(dot(*y_, *y_), dot(*r_, *twice))) return Stop::m_unsymmetric;
        run_.multiply(*once, *y_);
        run_.multiply(*twice, *once);
        return differ(dot(*once, *once), dot(*y_, *twice)) ? Stop::a_unsymmetric : Stop::none;
    }

    // False if the new vector has no length in the norm of inv(M).
    bool step(bool reorthogonalise = false) {
        copy_scaled(*v_, 1 / beta, *y_);
        run_.multiply(*y_, *v_);
        const bool first = old_beta == 0;
        if (!first) add_scaled(*y_, -beta / old_beta, *old_r_);
        alpha = dot(*v_, *y_);
        axpby(*old_r_, 1.0, *y_, -alpha / beta, *r_);
        std::swap(old_r_, r_);
        if (reorthogonalise) add_scaled(*r_, -dot(*v_, *r_) / dot(*v_, *v_), *v_);
        old_beta = beta;
        if (!measure()) return false;
        matrix_norm = std::hypot(matrix_norm, std::hypot(alpha, first ? 0 : old_beta, beta));
        return true;
    }

    const vec& v() const { return *v_; }
    bool found_eigenvector() const { return beta <= 10 * epsm * std::abs(alpha); }  // after the first step

    double alpha = 0, beta = 0, old_beta = 0;
    double first_beta = 0;   // the norm of b
    double matrix_norm = 0;  // of the tridiagonal matrix

private:
    bool measure() {
        run_.precondition(*y_, *r_);
        beta = std::sqrt(dot(*r_, *y_));
        return is_finite(beta);
    }

    Run& run_;
    Owned<vec> v_ = run_.zeros(), r_ = run_.zeros(), old_r_ = run_.zeros();
    Owned<vec> y_ = run_.zeros();  // inv(M) r
};

// The triangular factor of the tridiagonal matrix, column by column.
struct Factor {
    // Takes the next Lanczos step in. Needs the rotation of the column before.
    void extend(const Lanczos& lanczos) {
        delta = c * next_delta + s * lanczos.alpha;
        pending = s * next_delta - c * lanczos.alpha;
        epsilon = s * lanczos.beta;
        next_delta = -c * lanczos.beta;
    }

    // Eliminates the entry below the pending diagonal entry.
    void rotate(double below) {
        gamma = std::hypot(pending, below);
        c = pending / gamma;
        s = below / gamma;
        largest = std::max(largest, gamma);
        smallest = std::min(smallest, gamma);
    }

    double c = -1, s = 0;
    double gamma = 0, delta = 0, epsilon = 0;  // on the diagonal, one and two places off it
    double pending = 0, next_delta = 0;        // before their rotation
    double largest = 0, smallest = HUGE_VAL;   // on the diagonal
};

// The solution of L z = |b| e1, entry by entry.
struct ForwardSolve {
    double next(const Factor& l) {
        const double z = right_side / l.gamma;
        norm = std::hypot(norm, z);
        right_side = next_right_side - l.delta * z;
        next_right_side = -l.epsilon * z;
        return z;
    }

    double right_side;
    double next_right_side = 0, norm = 0;
};

struct Estimates {
    double a_norm = 0, condition = 0, r_norm = 0, x_norm = 0;
    int steps = 0;  // with those before a resumption
};

// What the run is told of the residual: divided by the norm of x, until it resumes and has a reference of its own.
double measure(const Run& run, const Estimates& e) {
    return run.resumed() || e.r_norm == 0 ? e.r_norm : e.x_norm == 0 ? 1 : e.r_norm / e.x_norm;
}

// The residual is held against the norm of x, unless that is so far above the norm of b that the test means nothing.
double tolerance(const Run& run, double x_norm, double b_norm) {
    if (run.resumed()) return run.tolerance() * run.reference();
    return run.task.eps * (x_norm <= 100 * b_norm ? x_norm : b_norm);
}

Stop judge(const Run& run, const Estimates& e, double b_norm) {
    const double attainable = e.a_norm * e.x_norm * epsm;
    if (e.r_norm <= tolerance(run, e.x_norm, b_norm)) return Stop::tolerance;
    if (e.r_norm <= attainable) return Stop::precision;
    if (attainable >= b_norm) return Stop::eigenvector_x;
    if (e.condition >= 0.1 / epsm) return Stop::condition;
    return e.steps >= run.task.maxiter ? Stop::step_limit : Stop::none;
}

bool worth_a_line(const Run& run, const Estimates& e, double b_norm) {
    const double near_end = 10 * std::max(e.a_norm * e.x_norm * epsm, tolerance(run, e.x_norm, b_norm));
    return e.steps <= 10 || e.steps >= int64_t(run.task.maxiter) - 10 || e.steps % 10 == 0 || e.r_norm <= near_end ||
           e.condition >= 0.01 / epsm;
}

// x runs through the points of least error. At the end it moves to the point of conjugate gradients if that is better.
Stop symmlq(Run& run, Lanczos& lanczos, Estimates& e) {
    if (!lanczos.step(true)) return Stop::m_indefinite;
    if (lanczos.found_eigenvector()) {
        if (!usable(lanczos.alpha)) return Stop::condition;
        add_scaled(run.x, lanczos.first_beta / lanczos.alpha, lanczos.v());
        return Stop::eigenvector_b;
    }
    const Owned<vec> w = copy(lanczos.v());
    Factor l;
    ForwardSolve solution{lanczos.first_beta};
    l.extend(lanczos);
    Stop stop;
    double sines = 1, logged = 0, diagonal, lq_norm;
    for (const int first = e.steps;; ++e.steps) {
        e.a_norm = lanczos.matrix_norm;
        e.x_norm = solution.norm;
        diagonal = l.pending != 0 ? l.pending : e.a_norm * epsm;
        lq_norm = std::hypot(solution.right_side, solution.next_right_side);
        e.r_norm = lanczos.first_beta * sines * lanczos.beta / std::abs(diagonal);
        e.condition = e.steps == first
                          ? 1
                          : l.largest / std::min(l.smallest, lq_norm <= e.r_norm ? HUGE_VAL : std::abs(diagonal));
        if (e.steps > first) run.step(measure(run, e));
        stop = judge(run, e, lanczos.first_beta);
        if (stop != Stop::none || worth_a_line(run, e, lanczos.first_beta)) {
            const double relres = measure(run, e) / run.reference();
            log_statistics("[SYMMLQ step %3d,  rel.res.: %.3e,  rate: %2.3f]", e.steps, relres, relres / logged);
            logged = relres;
        }
        if (stop == Stop::none && !lanczos.step()) stop = Stop::a_unsymmetric;
        if (stop != Stop::none) break;

        l.rotate(lanczos.old_beta);
        l.extend(lanczos);
        const double z = solution.next(l);
        sines *= l.s;
        for_each_index(w->n, [x = run.x.v, w = w->v, v = lanczos.v().v, c = l.c, s = l.s, z](size_t i) {
            x[i] += z * c * w[i] + z * s * v[i];
            w[i] = s * w[i] - c * v[i];
        });
    }
    if (e.r_norm <= lq_norm) {
        const double z = solution.right_side / diagonal;
        e.x_norm = std::hypot(e.x_norm, z);
        add_scaled(run.x, z, *w);
    } else {
        e.r_norm = lq_norm;
    }
    return stop;
}

// x runs through the points of least residual, along the columns w of V inv(R). Its norm is estimated once, from
// how much A stretches b.
Stop minres(Run& run, Lanczos& lanczos, Estimates& e) {
    if (!run.resumed()) {
        if (const Stop stop = lanczos.check_symmetry(); stop != Stop::none) return stop;
        log_statistics("Norm of RHS:       %e", run.b_norm);
        log_statistics("Residual norm:     %e", lanczos.first_beta);
        run.start(lanczos.first_beta / run.b_norm);
    }
    Owned<vec> w = run.zeros(), old_w = run.zeros();
    Factor r;
    e.r_norm = lanczos.first_beta;
    for (const int first = e.steps + 1;;) {
        ++e.steps;
        if (!lanczos.step()) return Stop::a_unsymmetric;
        const double epsilon = r.epsilon;
        r.extend(lanczos);
        r.rotate(lanczos.beta);
        if (!(r.gamma > epsm * lanczos.matrix_norm)) return Stop::condition;
        std::swap(w, old_w);
        for_each_index(w->n, [x = run.x.v, w = w->v, old_w = old_w->v, v = lanczos.v().v, epsilon, delta = r.delta,
                              inverse = 1 / r.gamma, phi = r.c * e.r_norm](size_t i) {
            w[i] = (v[i] - epsilon * w[i] - delta * old_w[i]) * inverse;
            x[i] += phi * w[i];
        });
        e.a_norm = lanczos.matrix_norm;
        e.condition = r.largest / r.smallest;
        e.r_norm *= r.s;
        if (e.steps == first) e.x_norm = lanczos.first_beta / r.gamma;
        run.step(measure(run, e));
        log_statistics("[MINRES step %3d,  rel.res: %.3e,  rate: %2.3f]", e.steps, run.relres(), run.rate());
        const Stop stop =
            e.steps == first && lanczos.found_eigenvector() ? Stop::eigenvector_b : judge(run, e, lanczos.first_beta);
        if (stop != Stop::none) return stop;
    }
}

int solve(const Source& source, const char* name, const char* const* texts, decltype(minres) method, const Task& task) {
    Run run(source, task);
    run.set_reference(1);  // the estimates are divided already
    log_statistics("[%s start (%s prec.)]", name, name_of(task.m));
    Lanczos lanczos(run);
    Estimates e;
    Stop stop;
    do {
        stop = lanczos.start();
        if (stop != Stop::none) break;
        if (run.resumed()) run.start(lanczos.first_beta);
        stop = method(run, lanczos, e);
    } while (stop <= Stop::precision && run.resumes());

    run.revise(measure(run, e));
    const bool claimed = stop <= Stop::precision;
    const Result result = run.finish(e.steps, claimed);
    if (claimed && !result.converged) stop = e.steps >= task.maxiter ? Stop::step_limit : Stop::false_claim;
    log_statistics("A_norm: %e, A_cond: %e", e.a_norm, e.condition);
    log_statistics("r_norm: %e, y_norm: %e", e.r_norm, e.x_norm);
    log_statistics(" %s: %s.", name, stop == Stop::false_claim ? "The residual no longer falls" : texts[int(stop)]);
    log_statistics("[%s took %f secs., %3d its., rel. res.: %e]", name, run.seconds(), result.count, result.relres);
    return result.count;
}

int solve_shifted(Task task, double shift) {
    task.shift = shift;
    return solve(symmlq_source, "SYMMLQ", symmlq_msg, symmlq, task);
}

}  // namespace
}  // namespace veldris::zeph

using namespace veldris::zeph;

int solve_symmlq(const smat* A, vec* x, const vec* b, precon* P, int maxiter, solver* S, double eps) {
    return solve_shifted(plain_task(A, x, b, P, maxiter, S, eps), 0);
}

int solve_symmlq_shift(const smat* A, vec* x, const vec* b, precon* P, int maxiter, solver* S, double eps,
                       double shift) {
    return solve_shifted(plain_task(A, x, b, P, maxiter, S, eps), shift);
}

int solve_minres(const smat* A, vec* x, const vec* b, precon* P, int maxiter, solver* S, double eps) {
    return solve(minres_source, "MINRES", minres_msg, minres, plain_task(A, x, b, P, maxiter, S, eps));
}
