// The driver of a solve. The right-hand sides go in groups as wide as a sweep; which columns form a group depends on
// their number alone. Threads either share the tasks of one group after the other, or take a whole group each.
// Out of core all groups go through a stretch while it is in memory.
#include "solve/solve.hpp"

#include <algorithm>
#include <cstdio>

#include "common/failure.hpp"
#include "common/team_size.hpp"
#include "factor/stretch_files.hpp"
#include "solve/crew.hpp"
#include "solve/sweep.hpp"
#include "solve/transfer.hpp"

namespace veldris {
namespace {

constexpr Failure no_root_of_d{Error::numerical, -1};

struct Stages {
    enum class Diagonal { none, whole, root };

    bool forward, backward;
    Diagonal diagonal;
    bool permuted_in, permuted_out;  // the columns are in the factor's order and scale
    bool condenses;                  // forward reduces the Schur rows and backward reads them; else they take no part

    bool any() const { return forward || backward || diagonal != Diagonal::none; }
};

Stages stages_of(int code, PivotRule rule) {
    using enum Stages::Diagonal;
    Stages stages{};
    switch (code) {
        case 0: stages = {true, true, whole, false, false, false}; break;
        case 1:
        case -1: stages = {true, false, none, false, true, true}; break;
        case -12: stages = {true, false, root, false, true, true}; break;
        case -2: stages = {false, false, whole, true, true, true}; break;
        case 2: stages = {false, true, whole, true, false, true}; break;
        case -3: stages = {false, true, none, true, false, true}; break;
        case -23: stages = {false, true, root, true, false, true}; break;
        default: stages.backward = !has_diagonal(rule), stages.forward = stages.backward && code < 0;
    }
    if (!has_diagonal(rule)) {
        stages.diagonal = none;
        stages.condenses = false;
    }
    return stages;
}

Sweeper sweeper_of(ValueKind kind, int sides) {
    return visit(kind, [&]<class K>(K) { return sweeper_for<typename K::factor>(sides); });
}

Complex pivot_at(const Factorized& system, int position) {
    return visit(system.factor.kind, [&]<class K>(K) {
        const Complex d = FactorView<typename K::factor>(system.factor, system.analysis.n).d.own[position];
        return K::conjugates ? d.real() : d;
    });
}

// How the threads of a call are used, and what memory that takes:
//
//     | finished sweeps by task | spare rows by thread | work vectors, each followed by room for the Schur rows |
struct Arrangement {
    int groups, threads;
    bool shares_groups;
    size_t finished_bytes, spare_bytes, vector_bytes;

    Arrangement(const Analysis& analysis, const SolvePlan& plan, int columns, int width, int most, bool marked_only) {
        constexpr double least_cost = 100'000;  // of all groups, for threads to be started
        const auto in_lines = [](size_t bytes) { return (bytes + 63) / 64 * 64; };
        groups = (columns - 1) / width + 1;
        threads = 1;
        shares_groups = true;
        if (most > 1) {
            const double in_tree = std::min(0.8 * most, marked_only ? plan.marked_speedup : plan.speedup);
            const double by_groups = groups * plan.cost < least_cost ? 1 : double(groups) / ((groups - 1) / most + 1);
            if (in_tree > 1 || by_groups > 1) threads = most;
            shares_groups = in_tree >= by_groups;
        }
        const size_t row = width * (is_real(analysis.type) ? sizeof(double) : sizeof(Complex));
        finished_bytes = in_lines(plan.tasks.size() * sizeof(int));
        spare_bytes = in_lines(analysis.widest_pivot_block * row);
        vector_bytes = in_lines((size_t(plan.work_rows) + analysis.schur) * row);
    }

    int vectors() const { return shares_groups ? 1 : std::min(groups, threads); }
    size_t spare_at(int slot) const { return finished_bytes + slot * spare_bytes; }
    size_t vector_at(int number) const { return spare_at(threads) + number * vector_bytes; }
    size_t bytes() const { return vector_at(vectors()); }
};

Transfer::Entries entries_of(const Analysis& analysis, int partial) {
    using enum Transfer::Entries;
    if (partial >= 2 && analysis.marked >= 0) return compact;
    if (partial == 1 && analysis.marked > 0) return marked;
    return all;
}

Transfer::Order order_of(bool permuted, bool as_rows) {
    return permuted ? Transfer::Order::factor : as_rows ? Transfer::Order::rows : Transfer::Order::columns;
}

class Solve {
public:
    Solve(const Factorized& system, const SolveOptions& options, const void* b, void* x, int columns)
        : system_(system),
          a_(system.analysis),
          plan_(system.plan),
          transposed_(options.transposed && is_lu(system.factor.rule)),
          stages_(stages_of(options.stage, system.factor.rule)),
          entries_(entries_of(a_, options.partial)),
          in_(system, order_of(stages_.permuted_in, !transposed_), entries_, stages_.any()),
          out_(system, order_of(stages_.permuted_out, transposed_), entries_, stages_.any()),
          first_task_(entries_ == Transfer::Entries::all ? 0 : plan_.first_marked_task),
          first_(entries_ == Transfer::Entries::all ? 0 : a_.n - a_.marked_rows),
          border_(a_.n - a_.schur),
          b_(static_cast<const double*>(b)),
          x_(static_cast<double*>(x)),
          columns_(columns),
          widest_(sweeper_of(system.factor.kind, columns)) {}

    void run(int threads, SolveContext& context) const {
        if (stages_.diagonal == Stages::Diagonal::root) check_roots();
        if (in_.count() == 0) return;
        if (system_.factor.in_files()) return run_out_of_core(threads, context);
        const Arrangement how(a_, plan_, columns_, widest_.width, threads, first_ > 0);
        context.work.reserve(how.bytes());
        const auto at = [&](size_t offset) { return context.work.as<double>() + offset / sizeof(double); };
        int* const finished = context.work.as<int>();

        if (how.threads == 1) {
            Worker alone;
            for (int k = 0; k < how.groups; ++k) solve_group(k, alone, at(how.vector_at(0)), at(how.spare_at(0)));
        } else if (how.shares_groups) {
            std::fill_n(finished, plan_.tasks.size(), 0);
            Crew crew;
            in_parallel(how.threads, [&](int slot) {
                Worker worker(crew);
                for (int k = 0; k < how.groups; ++k)
                    solve_group(k, worker, at(how.vector_at(0)), at(how.spare_at(slot)), finished);
            });
        } else {
            constexpr double seconds_per_cost = 2e-9;  // of both sweeps
            const ExpectedWork work(seconds_per_cost * plan_.cost * how.groups);
            std::atomic<int> next{0};
            in_parallel(how.threads, [&](int slot) {
                Worker alone;
                for (int k; slot < how.vectors() && (k = next++) < how.groups;)
                    solve_group(k, alone, at(how.vector_at(slot)), at(how.spare_at(slot)));
            });
        }
    }

private:
    void check_roots() const {
        if (first_ >= border_) return;
        if (system_.factor.rule == PivotRule::bunch_kaufman) {
            std::puts(" Not implemented! (ublkldlslvs1)");
            std::fflush(stdout);
            throw no_root_of_d;
        }
        for (int j = first_; j < border_ && system_.factor.kind != ValueKind::complex; ++j)
            if (!(pivot_at(system_, j).real() > 0)) throw no_root_of_d;
    }

    Sweeper sweeper_of_group(int number) const {
        return number == 0 ? widest_ : sweeper_of(system_.factor.kind, sides_of_group(number));
    }
    int sides_of_group(int number) const { return std::min(widest_.width, columns_ - number * widest_.width); }

    ColumnGroup column_group(int number, const Sweeper& sweeper, double* work) const {
        const int parts = is_real(a_.type) ? 1 : 2;
        const int64_t length = int64_t(entries_ == Transfer::Entries::compact ? a_.marked : a_.n) * parts;
        const int64_t start = number * widest_.width * length;
        return {b_ + start, x_ + start, length, sides_of_group(number), parts, work, sweeper.width};
    }

    // Such a factor is not Hermitian, and has neither marks nor a Schur block.
    void run_out_of_core(int threads, SolveContext& context) const {
        const Arrangement how(a_, plan_, columns_, widest_.width, 1, false);
        const size_t group_bytes = how.vector_bytes + how.spare_bytes;
        context.work.reserve(how.groups * group_bytes);
        const auto each_group = [&](auto step) {
            for_each_piece(threads, how.groups, 1, [&](int64_t number, int64_t) {
                double* const work = context.work.as<double>() + number * group_bytes / sizeof(double);
                const Sweeper sweeper = sweeper_of_group(int(number));
                step(column_group(int(number), sweeper, work), sweeper,
                     Sweep{system_, work, work + how.vector_bytes / sizeof(double), false});
            });
        };
        StretchReader reader(a_, system_.factor, threads);
        const auto sweep_stretch = [&](int k, bool forward) {
            const Excerpt values = reader.fetch(k);
            each_group([&](const ColumnGroup&, const Sweeper& sweeper, Sweep sweep) {
                sweep.values = values;
                (forward ? sweeper.forward : sweeper.backward)(sweep, k);
            });
        };
        const int stretches = int(a_.stretches.size());

        each_group([&](const ColumnGroup& group, const Sweeper&, const Sweep&) { in_.gather(group, 0, a_.n); });
        for (int k = 0; stages_.forward && k < stretches; ++k) sweep_stretch(k, true);
        each_group([&](const ColumnGroup& group, const Sweeper& sweeper, const Sweep& sweep) {
            if (stages_.diagonal == Stages::Diagonal::root) divide_by_roots(group, 0, a_.n);
            if (stages_.diagonal == Stages::Diagonal::whole) sweeper.divide(sweep, 0, a_.n);
        });
        for (int k = stretches - 1; stages_.backward && k >= 0; --k) sweep_stretch(k, false);
        each_group([&](const ColumnGroup& group, const Sweeper&, const Sweep&) { out_.scatter(group, 0, a_.n); });
    }

    // Every thread of a crew goes through this with its own worker.
    void solve_group(int number, Worker& worker, double* work, double* spare, int* finished = nullptr) const {
        const Sweeper sweeper = sweeper_of_group(number);
        const ColumnGroup group = column_group(number, sweeper, work);
        const auto each_piece = [&](int begin, int end, auto body) {
            worker.each_piece(begin, end, sweeper.width == 1 ? 4096 : 1024, body);
        };
        const auto clear = [&](int from, int to) { std::fill(group.row(from), group.row(to), 0.); };
        const auto conjugate_rows = [&](int from, int to) { conjugate(group, from, to); };
        const int left_out = stages_.condenses ? a_.n : std::max(first_, border_);
        const int aside = plan_.work_rows - border_;
        // L' x = y is solved as transpose(L) conj(x) = conj(y).
        const bool conjugates = stages_.backward && system_.factor.kind == ValueKind::hermitian;

        if (entries_ != Transfer::Entries::all) each_piece(first_, a_.n, clear);
        each_piece(0, in_.count(), [&](int from, int to) { in_.gather(group, from, to); });
        each_piece(left_out, a_.n,
                   [&](int from, int to) { std::copy(group.row(from), group.row(to), group.row(from + aside)); });

        Sweep sweep{system_, work, spare, transposed_, first_task_, {finished, 2 * number + 1}};
        if (stages_.forward) perform(worker, sweeper.forward, sweep, true);
        if (stages_.diagonal != Stages::Diagonal::none)
            each_piece(first_, border_, [&](int from, int to) {
                if (stages_.diagonal == Stages::Diagonal::root) return divide_by_roots(group, from, to);
                sweeper.divide(sweep, block_border(from), block_border(to));
            });
        each_piece(left_out, a_.n, clear);
        if (conjugates) each_piece(first_, a_.n, conjugate_rows);
        sweep.finished = {finished, 2 * number + 2};
        if (stages_.backward) perform(worker, sweeper.backward, sweep, false);
        if (conjugates) each_piece(first_, a_.n, conjugate_rows);

        each_piece(left_out, a_.n, [&](int from, int to) {
            std::copy(group.row(from + aside), group.row(to + aside), group.row(from));
        });
        if (entries_ == Transfer::Entries::marked)
            worker.each(group.sides, [&](int side) { fill_unmarked(group, side); });
        each_piece(0, out_.count(), [&](int from, int to) { out_.scatter(group, from, to); });
    }

    void perform(Worker& worker, void (*step)(const Sweep&, int), const Sweep& sweep, bool forward) const {
        const int count = int(plan_.tasks.size());
        const Array<int>& order = forward ? plan_.forward_order : plan_.backward_order;
        worker.each(count, [&](int k) {
            const int in_memory_order = forward ? k : count - 1 - k;
            const int task = worker.alone() ? in_memory_order : order[k];
            if (task >= sweep.first_task) step(sweep, task);
        });
    }

    // The first border of pivot blocks at or after a position.
    int block_border(int position) const { return position == 0 ? 0 : a_.pivot_block_end[position - 1]; }

    static void conjugate(const ColumnGroup& group, int from, int to) {
        for (double* row = group.row(from); row < group.row(to); row += 2 * group.width)
            for (int side = 0; side < group.width; ++side) row[group.width + side] = -row[group.width + side];
    }

    void divide_by_roots(const ColumnGroup& group, int from, int to) const {
        for (int j = from; j < to; ++j) {
            const Complex factor = 1. / std::sqrt(pivot_at(system_, j));
            for (double* y = group.row(j); y < group.row(j) + group.sides; ++y) {
                const Complex quotient = factor * Complex(*y, group.parts == 2 ? y[group.width] : 0);
                *y = quotient.real();
                if (group.parts == 2) y[group.width] = quotient.imag();
            }
        }
    }

    // The entries that a partial solve passes over come back as they were given; in another order, as zeros.
    void fill_unmarked(const ColumnGroup& group, int side) const {
        double* x = group.x + side * group.length;
        if (stages_.permuted_in != stages_.permuted_out)
            std::fill_n(x, group.length, 0.);
        else if (group.x != group.b)
            std::copy_n(group.b + side * group.length, group.length, x);
    }

    const Factorized& system_;
    const Analysis& a_;
    const SolvePlan& plan_;
    bool transposed_;
    Stages stages_;
    Transfer::Entries entries_;
    Transfer in_, out_;
    int first_task_;
    int first_, border_;  // the sweeps solve for the positions between these
    const double* b_;
    double* x_;
    int columns_;
    Sweeper widest_;
};

}  // namespace

void solve(const Factorized& system, const SolveOptions& options, const void* b, void* x, int columns,
           SolveContext& context) {
    if (columns > 0) Solve(system, options, b, x, columns).run(options.threads, context);
}

size_t solve_bytes(const Analysis& analysis, const SolvePlan& plan, int columns, int threads) {
    if (columns < 1) return 0;
    const int width = sweeper_of(is_real(analysis.type) ? ValueKind::real : ValueKind::complex, columns).width;
    return Arrangement(analysis, plan, columns, width, threads, false).bytes();
}

}  // namespace veldris
