// Where a supernode finds the entries of the inverse Z that its own follow from: those with both indices in its row
// list. The list falls into runs that are columns of one supernode each, their *owner*. An owner's list holds all the
// later rows too, so its block has the run's part of every later row, and of every later column:
//
//            run 0   run 1  run 2
//          +-------+------------+
//    run 0 |   0   |     0'     |      0   lies in the lower part of owner 0, as it stands here
//          |       +------+-----+      0'  lies transposed in its upper part; for symmetric types in the lower one
//    run 1 |       |  1   |  1' |
//          |       |      +-----+
//    run 2 |       |      |  2  |
//          +-------+------+-----+
#pragma once

#include "analysis/places.hpp"
#include "common/unrolled.hpp"
#include "factor/factor.hpp"
#include "factor/parts.hpp"

namespace veldris::numeric {

// How many places the owners of one supernode take at most.
inline size_t most_places(const Analysis& analysis) {
    size_t most = 0;
    for (auto node = analysis.supernodes.rbegin(); node != analysis.supernodes.rend(); ++node) {
        if (size_t(node->rows) * (node->rows + 1) / 2 <= most) continue;
        const std::span<const int> list = analysis.rows_of(*node);
        size_t places = 0;
        for (auto row = list.begin(); row != list.end();) {
            places += list.end() - row;
            row = std::lower_bound(row, list.end(), analysis.supernodes[analysis.supernode_of[*row]].end());
        }
        most = std::max(most, places);
    }
    return most;
}

template <class K>
class Ancestors {
    using V = typename K::factor;

public:
    Ancestors(const Analysis& analysis, size_t most_places)
        : analysis_(analysis), owners_(analysis.longest_list), places_(most_places) {}

    // For the rows of its list from `top` on.
    void find(const FactorView<V>& z, const Supernode& node, int top) {
        const int* const list = analysis_.rows_of(node).data();
        int* free = places_.data();
        for (count_ = 0; top < node.rows; top = owners_[count_++].run.end) {
            const Supernode& owner = analysis_.supernodes[analysis_.supernode_of[list[top]]];
            const int own = find_places(owner, {list + top, list + node.rows}, free);
            const V* lower = z.lower(owner).data;
            const V* upper = stores_triangle(analysis_.type) ? lower : z.upper(owner).data;
            owners_[count_] = {{top, top + own}, free, lower, upper, owner.stride};
            free += node.rows - top;
        }
    }

    // Z(rows, columns), both counted in the list; or the same part of the transpose of Z.
    void gather(Range rows, Range columns, bool transposed, DenseView<V> to) const {
        const auto target = [&](Range r, Range c) { return part(to, r.moved(-rows.begin), c.moved(-columns.begin)); };
        for (const Owner& owner : std::span(owners_.data(), count_)) {
            const Range run = owner.run;  // its square is taken from the lower part
            const Range below = rows.from(transposed ? run.end : run.begin), own_columns = columns.within(run);
            const Range beside = columns.from(transposed ? run.begin : run.end), own_rows = rows.within(run);
            if (!below.empty() && !own_columns.empty())
                copy(owner.pick(transposed ? owner.upper : owner.lower, below, own_columns),
                     target(below, own_columns));
            if (!beside.empty() && !own_rows.empty())
                mirror(owner.pick(transposed ? owner.lower : owner.upper, beside, own_rows), target(own_rows, beside));
        }
    }

private:
    // Some rows and columns of a block.
    struct Picked {
        const V* block;
        int stride;
        const int *rows, *columns;

        const V* row(int i) const { return block + int64_t(rows[i]) * stride; }
    };

    struct Owner {
        Range run;
        const int* places;  // for the rows of the list from the run on: their rows in its block
        const V *lower, *upper;
        int stride;

        Picked pick(const V* block, Range rows, Range columns) const {
            return {block, stride, places + (rows.begin - run.begin), places + (columns.begin - run.begin)};
        }
    };

    // Returns how many of the positions are its columns.
    int find_places(const Supernode& owner, std::span<const int> positions, int* places) const {
        const int count = int(positions.size()), first = owner.first, end = owner.end(), rows = owner.rows;
        const int* const list = analysis_.rows_of(owner).data();
        int i = 0;
        for (; i < count && positions[i] < end; ++i) places[i] = positions[i] - first;
        const int own = i;
        for (int row = owner.columns; i < count; places[i++] = row++)
            if (const int gap = positions[i] - list[row])
                row += last_up_to(list + row, std::min(rows - row, gap + 1), positions[i]);
        return own;
    }

    static void copy(Picked from, DenseView<V> to) {
        const bool neighbours = to.cols >= 16 && from.columns[to.cols - 1] - from.columns[0] == to.cols - 1;
        for (int i = 0; i < to.rows; ++i) {
            const V* __restrict source = from.row(i);
            V* __restrict row = to.row(i);
            if (neighbours)
                std::copy_n(source + from.columns[0], to.cols, row);
            else
                for (int j = 0; j < to.cols; ++j) row[j] = source[from.columns[j]];
        }
    }

    static void mirror(Picked from, DenseView<V> to) {
        in_steps<8>(to.cols, [&](int left, auto width) {
            const V* sources[width()];
            unrolled<width>([&](int j) { sources[j] = from.row(left + j); });
            for (int i = 0; i < to.rows; ++i) {
                V* __restrict row = &to(i, left);
                const int column = from.columns[i];
                unrolled<width>([&](int j) { row[j] = K::mirror(sources[j][column]); });
            }
        });
    }

    const Analysis& analysis_;
    UnsetArray<Owner> owners_;
    UnsetArray<int> places_;
    int count_ = 0;
};

}  // namespace veldris::numeric
