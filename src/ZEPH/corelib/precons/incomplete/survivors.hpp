// The entries of a row of L or U that have passed the threshold, on their way through the fill limit into the factor.
#pragma once

#include "ZEPH/corelib/matrices/utils_sort.hpp"
#include "ZEPH/corelib/precons/incomplete/sparse_accumulator.hpp"

namespace veldris::zeph {

// True for NaN, which has to reach the factor to be noticed.
inline bool exceeds(double value, double threshold) { return !(std::abs(value) <= threshold); }

class Survivors {
public:
    explicit Survivors(Index n) : places_(n), sorted_(n), merits_(n) {}

    Index count() const { return count_; }

    // The modulus of the merit decides who stays. Without a branch, since the condition cannot be predicted.
    void add_if(bool passes, Index place, double merit) {
        places_[count_] = place;
        merits_[count_] = merit;
        count_ += passes;
    }

    // The places of the `limit` best, sorted; valid until the next addition. None is left behind.
    std::span<const Index> take_largest(Index limit) {
        const Index count = std::exchange(count_, 0);
        if (count > limit) select_largest(places_.data(), merits_.data(), count, limit);
        return sort_first(std::min(count, limit));
    }

    // Those, with their values in `row` times `scale`, become the factor's next row.
    void store_largest(Index limit, SparseAccumulator<double>& row, CsrBuilder<double>& factor, double scale = 1) {
        for (Index j : take_largest(limit)) factor.add(j, row[j] * scale);
        factor.end_row();
    }

private:
    // In a short list, counting the smaller places of each takes vector instructions and no branches.
    std::span<const Index> sort_first(Index count) {
        const std::span places(places_.data(), count);
        if (count > 64) {
            std::ranges::sort(places);
            return places;
        }
        for (Index j : places) {
            Index rank = 0;
            for (Index other : places) rank += other < j;
            sorted_[rank] = j;
        }
        return {sorted_.data(), count};
    }

    Scratch<Index> places_, sorted_;
    Scratch<double> merits_;
    size_t count_ = 0;
};

}  // namespace veldris::zeph
