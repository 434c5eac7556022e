// Pivots of order 2 in the records of the exported functions: as cycles of a matching, or as bits beside an order.
#pragma once

#include "analysis/groups.hpp"
#include "common/csr.hpp"
#include "common/records.hpp"

namespace veldris {

// For each index the other one of its cycle of two, or -1.
Array<int> partners_in(const permcycle& pairs);

// The pivots of an order that is new to old. A position without its bit begins a pair, unless it is the last.
Groups pivots_marked(const perm& order, const bitvec& singles);

struct PairCounts {
    Index singles = 0;  // indices without a partner
    Index joined = 0;   // pairs that were made neighbours
    Index apart = 0;    // members of the other pairs

    Index placed() const { return singles + 2 * joined + apart; }
};

// Changes an order that is old to new: the earlier of two partners waits for the later if its size is below `usable`,
// and the larger of the two then comes first.
PairCounts join_weak_pairs(perm& p, const permcycle& pairs, std::span<const double> sizes, double usable);

// An upper triangle with the entries added that make the rows of each pivot alike. `map` receives the new position of
// each entry.
NewCsr padded_pattern(const Pattern& upper, const Groups& pivots, int32_t* map);

}  // namespace veldris
