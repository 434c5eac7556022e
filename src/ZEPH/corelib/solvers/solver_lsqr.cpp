#include "ZEPH/corelib/solvers/solver_lsqr.hpp"

#include <cstdio>

#include "ZEPH/corelib/basics/loops.hpp"
#include "common/export.hpp"

extern "C" const char* const own_term_msg[8] = {
    "The exact solution is x = x0",
    "The residual Ax - b is small enough, given ATOL and BTOL",
    "The least squares error is small enough, given ATOL",
    "The estimated condition number has exceeded CONLIM",
    "The residual Ax - b is small enough, given machine precision",
    "The least squares error is small enough, given machine precision",
    "The estimated condition number has exceeded machine precision",
    "The iteration limit has been reached",
};
VELDRIS_ALIAS(term_msg, own_term_msg)

struct lsqr_param* lsqr_param = nullptr;
struct lsqr_output* lsqr_output = nullptr;

namespace veldris::zeph {
namespace {

constexpr Source here{"src/ZEPH/corelib/solver_lsqr"};

// std::hypot at a tenth of the price.
double length(double a, double b) { return b == 0 ? std::abs(a) : modulus(Complex(a, b)); }

// An approximate inverse brings a problem of a dozen unknowns for each row. Vectors as short as these get plain loops.
constexpr Index few = 64;

template <class Term>
[[gnu::always_inline]] inline double sum_of(Index count, Term term) {
    if (count > few) return sum_over(count, term);
    double even = 0, odd = 0;
    for (size_t i = 1; i < count; i += 2) {
        even += term(i - 1);
        odd += term(i);
    }
    return count % 2 ? even + odd + term(count - 1) : even + odd;
}

// A vector of length 1, as `scale` times its entries. The next product takes the scale along, which saves a pass, and
// lets it begin before the root is known.
struct UnitVector {
    vec entries;
    double scale = 1;

    // Returns the length of the entries.
    double normalise() {
        const double squares = sum_of(entries.n, [x = entries.v](size_t i) { return x[i] * x[i]; });
        if (!(squares > 1e-30 && squares < 1e30)) return normalise_entries();  // or a product might leave the range
        const double size = std::sqrt(squares);
        scale = size * (1 / squares);  // root and division side by side
        return size;
    }

    double normalise_entries() {
        const double size = norm(entries);
        if (size > 0) for_each_index(entries.n, [x = entries.v, size](size_t i) { x[i] /= size; });
        scale = 1;
        return size;
    }
};

// Golub and Kahan's process: beta u = A v - alpha u, then alpha v = A' u - beta v.
class Bidiagonalization {
public:
    // u holds b, and v zeros.
    Bidiagonalization(const linop& op, bool transposed, vec u, vec v) : u_{u}, v_{v}, op_(op), transposed_(transposed) {
        next_v();
    }

    void step() {
        product(transposed_, u_, v_, -alpha);
        next_v();
    }

    const UnitVector& v() const { return v_; }
    double alpha = 0, beta = 0;

private:
    void product(bool transposed, UnitVector& y, const UnitVector& x, double kept) const {
        if (transposed)
            multiply_transposed(y.entries, op_, x.entries, x.scale, kept * y.scale);
        else
            multiply(y.entries, op_, x.entries, x.scale, kept * y.scale);
    }

    void next_v() {
        beta = u_.normalise();
        if (beta == 0) return;
        product(!transposed_, v_, u_, -beta);
        alpha = v_.normalise();
    }

    UnitVector u_, v_;
    const linop& op_;
    bool transposed_;
};

// The norm of x, from one more rotation in each step that turns the upper bidiagonal factor into a lower one.
class SolutionNorm {
public:
    double next(double rho, double theta, double phi) {
        const double pending = c_ * rho, right_side = phi - s_ * rho * z_, gamma = length(pending, theta);
        const double estimate = length(settled_, right_side / pending);
        c_ = pending / gamma;
        s_ = theta / gamma;
        z_ = right_side / gamma;
        settled_ = length(settled_, z_);
        return estimate;
    }
    double settled() const { return settled_; }  // without the last entry

private:
    double c_ = -1, s_ = 0, z_ = 0, settled_ = 0;
};

class Lsqr {
public:
    // The work vector holds zeros for v and w, and then b.
    Lsqr(const linop& op, bool transposed, vec& x, const vec& work, const LsqrOptions& options, LsqrResults& results)
        : x_(x),
          options_(options),
          out_(results),
          process_(op, transposed, part(work, 2 * x.n, work.n - 2 * x.n), part(work, 0, x.n)),
          w_(part(work, x.n, x.n)) {
        for_each_index(x.n, [x = x.v, w = w_.v, v = process_.v()](size_t i) {
            x[i] = 0;
            w[i] = v.scale * v.entries.v[i];
        });
        out_ = {
            0, 0, b_norm_, b_norm_, 0, 0, process_.alpha * b_norm_, 0, out_.var ? zero_vec(x.n).release() : nullptr};
    }

    void run() {
        if (process_.alpha == 0) {
            if (options_.printing) std::puts(own_term_msg[0]);
            return;
        }
        if (options_.printing) {
            std::puts("   Itn      x(1)       r1norm     r2norm  Compatible   LS      Norm A   Cond A ");
            print_step(1, process_.alpha / b_norm_);
            std::printf(" \n");
        }
        while (out_.itn < options_.itnlim && out_.istop == 0) {
            step();
            judge();
        }
        if (options_.printing) print_summary();
    }

private:
    void step() {
        ++out_.itn;
        const double old_alpha = process_.alpha, damp = options_.damp;
        process_.step();
        const double alpha = process_.alpha, beta = process_.beta;
        out_.anorm = length(out_.anorm, length(length(old_alpha, beta), damp));

        // One rotation eliminates the damping, a second the entry below the diagonal.
        const double damped = length(rho_bar_, damp);
        if (damp != 0) damping_residual_ = length(damping_residual_, damp / damped * phi_bar_);
        phi_bar_ *= rho_bar_ / damped;
        const double rho = length(damped, beta), c = damped / rho, s = beta / rho;
        const double theta = s * alpha, phi = c * phi_bar_;
        rho_bar_ = -c * alpha;
        phi_bar_ *= s;

        if (out_.var)
            for_each_index(x_.n,
                           [var = out_.var->v, w = w_.v, rho](size_t i) { var[i] += squared_modulus(w[i] / rho); });
        const double w_squares =
            sum_of(x_.n, [x = x_.v, w = w_.v, v = process_.v(), step = phi / rho, kept = -theta / rho](size_t i) {
                const double direction = std::exchange(w[i], v.scale * v.entries.v[i] + kept * w[i]);
                x[i] += step * direction;
                return direction * direction;
            });
        inverse_norm_ = length(inverse_norm_, std::sqrt(w_squares) / rho);

        out_.xnorm = x_norm_.next(rho, theta, phi);
        out_.acond = out_.anorm * inverse_norm_;
        out_.arnorm = alpha * std::abs(s * phi);
        out_.r2norm = length(phi_bar_, damping_residual_);
        gradient_ = alpha / out_.anorm * std::abs(s * phi / out_.r2norm);
        const double r1_square = squared_modulus(out_.r2norm) - squared_modulus(damp * x_norm_.settled());
        out_.r1norm = damp == 0 ? out_.r2norm : std::copysign(std::sqrt(std::abs(r1_square)), r1_square);
    }

    void judge() {
        const double scale = out_.anorm * out_.xnorm / b_norm_;
        const double residual = out_.r2norm / b_norm_, residual_bound = options_.btol + options_.atol * scale;
        const double regularity = 1 / out_.acond, regularity_bound = options_.conlim > 0 ? 1 / options_.conlim : 0;
        const bool reasons[] = {
            residual <= residual_bound,      gradient_ <= options_.atol, regularity <= regularity_bound,
            1 + residual / (1 + scale) <= 1, 1 + gradient_ <= 1,         1 + regularity <= 1,
            out_.itn >= options_.itnlim};
        if (const bool* first = std::ranges::find(reasons, true); first != std::end(reasons))
            out_.istop = 1 + (first - reasons);

        const bool near_end = regularity <= 2 * regularity_bound || gradient_ <= 10 * options_.atol ||
                              residual <= 10 * residual_bound || out_.istop != 0 || out_.itn >= options_.itnlim - 10;
        if (options_.printing && (out_.itn <= 10 || x_.n <= 40 || out_.itn % 10 == 0 || near_end)) {
            print_step(residual, gradient_);
            std::printf(" %8.1e %8.1e \n", out_.anorm, out_.acond);
        }
    }

    void print_step(double residual, double gradient) const {
        std::printf("%6d %12.5e %10.3e %10.3e  %8.1e %8.1e", out_.itn, x_.v[0], out_.r1norm, out_.r2norm, residual,
                    gradient);
    }

    void print_summary() const {
        std::printf("LSQR finished\n%s\n\n", own_term_msg[out_.istop]);
        std::printf("istop =%8d   r1norm =%8.1e    anorm =%8.1e   arnorm =%8.1e\n", out_.istop, out_.r1norm, out_.anorm,
                    out_.arnorm);
        std::printf("itn   =%8d   r2norm =%8.1e    acond =%8.1e   xnorm  =%8.1e\n", out_.itn, out_.r2norm, out_.acond,
                    out_.xnorm);
        std::printf("\nSolution: ");
        print(x_);
    }

    vec& x_;
    const LsqrOptions& options_;
    LsqrResults& out_;
    Bidiagonalization process_;
    const double b_norm_ = process_.beta;
    vec w_;  // the next direction of x
    double rho_bar_ = process_.alpha, phi_bar_ = b_norm_;
    double damping_residual_ = 0, inverse_norm_ = 0;
    double gradient_ = 0;  // arnorm / (anorm r2norm), none of whose products need fit a double
    SolutionNorm x_norm_;
};

void print_heading(const linop& op, bool transposed, const LsqrOptions& options, bool variance) {
    std::printf("LSQR            Least-squares solution of %sx = b\n", transposed ? "A'" : " A");
    std::printf("The matrix A has %8d rows  and %8d cols\n", op.m, op.n);
    std::printf("damp = %20.14e    wantvar = %8d\n", options.damp, variance);
    std::printf("atol = %8.2e                 conlim = %8.2e\n", options.atol, options.conlim);
    std::printf("btol = %8.2e                 itnlim = %8d\n", options.btol, options.itnlim);
}

}  // namespace

void least_squares(const linop& op, bool transposed, vec& x, const vec& b, const LsqrOptions& options,
                   LsqrResults& results, LsqrWorkspace& workspace) {
    const NoTraps quiet;
    here.require(!x.is_complex && !b.is_complex, "b->is_complex == 0");
    if (options.printing) print_heading(op, transposed, options, results.var);
    Scratch<double>& work = workspace.values;
    work.assign(2 * size_t(x.n), 0);
    work.insert(work.end(), b.v, b.v + b.n);
    Lsqr(op, transposed, x, borrow(work.data(), checked_count(work.size())), options, results).run();
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

LsqrOptions* lsqr_init(LsqrOptions** param, LsqrResults** output) {
    constexpr LsqrOptions defaults{.damp = 0, .atol = 1e-8, .btol = 1e-8, .conlim = 0, .itnlim = 50, .printing = 1};
    *output = new_zeros<LsqrResults>(1);
    return *param = new_copy(&defaults, 1);
}

void lsqr_free(LsqrOptions* param, LsqrResults* output) {
    if (output) discard(output->var);
    std::free(output);
    std::free(param);
}

void lsqr(const smat* A, int trans, vec* x, const vec* b, const LsqrOptions* param, LsqrResults* output) {
    LsqrWorkspace workspace;
    least_squares(as_operator(*A), trans, *x, *b, *param, *output, workspace);
}
