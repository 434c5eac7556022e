// The threads of one dissection. They share two kinds of work: tasks, which nobody waits for (the subgraphs), and
// loops, whose owner goes on when all turns are done (the pieces and trials of one large subgraph). A thread without a
// task joins a loop, so the top of the tree, where there are few tasks, keeps the team busy too.
//
// Who does what depends on timing. Results do not, as long as tasks and turns write apart and keep nothing in a thread.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <vector>

#include "ordering/dissection/pool.hpp"
#include "ordering/dissection/trace.hpp"

namespace veldris::dissection {

class Team;

// One thread of a team.
struct Worker {
    Team& team;
    int slot;  // below team.size()

    // Calls body(k, worker) for k = 0 .. count - 1; if `shared`, idle threads take some of the turns.
    template <class Body>
    void for_each(int count, bool shared, Body body) const;
};

class Team {
public:
    Team(int threads, Pool& pool, Trace& trace) : size_(threads), pool_(pool), trace_(trace) {}
    int size() const { return size_; }
    Trace& trace() const { return trace_; }

    using Task = std::function<void(Worker)>;
    // Returns when the task and all that were added meanwhile are done. After an exception no more work is begun, and
    // it is thrown again here.
    void run(Task first);
    // Larger tasks are begun first.
    void add(int size, Task task);
    void share(int count, const std::function<void(int, Worker)>& body, Worker owner);

private:
    struct Loop;
    void serve(Worker worker);
    void take_turns(Loop& loop, Worker worker);
    template <class Work>
    void attempt(Work work) noexcept;

    int size_;
    Pool& pool_;
    Trace& trace_;
    SpinLock lock_;  // of the three that follow
    std::multimap<int, Task, std::greater<>> tasks_;
    std::vector<Loop*> loops_;
    std::exception_ptr failure_;
    std::atomic<int> on_offer_{0};    // tasks and loops in the lists
    std::atomic<int> unfinished_{0};  // tasks
    std::atomic<bool> failed_{false};
};

template <class Body>
void Worker::for_each(int count, bool shared, Body body) const {
    if (shared && count > 1 && team.size() > 1) return team.share(count, std::ref(body), *this);
    for (int k = 0; k < count; ++k) body(k, *this);
}

}  // namespace veldris::dissection
