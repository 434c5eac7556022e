// What the driver of a solve and the compiled families of sweeps know of each other.
//
// A sweep works on `width` right-hand sides at once. They lie side by side: a row of the work vector holds the real
// parts of all sides at one position, then, for complex values, their imaginary parts.
#pragma once

#include <atomic>

#include "common/threads.hpp"
#include "solve/solve.hpp"

namespace veldris {

// Which tasks have finished the running sweep. A thread that works alone needs no such record.
class FinishedTasks {
public:
    FinishedTasks() = default;
    FinishedTasks(int* last_sweeps, int sweep) : last_sweeps_(last_sweeps), sweep_(sweep) {}

    void finish(int task) const {
        if (last_sweeps_) std::atomic_ref(last_sweeps_[task]).store(sweep_, std::memory_order_release);
    }
    void await(int task) const {
        if (!last_sweeps_) return;
        wait_until([&] { return std::atomic_ref(last_sweeps_[task]).load(std::memory_order_acquire) == sweep_; });
    }

private:
    int* last_sweeps_ = nullptr;  // by task
    int sweep_ = 0;
};

struct Sweep {
    const Factorized& system;
    double* work;
    double* spare;  // this thread's own: rows for a pivot block
    bool transposed;
    int first_task = 0;  // those before it take no part
    FinishedTasks finished{};
    Excerpt values{};  // out of core: the stretch of the task
};

// The sweeps for one kind of stored value and one width. None of them conjugates an entry of L.
struct Sweeper {
    int width;
    void (*forward)(const Sweep&, int task);
    void (*backward)(const Sweep&, int task);
    void (*divide)(const Sweep&, int begin, int end);  // these positions by D; they split no block of order 2
};

// The narrowest one that takes so many sides, or else the widest.
template <class Stored>
Sweeper sweeper_for(int sides);

}  // namespace veldris
