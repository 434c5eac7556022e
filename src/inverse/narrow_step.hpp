// The recurrence of inverse_sweep.hpp for a real symmetric supernode of a few columns, one pivot block. Most supernodes
// are such, and their rows would leave a product's vectors half empty. So everything is held transposed here, the lanes
// run along the rows below the square, and the triangle is substituted column by column instead of inverted.
#pragma once

#include "common/lanes.hpp"
#include "factor/packed.hpp"
#include "inverse/desk.hpp"

namespace veldris::numeric {

inline constexpr int most_narrow_columns = 12, most_narrow_rows = 400;

inline bool is_narrow(const Analysis& analysis, const Supernode& node) {
    return node.columns <= most_narrow_columns && node.rows <= most_narrow_rows &&
           analysis.pivot_block_end[node.first] == node.end();
}

// Of a desk's memory for a turn.
template <class V>
size_t narrow_step_bytes(const Analysis& analysis) {
    const int rows = std::min(most_narrow_rows, analysis.longest_list);
    return Shelf<V>::bytes(rows + 2 * most_narrow_columns, rows);
}

template <class K, class Isa>
class NarrowStep {
    using V = typename K::factor;
    using L = Lanes<V, Isa>;
    using Vec = typename L::Vec;

public:
    // The desk knows the ancestors.
    NarrowStep(const Inversion<K>& inversion, const Supernode& node, const Desk<K>& desk)
        : inversion_(inversion),
          node_(node),
          desk_(desk),
          block_(inversion.view.lower(node)),
          width_(node.columns),
          below_(node.rows - node.columns),
          vectors_((below_ + L::count - 1) / L::count),
          shelf_(desk.turn),
          gathered_(shelf_.take(below_, below_)),
          l_(shelf_.take(width_, below_)),
          z_(shelf_.take(width_, below_)) {}

    void run() {
        load();
        in_steps<4>(width_, [&](int column, auto columns) {
            in_steps<3>(vectors_, [&](int vector, auto vectors) { multiply<columns, vectors>(column, vector); });
        });
        for (int c = width_ - 1; c >= 0; --c) finish_column(c);
        store();
    }

private:
    static Vec& at(DenseView<V> a, int row, int vector) { return reinterpret_cast<Vec*>(a.row(row))[vector]; }

    // The lanes after the last row hold zeros.
    void load() {
        for (int i = 0; i < below_; ++i) at(gathered_, i, vectors_ - 1) = Vec{};
        desk_.ancestors.gather({width_, node_.rows}, {width_, node_.rows}, false, gathered_);
        for (int c = 0; c < width_ && below_ > 0; ++c) {
            at(l_, c, vectors_ - 1) = Vec{};
            for (int i = 0; i < below_; ++i) l_(c, i) = block_(width_ + i, c);
        }
    }

    // A register block of -L(below, all)' Z(below, below).
    template <int H, int N>
    void multiply(int column, int vector) {
        Vec sum[H][N];
        each_register<H, N>([&](int h, int n) { sum[h][n] = Vec{}; });
        for (int i = 0; i < below_; ++i)
            each_register<H, N>([&](int h, int n) { sum[h][n] -= l_(column + h, i) * at(gathered_, i, vector + n); });
        each_register<H, N>([&](int h, int n) { at(z_, column + h, vector + n) = sum[h][n]; });
    }

    // With the later columns known:  Z(i, c) = (W(i, c) - Z(i, after c) L(after c, c)) / L(c, c)  for i >= c.
    void finish_column(int c) {
        const V reciprocal = V(1) / block_(c, c);
        for (int v = 0; v < vectors_; ++v) {
            Vec sum = at(z_, c, v);
            for (int k = c + 1; k < width_; ++k) sum -= block_(k, c) * at(z_, k, v);
            at(z_, c, v) = sum * reciprocal;
        }
        for (int i = width_ - 1; i >= c; --i) {
            V sum = dot_below(i, c);
            for (int k = c + 1; k < width_; ++k) sum += square_[i][k] * block_(k, c);
            square_[i][c] = square_[c][i] = (w(i, c, reciprocal) - sum) * reciprocal;
        }
    }

    // Z(i, below) L(below, c)
    V dot_below(int i, int c) const {
        Vec sum{};
        for (int v = 0; v < vectors_; ++v) sum += at(z_, i, v) * at(l_, c, v);
        V lanes[L::count];
        unrolled<L::count>([&](int k) { lanes[k] = sum[k]; });
        for (int half = L::count / 2; half > 0; half /= 2)
            for (int k = 0; k < half; ++k) lanes[k] += lanes[k + half];
        return lanes[0];
    }

    // On and below its diagonal, inv(L11') inv(D) has only what inv(D) has: L11 is 0 inside a pivot of order 2.
    V w(int i, int c, V reciprocal) const {
        if (inversion_.factor.rule == PivotRule::cholesky) return i == c ? reciprocal : 0;
        const BlockDiagonal<V> d = inversion_.view.d_inverse.from(node_.first + c);
        return i == c ? d.own[0] : i == c + 1 ? d.below[0] : 0;
    }

    // Undoes the interchanges.
    void store() const {
        const Array<int>& from = inversion_.factor.row_from;
        const auto home = [&](int c) { return from.empty() ? c : from[node_.first + c] - node_.first; };
        for (int c = 0; c < width_; ++c) {
            const int column = home(c);
            for (int i = 0; i < width_; ++i) block_(home(i), column) = square_[i][c];
            for (int i = 0; i < below_; ++i) block_(width_ + i, column) = z_(c, i);
        }
    }

    const Inversion<K>& inversion_;
    const Supernode& node_;
    const Desk<K>& desk_;
    const DenseView<V> block_;
    const int width_, below_, vectors_;

    Shelf<V> shelf_;
    const DenseView<V> gathered_;  // Z(below, below)
    const DenseView<V> l_, z_;     // L(below, all) and Z(below, all), transposed
    V square_[most_narrow_columns][most_narrow_columns];
};

}  // namespace veldris::numeric
