// Refinement in the manner of Fiduccia and Mattheyses, one side at a time: a pass lets separator vertices go over to
// one side, the most gainful first, and each pulls its neighbours on the other side into the separator. The pass goes
// on through losses, and then returns to the best separator that it has seen.
#include "ordering/dissection/separator.hpp"

#include <bit>

namespace veldris::dissection {
namespace {

// The patience of a pass is the number of moves without a gain after which it ends. It grows with the separator.
constexpr double patience_per_vertex = 2;
constexpr double least_patience = 10;
constexpr double most_patience = 300;
constexpr double hopeless = 1.5;  // times the best cost: a pass that also upsets the balance ends at once
constexpr int most_passes = 6;

// Vertices by gain, in a fixed number of stacks. Within a pass gains only rise, so a vertex is simply pushed again: its
// old entry comes up after it has moved. Last in, first out keeps a pass working on one stretch of the separator.
class GainQueue {
public:
    explicit GainQueue(int typical_step) : shift_(std::bit_width(unsigned(typical_step) / 8)), entries_(capacity_) {}

    void clear() {
        std::fill_n(head_.begin(), stacks, none);
        top_ = 0;
        count_ = 0;
    }

    void push(int v, int gain) {
        if (count_ == capacity_) enlarge();
        const int stack = std::clamp(gain >> shift_, -no_gain, stacks - 1 - no_gain) + no_gain;
        entries_[count_] = {v, head_[stack]};
        head_[stack] = count_++;
        top_ = std::max(top_, stack);
    }

    // Negative when there is none.
    int pop() {
        for (; head_[top_] == none; --top_)
            if (top_ == 0) return none;
        const Entry entry = entries_[head_[top_]];
        head_[top_] = entry.below;
        return entry.vertex;
    }

private:
    struct Entry {
        int vertex, below;
    };
    static constexpr int stacks = 128, no_gain = 104, none = -1;

    [[gnu::noinline]] void enlarge() {
        Uncleared<Entry> larger(capacity_ *= 2);
        std::copy_n(entries_.data(), count_, larger.data());
        entries_ = std::move(larger);
    }

    int shift_;  // gains are told apart down to a fraction of the average weight
    int top_ = 0, count_ = 0;
    int64_t capacity_ = 1024;
    std::array<int, stacks> head_;
    Uncleared<Entry> entries_;
};

class Refinement {
public:
    Refinement(const WeightedGraph& graph, Separator& separator, Balance balance)
        : graph_(graph),
          separator_(separator),
          balance_(balance),
          queue_(graph.total_weight / graph.size),
          gain_(graph.size),
          changes_(2 * size_t(graph.size)),
          neighbours_(graph.size) {}

    // Returns whether the cost fell.
    bool pass(Side to, int patience) {
        const Side from = opposite(to);
        Side* const side = separator_.side.data();
        queue_.clear();
        for (const int v : separator_.vertices) {
            int gain = graph_.weight[v];
            for (const int u : graph_.neighbours(v)) gain -= graph_.weight[u] & -int(side[u] == from);
            queue_.push(v, gain_[v] = gain);
        }
        SideWeights weight = separator_.weight;
        const double first_cost = balance_.cost(weight);
        double best_cost = first_cost;
        size_t kept = 0;
        changed_ = 0;
        for (int v, in_vain = 0; in_vain < patience && (v = queue_.pop()) >= 0;) {
            if (side[v] != middle) continue;
            move(v, to, weight);
            const double cost = balance_.cost(weight);
            ++in_vain;
            if (cost < best_cost) {
                best_cost = cost;
                separator_.weight = weight;
                kept = changed_;
                in_vain = 0;
            } else if (weight[to] > weight[from] && cost > hopeless * best_cost) {
                break;
            }
        }
        keep_changes(kept, from);
        return best_cost < first_cost;
    }

private:
    void move(int v, Side to, SideWeights& weight) {
        const Side from = opposite(to);
        Side* const side = separator_.side.data();
        side[v] = to;
        weight[to] += graph_.weight[v];
        weight[middle] -= graph_.weight[v];
        changes_[changed_++] = v;
        const size_t first_pulled = changed_;
        size_t end = changed_;
        for (const int u : graph_.neighbours(v)) {
            changes_[end] = u;
            end += side[u] == from;
        }
        changed_ = end;
        for (size_t k = first_pulled; k < end; ++k) {
            const int u = changes_[k];
            weight[from] -= graph_.weight[u];
            weight[middle] += graph_.weight[u];
            pull(u, from);
        }
    }

    void pull(int v, Side from) {
        Side* const side = separator_.side.data();
        const int own_weight = graph_.weight[v];
        int gain = own_weight, relieved = 0;
        side[v] = middle;
        for (const int u : graph_.neighbours(v)) {
            gain -= graph_.weight[u] & -int(side[u] == from);
            neighbours_[relieved] = u;
            relieved += side[u] == middle;
        }
        for (int k = 0; k < relieved; ++k) queue_.push(neighbours_[k], gain_[neighbours_[k]] += own_weight);
        queue_.push(v, gain_[v] = gain);
    }

    // Every change took a vertex one step along from -> middle -> to.
    void keep_changes(size_t kept, Side from) {
        Side* const side = separator_.side.data();
        for (size_t k = kept; k < changed_; ++k) side[changes_[k]] = side[changes_[k]] == middle ? from : middle;
        if (kept == 0) return;
        List<int>& vertices = separator_.vertices;
        vertices.insert(vertices.end(), &changes_[0], &changes_[kept]);
        size_t count = 0;
        for (const int v : vertices) {
            vertices[count] = v;
            count += side[v] == middle;
        }
        vertices.resize(count);
    }

    const WeightedGraph& graph_;
    Separator& separator_;
    Balance balance_;
    GainQueue queue_;
    Uncleared<int> gain_;     // of separator vertices: by how much the separator gets lighter if they move
    Uncleared<int> changes_;  // the vertices that changed sides in this pass
    size_t changed_ = 0;
    Uncleared<int> neighbours_;
};

}  // namespace

void refine(const WeightedGraph& graph, Separator& separator, Balance balance) {
    if (separator.vertices.empty()) return;
    const int patience =
        std::clamp<double>(patience_per_vertex * separator.vertices.size(), least_patience, most_patience);
    Refinement refinement(graph, separator, balance);
    Side to = separator.weight[left] < separator.weight[right] ? left : right;
    refinement.pass(to, patience);
    for (int pass = 1; pass < most_passes; ++pass)
        if (!refinement.pass(to = opposite(to), patience)) break;
}

Separator grow(const WeightedGraph& graph, int origin, Balance balance) {
    const int weight = graph.weight[origin];
    Separator separator{Uncleared<Side>(graph.size, right), {origin}, {0, graph.total_weight - weight, weight}};
    separator.side[origin] = middle;
    Refinement refinement(graph, separator, balance);
    refinement.pass(left, graph.size);
    refinement.pass(right, graph.size);
    return separator;
}

}  // namespace veldris::dissection
