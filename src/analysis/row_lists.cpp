// Which supernodes hold a row: those on the paths of the tree from its earlier neighbours up to its own supernode.
// Walking these paths row after row yields every row list sorted. Threads may walk in different subtrees at once.
#include <algorithm>
#include <atomic>
#include <utility>

#include "analysis/shape.hpp"
#include "analysis/supernodes.hpp"
#include "common/distribute.hpp"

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
        reaching_.clear();
        ends_.clear();
        sources_.clear();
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

// Calls use(k) for each supernode, after it has returned for all the descendants of k.
template <class Use>
void climb_tree(const Analysis& analysis, int threads, Use use) {
    const int count = int(analysis.supernodes.size());
    if (threads == 1 || analysis.n < 4 * rows_of_a_piece) {
        std::ranges::for_each(analysis.postorder, use);
        return;
    }
    const Array<int> columns =
        sums_of_subtrees(analysis.supernodes, [](const Supernode& node) { return node.columns; });
    const int most = analysis.n / threads;

    Array<int> top, cuts{0};  // the supernodes above the subtrees, and pieces of the postorder that part no subtree
    for (int step = 0, gathered = 0; int k : analysis.postorder) {
        ++step;
        const bool is_root = columns[k] <= most && columns[analysis.supernodes[k].parent] > most;
        if (columns[k] > most) top.push_back(k);
        if (is_root) gathered += columns[k];
        if (is_root && gathered > most / 8) {
            cuts.push_back(step);
            gathered = 0;
        }
    }
    cuts.push_back(count);
    for_each_piece(threads, std::ssize(cuts) - 1, 1, [&](int64_t piece, int64_t) {
        for (int step = cuts[piece]; step < cuts[piece + 1]; ++step)
            if (const int k = analysis.postorder[step]; columns[k] <= most) use(k);
    });
    std::ranges::for_each(top, use);
}

}  // namespace

void sort_columns(const OrderedGraph& graph, const Analysis& analysis, int fixed_from, int threads,
                  Partition& partition) {
    Array<int> wide;  // the roots, which take longest, first
    int64_t columns = 0;
    for (int k = int(analysis.supernodes.size()) - 1; k >= 0; --k)
        if (const Supernode& node = analysis.supernodes[k];
            node.columns >= shape::sorted_from && node.first < fixed_from) {
            wide.push_back(k);
            columns += node.columns;
        }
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

void list_rows(const OrderedGraph& graph, const Partition& partition, int threads, Analysis& analysis) {
    int64_t total = 0;
    for (Supernode& node : analysis.supernodes) node.list = std::exchange(total, total + node.rows);
    analysis.row_lists.resize(total);
    UnsetArray<int*> next(analysis.supernodes.size());
    SourceWalk walk(graph, partition, analysis.supernodes);
    climb_tree(analysis, threads, [&](int target) {
        const Supernode& node = analysis.supernodes[target];
        next[target] = &analysis.row_lists[node.list];
        for (int position = node.first; position < node.end(); ++position) {
            auto append = [&](int k) { *next[k]++ = position; };
            append(target);
            walk.each_source(partition.column_at[position], append);
        }
    });
}

void list_updates(int threads, Analysis& analysis) {
    const int count = int(analysis.supernodes.size());
    distribute(threads, count, count, analysis.update_start, analysis.updates, [&](int source, auto put) {
        const Supernode& node = analysis.supernodes[source];
        if (analysis.in_schur_block(node)) return;
        const std::span<const int> rows = analysis.rows_of(node);
        for (int begin = node.columns, end; begin < node.rows; begin = end) {
            const int target = analysis.supernode_of[rows[begin]], after = analysis.supernodes[target].end();
            for (end = begin + 1; end < node.rows && rows[end] < after;) ++end;
            put(target, [&] { return Update{source, begin, end}; });
        }
    });
}

}  // namespace veldris
