// CG and CGS with the factor as preconditioner. Products and solves serve all columns at once; everything else goes by
// column. A column is measured by its last correction against the first solution, and left alone once that is small
// enough, so that a zero or exactly solved column cannot break the others down.
#include "solve/cgs.hpp"

#include <optional>

#include "solve/print_record.hpp"
#include "solve/refine.hpp"

namespace veldris {
namespace {

enum Status { converged = 0, diverged = -1, stagnated = -2, out_of_steps = -3, no_complex_cg = -999990 };
constexpr double largest_measure = 10000;
constexpr double room = 10;  // between the tolerance for corrections and that for the backward error

template <class V>
class Krylov {
public:
    Krylov(const System& system, const IterationOptions& options, SolveContext& solves, RefinementContext& context)
        : system_(system),
          options_(options),
          solves_(solves),
          product_{system.matrix, system.options.transposed, system.options.threads, &context.index},
          vectors_{system.matrix.pattern.n, system.options.threads},
          all_{vectors_.length * system.columns, system.options.threads},
          b_(static_cast<const V*>(system.b)),
          x_(static_cast<V*>(system.x)) {
        Ledger::book_as(Allocation::refinement);
        context.vectors.reserve((options.conjugate_gradients ? 3 : 6) * all_.length * sizeof(V));
        work_ = context.vectors.as<V>();
    }

    // One correction can be small by chance, so the residual has the last word. Against it, a new start decides.
    Iteration run() {
        const Iteration first = run_once();
        if (first.status != converged || residuals_are_small()) return first;
        Iteration second = run_once();
        second.steps += first.steps;
        if (second.status == converged && !residuals_are_small()) second.status = stagnated;
        return second;
    }

private:
    Iteration run_once() {
        V* r = block(0);
        product_.residual(b_, x_, r, system_.columns);
        columns_.assign(system_.columns, {});
        for (int j = 0; j < system_.columns; ++j) {
            columns_[j].offset = j * vectors_.length;
            columns_[j].size = vectors_.norm(x_ + columns_[j].offset);
            scale(columns_[j], 1 / columns_[j].unit(), r);
            scale(columns_[j], 1 / columns_[j].unit(), x_);
        }
        least_measure_ = std::numeric_limits<double>::infinity();
        const Iteration result = iterate();
        for (const Column& column : columns_) scale(column, column.unit(), x_);
        return result;
    }

    Iteration iterate() {
        if constexpr (!is_complex<V>)
            if (options_.conjugate_gradients) return conjugate_gradients();
        return conjugate_gradients_squared();
    }

    Iteration conjugate_gradients() {
        V *r = block(0), *z = block(1), *p = block(2), *w = z;
        all_.each([=](int64_t i) { p[i] = 0; });
        const double largest = std::ranges::max(columns_, {}, &Column::size).size;
        print("('[VELDRIS] cg-iteration:',2e12.3)", {options_.tolerance, largest});
        for (int steps = 2;; ++steps) {
            precondition(r, z);
            const double measure = measure_corrections(z);
            each_open_column([&](Column& column, int64_t at) {
                const V rho = vectors_.dot(z + at, r + at), beta = column.c.rho == V(0) ? 1 : rho / column.c.rho;
                column.c.rho = rho;
                vectors_.each([=](int64_t i) { p[at + i] = beta * p[at + i] + z[at + i]; });
            });
            product_.apply(p, w, system_.columns);
            bool broken = false;
            each_open_column([&](Column& column, int64_t at) {
                const bool advanced = advance_cg(vectors_, column.c.rho, std::numeric_limits<double>::epsilon(),
                                                 column.c.alpha, x_ + at, r + at, w + at, p + at);
                broken |= !advanced && !small_enough(column.measure);
            });
            close_finished_columns();
            print("('[VELDRIS] cg-iteration:',f4.0,e12.3)", {double(steps), measure});
            if (small_enough(measure)) return {converged, steps};
            if (broken) return {stagnated, steps};
            if (const auto reason = reason_to_end(measure, steps, steps >= options_.checkpoint))
                return {*reason, steps};
        }
    }

    Iteration conjugate_gradients_squared() {
        V *r = block(0), *shadow = block(1), *p = block(2), *q = block(3), *v = block(4), *t = block(5);
        precondition(r, r);
        const double start = measure_corrections(r);
        print("(' cgs-init:',f4.0,2(e12.3))", {0, start, options_.tolerance});
        each_open_column([&](Column& column, int64_t at) {
            if (small_enough(column.measure)) vectors_.each([&](int64_t i) { x_[at + i] += r[at + i]; });
        });
        close_finished_columns();
        if (small_enough(start)) return {converged, 1};

        all_.each([=](int64_t i) {
            shadow[i] = r[i];
            p[i] = q[i] = v[i] = 0;
        });
        for (int steps = 1;; ++steps) {
            CgsBreakdown breakdown = no_breakdown;
            auto half_step = [&](CgsBreakdown (CgsStep<V>::*half)() const) {
                each_open_column([&](Column& column, int64_t at) {
                    const CgsStep<V> step{vectors_, steps == 1, column.c, r + at, shadow + at,
                                          x_ + at,  q + at,     p + at,   v + at};
                    if (breakdown) return;
                    breakdown = (step.*half)();
                    if (!breakdown) return;
                    // The step before may have hit the solution: then nothing is left to divide by.
                    column.measure = relative(vectors_.norm(r + at), column);
                    if (!small_enough(column.measure)) return;
                    breakdown = no_breakdown;
                    column.open = false;
                });
            };
            half_step(&CgsStep<V>::direct);
            if (breakdown) return {breakdown, steps};
            apply_operator(p, v);
            half_step(&CgsStep<V>::advance);
            if (breakdown) return {breakdown, steps};

            const double measure = measure_corrections(v);
            print(is_complex<V> ? "(' cgs-iteration:',f4.0,e12.3)" : "('[VELDRIS] cgs-iteration:',f4.0,e12.3)",
                  {double(steps), measure});
            close_finished_columns();
            if (small_enough(measure)) return {converged, steps};
            if (const auto reason = reason_to_end(measure, steps, steps == options_.checkpoint))
                return {*reason, steps};
            apply_operator(v, t);
            all_.each([=](int64_t i) { r[i] -= t[i]; });
        }
    }

    // The measure sees everything through the factor. If that belongs to a very different matrix, the first solution
    // may be far too large or a correction far too small, and the measure is met without a solution.
    bool residuals_are_small() const {
        const double bound = room * std::max(options_.tolerance, std::numeric_limits<double>::epsilon());
        V* r = block(0);
        product_.residual(b_, x_, r, system_.columns);
        std::optional<double> largest_value;
        return std::ranges::all_of(columns_, [&](const Column& column) {
            const double excess = vectors_.norm(r + column.offset) / bound - vectors_.norm(b_ + column.offset);
            if (excess <= 0) return true;
            if (!largest_value) largest_value = largest_entry(system_.matrix);
            return excess <= *largest_value * vectors_.norm(x_ + column.offset);
        });
    }

    struct Column {
        int64_t offset = 0;
        double size = 0, measure = 0;
        bool open = true;
        CgsCoefficients<V> c{};

        // What brings a column of extreme units near 1 while it is iterated: else inner products leave the range.
        double unit() const {
            constexpr int ordinary = 100, most = 1000;  // powers of two
            if (size == 0 || !is_finite(size) || std::abs(std::ilogb(size)) <= ordinary) return 1;
            return std::ldexp(1, std::clamp(std::ilogb(size), -most, most));
        }
    };

    void scale(const Column& column, double factor, V* values) const {
        V* own = values + column.offset;
        if (factor != 1) vectors_.each([=](int64_t i) { own[i] *= factor; });
    }

    V* block(int k) const { return work_ + k * all_.length; }
    bool small_enough(double measure) const { return measure < options_.tolerance || measure == 0; }
    static double relative(double norm, const Column& column) {
        return norm == 0 ? 0 : norm / (column.size / column.unit());
    }

    void precondition(const V* from, V* to) {
        solve(system_.factorized, system_.options, from, to, system_.columns, solves_);
    }
    void apply_operator(const V* from, V* to) {
        product_.apply(from, to, system_.columns);
        precondition(to, to);
    }

    template <class Use>
    void each_open_column(Use use) {
        for (Column& column : columns_)
            if (column.open) use(column, column.offset);
    }
    void close_finished_columns() {
        each_open_column([&](Column& column, int64_t) { column.open = !small_enough(column.measure); });
    }

    // The largest one, or NaN.
    double measure_corrections(const V* corrections) {
        double largest = 0;
        each_open_column([&](Column& column, int64_t at) {
            column.measure = relative(vectors_.norm(corrections + at), column);
            if (column.measure > largest || std::isnan(column.measure)) largest = column.measure;
        });
        return largest;
    }

    std::optional<Status> reason_to_end(double measure, int steps, bool at_checkpoint) {
        if (!(measure <= largest_measure)) return diverged;
        least_measure_ = std::min(least_measure_, measure);
        if (at_checkpoint && least_measure_ > std::sqrt(options_.tolerance)) return stagnated;
        if (steps >= options_.step_limit) return out_of_steps;
        return std::nullopt;
    }

    void print(std::string_view format, std::initializer_list<double> values) const {
        if (system_.messages) print_record(format, values);
    }

    const System& system_;
    const IterationOptions& options_;
    SolveContext& solves_;
    const MatrixProduct product_;
    const Vectors vectors_, all_;  // one column; all of them
    const V* b_;
    V *x_, *work_;
    Array<Column> columns_;
    double least_measure_;
};

}  // namespace

Iteration iterate(const System& system, const IterationOptions& options, SolveContext& solves,
                  RefinementContext& context) {
    if (is_real(system.matrix.type)) return Krylov<double>(system, options, solves, context).run();
    if (options.conjugate_gradients) return {no_complex_cg, 0};
    return Krylov<Complex>(system, options, solves, context).run();
}

}  // namespace veldris
