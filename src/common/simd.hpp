// Vector kernels that are written once and compiled for each instruction set; the processor decides at run time.
//
//     with_widest_vectors([&]<class Isa>(Isa) { using Lanes = Vector<double, Isa>; ... });
//
// Everything the kernel calls is inlined into a function built for that set, so keep kernels small and free of
// allocation. To try a narrower set: GLIBC_TUNABLES=glibc.cpu.hwcaps=-AVX512F (or -AVX512F,-AVX2).
#pragma once

#include <cstdint>

namespace veldris {

template <int Bytes, int Registers>
struct InstructionSet {
    static constexpr int bytes = Bytes, registers = Registers;
};
using Avx512 = InstructionSet<64, 32>;
using Avx2 = InstructionSet<32, 16>;
#ifdef __aarch64__
using Baseline = InstructionSet<16, 24>;  // of 32: some are left for operands
#else
using Baseline = InstructionSet<16, 16>;
#endif

template <class T, int Bytes>
struct VectorOf {
    typedef T type __attribute__((vector_size(Bytes), aligned(alignof(T)), may_alias));
};
template <class T, class Isa>
using Vector = typename VectorOf<T, Isa::bytes>::type;

// 64, 32 or 16.
int widest_vector_bytes();

namespace detail {
#ifdef __x86_64__
// Each compiler has its own way to ask for the full width, and clang ignores a target that it does not wholly know.
template <class Kernel>
#ifdef __clang__
[[gnu::target("avx512f,avx512vl,avx512dq,avx512bw,avx2,fma"), clang::min_vector_width(512)]]
#else
[[gnu::target("avx512f,avx512vl,avx512dq,avx512bw,avx2,fma,prefer-vector-width=512")]]
#endif
[[gnu::flatten, gnu::noinline]] auto
with_avx512(Kernel& kernel) {
    return kernel(Avx512());
}
template <class Kernel>
[[gnu::target("avx2,fma"), gnu::flatten, gnu::noinline]] auto with_avx2(Kernel& kernel) {
    return kernel(Avx2());
}
#endif
template <class Kernel>
[[gnu::flatten, gnu::noinline]] auto with_baseline(Kernel& kernel) {
    return kernel(Baseline());
}
}  // namespace detail

// use(Isa()) for the processor's widest set, as ordinary code.
template <class Use>
auto visit_widest_vectors(Use use) {
#ifdef __x86_64__
    static const int bytes = widest_vector_bytes();
    if (bytes == 64) return use(Avx512());
    if (bytes == 32) return use(Avx2());
#endif
    return use(Baseline());
}

// kernel(Isa()) as a function of its own: also the way to keep a part of a large kernel from being inlined.
template <class Isa, class Kernel>
auto with_vectors(Isa, Kernel&& kernel) {
#ifdef __x86_64__
    if constexpr (Isa::bytes == 64)
        return detail::with_avx512(kernel);
    else if constexpr (Isa::bytes == 32)
        return detail::with_avx2(kernel);
    else
#endif
        return detail::with_baseline(kernel);
}

template <class Kernel>
auto with_widest_vectors(Kernel kernel) {
    return visit_widest_vectors([&](auto isa) { return with_vectors(isa, kernel); });
}

}  // namespace veldris
