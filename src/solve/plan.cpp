#include "solve/plan.hpp"

#include <algorithm>
#include <climits>
#include <numeric>
#include <utility>

namespace veldris {
namespace {

// Costs count entries of the factor that one sweep reads in the same time.
constexpr double least_parallel_cost = 250'000;  // below it, waking a team takes longer than the solve
constexpr double least_task_cost = 12'000;
constexpr double handover_cost = 4'000;  // from one thread to the next
constexpr double least_speedup = 1.7;    // long thin meshes with less are slower on eight threads than on one
constexpr int subtrees_wanted = 64;
constexpr int strip_rows = 96;  // at least, in the square

double cost_of(int rows, int columns) { return double(rows) * (columns + 3) + 8. * columns + 24; }
double cost_of(const Supernode& s) { return cost_of(s.rows, s.columns) - 0.5 * s.columns * s.columns; }

class Planner {
public:
    Planner(const Analysis& analysis, SolvePlan& plan) : a_(analysis), plan_(plan) {}

    void make() {
        list_supernodes();
        if (a_.scheme == Scheme::out_of_core) return plan_by_stretches();
        if (plan_.cost >= least_parallel_cost && plan_for_threads()) return;
        plan_.tasks = {{0, first_marked_}, {first_marked_, int(plan_.supernodes.size())}};
        plan_.first_marked_task = 1;
        plan_.work_rows = a_.n;
    }

private:
    const Supernode& supernode(int k) const { return a_.supernodes[plan_.supernodes[k]]; }
    bool is_marked(const Supernode& s) const { return s.first >= a_.n - a_.marked_rows; }

    void list_supernodes() {
        plan_.supernodes.reserve(a_.supernodes.size());
        plan_.unblocked_width = a_.n;
        const auto list = [&](bool marked) {
            for (int k : a_.postorder) {
                const Supernode& s = a_.supernodes[k];
                if (a_.in_schur_block(s) || is_marked(s) != marked) continue;
                plan_.supernodes.push_back(k);
                plan_.cost += cost_of(s);
                if (a_.pivot_block_end[s.first] < s.end())
                    plan_.unblocked_width = std::min(plan_.unblocked_width, s.columns - 1);
            }
        };
        list(false);
        first_marked_ = int(plan_.supernodes.size());
        if (a_.marked > 0) list(true);
        if (!a_.stretches.empty()) std::iota(plan_.supernodes.begin(), plan_.supernodes.end(), 0);
    }

    void plan_by_stretches() {
        for (const Stretch& stretch : a_.stretches) plan_.tasks.push_back({stretch.begin, stretch.end});
        plan_.work_rows = a_.n;
    }

    // Leaves the plan as it was if the tree is too much of a chain.
    bool plan_for_threads() {
        const int count = int(plan_.supernodes.size());
        if (a_.stretches.empty()) cut(0, first_marked_);
        for (const Stretch& stretch : a_.stretches) cut(stretch.begin, stretch.end);
        plan_.first_marked_task = int(plan_.tasks.size());
        cut(first_marked_, count);
        if (a_.schur > 0) add_task({count, count}, 0);  // only receives
        assign_owners();
        if (address_outboxes()) {
            sort_parcels();
            plan_.speedup = speedup_from(0);
            plan_.marked_speedup = speedup_from(plan_.first_marked_task);
        }
        if (plan_.speedup == 1 && plan_.marked_speedup == 1) {
            plan_.owner = plan_.addressee = Array<int>();
            plan_.parcels = Array<Parcel>();
            return false;
        }
        place_rows();
        order_tasks();
        return true;
    }

    void add_task(const SolveTask& task, double cost) {
        plan_.tasks.push_back(task);
        costs_.push_back(cost);
    }

    // By supernode, and 0 outside the forest [begin, end) of the list.
    Array<double> costs_of_subtrees(int begin, int end) const {
        Array<double> costs(a_.supernodes.size() + 1);
        for (int k = begin; k < end; ++k) costs[plan_.supernodes[k]] = cost_of(supernode(k));
        for (int k = begin; k < end; ++k)
            if (double& above = costs[supernode(k).parent]; above > 0) above += costs[plan_.supernodes[k]];
        return costs;
    }

    // Cuts the forest [begin, end) of the list into tasks. Light subtrees stay whole and join their neighbours. Above
    // them, large supernodes fall into strips, and small ones join the run before them as long as that is short: a
    // run starts only when all its sources are there.
    void cut(int begin, int end) {
        const double grain = std::max(least_task_cost, plan_.cost / subtrees_wanted);
        const Array<double> subtrees = costs_of_subtrees(begin, end);
        const auto is_light = [&](int supernode) { return subtrees[supernode] > 0 && subtrees[supernode] <= grain; };

        enum class Run { none, subtrees, upper } run = Run::none;  // what the last task holds, if it may grow
        for (int k = begin, start = begin; k < end; ++k) {
            const int parent = supernode(k).parent;
            const bool light = is_light(plan_.supernodes[k]);
            if (light && is_light(parent)) continue;  // not the subtree's root yet
            const double cost = light ? subtrees[plan_.supernodes[k]] : cost_of(supernode(k));

            const auto joins_run = [&] {
                if (run == Run::none) return false;
                const double joined = costs_.back() + cost;
                if (light && run == Run::subtrees) return joined <= grain;
                return joined <= least_task_cost && (!light || parent == supernode(start - 1).parent);
            };
            if (!light && cost > 2 * least_task_cost) {
                cut_into_strips(k);
                run = Run::none;
            } else if (joins_run()) {
                plan_.tasks.back().last = k + 1;
                costs_.back() += cost;
                if (!light) run = Run::upper;
            } else {
                add_task({start, k + 1}, cost);
                run = light ? Run::subtrees : Run::upper;
            }
            start = k + 1;
        }
    }

    // In the square, whole pivot blocks. Below it the strips grow: the nearest rows are wanted first.
    void cut_into_strips(int k) {
        const Supernode& s = supernode(k);
        for (int top = 0, bottom = 0; top < s.columns; top = bottom) {
            while (bottom < std::min(top + strip_rows, s.columns))
                bottom = a_.pivot_block_end[s.first + bottom] - s.first;
            add_task({k, k + 1, top, bottom}, cost_of(bottom - top, (top + bottom) / 2));
        }
        const int least = std::max(strip_rows, int(least_task_cost / cost_of(8, s.columns)) * 8);
        for (int top = s.columns, bottom; top < s.rows; top = bottom) {
            bottom = std::min(s.rows, top + std::clamp(top - s.columns, least, 4 * least));
            add_task({k, k + 1, top, bottom}, cost_of(bottom - top, s.columns));
        }
    }

    // Calls use(s, top, bottom) for the rows of the blocks that a task multiplies.
    template <class Use>
    void each_part(const SolveTask& task, Use use) const {
        for (int k = task.first; k < task.last; ++k)
            use(supernode(k), task.top, task.is_strip() ? task.bottom : supernode(k).rows);
    }

    void assign_owners() {
        const int count = int(plan_.tasks.size());
        plan_.owner.assign(a_.n, count - 1);  // that of the Schur block
        for (int t = 0; t < count; ++t)
            each_part(plan_.tasks[t], [&](const Supernode& s, int top, int bottom) {
                for (int j = top; j < std::min(bottom, s.columns); ++j) plan_.owner[s.first + j] = t;
            });
    }

    // False if the work vector gets too long to be counted.
    bool address_outboxes() {
        Array<int>& rows = plan_.addressee;
        Array<int> listed_by(a_.n, -1);
        for (int t = 0; t < int(plan_.tasks.size()); ++t) {
            const size_t start = rows.size();
            each_part(plan_.tasks[t], [&](const Supernode& s, int top, int bottom) {
                const auto list = a_.rows_of(s);
                top = std::max(top, s.columns);
                if (top >= bottom || plan_.owner[list[top]] == t) return;  // its parent has all its foreign rows
                for (int i = top; i < bottom; ++i)
                    if (std::exchange(listed_by[list[i]], t) != t) rows.push_back(list[i]);
            });
            if (rows.size() > size_t(INT_MAX - a_.n)) return false;
            if (!std::is_sorted(rows.begin() + start, rows.end())) std::sort(rows.begin() + start, rows.end());
            plan_.tasks[t].outbox = a_.n + int(start);
            plan_.tasks[t].outbox_end = plan_.work_rows = a_.n + int(rows.size());
        }
        rows.shrink_to_fit();
        return true;
    }

    int receiver(int row) const { return plan_.owner[plan_.addressee[row - a_.n]]; }

    void sort_parcels() {
        Array<Parcel>& parcels = plan_.parcels;
        for (int t = 0; t < int(plan_.tasks.size()); ++t)
            for (int begin = plan_.tasks[t].outbox, end = begin; begin < plan_.tasks[t].outbox_end; begin = end) {
                while (end < plan_.tasks[t].outbox_end && receiver(end) == receiver(begin)) ++end;
                parcels.push_back({t, begin, end});
            }
        std::ranges::sort(parcels, {}, [&](const Parcel& p) { return std::pair(receiver(p.begin), p.begin); });
        for (int t = 0, k = 0; t < int(plan_.tasks.size()); ++t) {
            plan_.tasks[t].parcels = k;
            while (k < int(parcels.size()) && receiver(parcels[k].begin) == t) ++k;
            plan_.tasks[t].parcels_end = k;
        }
    }

    // When each task from `first` on would end, forward, with any number of threads.
    template <class Duration>
    Array<double> ends(int first, Duration duration) const {
        Array<double> end(plan_.tasks.size());
        for (int t = first; t < int(end.size()); ++t) {
            const SolveTask& task = plan_.tasks[t];
            if (task.top > 0) {
                const Supernode& s = supernode(task.first);
                end[t] = end[plan_.owner[s.first + std::min(task.top, s.columns) - 1]];
            }
            for (int k = task.parcels; k < task.parcels_end; ++k)
                end[t] = std::max(end[t], end[plan_.parcels[k].source]);
            end[t] += duration(t);
        }
        return end;
    }

    double speedup_from(int first) const {
        const double total = std::accumulate(costs_.begin() + first, costs_.end(), 0.);
        if (total < least_parallel_cost) return 1;
        const double longest = std::ranges::max(ends(first, [&](int t) {
            const SolveTask& task = plan_.tasks[t];  // a strip has done most of its work when its last source ends
            const double rest = task.is_strip() ? cost_of(task.bottom - task.top, strip_rows) : costs_[t];
            return std::min(costs_[t], rest) + handover_cost;
        }));
        return total < least_speedup * longest ? 1 : total / longest;
    }

    void place_rows() {
        plan_.places = a_.row_lists;
        Array<int> place(a_.n);
        for (int t = 0; t < int(plan_.tasks.size()); ++t) {
            const SolveTask& task = plan_.tasks[t];
            for (int row = task.outbox; row < task.outbox_end; ++row) place[plan_.addressee[row - a_.n]] = row;
            each_part(task, [&](const Supernode& s, int top, int bottom) {
                int* rows = &plan_.places[s.list];  // the foreign ones come last
                for (int i = bottom - 1; i >= top && plan_.owner[rows[i]] != t; --i) rows[i] = place[rows[i]];
            });
        }
    }

    // By levels, so that threads next to each other in the order seldom wait for each other; the largest first.
    void order_tasks() {
        const Array<double> level = ends(0, [](int) { return 1; });
        const auto sorted = [&](int direction) {
            Array<int> order(level.size());
            std::iota(order.begin(), order.end(), 0);
            std::ranges::sort(order, {}, [&](int t) {
                return std::tuple(direction * level[t], plan_.tasks[t].is_strip() ? 0 : -costs_[t], t);
            });
            return order;
        };
        plan_.forward_order = sorted(1);
        plan_.backward_order = sorted(-1);
    }

    const Analysis& a_;
    SolvePlan& plan_;
    int first_marked_ = 0;  // in the list of supernodes
    Array<double> costs_;   // by task
};

}  // namespace

SolvePlan plan_solves(const Analysis& analysis) {
    SolvePlan plan;
    Planner(analysis, plan).make();
    if (!analysis.matched_row.empty()) {
        plan.row_position.resize(analysis.n);
        for (int i = 0; i < analysis.n; ++i) plan.row_position[analysis.matched_row[i]] = analysis.invp[i];
    }
    plan.marks.assign(analysis.perm.end() - std::max(analysis.marked, 0), analysis.perm.end());
    std::ranges::sort(plan.marks);
    return plan;
}

}  // namespace veldris
