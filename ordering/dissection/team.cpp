/*
 * Hands out the work of a dissection. The threads of run() circle in serve(), where they take the
 * largest task, or help with the oldest loop if no task is left. The lists change under lock_,
 * while atomic counters let threads wait without it. The first exception is kept, stops new work
 * and leaves through run().
 */
#include "ordering/dissection/team.hpp"

#include <mutex>

#include "common/threads.hpp"

namespace veldris::dissection {

// Lives on the stack of share(), so no helper may touch it once that returns.
struct Team::Loop {
    const std::function<void(int, Worker)>& body;
    int count;
    std::atomic<int> next{0};
    std::atomic<int> helpers{0};
};

template <class Work>
void Team::attempt(Work work) noexcept {
    try {
        work();
    } catch (...) {
        const std::lock_guard guard(lock_);
        // Stored before failed_ is set, so whoever sees the flag finds an exception to rethrow.
        if (!failure_) failure_ = std::current_exception();
        failed_ = true;
    }
}

void Team::run(Task first) {
    add(0, std::move(first));
    in_parallel(size_, [&](int slot) {
        const Pool::Use use(pool_);
        serve({*this, slot});
    });
    if (failure_) std::rethrow_exception(failure_);
}

void Team::add(int size, Task task) {
    const std::lock_guard guard(lock_);
    tasks_.emplace(size, std::move(task));
    // A task that adds others is itself still counted, so the count cannot reach zero too early.
    ++unfinished_;
    ++on_offer_;
}

void Team::serve(Worker worker) {
    const auto over = [&] { return unfinished_ == 0 || failed_; };
    while (!over()) {
        wait_until([&] { return on_offer_ > 0 || over(); });
        std::unique_lock guard(lock_, std::try_to_lock);
        if (!guard) continue;
        if (!tasks_.empty()) {
            const auto task = tasks_.extract(tasks_.begin());
            --on_offer_;
            guard.unlock();
            attempt([&] { task.mapped()(worker); });
            --unfinished_;
        } else if (!loops_.empty()) {
            Loop& loop = *loops_.front();
            // Raised under the lock: once the loop is off the list nobody can join, and share()
            // may wait for zero.
            ++loop.helpers;
            guard.unlock();
            take_turns(loop, worker);
            --loop.helpers;
        }
    }
}

void Team::share(int count, const std::function<void(int, Worker)>& body, Worker owner) {
    Loop loop{body, count};
    loop.next = 1;  // the first turn is the owner's
    {
        const std::lock_guard guard(lock_);
        loops_.push_back(&loop);
        ++on_offer_;
    }
    attempt([&] { body(0, owner); });
    take_turns(loop, owner);
    wait_until([&] { return loop.helpers == 0; });
    if (!failed_) return;
    const std::lock_guard guard(lock_);
    std::rethrow_exception(failure_);
}

// When it returns, the loop is no longer on offer.
void Team::take_turns(Loop& loop, Worker worker) {
    for (int k; !failed_ && (k = loop.next++) < loop.count;) attempt([&] { loop.body(k, worker); });
    const std::lock_guard guard(lock_);
    // Several threads can get here, but erase returns 1 just for the first, so the offer is
    // withdrawn once.
    on_offer_ -= int(std::erase(loops_, &loop));
}

}  // namespace veldris::dissection
