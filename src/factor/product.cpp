#include "factor/product.hpp"

#include "factor/packed.hpp"

namespace veldris::numeric {
namespace {

// The length of equal pieces, none longer than `most`.
int piece_of(int length, int most) {
    if (length <= most) return length;
    const int pieces = (length + most - 1) / most;
    return (length + pieces - 1) / pieces;
}

// Steps [begin, end) of column j of D Y'.
template <class V>
void weigh_column(const Product<V>& p, int j, int begin, int end, V* __restrict to) {
    const auto mirror = [&](V v) { return p.conjugate ? conjugate(v) : v; };
    const auto y = [&](int step) { return p.y_transposed ? p.y(step, j) : mirror(p.y(j, step)); };
    for (int step = begin; step < end; ++step) to[step - begin] = p.d.own ? p.d.own[step] * y(step) : y(step);
    if (!p.d.below) return;
    for (int step = std::max(begin, 1); step < end; ++step) to[step - begin] += p.d.below[step - 1] * y(step - 1);
    for (int step = begin; step < std::min(end, p.depth() - 1); ++step)
        to[step - begin] += mirror(p.d.below[step]) * y(step + 1);
}

// ---- Plain loops

constexpr int most_plain_steps = 4, most_plain_entries = 16;

template <int Depth, class V>
void subtract_plainly(const Product<V>& p) {
    for (int j = 0; j < p.width(); ++j) {
        V y[Depth];
        weigh_column(p, j, 0, Depth, y);
        for (int i = std::max(0, j + 1 - p.lead); i < p.x.rows; ++i) {
            V sum = p.x(i, 0) * y[0];
            for (int step = 1; step < Depth; ++step) sum += p.x(i, step) * y[step];
            p.target_row(i)[p.columns[j]] -= sum;
        }
    }
}

// ---- In registers

// A few rows of X stay in the first cache while the packed part of Y, 400 kB at most, passes by from the second.
constexpr int most_real_steps = 256, most_vectors = 24;

// The columns in one vector. Spread: as they lie in the target, with idle lanes for the gaps between them, so that one
// masked store serves. Else close together, and they are stored one by one.
struct Window {
    int begin;  // the first of them, as a row of Y
    int position;
    Mask mask;
};

template <class V, class Isa>
class RegisterProduct {
    using L = Lanes<V, Isa>;
    using Vec = typename L::Vec;
    using Operand = Packed<V, Isa>;
    static constexpr int height = Operand::height;

public:
    RegisterProduct(const Product<V>& product, void* scratch) : p_(product), packed_{static_cast<Vec*>(scratch)} {}

    void run() {
        for (int left = 0; left < p_.width(); left = windows_[vectors_].begin) {
            choose_windows(left);
            const int piece = piece_of(p_.depth(), most_real_steps / L::parts);
            for (begin_ = 0; begin_ < p_.depth(); begin_ += steps_) {
                steps_ = std::min(piece, p_.depth() - begin_);
                if (p_.d.below && p_.d.below[begin_ + steps_ - 1] != V(0)) ++steps_;  // a pair stays together
                pack();
                multiply(std::max(0, left + 1 - p_.lead));
            }
        }
    }

private:
    void choose_windows(int left) {
        const int width = p_.width();
        int j = left;
        for (vectors_ = 0; j < width && vectors_ < most_vectors;) {
            Window window{j, p_.columns[j], 0};
            const int full = std::min(width - j, L::count);
            if (p_.columns[j + full - 1] - window.position == full - 1) {
                window.mask = L::first(full);
                j += full;
            }
            for (; j < width && p_.columns[j] - window.position < L::count; ++j)
                window.mask |= L::first(1) << (p_.columns[j] - window.position) * L::parts;
            windows_[vectors_++] = window;
        }
        // A single store costs as much as four steps of a vector.
        const int fewest = (j - left + L::count - 1) / L::count;
        spread_ = int64_t(vectors_ - fewest) * std::min(p_.depth() * L::parts, most_real_steps) <= 4 * (j - left);
        if (!spread_)
            for (vectors_ = 0, j = left; j < width && vectors_ < most_vectors; j = std::min(width, j + L::count))
                windows_[vectors_++].begin = j;
        windows_[vectors_].begin = j;
    }

    void pack() {
        Operand group = packed_;
        for (int v = 0, n = 0; v < vectors_; ++v, ++n) {
            if (n == packed_vectors) {
                group = group.after(steps_);
                n = 0;
            }
            const int left = windows_[v].begin, right = windows_[v + 1].begin;
            if (p_.y_transposed) {
                group.take_columns(n, p_.y.part(begin_, begin_ + steps_, left, right), windows_[v].mask);
            } else {
                const V* rows[L::count];
                std::fill_n(rows, L::count, &p_.y(left, begin_));  // for idle lanes any row will do
                for (int j = left + 1; j < right; ++j)
                    rows[spread_ ? p_.columns[j] - windows_[v].position : j - left] = &p_.y(j, begin_);
                group.take_rows(
                    n, [&](int lane) { return rows[lane]; }, steps_, p_.conjugate);
            }
            if (p_.d.own) group.weigh(n, p_.d.from(begin_), steps_, p_.conjugate);
            for (int step = 0; step < steps_; ++step) group.add_second_line(step, n);
        }
    }

    void multiply(int top) const {
        int needed = 0;
        for (int i = top; i < p_.x.rows; i += height) {
            while (needed < vectors_ && windows_[needed].begin < p_.lead + i + height - 1) ++needed;
            if (p_.x.rows - i > height / 2)
                multiply_rows<height>(i, needed);
            else
                multiply_rows<height / 2>(i, needed);
        }
    }

    template <int H>
    void multiply_rows(int top, int vectors) const {
        const int rows = std::min(H, p_.x.rows - top);
        const V* x[H];
        V* c[H];
        unrolled<H>([&](int h) {  // the last row stands in for those that are missing
            const int i = top + std::min(h, rows - 1);
            x[h] = &p_.x(i, begin_);
            c[h] = p_.target_row(i);
        });
        Operand group = packed_;
        for (int v = 0; v < vectors; v += packed_vectors, group = group.after(steps_))
            with_size<packed_vectors>(std::min(vectors - v, packed_vectors),
                                      [&](auto n) { multiply_block<H, n>(x, group, c, rows, windows_ + v); });
    }

    template <int H, int N>
    void multiply_block(const V* const (&x)[H], Operand y, V* const (&c)[H], int rows, const Window* windows) const {
        Vec sum[H][N];
        each_register<H, N>([&](int h, int n) { sum[h][n] = Vec{}; });
        if (steps_ >= 32)
            each_register<H, N>(
                [&](int h, int n) { __builtin_prefetch(c[h] + p_.columns[windows[n].begin] + L::count - 1, 1); });
        y.subtract_from(sum, x, 1, steps_);
        if (spread_) {
            Window w[N];
            std::copy_n(windows, N, w);
            // All loads first: rows may repeat, and in a narrow target a load would wait for the store before it.
            each_register<H, N>([&](int h, int n) { sum[h][n] += L::load(c[h] + w[n].position, w[n].mask); });
            each_register<H, N>([&](int h, int n) { L::store(sum[h][n], c[h] + w[n].position, w[n].mask); });
            return;
        }
        Vec spilled[H][N];
        each_register<H, N>([&](int h, int n) { spilled[h][n] = sum[h][n]; });
        const int* columns = p_.columns + windows[0].begin;
        const int width = windows[N].begin - windows[0].begin;
        for (int h = 0; h < rows; ++h)
            for (int j = 0; j < width; ++j) c[h][columns[j]] += reinterpret_cast<const V*>(spilled[h])[j];
    }

    const Product<V>& p_;
    const Operand packed_;
    Window windows_[most_vectors + 1];
    int vectors_, begin_, steps_;
    bool spread_;
};

// ---- By BLAS

// With AVX2 the product in registers is as fast as BLAS, with AVX-512 a fifth faster, since it need not pack X nor
// scatter afterwards. On other processors BLAS knows better, provided that all threads may call it.
bool blas_is_faster() {
    const bool narrow = visit_widest_vectors([]<class Isa>(Isa) { return std::is_same_v<Isa, Baseline>; });
    return narrow && blas::allows_concurrent_calls();
}

constexpr int least_blas_side = 96;  // below, packing both operands and scattering afterwards do not pay
constexpr int most_blas_columns = 512, most_blas_steps = 768;
constexpr int most_blas_rows = 128;  // of a product that waits for its scatter, or that crosses the diagonal

// The columns from `left` on, as many as op(y) has, with the steps that x has.
template <class V>
void multiply_by_blas(const Product<V>& p, DenseView<const V> x, DenseView<const V> y, blas::Op op, int left,
                      V* buffer) {
    const int width = op == blas::Op::plain ? y.cols : y.rows, *columns = p.columns + left;
    const bool together = columns[width - 1] - columns[0] == width - 1;
    const bool direct = together && p.place[p.rows[x.rows - 1]] - p.place[p.rows[0]] == x.rows - 1;
    for (int top = std::max(0, left + 1 - p.lead), bottom; top < x.rows; top = bottom) {
        const bool crosses = p.lead + top < left + width;
        bottom = direct && !crosses ? x.rows : top + piece_of(x.rows - top, most_blas_rows);
        const int needed = std::min(width, p.lead + bottom - 1 - left);
        const DenseView<V> c = direct ? DenseView<V>{p.target_row(top) + columns[0], bottom - top, needed, p.stride}
                                      : DenseView<V>{buffer, bottom - top, needed, needed};
        blas::gemm<V>(-1, x.part(top, bottom, 0, x.cols), blas::Op::plain, y, op, direct, c);
        for (int i = 0; i < c.rows && !direct; ++i) {
            V* row = p.target_row(top + i);
            if (together)
                for (int j = 0; j < needed; ++j) row[columns[0] + j] += c(i, j);
            else
                for (int j = 0; j < needed; ++j) row[columns[j]] += c(i, j);
        }
    }
}

template <class V>
void subtract_by_blas(const Product<V>& p, V* scratch) {
    using blas::Op;
    const int width = piece_of(p.width(), most_blas_columns), steps = piece_of(p.depth(), most_blas_steps);
    for (int left = 0; left < p.width(); left += width)
        for (int begin = 0; begin < p.depth(); begin += steps) {
            const int right = std::min(p.width(), left + width), end = std::min(p.depth(), begin + steps);
            const auto multiply = [&](DenseView<const V> y, Op op) {
                multiply_by_blas(p, p.x.part(0, p.x.rows, begin, end), y, op, left, scratch);
            };
            if (p.d.own) {
                const DenseView<V> weighed{scratch + most_blas_rows * width, right - left, end - begin, steps};
                with_widest_vectors([&](auto) {
                    for (int j = left; j < right; ++j) weigh_column(p, j, begin, end, weighed.row(j - left));
                });
                multiply(weighed, Op::transposed);
            } else if (p.y_transposed) {
                multiply(p.y.part(begin, end, left, right), Op::plain);
            } else {
                multiply(p.y.part(left, right, begin, end), p.conjugate ? Op::adjoint : Op::transposed);
            }
        }
}

}  // namespace

template <class V>
size_t product_scratch_bytes(int widest) {
    const int groups = (std::min(widest, most_vectors) + packed_vectors - 1) / packed_vectors;
    const size_t packed = groups * packed_bytes<V>(std::min(widest, most_real_steps / (is_complex<V> ? 2 : 1) + 1));
    if (widest < least_blas_side || !blas_is_faster()) return packed;
    const size_t rows = most_blas_rows + std::min(widest, most_blas_steps);
    return std::max(packed, rows * std::min(widest, most_blas_columns) * sizeof(V));
}

template <class V>
void subtract(const Product<V>& p, void* scratch) {
    if (p.depth() <= most_plain_steps && (p.width() == 1 || int64_t(p.width()) * p.x.rows <= most_plain_entries))
        return with_size<most_plain_steps>(p.depth(), [&](auto depth) { subtract_plainly<depth>(p); });
    if (std::min({p.x.rows, p.width(), p.depth()}) >= least_blas_side && blas_is_faster())
        return subtract_by_blas(p, static_cast<V*>(scratch));
    with_widest_vectors([&]<class Isa>(Isa) { RegisterProduct<V, Isa>(p, scratch).run(); });
}

#define VELDRIS_INSTANTIATE(V)                     \
    template size_t product_scratch_bytes<V>(int); \
    template void subtract(const Product<V>&, void*);
VELDRIS_INSTANTIATE(float)
VELDRIS_INSTANTIATE(double)
VELDRIS_INSTANTIATE(Complex)

}  // namespace veldris::numeric
