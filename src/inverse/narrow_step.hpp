// The recurrence of inverse_sweep.hpp for a real symmetric supernode of a few columns, one pivot block. Most supernodes
// are such, and their rows would leave a product's vectors half empty. So the lanes run along the rows below the
// square, whose part of Z is held transposed, and the triangle is substituted column by column instead of inverted. The
// width is known to the compiler: short loops of varying length would cost more than what they do.
#pragma once

#include "analysis/shape.hpp"
#include "inverse/desk.hpp"

namespace veldris::numeric {

template <class K, class Isa, int Width>
class NarrowStep {
    using V = typename K::factor;
    using L = Lanes<V, Isa>;
    using Vec = typename L::Vec;

public:
    // The front holds Z(below, below).
    NarrowStep(const Inversion<K>& inversion, const Supernode& node, DenseView<V> front)
        : cholesky_(inversion.factor.rule == PivotRule::cholesky),
          d_inverse_(inversion.view.d_inverse.from(node.first)),
          block_{inversion.view.lower(node).data, node.rows, Width, Width},
          front_(front),
          below_(node.rows - Width) {
        static_assert(Width < shape::aligned_from);  // so the stride is the width
        const Array<int>& from = inversion.factor.row_from;
        unrolled<Width>([&](int c) {
            home_[c] = from.empty() ? c : from[node.first + c] - node.first;
            z_[c] = front.row(home_[c]) + Width;
            reciprocal_[c] = cholesky_ ? V(1) / block_(c, c) : V(1);
        });
    }

    void run(bool leaf) {
        for (int i = 0; i < below_; i += L::count) invert_below(i);
        unrolled<vectors>([&](int k) { sum_below(k * L::count); });
        invert_square();
        store();
        if (leaf) return;  // only children need the rest of the front
        for (int i = 0; i < front_.rows; ++i) std::copy_n(block_.row(i), Width, front_.row(i));
    }

private:
    static constexpr int vectors = (Width + L::count - 1) / L::count;

    // A vector of each row of  Z(all, below) = -inv(L11') L(below, all)' Z(below, below).
    void invert_below(int first) const {
        const Mask columns = L::first(below_ - first);  // denormals in what was left after them would take time
        Vec z[Width] = {};
        for (int i = 0; i < below_; ++i) {
            const Vec known = L::load(front_.row(Width + i) + Width + first, columns);
            unrolled<Width>([&](int c) { z[c] -= block_(Width + i, c) * known; });
        }
        unrolled<Width>([&](int later) {
            const int c = Width - 1 - later;
            unrolled<Width>([&](int k) {
                if (k > c) z[c] -= block_(k, c) * z[k];
            });
            z[c] *= reciprocal_[c];
            L::store(z[c], z_[c] + first);
        });
    }

    // A vector of each row of  Z(all, below) L(below, all).
    void sum_below(int first) {
        Vec sum[Width] = {};
        for (int i = 0; i < below_; ++i) {
            const Vec l = L::load(block_.row(Width + i) + first, L::first(Width - first));
            unrolled<Width>([&](int r) { sum[r] += z_[r][i] * l; });
        }
        unrolled<Width>([&](int r) { L::store(sum[r], square_[r] + first); });
    }

    // With the later columns known:  Z(i, c) = (W(i, c) - Z(i, after c) L(after c, c)) / L(c, c)  for i >= c.
    void invert_square() {
        for (int c = Width - 1; c >= 0; --c)
            for (int i = Width - 1; i >= c; --i) {
                V sum = square_[i][c];
                for (int k = Width - 1; k > c; --k) sum += square_[i][k] * block_(k, c);
                square_[i][c] = square_[c][i] = (w(i, c) - sum) * reciprocal_[c];
            }
    }

    // On and below its diagonal, inv(L11') inv(D) has only what inv(D) has: L11 is 0 inside a pivot of order 2.
    V w(int i, int c) const {
        if (cholesky_) return i == c ? reciprocal_[c] : 0;
        return i == c ? d_inverse_.own[c] : i == c + 1 ? d_inverse_.below[c] : 0;
    }

    // Undoes the interchanges.
    void store() const {
        for (int i = 0; i < Width; ++i)
            for (int c = 0; c < Width; ++c) block_(home_[i], home_[c]) = square_[i][c];
        for (int i = 0; i < below_; ++i) unrolled<Width>([&](int c) { block_(Width + i, home_[c]) = z_[c][i]; });
    }

    const bool cholesky_;
    const BlockDiagonal<V> d_inverse_;
    const DenseView<V> block_, front_;
    const int below_;

    // By pivot: its column, its row of Z(all, below), and 1 / L(c, c).
    int home_[Width];
    V* z_[Width];
    V reciprocal_[Width];
    V square_[Width][vectors * L::count];
};

}  // namespace veldris::numeric
