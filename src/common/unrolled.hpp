// Loops and sizes that the compiler knows, for kernels that keep small arrays in registers.
#pragma once

#include <utility>

namespace veldris {

template <int N>
using Constant = std::integral_constant<int, N>;

// use(0), ..., use(Count - 1) without a loop, so that arrays with these indices can live in registers.
template <int Count, class Use>
void unrolled(Use use) {
#pragma GCC unroll 16
    for (int k = 0; k < Count; ++k) use(k);
}

// use(Constant<size>()) for a size from 1 to Most; else nothing.
template <int Most, class Use>
void with_size(int size, Use use) {
    [&]<int... K>(std::integer_sequence<int, K...>) {
        (void)((size == K + 1 && (use(Constant<K + 1>()), true)) || ...);
    }
    (std::make_integer_sequence<int, Most>());
}

// Covers [0, count) by calls of use(begin, Constant<size>()): steps of Most, and what is left as a single step.
template <int Most, class Use>
void in_steps(int count, Use use) {
    int begin = 0;
    for (; begin + Most <= count; begin += Most) use(begin, Constant<Most>());
    with_size<Most - 1>(count - begin, [&](auto size) { use(begin, size); });
}

}  // namespace veldris
