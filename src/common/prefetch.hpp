// A sweep reads the factor once, upwards or downwards through memory, and between its loads it does too much else for
// the processor to run far enough ahead by itself. All of this only asks for memory; any address may be asked for.
#pragma once

#include <algorithm>

#include "common/blas.hpp"
#include "common/unrolled.hpp"

namespace veldris {

inline constexpr int lead_bytes = 4096;  // what arrives during the latency of one load

// For one who is about to read so many values.
template <bool Upwards, int Count, class Stored>
void fetch_ahead(const Stored* values) {
    const char* ahead = reinterpret_cast<const char*>(values) + (Upwards ? lead_bytes : -lead_bytes);
    unrolled<(Count * sizeof(Stored) + 63) / 64>([&](int k) { __builtin_prefetch(ahead + 64 * k); });
}

template <bool Upwards, class Stored>
void fetch_ahead(const Stored* values, int count) {
    constexpr int line = 64 / sizeof(Stored);
    for (int k = 0; k < count; k += line) fetch_ahead<Upwards, line>(values + k);
}

// In values, for one who reads so many rows of a block side by side.
template <class Stored>
int64_t lead_of(DenseView<const Stored> block, int rows) {
    return std::max<int64_t>(rows * int64_t(block.stride), lead_bytes / sizeof(Stored));
}

// The first access to a page, even a prefetch, stalls until its address is translated. Touching many pages at once
// lets these stalls overlap.
template <bool Upwards>
class PageScout {
public:
    void keep_ahead_of(const void* reading) {
        const uintptr_t window = reinterpret_cast<uintptr_t>(reading) / window_bytes;
        if (window == std::exchange(window_, window)) return;
        const char* next = reinterpret_cast<const char*>((Upwards ? window + 1 : window - 1) * window_bytes);
        for (int at = 0; at < window_bytes; at += page_and_line) __builtin_prefetch(next + at, 0, 1);
    }

private:
    static constexpr int window_bytes = 1 << 16;
    static constexpr int page_and_line = 4096 + 64;  // spreads the lines over the sets of the cache
    uintptr_t window_ = 0;
};

}  // namespace veldris
