#include "ordering/dissection/bisection.hpp"

#include <cmath>
#include <utility>

#include "ordering/dissection/coarsening.hpp"
#include "ordering/dissection/minimum_cut.hpp"

namespace veldris::dissection {
namespace {

// What is spent on a graph of more vertices than this:
constexpr int size_for_trials = 1000;       // several multilevel trials,
constexpr int size_for_more_trials = 8000;  // more of them,
constexpr int size_for_one_sweep = 1000;    // the levels from the first vertex,
constexpr int size_for_two_sweeps = 2000;   // and from the last,
constexpr int size_for_cuts = 2000;         // minimum cuts.

int trials_for(int n) { return n > size_for_more_trials ? 5 : n > size_for_trials ? 3 : 1; }
int origins_for(int n) { return n > size_for_trials ? 3 : 2; }  // of the separators grown at the bottom of a trial

// A trial stops coarsening here. Graphs without geometry lose their good separators if it goes on for too long.
int coarsest_size(int n) { return std::clamp(n / 100, 40, 120); }

constexpr double even_tolerance = 0.06;
constexpr double price_of_evenness = 1.1;  // in the cost of the separator

// The cube of the separator's weight over the entries of the graph compares the work of the factorization with ours.
constexpr double stake_for_more_cuts = 100;
constexpr int most_cuts = 3;
constexpr double promising_cut = 0.98;  // of the cost before it: another may follow
constexpr double useful_cuts = 0.995;   // likewise: the halves get cuts too

// With few neighbours a band grows slowly, and must be deeper to hold other separators.
int band_depth(const WeightedGraph& graph) { return graph.entries / graph.size < 8 ? 5 : 3; }

Separator project(const Separator& coarse, const Uncleared<int>& vertex_of, int n) {
    Separator fine{Uncleared<Side>(n), {}, coarse.weight};
    fine.vertices.reserve(8 * coarse.vertices.size());
    for (int v = 0; v < n; ++v)
        if ((fine.side[v] = coarse.side[vertex_of[v]]) == middle) fine.vertices.push_back(v);
    return fine;
}

// The level that makes the best separator.
Separator best_level(const WeightedGraph& graph, const Levels& levels, Balance balance) {
    SideWeights weight{0, graph.total_weight, 0}, best = weight;
    size_t chosen = 0;
    for (size_t level = 0; level + 1 < levels.start.size(); ++level) {
        weight[left] += std::exchange(weight[middle], 0);
        for (int k = levels.start[level]; k < levels.start[level + 1]; ++k)
            weight[middle] += graph.weight[levels.order[k]];
        weight[right] -= weight[middle];
        if (level == 0 || balance.cost(weight) < balance.cost(best)) {
            best = weight;
            chosen = level;
        }
    }
    const int* const first = levels.order.data() + levels.start[chosen];
    const int* const last = levels.order.data() + levels.start[chosen + 1];
    Separator separator{Uncleared<Side>(graph.size, right), List<int>(first, last), best};
    for (const int* v = levels.order.data(); v < last; ++v) separator.side[*v] = v < first ? left : middle;
    return separator;
}

// The empty separator. The heaviest component stays on the right.
Separator between_components(const WeightedGraph& graph, const Levels& levels) {
    const List<int>& start = levels.component_start;
    const int count = int(start.size()) - 1;
    List<int> weight(count);
    for (int c = 0; c < count; ++c)
        for (int k = start[c]; k < start[c + 1]; ++k) weight[c] += graph.weight[levels.order[k]];
    const int heaviest = int(std::ranges::max_element(weight) - weight.begin());
    Separator separator{Uncleared<Side>(graph.size, right), {}, {0, graph.total_weight, 0}};
    for (int c = 0; c < count && separator.weight[left] < separator.weight[right]; ++c) {
        if (c == heaviest) continue;
        for (int k = start[c]; k < start[c + 1]; ++k) separator.side[levels.order[k]] = left;
        separator.weight[left] += weight[c];
        separator.weight[right] -= weight[c];
    }
    return separator;
}

class Search {
public:
    Search(const Hierarchy& hierarchy, const Effort& effort, Trace& trace)
        : hierarchy_(hierarchy),
          graph_(hierarchy.front().graph),
          effort_(effort),
          trace_(trace),
          balance_(effort.balance),
          credit_(effort.credit) {}

    Bisection run(Worker worker) && {
        const WeightedGraph& coarsest = hierarchy_.back().graph;
        if (const Levels levels = search_from(coarsest, 0); levels.component_start.size() > 2)
            return {carried(between_components(coarsest, levels), last_layer(), 0), credit_};
        Separator best = best_start(worker);
        trace_.time(Activity::levels_and_cuts, [&] { smooth(best); });
        // Inherited edges hid that the graph is in pieces. A trial finds one of them; there may be thousands.
        if (best.vertices.empty()) best = between_components(graph_, search_from(graph_, 0));
        return {std::move(best), credit_};
    }

private:
    int last_layer() const { return int(hierarchy_.size()) - 1; }
    double cost(const Separator& separator) const { return balance_.cost(separator.weight); }

    // Of equally good ones the first.
    template <class Trial>
    Separator best_of(int count, bool shared, Worker worker, Trial trial) const {
        if (count == 1) return trial(0, worker);
        List<Separator> found(count);
        worker.for_each(count, shared, [&](int k, Worker helper) { found[k] = trial(k, helper); });
        return std::move(*std::ranges::min_element(found, {}, [&](const Separator& one) { return cost(one); }));
    }

    // The separator of a coarse graph on the next finer one, refined.
    Separator uncoarsened(const Separator& coarse, const Uncleared<int>& vertex_of, const WeightedGraph& graph) const {
        Separator separator = trace_.time(Activity::projection, [&] { return project(coarse, vertex_of, graph.size); });
        trace_.time(Activity::refinement, [&] { refine(graph, separator, balance_); });
        return separator;
    }

    // From one layer of the hierarchy to a finer one.
    Separator carried(Separator separator, int from, int to) const {
        while (from-- > to) {
            const Layer& layer = hierarchy_[from];
            separator = uncoarsened(separator, layer.coarse_vertex, layer.graph);
        }
        return separator;
    }

    Separator multilevel(const WeightedGraph& graph, uint32_t seed, Worker worker) const {
        const int coarsest = coarsest_size(graph_.size);
        const int heaviest = std::max(2, graph.total_weight / (coarsest / 2));
        trace_.coarse_graph(graph, coarsest, heaviest);
        if (graph.size > coarsest) {
            const Coarsening coarse = coarsen(graph, heaviest, seed, worker);
            if (coarse.graph.size <= 0.9 * graph.size) {
                const Separator rough = multilevel(coarse.graph, scramble(seed, 0), worker);
                return uncoarsened(rough, coarse.vertex_of, graph);
            }
        }
        Separator first = best_of(origins_for(graph_.size), false, worker, [&](int k, Worker) {
            return trace_.time(Activity::growing,
                               [&] { return grow(graph, pick(scramble(seed, k), graph.size), balance_); });
        });
        trace_.first_separator(first.weight[middle]);
        return first;
    }

    // The trials are compared on the first coarse layer; only the winner goes on to the graph itself.
    Separator from_coarse_layers(Worker worker) const {
        const int trials = std::max(effort_.trials, trials_for(graph_.size));
        const int meeting = std::min(last_layer(), 1);
        Separator best = best_of(trials, graph_.size > size_for_sharing, worker, [&](int k, Worker helper) {
            return carried(multilevel(hierarchy_.back().graph, scramble(effort_.seed, k), helper), last_layer(),
                           meeting);
        });
        return carried(std::move(best), meeting, 0);
    }

    Separator from_levels(int origin, Balance balance) const {
        Separator separator = trace_.time(Activity::levels_and_cuts,
                                          [&] { return best_level(graph_, search_from(graph_, origin), balance); });
        trace_.time(Activity::refinement, [&] { refine(graph_, separator, balance); });
        return separator;
    }

    // Where levels win the graph is regular, and a separator may lie anywhere at almost the same cost. Only there are
    // even halves insisted on.
    Separator best_start(Worker worker) {
        const int n = graph_.size;
        const int sweeps = credit_.levels > 0 ? (n > size_for_one_sweep) + (n > size_for_two_sweeps) : 0;
        if (sweeps == 0) return from_coarse_layers(worker);
        const Balance level_balance = effort_.even ? Balance{std::min(balance_.tolerance, even_tolerance)} : balance_;
        std::array<Separator, 3> found;
        worker.for_each(1 + sweeps, true, [&](int k, Worker helper) {
            found[k] = k == 0 ? from_coarse_layers(helper) : from_levels(k == 1 ? 0 : n - 1, level_balance);
        });
        Separator& level = sweeps == 2 && cost(found[2]) < cost(found[1]) ? found[2] : found[1];
        const double ratio = cost(level) / cost(found[0]);
        if (ratio >= (effort_.even ? price_of_evenness : 1)) {
            --credit_.levels;
            return std::move(found[0]);
        }
        credit_.levels = Credit::full;
        balance_ = level_balance;
        return std::move(level);
    }

    void smooth(Separator& separator) {
        if (graph_.size <= size_for_cuts || credit_.cuts <= 0 || separator.vertices.empty()) return;
        const double stake = std::pow(separator.weight[middle], 3) / graph_.entries, first_cost = cost(separator);
        for (int k = 0; k < (stake > stake_for_more_cuts ? most_cuts : 1); ++k) {
            const double before = cost(separator);
            move_to_minimum_cut(graph_, separator, balance_, band_depth(graph_));
            if (cost(separator) > promising_cut * before) break;
        }
        credit_.cuts = cost(separator) < useful_cuts * first_cost ? Credit::full : credit_.cuts - 1;
    }

    const Hierarchy& hierarchy_;
    const WeightedGraph& graph_;
    const Effort& effort_;
    Trace& trace_;
    Balance balance_;
    Credit credit_;
};

}  // namespace

Bisection bisect(const Hierarchy& hierarchy, const Effort& effort, Worker worker) {
    return Search(hierarchy, effort, worker.team.trace()).run(worker);
}

}  // namespace veldris::dissection
