// From an order of elimination to the supernodes of an Analysis. The columns are rearranged once more on the way, in
// ways that add no fill; a *column* here is a position of the EliminationOrder, a *position* the final one.
#pragma once

#include "analysis/analysis.hpp"
#include "analysis/elimination_order.hpp"
#include "ordering/elimination_tree.hpp"

namespace veldris {

struct Partition {
    Array<int> column_at;  // by position
    Array<int> home;       // by column: its supernode
    Array<char> paired;    // by column: it forms a pair with the next one
};

// Fills in the supernodes with their positions, numbers of rows and parents, supernode_of and postorder.
Partition find_supernodes(const OrderedGraph& graph, const EliminationOrder& order, Analysis& analysis);

// Brings together, inside each supernode before `fixed_from`, the columns that one source updates.
void sort_columns(const OrderedGraph& graph, const Analysis& analysis, int fixed_from, int threads,
                  Partition& partition);

// By supernode: own(node) summed over its subtree; and last over the whole forest.
template <class Own>
auto sums_of_subtrees(const Array<Supernode>& supernodes, Own own) {
    Array<decltype(own(supernodes[0]))> sums(supernodes.size() + 1);
    for (size_t k = 0; k < supernodes.size(); ++k) {
        sums[k] += own(supernodes[k]);
        sums[supernodes[k].parent] += sums[k];
    }
    return sums;
}

// Fills in the row lists.
void list_rows(const OrderedGraph& graph, const Partition& partition, int threads, Analysis& analysis);

// Fills in the updates.
void list_updates(int threads, Analysis& analysis);

// Fills in the scheme and its stretches; needs the updates.
void list_stretches(const EliminationOrder& order, Analysis& analysis);

// Cuts the supernodes into pivot blocks, panels and strips, places their blocks, and counts entries and operations.
void lay_out(const Partition& partition, PivotWidths widths, Analysis& analysis);

// Fills in the loads.
void map_entries(const Pattern& pattern, int threads, Analysis& analysis);

}  // namespace veldris
