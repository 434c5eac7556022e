// Dense vectors. Operands have one length and, unless said otherwise, one kind; a destination may be an operand.
#pragma once

#include <span>

#include "ZEPH/corelib/basics/log.hpp"
#include "common/scalar.hpp"
#include "zeph/vec.h"

template <>
void veldris::destroy(vec* v) noexcept;

namespace veldris::zeph {

Owned<vec> new_vec(Index n, bool complex = false);  // values not set
Owned<vec> zero_vec(Index n, bool complex = false);
inline Owned<vec> zeros_like(const vec& v) { return zero_vec(v.n, v.is_complex); }
Owned<vec> copy(const vec& v);
void resize(vec& v, Index n);

// For exported functions: the caller's destination, or a new one of zeros that becomes the caller's.
inline vec* given_or_new(vec* dst, Index n, bool complex) { return dst ? dst : zero_vec(n, complex).release(); }

// Records over values that they do not own.
inline vec borrow(double* values, Index n, bool complex = false) { return {n, values, 0, complex}; }
inline vec part(const vec& v, Index first, Index n) {
    return borrow(v.v + size_t(first) * (v.is_complex ? 2 : 1), n, v.is_complex);
}

template <class V>
std::span<V> entries(const vec& v) {
    return {reinterpret_cast<V*>(v.v), v.n};
}
// Both parts of complex entries.
inline std::span<double> doubles(const vec& v) { return {v.v, size_t(v.n) * (v.is_complex ? 2 : 1)}; }

// f(span<double>) or f(span<Complex>), as the record says.
template <class F>
decltype(auto) visit_entries(const vec& v, F f) {
    return v.is_complex ? f(entries<Complex>(v)) : f(entries<double>(v));
}

void copy(vec& to, const vec& from);  // real into complex too
void clear(vec& v);
void fill(vec& v, double value);
void scale(vec& v, double alpha);
void prepare_sum(vec& y, double beta);                                       // y = beta y, without reading y for beta 0
void copy_scaled(vec& to, double alpha, const vec& x);                       // to = alpha x
void copy_scaled(vec& to, Complex alpha, const vec& x);                      // complex vectors
void axpby(vec& to, double alpha, const vec& x, double beta, const vec& y);  // to = alpha x + beta y
void axpby(vec& to, Complex alpha, const vec& x, Complex beta, const vec& y);  // complex vectors
void multiply_entries(vec& to, const vec& v, const vec& factors);              // a complex v may have real factors
void divide_entries(vec& v, const vec& real_divisors);
void concatenate(vec& to, const vec& first, const vec& second);

// These three add in the order of sum_over, not in that of the indices.
double dot(const vec& x, const vec& y);
Complex complex_dot(const vec& x, const vec& y);  // not conjugated
double norm(const vec& v);                        // Euclidean, safe from overflow and underflow

// The larger of two magnitudes, where NaN is larger than all.
inline double larger(double a, double b) { return b > a || b != b ? b : a; }
// The modulus as a key for sorting and choosing: NaN, which has no order, counts as infinite.
template <class V>
double sorting_size(V value) {
    const double size = modulus(value);
    return std::isnan(size) ? HUGE_VAL : size;
}
// NaN agrees with nothing, an infinity with itself.
template <class V>
bool agree(V a, V b, double tolerance) {
    return a == b || modulus(a - b) <= tolerance;
}

double inf_norm(const vec& v);
double min_norm(const vec& v);

void scatter(vec& to, const vec& from, const perm& p);  // to[p[i]] = from[i]
void gather(vec& to, const vec& from, const perm& p);   // to[i] = from[p[i]]

void print(const vec& v);  // the first and last values, in the log

}  // namespace veldris::zeph
