/*
 * Copies the stored blocks of a factor, or of the inverse in its place, into arrays that run
 * column by column. One reader gives each column from its diagonal down and puts D in where it
 * applies. Two writers share it: one packs the lower triangle with rows sorted after the
 * interchanges, the other writes whole dense blocks in list order and, for L U, the upper blocks
 * behind them. The second needs its array sized beforehand, so the constructor builds the index
 * arrays first and then fills the values through the refresh that callers can repeat.
 */
#include "inverse/columns.hpp"

#include <algorithm>
#include <numeric>

namespace veldris {
namespace {

// Reads the blocks of a factor by columns, with D put into them.
template <class K>
class ColumnReader {
    using V = typename K::factor;

public:
    ColumnReader(const Analysis& analysis, const Factor& factor)
        : analysis_(analysis),
          view_(factor, analysis.n),
          has_d_(has_diagonal(factor.rule) && factor.state == Factor::State::valid) {}

    bool has_interchanges() const { return has_d_; }

    // Column j of a block, from its diagonal down. After its pivot block, its row k is row from(k) of the block.
    template <class From>
    typename K::input* copy(const Supernode& node, int j, From from, typename K::input* to) const {
        // With node.first = 10, j = 2 and a pivot block that ends at 14, after_block is 4: rows 2
        // and 3 are read where they stand, and from(k) is asked from row 4 on.
        const int position = node.first + j, after_block = analysis_.pivot_block_end[position] - node.first;
        const DenseView<V> lower = view_.lower(node);
        for (int k = j; k < node.rows; ++k) to[k - j] = lower(k < after_block ? k : from(k), j);
        if (has_d_ && !analysis_.in_schur_block(node)) {
            to[0] = view_.d.own[position];
            // A nonzero value marks the first column of a pivot of order 2, whose second row is
            // the very next entry; otherwise to[1] keeps its entry of L.
            if (view_.d.below[position] != V(0)) to[1] = view_.d.below[position];
        }
        return to + (node.rows - j);
    }

    const FactorView<V>& view() const { return view_; }

private:
    const Analysis& analysis_;
    const FactorView<V> view_;
    // False for an inverse too, which then keeps its own diagonal and the order of the analysis.
    const bool has_d_;
};

// An interchange stays inside its pivot block. So a row list, sorted by the new positions, keeps the rows after each of
// its own pivot blocks behind that block.
template <class K>
void copy_columns_of_kind(const Analysis& analysis, const Factor& factor, const CompressedColumns& to) {
    const ColumnReader<K> reader(analysis, factor);
    // Allocated ahead of the first write to the caller's arrays, which the promise about
    // OutOfMemory rests on.
    Array<int> moved_to(analysis.n), sorted(analysis.longest_list);
    for (int j = 0; j < analysis.n; ++j) {
        const int from = reader.has_interchanges() ? factor.row_from[j] : j;
        moved_to[from] = j;
        to.order[j] = analysis.perm[from] + 1;
    }
    auto* values = static_cast<typename K::input*>(to.values);
    int count = 0;
    for (const Supernode& node : analysis.supernodes) {
        const auto new_position = [&, list = analysis.rows_of(node)](int row) { return moved_to[list[row]]; };
        const std::span<int> rows(sorted.data(), node.rows);
        std::iota(rows.begin(), rows.end(), 0);
        // If list rows 2 and 3 hold positions 5 and 6 and these are interchanged, rows becomes 0,
        // 1, 3, 2: row 3 is written first, as position 5. Without interchanges the list is already
        // in order.
        if (reader.has_interchanges()) std::ranges::sort(rows, {}, new_position);
        for (int j = 0; j < node.columns; ++j) {
            to.starts[node.first + j] = to.first_start + count;
            values = reader.copy(
                node, j, [&](int k) { return rows[k]; }, values);
            for (int row : rows.subspan(j)) to.rows[count++] = new_position(row) + 1;
        }
    }
    to.starts[analysis.n] = to.first_start + count;
}

template <class K>
void copy_supernodes(const Analysis& analysis, const Factor& factor, double* to) {
    const ColumnReader<K> reader(analysis, factor);
    for (const Supernode& node : analysis.supernodes)
        for (int j = 0; j < node.columns; ++j) {
            // Fills the column up to node.rows entries, as column_starts expects; in L U this part
            // of the square holds U.
            for (int i = 0; i < j; ++i) *to++ = is_lu(factor.rule) ? reader.view().lower(node)(i, j) : 0;
            to = reader.copy(node, j, std::identity(), to);
        }
    if (!is_lu(factor.rule)) return;
    for (const Supernode& node : analysis.supernodes)
        for (int j = 0; j < node.columns; ++j)
            for (int i = node.columns; i < node.rows; ++i) *to++ = reader.view().upper(node)(i, j);
}

}  // namespace

int64_t lower_entries(const Analysis& analysis) {
    int64_t entries = 0;
    // Columns shrink by one entry each: 5 rows and 2 columns give 2 * (10 - 2 + 1) / 2 = 9 = 5 +
    // 4. One of the two factors is even, so the division is exact.
    for (const Supernode& node : analysis.supernodes)
        entries += int64_t(node.columns) * (2 * int64_t(node.rows) - node.columns + 1) / 2;
    return entries;
}

void copy_columns(const Analysis& analysis, const Factor& factor, const CompressedColumns& to) {
    visit(factor.kind, [&]<class K>(K) { copy_columns_of_kind<K>(analysis, factor, to); });
}

SupernodeColumns::SupernodeColumns(const Analysis& analysis, const Factor& factor)
    : supernode_starts{1}, column_starts{1}, list_starts{1} {
    int64_t upper_values = 0;
    for (const Supernode& node : analysis.supernodes) {
        supernode_starts.push_back(node.end() + 1);
        list_starts.push_back(list_starts.back() + node.rows);
        for (int position : analysis.rows_of(node)) rows.push_back(position + 1);
        for (int j = 0; j < node.columns; ++j) column_starts.push_back(column_starts.back() + node.rows);
        if (is_lu(factor.rule)) upper_values += int64_t(node.rows - node.columns) * node.columns;
    }
    for (int index : analysis.perm) order.push_back(index + 1);
    // The starts count from 1, hence the - 1.
    values.resize(column_starts.back() - 1 + upper_values);
    refresh(analysis, factor);
}

// Needs the analysis and rule of construction, since the size of values stays as it was set there.
void SupernodeColumns::refresh(const Analysis& analysis, const Factor& factor) {
    if (factor.kind == ValueKind::single)
        copy_supernodes<SingleKind>(analysis, factor, values.data());
    else
        copy_supernodes<RealKind>(analysis, factor, values.data());
}

}  // namespace veldris
