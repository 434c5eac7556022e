// Threads that go through the same sequence of loops inside one parallel region. A loop begins when all turns of the
// one before are done, but nobody waits for a thread that has no turn: the team may have any size, and a thread that
// comes late or not at all holds nobody up.
#pragma once

#include <utility>

#include "common/threads.hpp"

namespace veldris {

struct Crew {
    alignas(64) std::atomic<int64_t> handed_out{0};  // turns of all loops, numbered through
    alignas(64) std::atomic<int64_t> done{0};
};

class Worker {
public:
    Worker() = default;  // works alone
    explicit Worker(Crew& crew) : crew_(&crew), turn_(next()) {}

    bool alone() const { return !crew_; }

    // Its share of body(0), ..., body(count - 1). The turns start in this order, so one may wait for an earlier one.
    template <class Body>
    void each(int count, Body body) {
        if (alone()) {
            for (int k = 0; k < count; ++k) body(k);
            return;
        }
        const int64_t first = std::exchange(passed_, passed_ + count);
        if (turn_ >= passed_) return;
        wait_until([&] { return crew_->done.load(std::memory_order_acquire) >= first; });
        int finished = 0;
        for (; turn_ < passed_; turn_ = next(), ++finished) body(int(turn_ - first));
        crew_->done.fetch_add(finished, std::memory_order_release);
    }

    // Its share of body(from, to) for pieces that cover [begin, end).
    template <class Body>
    void each_piece(int begin, int end, int piece, Body body) {
        if (begin >= end) return;
        if (alone()) return body(begin, end);
        each((end - begin - 1) / piece + 1, [&](int k) {
            const int from = begin + k * piece;
            body(from, from + std::min(piece, end - from));
        });
    }

private:
    int64_t next() { return crew_->handed_out.fetch_add(1, std::memory_order_relaxed); }

    Crew* crew_ = nullptr;
    int64_t turn_ = 0, passed_ = 0;
};

}  // namespace veldris
