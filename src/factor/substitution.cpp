// Each lane holds one of the vectors b, so the substitution is as good as a product, and P and D cost next to nothing.
#include "factor/substitution.hpp"

#include "factor/packed.hpp"

namespace veldris::numeric {
namespace {

template <class V, class Isa>
class Substituter {
    using L = Lanes<V, Isa>;
    using Vec = typename L::Vec;
    using Operand = Packed<V, Isa>;
    static constexpr int height = Operand::height;

public:
    Substituter(const Substitution<V>& t, int order, void* scratch)
        : t_(t),
          order_(order),
          given_{static_cast<Vec*>(scratch)},
          solved_(t.from ? given_.after(order) : given_),
          reciprocals_(reinterpret_cast<V*>(solved_.after(order).lines)) {
        for (int i = 0; i < order && !t.unit; ++i) reciprocals_[i] = V(1) / t(i, i);
    }

    // At most as many rows, or columns, as one Packed holds.
    void treat_rows(DenseView<V> b) const {
        treat(
            b.rows,
            [&](int n, int begin, int end) {
                const auto row = [&](int lane) { return b.row(std::min(begin + lane, end - 1)); };
                given_.take_rows(n, row, order_, t_.conjugate);
            },
            [&](int n, int begin, int end) { solved_.give_rows(n, b.part(begin, end, 0, order_), t_.conjugate); });
    }

    void treat_columns(DenseView<V> b) const {
        const auto part = [&](int begin, int end) { return b.part(0, order_, begin, end); };
        treat(
            b.cols, [&](int n, int begin, int end) { given_.take_columns(n, part(begin, end), L::first(end - begin)); },
            [&](int n, int begin, int end) { solved_.give_columns(n, part(begin, end), L::first(end - begin)); });
    }

private:
    template <class Take, class Give>
    void treat(int count, Take take, Give give) const {
        for (int first = 0; first < count; first += packed_vectors * L::count) {
            const int vectors = std::min(packed_vectors, (count - first + L::count - 1) / L::count);
            const auto each_vector = [&](auto use) {
                for (int n = 0, begin = first; n < vectors; ++n, begin += L::count)
                    use(n, begin, std::min(count, begin + L::count));
            };
            each_vector(take);
            with_size<packed_vectors>(vectors, [&](auto n) {
                for (int top = 0; top < order_; top += height) solve_block<n>(top);
            });
            for (int n = 0; n < vectors && t_.d_inverse.own; ++n) solved_.weigh(n, t_.d_inverse, order_, t_.conjugate);
            each_vector(give);
        }
    }

    // The unknowns from `top` on that the registers hold.
    template <int N>
    void solve_block(int top) const {
        const int rows = std::min(height, order_ - top);
        const int64_t right = t_.right;
        const V* t[height];
        Vec x[height][N];
        unrolled<height>([&](int h) {
            const int i = top + std::min(h, rows - 1), source = t_.from ? t_.from[i] - t_.first : i;
            t[h] = &t_(i, 0);
            unrolled<N>([&](int n) { x[h][n] = given_(source, n); });
        });
        solved_.subtract_from(x, t, right, top);
#pragma GCC unroll 8
        for (int h = 0; h < height; ++h) {
            if (h == rows) break;
#pragma GCC unroll 8
            for (int j = 0; j < h; ++j)
                unrolled<N>([&](int n) { x[h][n] -= L::times(t[h][(top + j) * right], x[j][n]); });
            if (!t_.unit) unrolled<N>([&](int n) { x[h][n] = L::times(reciprocals_[top + h], x[h][n]); });
            unrolled<N>([&](int n) { solved_(top + h, n) = x[h][n], solved_.add_second_line(top + h, n); });
        }
    }

    const Substitution<V> t_;
    const int order_;
    const Operand given_, solved_;
    V* const reciprocals_;
};

}  // namespace

template <class V>
size_t substitution_scratch_bytes(int widest) {
    return 2 * packed_bytes<V>(widest) + widest * sizeof(V);
}

template <class V>
void substitute(const Substitution<V>& t, Orientation vectors, DenseView<V> b, void* scratch) {
    if (b.empty()) return;
    const int order = vectors == Orientation::rows ? b.cols : b.rows;
    if (order == 1) {  // in the Hermitian case both numbers are real
        if (t.unit && !t.d_inverse.own) return;
        const V factor = t.unit ? t.d_inverse.own[0] : V(1) / t(0, 0);
        for (int i = 0; i < b.rows; ++i)
            for (int j = 0; j < b.cols; ++j) b(i, j) *= factor;
        return;
    }
    with_widest_vectors([&]<class Isa>(Isa) {
        const Substituter<V, Isa> substituter(t, order, scratch);
        vectors == Orientation::rows ? substituter.treat_rows(b) : substituter.treat_columns(b);
    });
}

#define VELDRIS_INSTANTIATE(V)                          \
    template size_t substitution_scratch_bytes<V>(int); \
    template void substitute(const Substitution<V>&, Orientation, DenseView<V>, void*);
VELDRIS_INSTANTIATE(float)
VELDRIS_INSTANTIATE(double)
VELDRIS_INSTANTIATE(Complex)

}  // namespace veldris::numeric
