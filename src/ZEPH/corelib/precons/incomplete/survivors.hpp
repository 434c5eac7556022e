// The entries of a row of L or U that have passed the threshold, on their way through the fill limit into the factor.
#pragma once

#include "ZEPH/corelib/matrices/utils_sort.hpp"
#include "ZEPH/corelib/precons/incomplete/sparse_accumulator.hpp"

namespace veldris::zeph {

// True for NaN, which has to reach the factor to be noticed.
inline bool exceeds(double value, double threshold) { return !(std::abs(value) <= threshold); }

class Survivors {
public:
    explicit Survivors(Index n) : places_(n), merits_(n) {}

    Index count() const { return count_; }

    // The modulus of the merit decides who stays.
    void add(Index place, double merit) {
        places_[count_] = place;
        merits_[count_++] = merit;
    }

    // The `limit` best, with their values in `row` times `scale`, become the factor's next row. None is left behind.
    void store_largest(Index limit, SparseAccumulator<double>& row, CsrBuilder<double>& factor, double scale = 1) {
        if (count_ > limit) select_largest(places_.data(), merits_.data(), count_, limit);
        const std::span kept(places_.data(), std::min(count_, limit));
        std::sort(kept.begin(), kept.end());
        for (Index j : kept) factor.add(j, row[j] * scale);
        factor.end_row();
        count_ = 0;
    }

private:
    Scratch<Index> places_;
    Scratch<double> merits_;
    Index count_ = 0;
};

}  // namespace veldris::zeph
