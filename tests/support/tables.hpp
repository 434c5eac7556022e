// Dense vectors and matrices of plain numbers, with which the records of the iterative library are compared.
#pragma once

#include <gmock/gmock.h>

#include <cmath>
#include <complex>
#include <functional>
#include <vector>

#include "support/dice.hpp"

namespace zeph_test {

using Complex = std::complex<double>;
using Values = std::vector<Complex>;
using Table = std::vector<Values>;  // a dense matrix by rows
using namespace std::complex_literals;

inline Table tabulate(size_t m, size_t n, const std::function<Complex(size_t, size_t)>& entry) {
    Table table(m, Values(n));
    for (size_t i = 0; i < m; ++i)
        for (size_t j = 0; j < n; ++j) table[i][j] = entry(i, j);
    return table;
}

// Needs at least one row, because the width is read from a[0].
inline Table transposed(const Table& a) {
    return tabulate(a[0].size(), a.size(), [&](size_t i, size_t j) { return a[j][i]; });
}

inline Values times(const Table& a, const Values& x) {
    Values y(a.size());
    for (size_t i = 0; i < a.size(); ++i)
        for (size_t j = 0; j < x.size(); ++j) y[i] += a[i][j] * x[j];
    return y;
}

// Row i of the product is the transpose of b times row i of a, so the vector product does the
// work.
inline Table times(const Table& a, const Table& b) {
    Table c;
    for (const Values& row : a) c.push_back(times(transposed(b), row));
    return c;
}

// alpha x + beta y
inline Values combined(Complex alpha, Values x, Complex beta, const Values& y) {
    for (size_t i = 0; i < x.size(); ++i) x[i] = alpha * x[i] + beta * y[i];
    return x;
}

// The largest difference; infinite for NaN or another shape.
inline double distance(Complex a, Complex b) { return std::isnan(std::abs(a - b)) ? INFINITY : std::abs(a - b); }
template <class T>
double distance(const std::vector<T>& a, const std::vector<T>& b) {
    // Another shape starts at infinity, which max cannot lower. A NaN would be lost in std::max,
    // so the scalar overload has already turned it into infinity.
    double largest = a.size() == b.size() ? 0 : INFINITY;
    for (size_t i = 0; i < std::min(a.size(), b.size()); ++i) largest = std::max(largest, distance(a[i], b[i]));
    return largest;
}

MATCHER_P2(IsWithin, tolerance, expected,
           "is within " + testing::PrintToString(tolerance) + " of " + testing::PrintToString(expected)) {
    // The qualified name switches off argument-dependent lookup, which would also consider
    // std::distance for vectors.
    return zeph_test::distance(arg, expected) <= tolerance;
}
// A vector may be written as Near({1, 2}).
template <class Expected = Values>
auto Near(const Expected& expected, double tolerance = 1e-13) {
    // From a braced list nothing can be deduced, so Expected falls back to Values.
    return IsWithin(tolerance, expected);
}

struct Random : Dice {
    using Dice::Dice;

    // Draws one number per entry, or two if complex, so a real and a complex vector of one seed do
    // not share their real parts.
    Values vector(size_t n, bool complex = false) {
        Values v(n);
        for (Complex& x : v) x = {signed_unit(), complex ? signed_unit() : 0};
        return v;
    }
};

inline Values random_values(size_t n, unsigned seed = 1, bool complex = false) {
    return Random(seed).vector(n, complex);
}

}  // namespace zeph_test
