// The memory of one dissection. Its arrays live for a short time, and all threads take and free them at once. The C
// library answers that by asking the system for pages and giving them back again and again, which can take most of
// the time. Here they are cut from a few blocks of huge pages. A large array takes the first gap that fits and becomes
// a gap again. A small one is rounded up to a power of two and stays with the thread that frees it, which needs no
// lock.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <utility>

#include "common/memory.hpp"
#include "common/spin_lock.hpp"

namespace veldris::dissection {

class Pool {
public:
    // Grows in steps of about that size, and takes nothing before it must.
    explicit Pool(size_t block_bytes) : block_bytes_(block_bytes) {}

    // While it lives, this thread's arrays come from the pool. They must be freed under a Use of the same pool.
    class Use {
    public:
        explicit Use(Pool& pool);
        ~Use();
        Use(const Use&) = delete;
        Use& operator=(const Use&) = delete;

    private:
        friend Pool;
        Pool& pool_;
        Use* outer_;
        std::array<void*, 10> spare_{};  // by size: a free small array, which points to the next
    };

    static void* take(size_t bytes);  // throws OutOfMemory
    static void give_back(void* memory, size_t bytes) noexcept;

private:
    struct Gap {
        char *begin, *end;
    };

    char* cut(size_t bytes);
    void add_block(size_t least_bytes);
    void mend(Gap gap);

    size_t block_bytes_;
    SpinLock lock_;
    Array<Buffer> blocks_;
    Array<Gap> gaps_;    // by address; no two touch
    size_t arrays_ = 0;  // in use
};

template <class T>
struct Pooled {
    using value_type = T;
    Pooled() = default;
    template <class U>
    Pooled(const Pooled<U>&) {}
    T* allocate(size_t count) { return static_cast<T*>(Pool::take(count * sizeof(T))); }
    void deallocate(T* memory, size_t count) noexcept { Pool::give_back(memory, count * sizeof(T)); }
    friend bool operator==(Pooled, Pooled) { return true; }
};

template <class T>
using List = std::vector<T, Pooled<T>>;

// An array of fixed size that is not cleared: nearly all here are written once, from end to end.
template <class T>
class Uncleared {
public:
    Uncleared() = default;
    explicit Uncleared(size_t count) : memory_(Pooled<T>().allocate(count), Free{count}) {}
    Uncleared(size_t count, T value) : Uncleared(count) { std::fill_n(data(), count, value); }

    T* data() const { return memory_.get(); }
    T& operator[](size_t k) const { return data()[k]; }

private:
    struct Free {
        size_t count;
        void operator()(T* memory) const { Pooled<T>().deallocate(memory, count); }
    };
    std::unique_ptr<T, Free> memory_;
};

}  // namespace veldris::dissection
