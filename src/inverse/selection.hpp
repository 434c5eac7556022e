// From Z, the inverse of what was factorized, to the inverse of the caller's matrix at its stored entries:
//
//     inv(A)(r, c) = column_scale[r] Z(position of column r, position of row c) row_scale[c]
//
// As long as a row and the column of its index share their position, that entry of Z has the place that A(r, c) was
// loaded into. A matching that moves rows may put it off the factor's pattern, and then only a solve gives it.
#pragma once

#include "solve/solve.hpp"

namespace veldris {

class Selection {
public:
    // Needs the factor: it comes before the sweep. Throws OutOfMemory.
    Selection(const Factorized& system, const Pattern& pattern, int threads);

    // Into the caller's values. Returns whether all are finite.
    bool write(const Buffer& z, void* a) const;

private:
    // An entry of the inverse that is off the pattern.
    struct Stray {
        int entry, row;
    };

    void find_places();
    template <class Input>
    void solve_for_strays();
    template <class K>
    void copy_by_loads(const typename K::factor* z, typename K::input* a) const;
    template <class K>
    bool finish_rows(const typename K::factor* z, typename K::input* a, int begin, int end) const;

    const Factorized system_;
    const Pattern pattern_;
    const int threads_;

    // Only if rows were moved.
    UnsetArray<int64_t> places_;  // by entry; negative for a stray
    Array<int> stray_start_;      // by column
    Array<Stray> strays_;
    Buffer stray_values_;
};

}  // namespace veldris
