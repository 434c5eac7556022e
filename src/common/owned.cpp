#include "common/owned.hpp"

#include <limits>

#include "common/memory.hpp"

namespace veldris {
namespace {

constexpr char no_memory[] = "ERROR during memory allocation!\n";

// Never asks for 0 bytes: the C library may answer that with null, and realloc would free the block.
template <class Allocate>
void* obtain(size_t count, size_t size, const char* failure, Allocate allocate) {
    ptrdiff_t bytes;
    void* memory = __builtin_mul_overflow(count, size, &bytes) ? nullptr : allocate(std::max<size_t>(bytes, 1));
    if (!memory) stop(Ending::memory, failure);
    ask_for_huge_pages(memory, bytes);
    return memory;
}

}  // namespace

void* checked_malloc(size_t count, size_t size) {
    return obtain(count, size, no_memory, [](size_t bytes) { return std::malloc(bytes); });
}

void* checked_calloc(size_t count, size_t size) {
    return obtain(count, size, "ERROR during cleared memory allocation!\n",
                  [](size_t bytes) { return std::calloc(bytes, 1); });
}

void* checked_realloc(void* memory, size_t count, size_t size) {
    return obtain(count, size, "ERROR during memory RE-allocation!\n",
                  [&](size_t bytes) { return std::realloc(memory, bytes); });
}

Index checked_count(uint64_t count) {
    if (count > std::numeric_limits<Index>::max()) stop(Ending::memory, no_memory);
    return Index(count);
}

}  // namespace veldris
