// What all iterative methods share: the system, the stopping test, the watch for stagnation, and one way to end.
//
// A method divides only by what is `usable`; otherwise it stops with the last good iterate. Whatever way it stops, it
// goes through Run::finish.
//
// A method's own test is only a claim, which judge.hpp tells when to believe. So a method that has met it asks
// Run::resumes. After a false claim it starts anew from x, and its measure is scaled to agree with the true residual
// there. This goes on until the true residual meets the tolerance itself, while steps remain and it falls. Only the
// optimizer's hook is taken at its word.
#pragma once

#include <optional>

#include "ZEPH/corelib/solvers/judge.hpp"
#include "ZEPH/corelib/solvers/solvers.hpp"

namespace veldris::zeph {

template <class V>
bool usable(V divisor) {
    return divisor != V() && is_finite(divisor);
}

// Whether x can take the step alpha p. On a singular matrix the steps may grow without ever meeting an exact zero.
inline bool usable_step(double alpha, const vec& p) { return usable(alpha) && std::abs(alpha) * norm(p) < 1e300; }

inline void add_scaled(vec& y, double alpha, const vec& x) { axpby(y, alpha, x, 1.0, y); }  // y += alpha x

void log_start(const vec& x, const vec& r);

// One solve, from the check of its arguments to the results.
class Run {
    const NoTraps quiet_;  // values that overflow end the run, not the process

public:
    enum class Data { real, real_or_complex };
    Run(const Source& source, const Task& task, Data data = Data::real, const char* function = __builtin_FUNCTION());

    const Task& task;
    vec& x;
    const vec& b;
    const double b_norm;

    Owned<vec> zeros() const { return zeros_like(b); }
    void multiply(vec& y, const vec& v, double alpha = 1, double beta = 0) const;        // y = alpha A v + beta y
    void residual(vec& r) const { residual(r, x); }                                      // r = b - A x
    void residual(vec& r, const vec& of) const;                                          // r = b - A of
    double true_relres() const;                                                          // |b - A x| / |b|
    void precondition(vec& z, const vec& r) const { zeph::precondition(z, task.m, r); }  // z = inv(M) r

    // The norm that residuals are relative to: that of b unless a method sets another, and 1 in the place of 0.
    double reference() const { return reference_; }
    void set_reference(double norm) { reference_ = norm == 0 ? 1 : norm; }

    // The norm of the residual: at the start, after a step, and when it has been computed anew. A method that measures
    // inv(M) r also tells the start's |r|.
    void start(double norm) { start(norm, norm); }
    void start(double norm, double plain_norm);
    void step(double norm);
    void revise(double norm);

    int steps() const { return steps_; }
    double tolerance() const { return resumed() ? goal() / 10 : task.eps; }  // the two measures drift apart again
    double residual_norm() const { return norm_; }
    double relres() const { return relres_; }
    double rate() const { return rate_; }  // by which the last step changed it
    bool meets_criterion() const;
    bool solved() const { return norm_ == 0 || meets_criterion(); }  // with no residual left, no step can follow

    // After a claim: whether it is false and the method is to start anew from x, with a call of start().
    bool resumes();
    bool resumed() const { return resumed_from_ != nullptr; }

    // The optimizer's test, which replaces the criterion while it is set.
    static bool hooked() { return IpoptFunction != nullptr; }
    bool hook_stops(const vec& iterate, const vec& r, int step);

    // Keeps x as the best iterate if the last step has the least residual so far, and counts the steps since one had.
    void keep_if_best();
    double best_relres() const { return best_relres_; }
    bool stalls() const;  // that count exceeds max_no_improve
    // Whether max_no_improve of the last `window` steps left the residual nearly as it was. Call it after each step.
    bool crawls(size_t window);
    // Whether so many steps in a row have left the residual as it was but for rounding. SQMR never gets away from
    // there, whereas the residual of GMRES may rest until its last step.
    bool stands_still(int patience) const;

    void announce_criterion() const;
    void announce_patience() const;
    void log_step(const char* method, int step, void (*log)(const char*, ...) = log_statistics) const;
    double seconds() const { return timer_.seconds(); }

    // Fills x_best and the solver record.
    Result finish(int64_t count, bool converged);

private:
    static constexpr double no_best = 1e32;

    double relative_to_b(double norm) const { return norm / (b_norm == 0 ? 1 : b_norm); }
    double goal() const;  // for the true relative residual
    Judge judge() const;
    bool settle(bool claimed);
    bool give_up_after(int steps) const;
    void append_history();
    void write_history(double relres) const;  // of the last step

    const Source& source_;
    Timer timer_;
    std::optional<RepeatedProduct> matrix_;  // none with an operator
    double reference_, first_norm_ = 0, first_relres_ = 0, norm_ = 0, relres_ = 0, rate_ = 0;
    double best_relres_ = no_best;
    int steps_ = 0, steps_since_best_ = 0, steps_without_change_ = 0;
    Scratch<double> rates_;  // a ring
    bool hook_asked_ = false, stopped_by_hook_ = false;
    Owned<vec> resumed_from_;  // x after the last false claim
    double truth_at_resumption_ = HUGE_VAL;
    std::optional<double> final_truth_;  // the true relative residual of the last x
};

}  // namespace veldris::zeph
