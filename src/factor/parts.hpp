// Parts of a dense block, named by ranges of its rows and columns.
#pragma once

#include <cstring>

#include "common/blas.hpp"
#include "common/range.hpp"

namespace veldris::numeric {

// For a copy with so many columns: its rows start on cache lines and do not fall into the same few cache sets.
template <class V>
int stride_of_copy(int columns) {
    constexpr int line = 64 / sizeof(V);
    return ((columns + line - 1) / line | 1) * line;
}

template <class V>
DenseView<V> part(DenseView<V> block, Range rows, Range columns) {
    return block.part(rows.begin, rows.end, columns.begin, columns.end);
}

template <class V>
void clear(DenseView<V> a) {
    if (a.empty()) return;
    const bool whole = a.cols == a.stride;
    for (int i = 0; i < (whole ? 1 : a.rows); ++i)
        std::memset(static_cast<void*>(a.row(i)), 0, size_t(whole ? a.rows : 1) * a.cols * sizeof(V));
}

}  // namespace veldris::numeric
