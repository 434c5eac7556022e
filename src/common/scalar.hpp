// The three kinds of number, double, float and complex, behind one vocabulary.
#pragma once

#include <cmath>
#include <complex>
#include <concepts>
#include <type_traits>

namespace veldris {

using Complex = std::complex<double>;

template <class V>
inline constexpr bool is_complex = std::is_same_v<V, Complex>;

template <std::floating_point V>
V conjugate(V v) {
    return v;
}
inline Complex conjugate(Complex v) { return std::conj(v); }

// sum + a b with the same bits in every loop, also where the processor can fuse the two: GCC, left to itself, then does
// so in some loops and not in others.
inline double plus_product(double sum, double a, double b) {
#ifdef __FP_FAST_FMA
    return std::fma(a, b, sum);
#else
    return sum + a * b;
#endif
}
inline Complex plus_product(Complex sum, Complex a, Complex b) {
    return {plus_product(plus_product(sum.real(), a.real(), b.real()), -a.imag(), b.imag()),
            plus_product(plus_product(sum.imag(), a.real(), b.imag()), a.imag(), b.real())};
}

inline double squared_modulus(double v) { return v * v; }
inline double squared_modulus(Complex v) { return v.real() * v.real() + v.imag() * v.imag(); }

inline double modulus(double v) { return std::abs(v); }
// The root of the square wherever that is safe: hypot costs ten times as much.
inline double modulus(Complex v) {
    const double square = squared_modulus(v);
    return square > 1e-290 && square < 1e290 ? std::sqrt(square) : std::abs(v);
}

inline bool is_finite(double v) { return std::isfinite(v); }
inline bool is_finite(Complex v) { return std::isfinite(v.real()) && std::isfinite(v.imag()); }

}  // namespace veldris
