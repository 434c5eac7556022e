#include "common/threads.hpp"

namespace veldris::detail {
namespace {

// The atomic counter repeats the ordering that the region's start and end give anyway. The thread sanitizer cannot see
// into the OpenMP runtime, but it understands this.
struct Team {
    void (*member)(void*, int);
    void* body;
    std::atomic<int> passed{0};
    std::atomic<bool> failed{false};
    std::exception_ptr first_failure{};

    [[gnu::noinline]] void synchronise() { passed.fetch_add(1, std::memory_order_acq_rel); }

    [[gnu::noinline]] void join() noexcept {
        synchronise();
        omp_set_num_threads(1);  // for BLAS; holds in this region only
        try {
            member(body, omp_get_thread_num());
        } catch (...) {
            if (!failed.exchange(true)) first_failure = std::current_exception();
        }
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

}  // namespace veldris::detail
