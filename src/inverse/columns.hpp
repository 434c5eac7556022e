// A factor in memory, or the inverse in its place, column by column as callers get it: indices count from 1, values are
// double or Complex, and D stands on the diagonal and inside its pivots of order 2.
#pragma once

#include "factor/factor.hpp"

namespace veldris {

// The entries on and below the diagonal.
int64_t lower_entries(const Analysis& analysis);

struct CompressedColumns {
    void* values;
    int *starts, *rows;
    int first_start;  // 0 or 1
    int* order;       // the index at each position
};

// On and below the diagonal, with increasing rows. The interchanges of L D L' become part of the order. Throws
// OutOfMemory before it writes.
void copy_columns(const Analysis& analysis, const Factor& factor, const CompressedColumns& to);

// A real factor as one dense block for each supernode, with all the rows of its list; in L U the blocks of U' follow.
class SupernodeColumns {
public:
    SupernodeColumns(const Analysis& analysis, const Factor& factor);

    // No array moves.
    void refresh(const Analysis& analysis, const Factor& factor);

    Array<double> values;
    Array<int> supernode_starts;
    Array<int64_t> column_starts;  // in `values`
    Array<int64_t> list_starts;    // in `rows`, by supernode
    Array<int> rows, order;
};

}  // namespace veldris
