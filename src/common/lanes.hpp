// One vector register of values, real or complex, for a kernel under with_widest_vectors (common/simd.hpp).
//
// Loads and stores take a mask, and what it leaves out is not touched: the neighbours of a row may belong to another
// thread. Only they, the widening and the maximum need instructions by name; the rest is the same for every set.
#pragma once

#ifdef __x86_64__
#include <immintrin.h>
#endif

#include <algorithm>
#include <utility>

#include "common/scalar.hpp"
#include "common/simd.hpp"

namespace veldris {

using Mask = unsigned;  // a bit for each real number of a vector

// Vectors cross these functions by pointer. By value, their passing would depend on the instruction set; behind a
// reference, clang takes them for fully aligned.
namespace detail {

template <class Real, int Bytes>
struct PlainInstructions {
    using Vec = typename VectorOf<Real, Bytes>::type;
    static constexpr int count = Bytes / sizeof(Real);
    static constexpr Mask all = (1 << count) - 1;

    static void load(Vec* v, const Real* from, Mask mask) {
        if (mask == all) return void(*v = *reinterpret_cast<const Vec*>(from));
        for (int i = 0; i < count; ++i) (*v)[i] = mask >> i & 1 ? from[i] : 0;
    }
    static void store(const Vec* v, Real* to, Mask mask) {
        if (mask == all) return void(*reinterpret_cast<Vec*>(to) = *v);
#pragma GCC unroll 8
        for (int i = 0; i < count; ++i)
            if (mask >> i & 1) to[i] = (*v)[i];
    }
    static void raise(Vec* largest, const Vec* v) { *largest = *v > *largest ? *v : *largest; }
};

template <class Real, int Bytes>
struct Instructions : PlainInstructions<Real, Bytes> {};

inline void widen(Vector<double, Baseline>* v, const float* from) { *v = Vector<double, Baseline>{from[0], from[1]}; }

#ifdef __x86_64__
// The masked store of AVX2 is left out: on some processors it is slower than storing lane by lane.
#define VELDRIS_INSTRUCTIONS(Real, suffix, Integer, ...)                                   \
    template <>                                                                            \
    struct Instructions<Real, 64> : PlainInstructions<Real, 64> {                          \
        [[gnu::target("avx512f")]] static void load(Vec* v, const Real* from, Mask mask) { \
            *v = _mm512_maskz_loadu_##suffix(mask, from);                                  \
        }                                                                                  \
        [[gnu::target("avx512f")]] static void store(const Vec* v, Real* to, Mask mask) {  \
            _mm512_mask_storeu_##suffix(to, mask, *v);                                     \
        }                                                                                  \
        [[gnu::target("avx512f")]] static void raise(Vec* largest, const Vec* v) {         \
            *largest = _mm512_maskz_max_##suffix(-1, *v, *largest);                        \
        }                                                                                  \
    };                                                                                     \
    template <>                                                                            \
    struct Instructions<Real, 32> : PlainInstructions<Real, 32> {                          \
        static constexpr VectorOf<Integer, 32>::type to_sign{__VA_ARGS__};                 \
        [[gnu::target("avx2")]] static void load(Vec* v, const Real* from, Mask mask) {    \
            *v = _mm256_maskload_##suffix(from, __m256i(Integer(mask) << to_sign));        \
        }                                                                                  \
        [[gnu::target("avx2")]] static void raise(Vec* largest, const Vec* v) {            \
            *largest = _mm256_max_##suffix(*v, *largest);                                  \
        }                                                                                  \
    };
VELDRIS_INSTRUCTIONS(double, pd, uint64_t, 63, 62, 61, 60)
VELDRIS_INSTRUCTIONS(float, ps, uint32_t, 31, 30, 29, 28, 27, 26, 25, 24)
#undef VELDRIS_INSTRUCTIONS

[[gnu::target("avx2")]] inline void widen(Vector<double, Avx2>* v, const float* from) {
    *v = _mm256_cvtps_pd(_mm_loadu_ps(from));
}
[[gnu::target("avx512f")]] inline void widen(Vector<double, Avx512>* v, const float* from) {
    *v = _mm512_maskz_cvtps_pd(0xff, _mm256_loadu_ps(from));
}
#endif

}  // namespace detail

template <class V>
using RealOf = std::conditional_t<is_complex<V>, double, V>;

template <class V, class Isa>
struct Lanes {
    using Real = RealOf<V>;
    using Vec = Vector<Real, Isa>;
    static constexpr int parts = sizeof(V) / sizeof(Real);
    static constexpr int count = Isa::bytes / sizeof(V);

    // The lanes before `end` >= 0, and those in [begin, end).
    static Mask first(int end) { return (Mask(1) << std::min(end, count) * parts) - 1; }
    static Mask between(int begin, int end) { return first(end) & ~first(std::max(begin, 0)); }

    static Vec load(const V* from) { return *reinterpret_cast<const Vec*>(from); }
    static Vec load(const float* from) requires std::same_as<V, double> {
        Vec v{};
        detail::widen(&v, from);
        return v;
    }
    static Vec load(const V* from, Mask mask) {
        Vec v{};
        Named::load(&v, reinterpret_cast<const Real*>(from), mask);
        return v;
    }
    static Vec collect(const V* from, const int64_t (&places)[count]) requires std::same_as<V, Real> {
        return [&]<int... I>(std::integer_sequence<int, I...>)->Vec { return Vec{from[places[I]]...}; }
        (EachReal());
    }
    static void store(Vec v, V* to) { *reinterpret_cast<Vec*>(to) = v; }
    static void store(Vec v, V* to, Mask mask) { Named::store(&v, reinterpret_cast<Real*>(to), mask); }

    static Vec conjugated(Vec v) {
        if constexpr (is_complex<V>) v *= by_lane([](int i) { return i % 2 ? -1 : 1; });
        return v;
    }
    static Vec parts_exchanged(Vec v) {
        return shuffled(v, v, [](int j) { return j ^ 1; });
    }
    // i v
    static Vec turned(Vec v) { return parts_exchanged(conjugated(v)); }

    static Vec times(V factor, Vec v) {
        if constexpr (is_complex<V>)
            return factor.real() * v + factor.imag() * turned(v);
        else
            return factor * v;
    }

    // Raises `largest` to |v|; for complex values to |v|^2, in both parts. NaN is passed over.
    static void raise(Vec& largest, Vec v) {
        if constexpr (is_complex<V>) {
            const Vec squares = v * v + parts_exchanged(v * v);
            Named::raise(&largest, &squares);
        } else {
            Vec size = -v;
            Named::raise(&size, &v);
            Named::raise(&largest, &size);
        }
    }

    // Exchanges the two off-diagonal quarters of the square, then those of each quarter, and so on.
    template <int Half = count / 2>
    static void transpose(Vec (&square)[count]) {
        if constexpr (Half > 0) {
            constexpr int h = Half * parts;
#pragma GCC unroll 16
            for (int i = 0; i < count; ++i) {
                if (i & Half) continue;
                const Vec upper = square[i], lower = square[i + Half];
                square[i] = even_runs<h>(upper, lower);
                square[i + Half] = odd_runs<h>(upper, lower);
            }
            transpose<Half / 2>(square);
        }
    }

    // Real number i of the result is the sum of all those of v[i]. The vectors are used up.
    template <int Run = 1>
    static Vec totals(Vec (&v)[count * parts]) {
        if constexpr (Run == reals) {
            return v[0];
        } else {
#pragma GCC unroll 8
            for (int k = 0; k < reals / 2 / Run; ++k)
                v[k] = even_runs<Run>(v[2 * k], v[2 * k + 1]) + odd_runs<Run>(v[2 * k], v[2 * k + 1]);
            return totals<2 * Run>(v);
        }
    }

private:
    using Named = detail::Instructions<Real, Isa::bytes>;
    static constexpr int reals = count * parts;
    using EachReal = std::make_integer_sequence<int, reals>;

    template <class Value>
    static Vec by_lane(Value) {
        return []<int... I>(std::integer_sequence<int, I...>) { return Vec{Real(Value()(I))...}; }
        (EachReal());
    }
    // Number j of the result is number From()(j) of a and b, counted through.
    template <class From>
    static Vec shuffled(Vec a, Vec b, From) {
        return [&]<int... I>(std::integer_sequence<int, I...>)->Vec {
            return __builtin_shufflevector(a, b, From()(I)...);
        }
        (EachReal());
    }
    // With both cut into runs of so many numbers: runs 0, 2, ... of a and b in turn, or runs 1, 3, ...
    template <int Run>
    static Vec even_runs(Vec a, Vec b) {
        return shuffled(a, b, [](int j) { return j & Run ? reals + j - Run : j; });
    }
    template <int Run>
    static Vec odd_runs(Vec a, Vec b) {
        return shuffled(a, b, [](int j) { return j & Run ? reals + j : j + Run; });
    }
};

}  // namespace veldris
