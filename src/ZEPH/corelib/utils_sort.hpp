// The entries of a factor's row, in two arrays, by decreasing magnitude. NaN counts as the largest.
#pragma once

#include "ZEPH/corelib/vec.hpp"
#include "common/csr_algorithms.hpp"

namespace veldris::zeph {

template <class V>
void sort_by_magnitude(Index* indices, V* values, Index count) {
    sort_pairs(indices, values, count, [](Index, V value) { return -sorting_size(value); });
}

// The `wanted` largest come first, in no particular order.
template <class V>
void select_largest(Index* indices, V* values, Index count, Index wanted) {
    if (count <= 15) return sort_by_magnitude(indices, values, count);
    if (wanted == 0 || wanted >= count) return;
    struct Entry {
        double size;
        V value;
        Index index;
    };
    Scratch<Entry> row(count);
    for (Index k = 0; k < count; ++k) row[k] = {sorting_size(values[k]), values[k], indices[k]};
    std::ranges::nth_element(row, row.begin() + wanted, std::greater(), &Entry::size);
    for (Index k = 0; k < count; ++k) values[k] = row[k].value, indices[k] = row[k].index;
}

}  // namespace veldris::zeph
