#include "ordering/dissection/pool.hpp"

#include <bit>
#include <cstring>
#include <mutex>

namespace veldris::dissection {
namespace {

#ifdef __SANITIZE_ADDRESS__
constexpr bool pooling = false;  // the sanitizer would not see the ends of the arrays
#else
constexpr bool pooling = true;
#endif

thread_local Pool::Use* use = nullptr;

constexpr size_t line = 64, huge_page = 2 << 20;

constexpr size_t rounded_up(size_t bytes, size_t unit) { return (bytes + unit - 1) / unit * unit; }

// The least k for which 2^k lines hold so many bytes.
constexpr size_t size_class(size_t bytes) { return std::bit_width((std::max<size_t>(bytes, 1) - 1) / line); }

}  // namespace

Pool::Use::Use(Pool& pool) : pool_(pool), outer_(std::exchange(use, this)) {}

Pool::Use::~Use() { use = outer_; }

void* Pool::take(size_t bytes) {
    if (!pooling) return allocate_bytes(bytes);
    const size_t k = size_class(bytes);
    if (k >= use->spare_.size()) return use->pool_.cut(rounded_up(bytes, line));
    void* const memory = use->spare_[k];
    if (!memory) return use->pool_.cut(line << k);
    std::memcpy(&use->spare_[k], memory, sizeof memory);
    return memory;
}

void Pool::give_back(void* memory, size_t bytes) noexcept {
    if (!pooling) return free_bytes(memory, bytes);
    if (const size_t k = size_class(bytes); k < use->spare_.size()) {
        std::memcpy(memory, &use->spare_[k], sizeof memory);
        use->spare_[k] = memory;
        return;
    }
    char* const begin = static_cast<char*>(memory);
    Pool& pool = use->pool_;
    const std::lock_guard guard(pool.lock_);
    pool.mend({begin, begin + rounded_up(bytes, line)});
    --pool.arrays_;
}

char* Pool::cut(size_t bytes) {
    const std::lock_guard guard(lock_);
    // Giving back must not fail, so there always is room for as many gaps as there can be.
    if (const size_t most = arrays_ + blocks_.size() + 2; gaps_.capacity() < most) gaps_.reserve(2 * most);
    const auto fits = [&](Gap gap) { return size_t(gap.end - gap.begin) >= bytes; };
    auto gap = std::ranges::find_if(gaps_, fits);
    if (gap == gaps_.end()) {
        add_block(bytes);
        gap = std::ranges::find_if(gaps_, fits);
    }
    char* const memory = std::exchange(gap->begin, gap->begin + bytes);
    if (gap->begin == gap->end) gaps_.erase(gap);
    ++arrays_;
    return memory;
}

// Only a very small graph does not repay the clearing of a huge page.
void Pool::add_block(size_t least_bytes) {
    const size_t wanted = std::max(least_bytes, block_bytes_);
    const size_t unit = wanted > huge_page / 16 ? huge_page : 1 << 16, size = rounded_up(wanted, unit);
    const auto address = reinterpret_cast<uintptr_t>(blocks_.emplace_back(size + unit).as<char>());
    char* const begin = reinterpret_cast<char*>(rounded_up(address, unit));
    mend({begin, begin + size});
}

// Makes the memory a gap, or part of its neighbours.
void Pool::mend(Gap gap) {
    auto next = std::ranges::lower_bound(gaps_, gap.begin, {}, &Gap::begin);
    const bool joins_next = next != gaps_.end() && next->begin == gap.end;
    if (next != gaps_.begin() && next[-1].end == gap.begin) {
        next[-1].end = joins_next ? next->end : gap.end;
        if (joins_next) gaps_.erase(next);
    } else if (joins_next) {
        next->begin = gap.begin;
    } else {
        gaps_.insert(next, gap);
    }
}

}  // namespace veldris::dissection
