// Where each entry of the caller's matrix goes. The entry B(i, j) belongs to the supernode of min(i, j); the loads of a
// tile stand in the order of their rows i, so that the caller's values are read in runs.
#include <algorithm>

#include "analysis/places.hpp"
#include "analysis/supernodes.hpp"
#include "common/distribute.hpp"

namespace veldris {
namespace {

int tile_of(const Analysis& analysis, const Supernode& node, int low, int high) {
    if (node.strips == 1) return node.tile;
    const int* borders = &analysis.borders[node.border];
    return node.tile_at(last_up_to(borders, node.panels, low - node.first),
                        last_up_to(borders, node.strips, row_in_block(analysis, node, high)));
}

Load load_of(const Analysis& analysis, const Supernode& node, int i, int j, int entry) {
    return {place_of(analysis, node, i, j), entry, stores_triangle(analysis.type) && i < j};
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
