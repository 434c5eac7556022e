// Supernodes by merging: going up the elimination tree, a column takes in the supernodes of its children as long as
// that stores few zeros. A supernode is thus a connected piece of the tree, and the rows below its square are those of
// its top column.
#include "analysis/supernodes.hpp"

#include <numeric>

#include <algorithm>
#include <utility>

#include "analysis/shape.hpp"

namespace veldris {
namespace {

class Merger {
public:
    Merger(const OrderedGraph& graph, const EliminationOrder& order)
        : order_(order),
          n_(graph.size()),
          parent_(elimination_tree(graph)),
          count_(column_counts(graph, parent_)),
          pieces_(n_),
          merged_(n_),
          paired_(order.paired) {
        // A structurally singular matrix may have pairs that no entry couples.
        for (int j = 0; j < n_; ++j) paired_[j] &= parent_[j] == j + 1;
    }

    Partition merge(Array<Supernode>& supernodes, int64_t& counted_entries) && {
        counted_entries = std::accumulate(count_.begin(), count_.end(), int64_t(0));
        for (int j = 0; j < n_; ++j) {
            if (j >= order_.fixed_from)
                take_predecessors(j);
            else
                take_children(j);
        }
        Array<int> home = list_pieces(supernodes);
        return {Array<int>(n_), std::move(home), std::move(paired_)};
    }

private:
    // What has been merged into a column so far.
    struct Piece {
        int columns = 1;
        int first_child = -1, next_sibling = -1;
        float zeros = 0;
    };

    double zeros_added(int child, int j) const {
        return double(pieces_[child].columns) * (pieces_[j].columns + count_[j] - count_[child]);
    }

    bool may_take(int child, int j) const {
        if (order_.run_of(child) != order_.run_of(j)) return false;
        const double added = zeros_added(child, j);
        if (added == 0) return true;
        if (j >= order_.fences.back()) return false;  // the caller sees the pattern of the Schur block
        if (added <= shape::zeros_worth_a_supernode(count_[child] - 1)) return true;
        const int columns = pieces_[child].columns + pieces_[j].columns;
        const double entries = columns * (count_[j] + (columns - 1) / 2.0);
        return pieces_[child].zeros + pieces_[j].zeros + added <= shape::harmless_zeros * entries;
    }

    void take(int child, int j) {
        pieces_[j].zeros += pieces_[child].zeros + float(zeros_added(child, j));
        pieces_[j].columns += pieces_[child].columns;
        merged_[child] = true;
    }

    // The first column of a pair leaves its children to the second, which knows the rows of both.
    void take_children(int j) {
        if (paired_[j]) return take(j, j + 1);
        children_.clear();
        for (int c = pieces_[j].first_child; c >= 0; c = pieces_[c].next_sibling) children_.push_back(c);
        if (children_.size() > 1)
            std::ranges::sort(children_, std::greater{}, [&](int c) { return std::pair(count_[c], c); });
        for (int c : children_)
            if (may_take(c, j)) take(c, j);
        if (const int p = parent_[j]; p < n_)
            pieces_[j].next_sibling = std::exchange(pieces_[p + paired_[p]].first_child, j);
    }

    // Where no column may move, only the piece that ends just before this one can join it.
    void take_predecessors(int j) {
        for (int c = j - 1; c >= 0 && parent_[c] <= j && may_take(c, j); c = j - pieces_[j].columns) take(c, j);
    }

    // The pieces in the order of their top columns. Returns the piece of each column.
    Array<int> list_pieces(Array<Supernode>& supernodes) const {
        const int count = int(std::ranges::count(merged_, 0));
        supernodes.resize(count);
        Array<int> home(n_);
        for (int j = n_ - 1, k = count; j >= 0; --j) {
            const int above = parent_[j] < n_ ? home[parent_[j]] : count;
            home[j] = merged_[j] ? above : --k;
            if (merged_[j]) continue;
            Supernode& node = supernodes[k];
            node.columns = pieces_[j].columns;
            node.rows = node.columns + count_[j] - 1;
            node.parent = above;
        }
        return home;
    }

    const EliminationOrder& order_;
    const int n_;
    const Array<int> parent_, count_;
    Array<Piece> pieces_;
    Array<char> merged_, paired_;
    Array<int> children_;
};

Array<int> postorder_of_supernodes(const Array<Supernode>& supernodes) {
    Array<int> parent(supernodes.size());
    std::ranges::transform(supernodes, parent.begin(), &Supernode::parent);
    return postorder_of(parent);
}

void number_positions(Array<Supernode>& supernodes) {
    int position = 0;
    for (Supernode& node : supernodes) node.first = std::exchange(position, position + node.columns);
}

// New numbers that follow the postorder inside each run whose columns may move; one more for the parent of the roots.
Array<int> numbers_in_postorder(const Array<Supernode>& supernodes, std::span<const int> postorder,
                                const EliminationOrder& order) {
    const int count = int(supernodes.size());
    Array<int> next(order.runs());
    for (int k = count - 1; k >= 0; --k) next[order.run_of(supernodes[k].first)] = k;
    Array<int> number(size_t(count) + 1, count);
    for (int k : postorder)
        number[k] = supernodes[k].first >= order.fixed_from ? k : next[order.run_of(supernodes[k].first)]++;
    return number;
}

}  // namespace

Partition find_supernodes(const OrderedGraph& graph, const EliminationOrder& order, Analysis& analysis) {
    Array<Supernode> pieces;
    Partition partition = Merger(graph, order).merge(pieces, analysis.counted_entries);
    number_positions(pieces);
    analysis.postorder = postorder_of_supernodes(pieces);
    const Array<int> number = numbers_in_postorder(pieces, analysis.postorder, order);

    Array<Supernode>& supernodes = analysis.supernodes;
    supernodes.resize(pieces.size());
    for (size_t k = 0; k < pieces.size(); ++k) {
        supernodes[number[k]] = pieces[k];
        supernodes[number[k]].parent = number[pieces[k].parent];
        analysis.postorder[k] = number[analysis.postorder[k]];
    }
    number_positions(supernodes);

    Array<int> next(supernodes.size());
    std::ranges::transform(supernodes, next.begin(), &Supernode::first);
    analysis.supernode_of.resize(analysis.n);
    for (int j = 0; j < analysis.n; ++j) {
        const int k = partition.home[j] = number[partition.home[j]], position = next[k]++;
        partition.column_at[position] = j;
        analysis.supernode_of[position] = k;
    }
    return partition;
}

}  // namespace veldris
