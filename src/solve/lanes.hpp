// Loads and stores that the compiler's generic vectors cannot express, or only slowly: of the first `count` lanes,
// fewer than all, without touching the memory of the others (a load makes them zero); and of floats as doubles.
#pragma once

#ifdef __x86_64__
#include <immintrin.h>
#endif

#include "common/simd.hpp"

namespace veldris {

inline void load_first(Baseline, Vector<double, Baseline>& v, const double* from, int count) {
    v = Vector<double, Baseline>{count > 0 ? *from : 0, 0};
}
inline void store_first(Baseline, const Vector<double, Baseline>& v, double* to, int count) {
    if (count > 0) *to = v[0];
}
inline void load_widened(Baseline, Vector<double, Baseline>& v, const float* from) {
    v = Vector<double, Baseline>{from[0], from[1]};
}

#ifdef __x86_64__
[[gnu::target("avx2")]] inline void load_first(Avx2, Vector<double, Avx2>& v, const double* from, int count) {
    v = _mm256_maskload_pd(from, _mm256_cmpgt_epi64(_mm256_set1_epi64x(count), _mm256_setr_epi64x(0, 1, 2, 3)));
}
// The masked store of this set is very slow on some processors.
inline void store_first(Avx2, const Vector<double, Avx2>& v, double* to, int count) {
    for (int k = 0; k < 3; ++k)
        if (k < count) to[k] = v[k];
}
[[gnu::target("avx2")]] inline void load_widened(Avx2, Vector<double, Avx2>& v, const float* from) {
    v = _mm256_cvtps_pd(_mm_loadu_ps(from));
}

[[gnu::target("avx512f")]] inline void load_first(Avx512, Vector<double, Avx512>& v, const double* from, int count) {
    v = _mm512_maskz_loadu_pd((1 << count) - 1, from);
}
[[gnu::target("avx512f")]] inline void store_first(Avx512, const Vector<double, Avx512>& v, double* to, int count) {
    _mm512_mask_storeu_pd(to, (1 << count) - 1, v);
}
[[gnu::target("avx512f")]] inline void load_widened(Avx512, Vector<double, Avx512>& v, const float* from) {
    v = _mm512_maskz_cvtps_pd(0xff, _mm256_loadu_ps(from));
}
#endif

}  // namespace veldris
