// The recurrence of inverse_sweep.hpp for one panel, with all after it inverted already: a run of pivot blocks of a
// supernode, which is chosen here and need not be one of the analysis.
//
//              panel   after
//            +-------+--------+
//     panel  | square| mirror |      1. The panel of L is copied aside, and T and W are formed for its pivot blocks.
//            +-------+--------+      2. Each strip gathers its rows of Z(after, after), multiplies them by L, and goes
//            | strip |        |         through the pivot blocks. Its mirror image is stored with it.
//     after  +-------+   Z    |      3. Each slice of the square gets what the rows after the panel add to it.
//            | strip |        |      4. The square goes through its pivot blocks.
//            +-------+--------+
//
// The first three are loops of independent turns. In L U the upper half is found as the lower half of the transposed
// matrix, with U' for L and W' for T; for symmetric types it is the mirror image of the lower one.
#pragma once

#include "common/lanes.hpp"
#include "factor/product.hpp"
#include "factor/substitution.hpp"
#include "inverse/descent.hpp"
#include "inverse/desk.hpp"

namespace veldris::numeric {

template <class K>
class PanelStep {
    using V = typename K::factor;

    // Found by timing. None depends on the number of threads, so neither do the bits.
    static constexpr int wide_panel = 384, piece_length = 256, tallest_strip = 192, tallest_slice = 64;

public:
    // Of a desk's memory.
    static size_t panel_bytes(const Analysis& analysis) {
        const int64_t width = widest_panel(analysis), rows = analysis.longest_list;
        return Shelf<V>::bytes(stores_triangle(analysis.type) ? rows + 2 * width : 3 * rows + 4 * width, int(width));
    }
    static size_t turn_bytes(const Analysis& analysis) {
        const int height = std::min(tallest_strip + 8, analysis.longest_list);
        return Shelf<V>::bytes(height, widest_panel(analysis)) +
               Shelf<V>::bytes(height, std::min(piece_length + 8, analysis.longest_list));
    }
    static size_t scratch_bytes(const Analysis& analysis) {
        return std::max(product_scratch_bytes<V>(analysis.longest_list),
                        substitution_scratch_bytes<V>(analysis.widest_pivot_block));
    }

    // For the panel that ends before the column `end` of the supernode. The leader's desk knows the ancestors.
    PanelStep(const Inversion<K>& inversion, const Supernode& node, int end, Descent::Leader leader)
        : inversion_(inversion),
          node_(node),
          leader_(leader),
          lower_(inversion.view.lower(node)),
          halves_(is_lu(inversion.factor.rule) ? 2 : 1),
          columns_(choose_columns(end)),
          width_(columns_.size()),
          after_(node.rows - end) {
        lay_out();
    }

    int first_column() const { return columns_.begin; }

    void run() const {
        // A large panel is cut finer, and into a number of strips that usual teams divide.
        const int multiple = after_ >= 4 * tallest_strip ? 8 : after_ >= 2 * tallest_strip ? 4 : 1;
        const int strips = multiple * pieces(after_, multiple * tallest_strip);
        const int slice_height = multiple == 8 ? tallest_slice / 2 : tallest_slice;
        const int slices = pieces(width_, slice_height);
        leader_.each(blocks_ + strips, [&](int turn, int slot) {
            if (turn < blocks_) return prepare_block(block(turn), desk(slot));
            copy_aside(piece(after_, strips, turn - blocks_));
        });
        leader_.each(strips * halves_, [&](int turn, int slot) {
            invert_strip(piece(after_, strips, turn / halves_), turn % halves_, desk(slot));
        });
        leader_.each(slices * halves_, [&](int turn, int slot) {  // the longest first
            const int top = (slices - 1 - turn / halves_) * slice_height;
            sum_slice(Range{top, top + slice_height}.until(width_), turn % halves_, desk(slot));
        });
        for (int k = blocks_ - 1; k >= 0; --k) invert_in_square(block(k), desk(leader_.slot));
    }

private:
    enum { lower, upper };  // the numbers of the halves

    // Columns count from the first of the panel, and the rows after it from the first of them.
    struct Half {
        DenseView<V> l_square, l_after;  // the copy
        DenseView<V> z_square, z_after;
        DenseView<V> t;    // -T on its diagonal
        DenseView<V> sum;  // -Z(panel, after) L(after, panel), with W added to the lower one's pivot blocks
    };

    static int widest_panel(const Analysis& analysis) {
        return std::min(analysis.widest_supernode, std::max(wide_panel, analysis.widest_pivot_block));
    }

    static int pieces(int length, int longest) { return (length + longest - 1) / longest; }

    // Of nearly equal ones, which begin at multiples of 8.
    static Range piece(int length, int count, int number) {
        const auto border = [&](int64_t k) { return std::min(length, int(length * k / count + 7) / 8 * 8); };
        return {border(number), border(number + 1)};
    }

    const Desk<K>& desk(int slot) const { return inversion_.desks[slot]; }
    Range all() const { return {0, width_}; }
    Range block(int number) const { return {border(blocks_ - number), border(blocks_ - number - 1)}; }
    int border(int from_last) const { return borders_[from_last] - columns_.begin; }
    const Half& other(int half) const { return half_[halves_ - 1 - half]; }

    // A wide panel gathers Z less often, but its square is the work of one thread: it needs many rows after it.
    Range choose_columns(int end) {
        const int after = node_.rows - end;
        const bool wide = end == node_.columns || after > 3 * wide_panel;
        const int most = after < 64 ? wide_panel / 3 : wide ? wide_panel : wide_panel / 2;
        const int* const block_end = &inversion_.analysis.pivot_block_end[node_.first];
        borders_[0] = end;
        for (blocks_ = 0; borders_[blocks_] > 0; ++blocks_) {
            int begin = borders_[blocks_] - 1;
            while (begin > 0 && block_end[begin - 1] == block_end[begin]) --begin;
            if (blocks_ > 0 && end - begin > most) break;
            borders_[blocks_ + 1] = begin;
        }
        return {borders_[blocks_], end};
    }

    void lay_out() {
        Shelf<V> shelf = desk(leader_.slot).panel;
        const auto square = [&] { return shelf.take(width_, width_); };
        const auto after = [&] { return shelf.take(after_, width_); };
        const DenseView<V> own_after = part(lower_, {columns_.end, node_.rows}, columns_);
        half_[lower] = {square(), after(), part(lower_, columns_, columns_), own_after, square(), square()};
        if (halves_ == 2) half_[upper] = {square(), after(), square(), after(), square(), square()};
    }

    // ---- 1

    void prepare_block(Range block, const Desk<K>& desk) const {
        const Factor& factor = inversion_.factor;
        const DenseView<V> square = half_[lower].z_square;
        const Range later{block.end, width_};
        copy(part(square, later, block), part(half_[lower].l_square, later, block));
        if (halves_ == 2) mirror(part(square, block, later), part(half_[upper].l_square, later, block));

        const int first = node_.first + columns_.begin + block.begin;
        const auto interchanges = [&](const Array<int>& from) { return from.empty() ? nullptr : &from[first]; };
        const V* const pivots = &square(block.begin, block.begin);
        const bool unit = factor.rule != PivotRule::cholesky;
        negated_inverse({pivots, square.stride, 1, unit, interchanges(factor.row_from), first},
                        part(half_[lower].t, block, block), desk);
        if (halves_ == 2)
            negated_inverse({pivots, 1, square.stride, false, interchanges(factor.column_from), first},
                            part(half_[upper].t, block, block), desk);
        for (int half = 0; half < halves_; ++half) clear(part(half_[half].sum, block, all()));
        add_w(part(other(lower).t, block, block),
              has_diagonal(factor.rule) ? inversion_.view.d_inverse.from(first) : BlockDiagonal<V>{},
              part(half_[lower].sum, block, block));
    }

    static void negated_inverse(const Substitution<V>& triangle, DenseView<V> result, const Desk<K>& desk) {
        clear(result);
        for (int i = 0; i < result.rows; ++i) result(i, i) = -1;
        substitute(triangle, Orientation::columns, result, desk.scratch);
    }

    // W = T' inv(D), with the other half's -T
    static void add_w(DenseView<V> t, BlockDiagonal<V> d, DenseView<V> sum) {
        for (int j = 0; j < t.rows; ++j)
            for (int i = 0; i < t.cols; ++i) sum(i, j) -= K::mirror(t(j, i)) * (d.own ? d.own[j] : V(1));
        for (int j = 0; d.below && j < t.rows - 1; ++j)
            for (int i = 0; d.below[j] != V(0) && i < t.cols; ++i) {
                sum(i, j) -= K::mirror(t(j + 1, i)) * d.below[j];
                sum(i, j + 1) -= K::mirror(t(j, i) * d.below[j]);
            }
    }

    // The mirror image of rows after the panel lies partly in the supernode's square, and in L U partly in U'.
    Range in_square(Range rows) const { return rows.until(node_.columns - columns_.end); }
    Range below_square(Range rows) const { return rows.from(node_.columns - columns_.end); }
    DenseView<V> beside(Range rows) const { return part(lower_, columns_, rows.moved(columns_.end)); }
    DenseView<V> in_u(Range rows) const {
        return part(inversion_.view.upper(node_), rows.moved(columns_.end), columns_);
    }

    void copy_aside(Range strip) const {
        copy(part(half_[lower].z_after, strip, all()), part(half_[lower].l_after, strip, all()));
        if (halves_ == 1) return;
        if (const Range rows = in_square(strip); !rows.empty())
            mirror(beside(rows), part(half_[upper].l_after, rows, all()));
        if (const Range rows = below_square(strip); !rows.empty())
            copy(in_u(rows), part(half_[upper].l_after, rows, all()));
    }

    // ---- 2

    void invert_strip(Range strip, int half, const Desk<K>& desk) const {
        const Half& h = half_[half];
        Shelf<V> shelf = desk.turn;
        const DenseView<V> sum = shelf.take(strip.size(), width_), z = part(h.z_after, strip, all());
        clear(sum);
        for (int k = 0, count = pieces(after_, piece_length); k < count; ++k) {
            const Range columns = piece(after_, count, k);
            subtract(sum, finished(strip, columns, half, shelf), part(h.l_after, columns, all()), desk);
        }
        clear(z);
        for (int k = blocks_ - 1; k >= 0; --k) finish_columns(h, block(k), sum, z, desk);

        if (half != halves_ - 1) return;
        if (const Range rows = in_square(strip); !rows.empty()) mirror(part(h.z_after, rows, all()), beside(rows));
        if (const Range rows = below_square(strip); half == upper && !rows.empty())
            copy(part(h.z_after, rows, all()), in_u(rows));
    }

    // A part of Z(after, after): where it lies if the supernode has it in one piece, else gathered on the shelf.
    DenseView<const V> finished(Range rows, Range columns, int half, Shelf<V> shelf) const {
        rows = rows.moved(columns_.end);
        columns = columns.moved(columns_.end);
        if (half == lower && columns.end <= node_.columns) return part(lower_, rows, columns);
        const DenseView<V> gathered = shelf.take(rows.size(), columns.size());
        desk(leader_.slot).ancestors.gather(rows, columns, half == upper, gathered);
        return gathered;
    }

    // Some rows z of Z, known in the later columns and 0 in those of the block, get these from their sums.
    void finish_columns(const Half& h, Range block, DenseView<V> sum, DenseView<V> z, const Desk<K>& desk) const {
        const Range rows{0, z.rows}, later{block.end, width_};
        subtract(part(sum, rows, block), part(z, rows, later), part(h.l_square, later, block), desk);
        subtract(part(z, rows, block), part(sum, rows, block), part(h.t, block, block), desk);
    }

    // ---- 3

    // As far as the last pivot block that the slice meets.
    void sum_slice(Range slice, int half, const Desk<K>& desk) const {
        const int first = node_.first + columns_.begin;
        const Range columns{0, inversion_.analysis.pivot_block_end[first + slice.end - 1] - first};
        const DenseView<V> sum = part(half_[half].sum, slice, columns);
        for (int k = 0, count = pieces(after_, piece_length); k < count; ++k) {
            const Range rows = piece(after_, count, k);
            const DenseView<V> z = Shelf<V>(desk.turn).take(slice.size(), rows.size());
            mirror(part(other(half).z_after, rows, slice), z);
            subtract(sum, z, part(half_[half].l_after, rows, columns), desk);
        }
    }

    // ---- 4

    void invert_in_square(Range block, const Desk<K>& desk) const {
        const Range later{block.end, width_};
        for (int half = 0; half < halves_ && !later.empty(); ++half) {
            const Half& h = half_[half];
            clear(part(h.z_square, later, block));
            finish_columns(h, block, part(h.sum, later, all()), part(h.z_square, later, all()), desk);
            mirror(part(h.z_square, later, block), part(other(half).z_square, block, later));
        }

        const Half& h = half_[lower];
        const DenseView<V> sum = part(h.sum, block, block), z = part(h.z_square, block, block);
        subtract(sum, part(h.z_square, block, later), part(h.l_square, later, block), desk);
        clear(z);
        subtract(z, sum, part(h.t, block, block), desk, halves_ == 1);
        if (halves_ == 1) return complete_symmetric(z);
        if (block.begin > 0) mirror(z, part(half_[upper].z_square, block, block));
    }

    static void complete_symmetric(DenseView<V> z) {
        for (int i = 0; i < z.rows; ++i) {
            for (int j = 0; j < i; ++j) z(j, i) = K::mirror(z(i, j));
            if (K::conjugates) z(i, i) = std::real(z(i, i));
        }
    }

    // ---- Dense blocks

    // c -= x y
    void subtract(DenseView<V> c, DenseView<const V> x, DenseView<const V> y, const Desk<K>& desk,
                  bool only_lower = false) const {
        if (c.empty() || x.cols == 0) return;
        const int* const counting = inversion_.counting.data();
        Product<V> product{x, y, counting, counting, c.data, counting, c.stride, 0, only_lower ? 1 : c.cols};
        product.y_transposed = true;
        numeric::subtract(product, desk.scratch);
    }

    static void copy(DenseView<const V> a, DenseView<V> to) {
        for (int i = 0; i < a.rows; ++i) std::copy_n(a.row(i), a.cols, to.row(i));
    }

    // to = a', in squares that are transposed in registers
    static void mirror(DenseView<const V> a, DenseView<V> to) {
        if (a.empty()) return;
        with_widest_vectors([&]<class Isa>(Isa) {
            using L = Lanes<V, Isa>;
            for (int i = 0; i < a.rows; i += L::count)
                for (int j = 0; j < a.cols; j += L::count) {
                    const Mask columns = L::first(a.cols - j), rows = L::first(a.rows - i);
                    typename L::Vec square[L::count];
                    unrolled<L::count>(
                        [&](int h) { square[h] = L::load(&a(std::min(i + h, a.rows - 1), j), columns); });
                    L::transpose(square);
                    unrolled<L::count>([&](int h) {
                        if (j + h < a.cols)
                            L::store(K::conjugates ? L::conjugated(square[h]) : square[h], &to(j + h, i), rows);
                    });
                }
        });
    }

    const Inversion<K>& inversion_;
    const Supernode& node_;
    const Descent::Leader leader_;
    const DenseView<V> lower_;
    const int halves_;

    int borders_[wide_panel + 1];  // of the pivot blocks, as columns of the supernode, from the last to the first
    int blocks_;
    const Range columns_;
    const int width_, after_;
    Half half_[2];
};

}  // namespace veldris::numeric
