#include "common/threads.hpp"

#include <sched.h>

#include <utility>

#include "common/inherited.hpp"

#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#endif

namespace veldris::detail {
namespace {

struct Team {
    void (*member)(void*, int);
    void* body;
    const Inherited of_opener = inherited;
    std::atomic<bool> failed{false};
    std::exception_ptr first_failure{};

    // Tells the thread sanitizer, which cannot see into the OpenMP runtime, the ordering of a region's start and end.
    void synchronise() {
#ifdef __SANITIZE_THREAD__
        __tsan_acquire(this);
        __tsan_release(this);
#endif
    }

    [[gnu::noinline]] void join() noexcept {
        synchronise();
        omp_set_num_threads(1);  // for BLAS; holds in this region only
        const Inherited own = std::exchange(inherited, of_opener);
        try {
            member(body, omp_get_thread_num());
        } catch (...) {
            if (!failed.exchange(true)) first_failure = std::current_exception();
        }
        inherited = own;
        synchronise();
    }
};

[[gnu::noinline, gnu::no_sanitize_thread]] void open_region(int threads, Team* team) {
#pragma omp parallel num_threads(threads) firstprivate(team)
    team->join();
}

}  // namespace

void run_team(int threads, void (*member)(void*, int), void* body) {
    Team team{member, body};
    team.synchronise();
    open_region(threads, &team);
    team.synchronise();
    if (team.first_failure) std::rethrow_exception(team.first_failure);
}

void let_others_run() { sched_yield(); }

}  // namespace veldris::detail
