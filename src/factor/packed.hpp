// The operand that the product and the substitution keep in vectors, and the register block that both multiply it by.
//
//      step 0   [ vector 0 ][ vector 1 ][ vector 2 ]     A step is one column of the source, a lane one of its rows.
//      step 1   [          ][          ][          ]     The other operand stays where it lies in the factor: its rows
//       ...                                              are contiguous already and are read number by number.
//
// A complex step has a second line, i times the first. Then x y = re(x) line 0 + im(x) line 1, and the real loop
// multiplies complex values at its full rate.
#pragma once

#include "common/lanes.hpp"
#include "common/unrolled.hpp"
#include "factor/factor.hpp"

namespace veldris::numeric {

inline constexpr int packed_vectors = 3;

// Of one Packed with so many steps, for any instruction set.
template <class V>
constexpr size_t packed_bytes(int steps) {
    return size_t(steps + 16) * (is_complex<V> ? 2 : 1) * packed_vectors * 64;
}

template <class V, class Isa>
struct Packed {
    using L = Lanes<V, Isa>;
    using Vec = typename L::Vec;
    using Real = typename L::Real;
    static constexpr int height = Isa::registers / 4;  // of the register block
    static constexpr int pitch = L::parts * packed_vectors;

    Vec* lines;

    Vec& operator()(int step, int vector) const { return lines[step * pitch + vector]; }
    // The one that follows when this one has so many steps.
    Packed after(int steps) const { return {lines + (steps + L::count - 1) / L::count * L::count * pitch}; }

    // Lane i of the vector takes the values row(i)[0, steps).
    template <class Row>
    void take_rows(int vector, Row row, int steps, bool conjugate) const {
        for (int step = 0; step < steps; step += L::count) {
            const Mask mask = L::first(steps - step);
            Vec square[L::count];
            unrolled<L::count>([&](int i) { square[i] = L::load(row(i) + step, mask); });
            L::transpose(square);
            unrolled<L::count>(
                [&](int i) { (*this)(step + i, vector) = conjugate ? L::conjugated(square[i]) : square[i]; });
        }
    }

    // The way back, for as many lanes as there are rows.
    void give_rows(int vector, DenseView<V> rows, bool conjugate) const {
        for (int step = 0; step < rows.cols; step += L::count) {
            const Mask mask = L::first(rows.cols - step);
            Vec square[L::count];
            unrolled<L::count>([&](int i) { square[i] = (*this)(step + i, vector); });
            L::transpose(square);
            unrolled<L::count>([&](int i) {
                if (i < rows.rows) L::store(conjugate ? L::conjugated(square[i]) : square[i], rows.row(i) + step, mask);
            });
        }
    }

    // The lanes take neighbouring columns.
    void take_columns(int vector, DenseView<const V> columns, Mask mask) const {
        for (int step = 0; step < columns.rows; ++step) (*this)(step, vector) = L::load(columns.row(step), mask);
    }

    void give_columns(int vector, DenseView<V> columns, Mask mask) const {
        for (int step = 0; step < columns.rows; ++step) L::store((*this)(step, vector), columns.row(step), mask);
    }

    // Multiplies from the left by D, which is Hermitian or else symmetric and has no blocks of order 2 without `below`.
    void weigh(int vector, BlockDiagonal<const V> d, int steps, bool hermitian) const {
        for (int step = 0; step < steps; ++step) {
            Vec& y = (*this)(step, vector);
            if (!d.below || d.below[step] == V(0)) {
                y = L::times(d.own[step], y);
                continue;
            }
            const V below = d.below[step], above = hermitian ? conjugate(below) : below;
            const Vec first = y, second = (*this)(step + 1, vector);
            y = L::times(d.own[step], first) + L::times(above, second);
            ++step;
            (*this)(step, vector) = L::times(below, first) + L::times(d.own[step], second);
        }
    }

    void add_second_line(int step, int vector) const {
        if constexpr (is_complex<V>) (*this)(step, packed_vectors + vector) = L::turned((*this)(step, vector));
    }

    // sum[h][n] -= x[h][step * spacing] (*this)(step, n) for all steps
    template <int H, int N>
    void subtract_from(Vec (&sum)[H][N], const V* const (&x)[H], int64_t spacing, int steps) const {
        const Vec* y = lines;
        // One loop over the lines: with both parts of a step in its body, the sums no longer stay in their registers.
        for (int64_t line = 0; line < steps * L::parts; ++line, y += packed_vectors) {
            const int64_t offset = line + (line & -L::parts) * (spacing - 1);
            unrolled<H>([&](int h) {
                const Real factor = reinterpret_cast<const Real*>(x[h])[offset];
                unrolled<N>([&](int n) { sum[h][n] -= factor * y[n]; });
            });
        }
    }
};

// Calls use(h, n) for each register of a block, with constants.
template <int H, int N, class Use>
void each_register(Use use) {
    unrolled<H>([&](int h) { unrolled<N>([&](int n) { use(h, n); }); });
}

}  // namespace veldris::numeric
