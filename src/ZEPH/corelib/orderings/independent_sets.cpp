/*
 * Picks independent variables, or blocks of them, greedily in row order: each undecided variable
 * starts a block, and the neighbours of the finished block are excluded. The caller's p serves as
 * the working state, with negative marks that give way to final positions. The plain set is the
 * case of blocks of one variable.
 */
#include "ZEPH/corelib/orderings/independent_sets.hpp"

#include "ZEPH/corelib/orderings/bridge.hpp"
#include "zeph/orderings.h"

namespace veldris::zeph {
namespace {

constexpr const OrderingSource& here = reorder_source;

// Grows one block after the other, and keeps its state in the order that it makes.
class BlockChooser {
public:
    BlockChooser(Csr<NoValue> a, perm& p, Index block_size, Index longest_row)
        : a_(a), position_(items(p)), block_size_(block_size) {
        for (Index i = 0; i < a_.rows; ++i) position_[i] = a_.length(i) > longest_row ? excluded : undecided;
    }

    // Returns how many variables lie in the blocks.
    Index run() {
        // On a path 0-1-2 with blocks of one, 0 gets position 0 and excludes 1, then 2 gets
        // position 1. Two lie inside, and the loop below gives 1 the position 2.
        for (Index i = 0; i < a_.rows; ++i) {
            if (position_[i] != undecided) continue;
            grow_block(i);
            exclude_neighbours();
        }
        const Index inside = next_;
        for (int32_t& position : position_)
            if (position == excluded) position = next_++;
        return inside;
    }

private:
    static constexpr int32_t undecided = -1, excluded = -2;

    void grow_block(Index first) {
        members_.clear();
        join(first);
        join_neighbours(first);
        // Goes back from the last neighbour of `first` to the nearest. The bound is taken once, so
        // variables that join meanwhile are not expanded.
        for (size_t k = members_.size() - 1; k > 0; --k) join_neighbours(members_[k]);
    }

    void join(Index i) {
        // Setting the position at once keeps a variable from joining twice.
        position_[i] = next_++;
        members_.push_back(i);
    }

    void join_neighbours(Index i) {
        for (Index k : a_.row(i)) {
            // Tested before each further member; the first joins regardless, so a block size of 0
            // acts like 1.
            if (members_.size() >= block_size_) return;
            if (position_[a_.columns[k]] == undecided) join(a_.columns[k]);
        }
    }

    void exclude_neighbours() {
        // Members already have positions, so just the undecided neighbours change.
        for (Index i : members_)
            for (Index k : a_.row(i))
                if (int32_t& position = position_[a_.columns[k]]; position == undecided) position = excluded;
    }

    Csr<NoValue> a_;
    std::span<int32_t> position_;
    Index block_size_;
    Scratch<Index> members_;  // of the last block
    int32_t next_ = 0;
};

}  // namespace

Index order_independent_set(const smat& a, perm& p, Index longest_row) {
    return a.m - BlockChooser(pattern(a), here.fitting(a, &p), 1, longest_row).run();
}

Index order_independent_blocks(const smat& a, perm& p, Index block_size, Index longest_row) {
    const Index inside = BlockChooser(pattern(a), here.fitting(a, &p), block_size, longest_row).run();
    here.debug("fine_size: %d\n\n", inside);
    return inside;
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

uint32_t smat_reordering_indset_greedy(const smat* A, perm* p) {
    return order_independent_set(*A, here.fitting(*A, p), A->m);
}

uint32_t smat_reordering_block_indset(const smat* A, perm* p, uint32_t bs) {
    return order_independent_blocks(*A, here.fitting(*A, p), bs, A->m);
}

uint32_t smat_reordering_indset_decreasing(const smat*, perm*) {
    give_up(Ending::unavailable, "indset_decreasing not available.");
}
