// The cuts through each supernode's block, its place in a factor, and the sums that the caller is told.
#include <algorithm>
#include <cmath>
#include <limits>

#include "analysis/shape.hpp"
#include "analysis/supernodes.hpp"
#include "common/failure.hpp"

namespace veldris {
namespace {

using shape::whole_vectors;

// A column with k entries costs k^2 operations; these have m + 1 to m + w.
double symmetric_operations(const Supernode& node) {
    const double w = node.columns, m = node.rows - node.columns;
    return w * (m * (m + w + 1) + (w + 1) * (2 * w + 1) / 6);
}

// As few pivot blocks as may be, of about the same width. `cuts` receives their borders, 0 and the last included.
void cut_pivot_blocks(const Supernode& node, const Partition& partition, int pivot_width, Array<int>& cuts) {
    cuts.assign(1, 0);
    for (int begin = 0; begin < node.columns; cuts.push_back(begin)) {
        const int left = node.columns - begin, blocks = (left - 1) / pivot_width + 1;
        int width = std::min({whole_vectors((left - 1) / blocks + 1), pivot_width, left});
        if (partition.paired[partition.column_at[node.first + begin + width - 1]]) width += width > 1 ? -1 : 1;
        begin += width;
    }
}

void cut_strips(std::span<const int> cuts, int pivot_width, int tile_size, Supernode& node, Array<int>& borders) {
    const int blocks = int(cuts.size()) - 1;
    const double taper = node.rows == node.columns ? shape::root_taper : 0;
    const double per_panel = std::max(1.0, std::round(double(tile_size) / pivot_width));
    const int panels = std::min(blocks, int(std::ceil(blocks * (1 + taper) / per_panel)));
    node.border = int(borders.size());
    borders.push_back(0);
    for (int p = 1; p < panels; ++p) {
        const double x = double(p) / panels;
        const int cut = cuts[std::lround(blocks * x * (1 + taper * (1 - x)))];
        if (cut > borders.back() && cut < node.columns) borders.push_back(cut);
    }
    node.panels = int(borders.size()) - node.border;

    const int last = borders.back(), height = std::max(tile_size, node.columns - last);
    const int below = std::max(1, (node.rows - last) / height);
    for (int k = 1; k <= below; ++k) borders.push_back(last + int(int64_t(node.rows - last) * k / below));
    node.strips = node.panels + below - 1;
}

void place_block(Supernode& node, Analysis& analysis) {
    node.stride = node.columns;
    node.block = analysis.values;
    if (node.columns >= shape::aligned_from) {
        node.stride = whole_vectors(node.columns);
        node.block = whole_vectors(analysis.values);
        if (node.stride % shape::critical_stride == 0) node.stride += shape::vector_length;
    }
    const int64_t upper_rows = stores_triangle(analysis.type) ? 0 : node.rows - node.columns;
    analysis.values = node.block + node.stride * (node.rows + upper_rows);

    const int64_t tiles = analysis.tiles + int64_t(node.panels) * node.strips;
    if (tiles >= std::numeric_limits<int>::max()) throw count_overflow;
    node.tile = analysis.tiles;
    analysis.tiles = int(tiles);
}

void add_counts(const Supernode& node, std::span<const int> cuts, Analysis& analysis) {
    const bool lu = !stores_triangle(analysis.type);
    for (size_t b = 1; b < cuts.size(); ++b) {
        const int width = cuts[b] - cuts[b - 1];
        analysis.l_entries += int64_t(node.rows - cuts[b - 1]) * width;
        if (lu) analysis.u_entries += int64_t(node.rows - cuts[b]) * width;
        analysis.widest_pivot_block = std::max(analysis.widest_pivot_block, width);
    }
    analysis.longest_list = std::max(analysis.longest_list, node.rows);
    analysis.widest_supernode = std::max(analysis.widest_supernode, node.columns);

    const int64_t w = node.columns, m = node.rows - node.columns;
    if (analysis.in_schur_block(node)) {
        analysis.schur_entries += lu ? w * (w + 2 * m) : w * m + w * (w + 1) / 2;
        return;
    }
    analysis.operations += symmetric_operations(node) * (lu ? 2 : 1) * (is_real(analysis.type) ? 1 : 4);
}

}  // namespace

void lay_out(const Partition& partition, PivotWidths widths, Analysis& analysis) {
    analysis.pivot_block_end.resize(analysis.n);
    analysis.borders.reserve(2 * analysis.supernodes.size() + analysis.n / 16);
    Array<int> cuts;
    const Array<double> operations = sums_of_subtrees(analysis.supernodes, symmetric_operations);
    const int top_tile_size = shape::top_tile_size(operations.back());
    for (size_t k = 0; k < analysis.supernodes.size(); ++k) {
        Supernode& node = analysis.supernodes[k];
        const bool near_top = operations[k] > shape::top_share * operations.back();
        const int pivot_width = node.columns <= widths.undivided ? widths.undivided : widths.divided;
        cut_pivot_blocks(node, partition, pivot_width, cuts);
        for (size_t b = 1; b < cuts.size(); ++b)
            std::fill_n(&analysis.pivot_block_end[node.first + cuts[b - 1]], cuts[b] - cuts[b - 1],
                        node.first + cuts[b]);
        cut_strips(cuts, pivot_width, near_top ? top_tile_size : shape::tile_size, node, analysis.borders);
        place_block(node, analysis);
        add_counts(node, cuts, analysis);
    }
    if (analysis.borders.size() > size_t(std::numeric_limits<int>::max())) throw count_overflow;
}

}  // namespace veldris
