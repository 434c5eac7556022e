// Where each entry of the caller's matrix goes. The entry B(i, j) belongs to the supernode of min(i, j); the loads of a
// tile stand in the order of their rows i, so that the caller's values are read in runs.
#include <algorithm>

#include "analysis/distribute.hpp"
#include "analysis/supernodes.hpp"

namespace veldris {
namespace {

// The last of these increasing numbers that is not above `value`. No branch depends on them.
int last_up_to(const int* numbers, int count, int value) {
    int found = 0;
    for (int half; (half = count / 2) > 0; count -= half) found += numbers[found + half] <= value ? half : 0;
    return found;
}

int row_in_block(const Analysis& analysis, const Supernode& node, int position) {
    if (position < node.end()) return position - node.first;
    return node.columns + last_up_to(&analysis.rows_of(node)[node.columns], node.rows - node.columns, position);
}

int tile_of(const Analysis& analysis, const Supernode& node, int low, int high) {
    if (node.strips == 1) return node.tile;
    const int* borders = &analysis.borders[node.border];
    return node.tile_at(last_up_to(borders, node.panels, low - node.first),
                        last_up_to(borders, node.strips, row_in_block(analysis, node, high)));
}

Load load_of(const Analysis& analysis, const Supernode& node, int i, int j, int entry) {
    int64_t row = row_in_block(analysis, node, std::max(i, j)), column = std::min(i, j) - node.first;
    const bool triangle = stores_triangle(analysis.type);
    if (!triangle && i < j) {
        if (row < node.columns)
            std::swap(row, column);
        else
            row += node.rows - node.columns;
    }
    return {node.block + row * node.stride + column, entry, triangle && i < j};
}

}  // namespace

void map_entries(const Pattern& pattern, int threads, Analysis& analysis) {
    distribute(threads, analysis.n, analysis.tiles, analysis.load_start, analysis.loads, [&](int i, auto put) {
        const int row = analysis.row_at(i);
        for (int k = pattern.begin(row), end = pattern.end(row); k < end; ++k) {
            const int j = analysis.invp[pattern.column(k)], low = std::min(i, j);
            const Supernode& node = analysis.supernodes[analysis.supernode_of[low]];
            put(tile_of(analysis, node, low, std::max(i, j)), [&] { return load_of(analysis, node, i, j, k); });
        }
    });
}

}  // namespace veldris
