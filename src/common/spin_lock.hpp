// A lock for the threads of one region, held so briefly that going to sleep would cost more than the wait.
#pragma once

#include "common/threads.hpp"

namespace veldris {

class SpinLock {
public:
    bool try_lock() {
        return !held_.load(std::memory_order_relaxed) && !held_.exchange(true, std::memory_order_acquire);
    }
    void lock() {
        wait_until([&] { return try_lock(); });
    }
    void unlock() { held_.store(false, std::memory_order_release); }

private:
    std::atomic<bool> held_{false};
};

}  // namespace veldris
