// Independent sets, for the coarsening of multilevel methods. The matrix is square, and its rows are read as they are
// stored. p becomes old to new, with the set first and the other variables after it in their old order. A variable with
// more than `longest_row` entries stays outside: it would keep all its neighbours out.
#pragma once

#include "ZEPH/corelib/matrices/smat_utils.hpp"

namespace veldris::zeph {

// smat_reordering_indset_greedy. Returns how many variables lie outside the set.
Index order_independent_set(const smat& a, perm& p, Index longest_row);

// smat_reordering_block_indset: blocks of up to so many variables. Returns how many lie inside the blocks.
Index order_independent_blocks(const smat& a, perm& p, Index block_size, Index longest_row);

}  // namespace veldris::zeph
