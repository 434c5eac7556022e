// Which supernodes hold a row: those on the paths of the tree from its earlier neighbours up to its own supernode.
// Walking these paths row after row yields every row list sorted, and each target's sources with it.
#include <algorithm>
#include <atomic>
#include <utility>

#include "analysis/distribute.hpp"
#include "analysis/shape.hpp"
#include "analysis/supernodes.hpp"

namespace veldris {
namespace {

class SourceWalk {
public:
    SourceWalk(const OrderedGraph& graph, const Partition& partition, const Array<Supernode>& supernodes)
        : graph_(graph), home_(partition.home), nodes_(supernodes.size()) {
        for (size_t k = 0; k < nodes_.size(); ++k) nodes_[k].parent = supernodes[k].parent;
    }

    // Calls use(source) for each other supernode that has a row for this column. Once for a column.
    template <class Use>
    void each_source(int column, Use use) {
        nodes_[home_[column]].last_column = column;
        for (int neighbour : graph_.earlier(column))
            for (int k = home_[neighbour]; nodes_[k].last_column != column; k = nodes_[k].parent) {
                nodes_[k].last_column = column;
                use(k);
            }
    }

private:
    struct Node {
        int parent, last_column = -1;
    };
    const OrderedGraph& graph_;
    const Array<int>& home_;
    Array<Node> nodes_;
};

// A column's key has one bit for each of the 64 largest sources. In the order of a Gray code, neighbouring keys differ
// in few bits, so that a source's product falls into few runs of columns.
class ColumnSorter {
public:
    ColumnSorter(const OrderedGraph& graph, Partition& partition, const Array<Supernode>& supernodes)
        : walk_(graph, partition, supernodes),
          partition_(partition),
          supernodes_(supernodes),
          tally_(supernodes.size()) {}

    void sort(const Supernode& target) {
        const std::span<int> columns(&partition_.column_at[target.first], target.columns);
        find_sources(columns);
        choose_bits(target.columns);
        keyed_.clear();
        for (size_t c = 0, k = 0; c < columns.size(); ++c) {
            const bool pair = partition_.paired[columns[c]];
            uint64_t key = 0;
            for (; k < ends_[c + pair]; ++k) key |= tally_[reaching_[k]];
            for (int shift = 1; shift < 64; shift *= 2) key ^= key >> shift;
            keyed_.emplace_back(~key, columns[c]);
            if (pair) keyed_.emplace_back(~key, columns[++c]);
        }
        std::ranges::sort(keyed_);
        for (size_t c = 0; c < columns.size(); ++c) columns[c] = keyed_[c].second;
        for (int source : sources_) tally_[source] = 0;
    }

private:
    void find_sources(std::span<const int> columns) {
        reaching_.clear(), ends_.clear(), sources_.clear();
        for (int column : columns) {
            walk_.each_source(column, [&](int source) {
                reaching_.push_back(source);
                if (tally_[source]++ == 0) sources_.push_back(source);
            });
            ends_.push_back(reaching_.size());
        }
    }

    void choose_bits(uint64_t columns) {
        keyed_.clear();
        for (int source : sources_)
            if (const uint64_t reached = std::exchange(tally_[source], 0); reached < columns)
                keyed_.emplace_back(reached * supernodes_[source].columns, source);
        const int bits = int(std::min<size_t>(64, keyed_.size()));
        std::ranges::nth_element(keyed_, keyed_.begin() + bits, std::greater{});
        std::sort(keyed_.begin(), keyed_.begin() + bits, std::greater{});
        for (int k = 0; k < bits; ++k) tally_[keyed_[k].second] = uint64_t(1) << (63 - k);
    }

    SourceWalk walk_;
    Partition& partition_;
    const Array<Supernode>& supernodes_;
    Array<uint64_t> tally_;  // by source: first the columns it reaches, then its bit
    Array<int> sources_;
    Array<int> reaching_;  // the sources of one column after the other
    Array<size_t> ends_;   // of each column's part of it
    Array<std::pair<uint64_t, int>> keyed_;
};

}  // namespace

void sort_columns(const OrderedGraph& graph, const Analysis& analysis, int fixed_from, int threads,
                  Partition& partition) {
    Array<int> wide;  // the roots, which take longest, first
    int64_t columns = 0;
    for (int k = int(analysis.supernodes.size()) - 1; k >= 0; --k)
        if (const Supernode& node = analysis.supernodes[k];
            node.columns >= shape::sorted_from && node.first < fixed_from)
            wide.push_back(k), columns += node.columns;
    if (wide.empty()) return;
    constexpr size_t batch = 8;
    std::atomic<size_t> next{0};
    in_parallel(columns > rows_of_a_piece ? threads : 1, [&](int) {
        ColumnSorter sorter(graph, partition, analysis.supernodes);
        for (size_t begin; (begin = next.fetch_add(batch, std::memory_order_relaxed)) < wide.size();)
            for (size_t k = begin; k < std::min(wide.size(), begin + batch); ++k)
                sorter.sort(analysis.supernodes[wide[k]]);
    });
}

void list_rows(const OrderedGraph& graph, const Partition& partition, Analysis& analysis) {
    const int count = int(analysis.supernodes.size());
    struct List {
        int* rows;
        int filled, last_target;
    };
    Array<List> lists(count);
    int64_t total = 0;
    for (Supernode& node : analysis.supernodes) node.list = std::exchange(total, total + node.rows);
    analysis.row_lists.resize(total);
    analysis.update_start.resize(size_t(count) + 1);
    Array<Update>& updates = analysis.updates;
    updates.reserve(4 * size_t(count));

    SourceWalk walk(graph, partition, analysis.supernodes);
    for (int target = 0; target < count; ++target) {
        const Supernode& node = analysis.supernodes[target];
        lists[target] = {&analysis.row_lists[node.list], node.columns, target};
        for (int position = node.first; position < node.end(); ++position) {
            lists[target].rows[position - node.first] = position;
            walk.each_source(partition.column_at[position], [&](int source) {
                List& list = lists[source];
                if (std::exchange(list.last_target, target) != target &&
                    !analysis.in_schur_block(analysis.supernodes[source]))
                    updates.push_back({source, list.filled, 0});
                list.rows[list.filled++] = position;
            });
        }
        const std::span own(updates.begin() + analysis.update_start[target], updates.end());
        for (Update& update : own) update.end = lists[update.source].filled;
        std::ranges::sort(own, {}, &Update::source);
        analysis.update_start[target + 1] = int64_t(updates.size());
    }
    updates.shrink_to_fit();
}

}  // namespace veldris
