// Saddle points as dense tables.
#pragma once

#include "support/records.hpp"

namespace zeph_test {

// [H B'; B 0] with a definite tridiagonal H. The first columns of B are empty, and the zero block stores nothing.
inline Table saddle_point(size_t unknowns, size_t constraints, Complex scale = 1) {
    const auto upper = [&](size_t i, size_t j) -> double {
        if (j < unknowns) return i == j ? 4.0 + i % 3 : i + 1 == j ? -1 : 0;
        if (i >= unknowns) return 0;
        const size_t own = unknowns - 1 - 2 * (j - unknowns);
        return i == own ? 3 : i + 1 == own || i + 2 == own ? 1 : 0;
    };
    return tabulate(unknowns + constraints, unknowns + constraints, [&](size_t i, size_t j) {
        const double value = upper(std::min(i, j), std::max(i, j));
        return value == 0 ? 0 : scale * value;
    });
}

// The largest entry of b - A x.
inline double defect(const Table& a, const vec* x, const vec* b) { return distance(times(a, values(x)), values(b)); }

}  // namespace zeph_test
