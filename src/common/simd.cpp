#include "common/simd.hpp"

#if defined(__x86_64__) && __has_include(<sys/platform/x86.h>)
#include <stdbool.h>
#ifndef _Bool
#define _Bool bool  // the next header is written for C
#endif
#include <sys/platform/x86.h>
#define PROCESSOR_HAS(glibc_name, compiler_name) CPU_FEATURE_ACTIVE(glibc_name)  // heeds GLIBC_TUNABLES
#elif defined(__x86_64__)
#define PROCESSOR_HAS(glibc_name, compiler_name) __builtin_cpu_supports(compiler_name)
#else
#define PROCESSOR_HAS(glibc_name, compiler_name) false
#endif

namespace veldris {

int widest_vector_bytes() {
    const bool avx2 = PROCESSOR_HAS(AVX2, "avx2") && PROCESSOR_HAS(FMA, "fma");
    const bool avx512 = PROCESSOR_HAS(AVX512F, "avx512f") && PROCESSOR_HAS(AVX512VL, "avx512vl") &&
                        PROCESSOR_HAS(AVX512DQ, "avx512dq") && PROCESSOR_HAS(AVX512BW, "avx512bw");
    if (!avx2) return 16;
    return avx512 ? 64 : 32;
}

}  // namespace veldris
