// Lets an allocation of the library's work arrays fail. It replaces an operator of the whole program, so only one of
// the program's sources may include this.
#pragma once

#include <atomic>
#include <cstdint>
#include <new>

inline std::atomic<int64_t> allocations_before_failure{-1};  // negative: none fails

void* operator new(size_t bytes, const std::nothrow_t&) noexcept try {
    return allocations_before_failure-- == 0 ? nullptr : operator new(bytes);
} catch (const std::bad_alloc&) {
    return nullptr;
}
