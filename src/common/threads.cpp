#include "common/threads.hpp"

#include <pthread.h>
#include <sched.h>

#include <utility>

#include "common/arithmetic.hpp"
#include "common/team_size.hpp"

#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#endif

namespace veldris::detail {
namespace {

constinit thread_local double yielded_seconds = 0;  // for which others have had this thread's core

double if_absence(double seconds) { return seconds > team_size::least_absence ? seconds : 0; }

void raise_to(std::atomic<double>& largest, double value) {
    for (double seen = largest; value > seen && !largest.compare_exchange_weak(seen, value);) continue;
}

struct Team {
    void (*member)(void*, int);
    void* body;
    const Inherited of_opener = inherited;
    const uint64_t arithmetic_of_opener = ArithmeticMode::current();
    std::atomic<bool> failed{false};
    std::exception_ptr first_failure{};
    const double start = omp_get_wtime();
    std::atomic<double> longest_absence{0};  // of a member: before it joined, and while it waited for others
    alignas(64) std::atomic<double> last_finish{0};

    // Tells the thread sanitizer, which cannot see into the OpenMP runtime, the ordering of a region's start and end.
    void synchronise() {
#ifdef __SANITIZE_THREAD__
        __tsan_acquire(this);
        __tsan_release(this);
#endif
    }

    [[gnu::noinline]] void join() noexcept {
        synchronise();
        const ArithmeticMode as_opener(arithmetic_of_opener);  // threads keep the mode in which they were started
        const double delay = if_absence(omp_get_wtime() - start), yielded_before = yielded_seconds;
        omp_set_num_threads(1);  // for BLAS; holds in this region only
        const Inherited own = std::exchange(inherited, of_opener);
        inherited.in_team = true;
        try {
            member(body, omp_get_thread_num());
        } catch (...) {
            if (!failed.exchange(true)) first_failure = std::current_exception();
        }
        inherited = own;
        raise_to(longest_absence, delay + (yielded_seconds - yielded_before));
        last_finish.store(omp_get_wtime(), std::memory_order_relaxed);
        synchronise();
    }
};

[[gnu::noinline, gnu::no_sanitize_thread]] void open_region(int threads, Team* team) {
#pragma omp parallel num_threads(threads) firstprivate(team)
    team->join();
}

// The child of a fork has none of the runtime's threads, and GNU's would wait for them for ever.
void end_threads_before_fork() {
    omp_pause_resource_all(omp_pause_soft);
    team_size::forget_threads();
}

}  // namespace

void run_team(int threads, void (*member)(void*, int), void* body) {
    [[maybe_unused]] static const int registered = pthread_atfork(end_threads_before_fork, nullptr, nullptr);
    threads = team_size::grant(std::min(threads, omp_get_num_procs()), omp_get_wtime());  // those of this thread
    Team team{member, body};
    team.synchronise();
    {
        // Threads that start now keep this mode, also in regions of the host.
        const ArithmeticMode as_found(inherited.host_arithmetic.value_or(ArithmeticMode::current()));
        open_region(threads, &team);
    }
    team.synchronise();
    const double end = omp_get_wtime();
    team_size::learn(threads, team.start, end, team.longest_absence + if_absence(end - team.last_finish));
    try {
        if (team.first_failure) std::rethrow_exception(team.first_failure);
    } catch (const TeamOutOfMemory& failure) {
        stop(Ending::memory, failure.text);
    }
}

void let_others_run() {
    const double start = omp_get_wtime();
    sched_yield();
    yielded_seconds += if_absence(omp_get_wtime() - start);
}

}  // namespace veldris::detail
