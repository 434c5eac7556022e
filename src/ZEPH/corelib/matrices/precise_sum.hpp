// A sum of products in twice the precision, by error-free transformations (Ogita, Rump and Oishi 2005).
#pragma once

#include "common/scalar.hpp"
#include "common/simd.hpp"

namespace veldris::zeph {

template <class V>
class PreciseSum;

template <>
class PreciseSum<double> {
public:
    // The product is fused with 0, since a compiler may merge a plain one with the sum that follows.
    void add_product(double a, double b) {
        const double product = std::fma(a, b, 0.0);
        add(product);
        error_ += std::fma(a, b, -product);
    }
    PreciseSum& operator+=(const PreciseSum& other) {
        add(other.value_);
        error_ += other.error_;
        return *this;
    }
    friend PreciseSum operator*(double sign, PreciseSum sum) {
        sum.value_ *= sign;
        sum.error_ *= sign;
        return sum;
    }
    // b minus the sum. Only now does b come in, or it would vanish if the terms were beyond even this precision.
    double taken_from(double b) const {
        const double sum = value_ + error_, rest = error_ - (sum - value_);
        return (b - sum) - rest;
    }

private:
    void add(double term) {
        const double sum = value_ + term, taken = sum - value_;
        error_ += (value_ - (sum - taken)) + (term - taken);
        value_ = sum;
    }

    double value_ = 0, error_ = 0;
};

template <>
class PreciseSum<Complex> {
public:
    void add_product(Complex a, Complex b) {
        real_.add_product(a.real(), b.real());
        real_.add_product(-a.imag(), b.imag());
        imaginary_.add_product(a.real(), b.imag());
        imaginary_.add_product(a.imag(), b.real());
    }
    PreciseSum& operator+=(const PreciseSum& other) {
        real_ += other.real_;
        imaginary_ += other.imaginary_;
        return *this;
    }
    friend PreciseSum operator*(double sign, PreciseSum sum) {
        sum.real_ = sign * sum.real_;
        sum.imaginary_ = sign * sum.imaginary_;
        return sum;
    }
    Complex taken_from(Complex b) const { return {real_.taken_from(b.real()), imaginary_.taken_from(b.imag())}; }

private:
    PreciseSum<double> real_, imaginary_;
};

// sum += a b, for sums of either precision
template <class V>
void add_product(V& sum, V a, V b) {
    sum = plus_product(sum, a, b);
}
template <class V>
void add_product(PreciseSum<V>& sum, V a, V b) {
    sum.add_product(a, b);
}

// Runs a loop that adds to sums of this type. In ordinary code a fused product is a call of the C library, which would
// take most of the time.
template <class Sum, class Loop>
void summing(Loop loop) {
    if constexpr (std::is_same_v<Sum, double> || std::is_same_v<Sum, Complex>)
        loop();
    else
        with_widest_vectors([&](auto) { loop(); });
}

}  // namespace veldris::zeph
