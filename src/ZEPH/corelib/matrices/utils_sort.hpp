// The entries of a factor's row, in two arrays, by decreasing magnitude. NaN counts as the largest. The incomplete
// factorizations come here for every row, so all is done in place.
#pragma once

#include "ZEPH/corelib/basics/vec.hpp"
#include "common/csr_algorithms.hpp"

namespace veldris::zeph {

// Hoare's partition of at least 3 entries around the median of three. Returns p with 0 < p < count: no entry before
// position p is smaller than one from there on.
template <class V>
Index partition_by_magnitude(Index* indices, V* values, Index count) {
    const auto size = [&](Index k) { return sorting_size(values[k]); };
    const auto exchange = [&](Index k, Index l) {
        std::swap(indices[k], indices[l]);
        std::swap(values[k], values[l]);
    };
    const Index middle = count / 2;
    Index left = 0, right = count - 1;
    if (size(left) < size(middle)) exchange(left, middle);
    if (size(left) < size(right)) exchange(left, right);
    if (size(middle) < size(right)) exchange(middle, right);
    for (const double pivot = size(middle);; exchange(left, right)) {
        while (size(++left) > pivot) continue;
        while (size(--right) < pivot) continue;
        if (left >= right) return left;
    }
}

template <class V>
void sort_by_magnitude(Index* indices, V* values, Index count) {
    while (count >= short_list) {
        const Index front = partition_by_magnitude(indices, values, count);
        if (front < count - front) {  // only the shorter side recurs
            sort_by_magnitude(indices, values, front);
            indices += front;
            values += front;
            count -= front;
        } else {
            sort_by_magnitude(indices + front, values + front, count - front);
            count = front;
        }
    }
    sort_pairs(indices, values, count, [](Index, V value) { return -sorting_size(value); });
}

// The `wanted` largest come first, in no particular order. A row of at most 15 entries is sorted.
template <class V>
void select_largest(Index* indices, V* values, Index count, Index wanted) {
    while (count > 15) {
        if (wanted == 0 || wanted >= count) return;
        const Index front = partition_by_magnitude(indices, values, count);
        if (wanted < front) {
            count = front;
        } else {
            indices += front;
            values += front;
            count -= front;
            wanted -= front;
        }
    }
    sort_by_magnitude(indices, values, count);
}

}  // namespace veldris::zeph
