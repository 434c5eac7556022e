// One row of the work vector, that is, all right-hand sides at one position, with the arithmetic of a single number.
#pragma once

#include "common/lanes.hpp"
#include "common/unrolled.hpp"

namespace veldris {

inline double widened(double v) { return v; }
inline Complex widened(const Complex& v) { return v; }

inline double reciprocal(double v) { return 1 / v; }
inline Complex reciprocal(Complex v) {
    const double square = squared_modulus(v);
    return square > 1e-290 && square < 1e290 ? conjugate(v) * (1 / square) : 1. / v;
}

template <int Count>
struct Doubles : VectorOf<double, 8 * Count> {};
template <>
struct Doubles<1> {
    using type = double;
};

// Real sides fill all the parts; complex ones have two parts, the real and the imaginary one.
template <int Count, int Parts>
struct Sides {
    typename Doubles<Count>::type part[Parts];

    void operator+=(const Sides& other) {
        unrolled<Parts>([&](int k) { part[k] += other.part[k]; });
    }
    void subtract(double factor, const Sides& other) {
        unrolled<Parts>([&](int k) { part[k] -= factor * other.part[k]; });
    }
    void subtract(Complex factor, const Sides& other) {
        subtract(factor.real(), other);
        part[0] += factor.imag() * other.part[1];
        part[1] -= factor.imag() * other.part[0];
    }
    Sides times(double factor) const {
        Sides product;
        unrolled<Parts>([&](int k) { product.part[k] = factor * part[k]; });
        return product;
    }
    Sides times(Complex factor) const {
        return {{factor.real() * part[0] - factor.imag() * part[1], factor.real() * part[1] + factor.imag() * part[0]}};
    }
};

// A single complex side is one short vector, which halves the arithmetic.
template <>
struct Sides<1, 2> {
    using Pair = Lanes<Complex, Baseline>;
    Pair::Vec part;

    void operator+=(const Sides& other) { part += other.part; }
    void subtract(Complex factor, const Sides& other) { part -= Pair::times(factor, other.part); }
    Sides times(double factor) const { return {factor * part}; }
    Sides times(Complex factor) const { return {Pair::times(factor, part)}; }
};

// NaN is not zero.
template <int Count, int Parts>
bool all_zero(const Sides<Count, Parts>* rows, int count) {
    const double* v = reinterpret_cast<const double*>(rows);
    for (const double* end = reinterpret_cast<const double*>(rows + count); v < end; ++v)
        if (!(*v == 0)) return false;
    return true;
}

}  // namespace veldris
