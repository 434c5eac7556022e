// From the positions (i, j) of an entry to its place in a factor. It belongs to the supernode of min(i, j).
#pragma once

#include <algorithm>
#include <optional>

#include "analysis/analysis.hpp"

namespace veldris {

// The last of these increasing numbers that is not above `value`, else the first. No branch depends on them.
inline int last_up_to(const int* numbers, int count, int value) {
    int found = 0;
    for (int half; (half = count / 2) > 0; count -= half) found += numbers[found + half] <= value ? half : 0;
    return found;
}

// For a position that is in the list.
inline int row_in_block(const Analysis& analysis, const Supernode& node, int position) {
    if (position < node.end()) return position - node.first;
    return node.columns + last_up_to(&analysis.rows_of(node)[node.columns], node.rows - node.columns, position);
}

// For an entry that the node has. Symmetric storage has one place for an entry and its mirror image.
inline int64_t place_of(const Analysis& analysis, const Supernode& node, int i, int j) {
    int64_t row = row_in_block(analysis, node, std::max(i, j)), column = std::min(i, j) - node.first;
    if (!stores_triangle(analysis.type) && i < j) {
        if (row < node.columns)
            std::swap(row, column);
        else
            row += node.rows - node.columns;
    }
    return node.block + row * node.stride + column;
}

// None outside the pattern of the factor.
inline std::optional<int64_t> find_place(const Analysis& analysis, int i, int j) {
    const Supernode& node = analysis.supernodes[analysis.supernode_of[std::min(i, j)]];
    if (!std::ranges::binary_search(analysis.rows_of(node), std::max(i, j))) return std::nullopt;
    return place_of(analysis, node, i, j);
}

}  // namespace veldris
