// The two products of a sweep, for a block of the factor as it is stored, row by row:
//
//     subtract_product      work[place[i]] -= sum over j of block(i, j) y[j]
//     subtract_transposed   y[j] -= sum over i of block(i, j) work[place[i]]
//
// One right-hand side is vectorised along the rows of the block, several are vectorised across the sides. The vectors
// are always in double precision; a factor in single precision is widened as it is read.
#pragma once

#include <algorithm>

#include "common/blas.hpp"
#include "common/lanes.hpp"
#include "common/prefetch.hpp"
#include "solve/sides.hpp"

namespace veldris {

// Reads up to a vector past the end of a block's row, but never past the end of y.
template <class Stored, class Isa>
class OneSide {
    using Value = std::conditional_t<is_complex<Stored>, Complex, double>;
    using L = Lanes<Value, Isa>;
    using Vec = typename L::Vec;
    static constexpr int parts = L::parts, span = L::count;

public:
    using Row = Sides<1, parts>;
    static constexpr int width = 1;
    static constexpr int rows_in_registers = 12;  // more gain little, and the code grows with the cube

    static void subtract_product(DenseView<const Stored> block, const Row* y, Row* work, const int* place) {
        const int whole = block.cols / span * span;
        const Vec rest = L::load(values(y + whole), L::first(block.cols - whole));
        in_steps<span>(block.rows, [&](int top, auto rows) {
            Vec sum[span * parts] = {};
            const auto add = [&](int j, Vec v) {
                unrolled<rows>([&](int i) {
                    const Stored* entry = block.row(top + i) + j;
                    __builtin_prefetch(entry + lead_of(block, 8));
                    sum[parts * i] += L::load(entry) * L::conjugated(v);
                    if constexpr (parts == 2) sum[2 * i + 1] += L::load(entry) * L::parts_exchanged(v);
                });
            };
            for (int j = 0; j < whole; j += span) add(j, L::load(values(y + j)));
            if (whole < block.cols) add(whole, rest);
            const Vec total = L::totals(sum);
            unrolled<rows>([&](int i) {
                Row& row = work[place[top + i]];
                unrolled<parts>([&](int k) { row.part[k] -= total[parts * i + k]; });
            });
        });
    }

    // From the last row to the first: a backward sweep then reads the factor in one direction.
    static void subtract_transposed(DenseView<const Stored> block, const Row* work, const int* place, Row* y) {
        const int whole = block.cols / span * span;
        Vec rest = {};
        in_steps<8 / parts>(block.rows, [&](int done, auto rows) {
            const int top = block.rows - done - rows;
            Row x[rows];
            unrolled<rows>([&](int i) { x[i] = work[place[top + i]]; });
            const auto product = [&](int j) {
                Vec sum[parts] = {};
                unrolled<rows>([&](int i) {
                    const Stored* entry = block.row(top + i) + j;
                    __builtin_prefetch(entry - lead_of(block, 8));
                    unrolled<parts>([&](int k) { sum[k] += L::load(entry) * x[i].part[k]; });
                });
                if constexpr (parts == 2) sum[0] += L::turned(sum[1]);
                return sum[0];
            };
            for (int j = 0; j < whole; j += span) *reinterpret_cast<Vec*>(y + j) -= product(j);
            if (whole < block.cols) rest += product(whole);
        });
        if (whole == block.cols) return;
        const Mask mask = L::first(block.cols - whole);
        L::store(L::load(values(y + whole), mask) - rest, values(y + whole), mask);
    }

private:
    static Value* values(Row* y) { return reinterpret_cast<Value*>(y); }
    static const Value* values(const Row* y) { return reinterpret_cast<const Value*>(y); }
};

// A row of the work vector is `Parts` vectors.
template <class Stored, class Isa, int Parts>
class ManySides {
    static constexpr int lanes = Isa::bytes / 8;
    static constexpr int step = std::min(8, (Isa::registers - 4) / Parts);  // rows of sums that stay in registers
    static constexpr int band = 32;                                         // rows of a block that are crossed together

public:
    using Row = Sides<lanes, Parts>;
    static constexpr int width = is_complex<Stored> ? lanes : lanes * Parts, rows_in_registers = step;

    static void subtract_product(DenseView<const Stored> block, const Row* y, Row* work, const int* place) {
        in_steps<step>(block.rows, [&](int top, auto rows) {
            Row sum[rows] = {};
            const Stored* ahead = block.row(top) + lead_of(block, step);
            for (int j = 0; j < block.cols; ++j) {
                __builtin_prefetch(ahead + j % step * int64_t(block.stride) + j);
                unrolled<rows>([&](int i) { sum[i].subtract(widened(block(top + i, j)), y[j]); });
            }
            unrolled<rows>([&](int i) { work[place[top + i]] += sum[i]; });
        });
    }

    static void subtract_transposed(DenseView<const Stored> block, const Row* work, const int* place, Row* y) {
        for (int bottom = block.rows, top; bottom > 0; bottom = top) {
            top = bottom < band + band / 2 ? 0 : bottom - band;
            in_steps<step>(block.cols, [&](int left, auto columns) {
                Row sum[columns] = {};
                for (int i = top; i < bottom; ++i) {
                    const Stored* entries = block.row(i) + left;
                    __builtin_prefetch(entries - lead_of(block, band));
                    unrolled<columns>([&](int j) { sum[j].subtract(widened(entries[j]), work[place[i]]); });
                }
                unrolled<columns>([&](int j) { y[left + j] += sum[j]; });
            });
        }
    }
};

}  // namespace veldris
