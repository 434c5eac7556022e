#include "common/team_size.hpp"

#include <pthread.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cctype>
#include <climits>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <utility>

#include "common/threads.hpp"

namespace veldris {
namespace {

// ---- Threads on trial

#ifdef KMP_VERSION_MAJOR  // LLVM's runtime
constexpr bool runtime_keeps_idle_threads = true;

// It adds a little for each thread. The C library keeps the stacks of the trial, and reuses them only if they suffice.
size_t stack_bytes() { return kmp_get_stacksize_s() + (256 << 10); }
#else
constexpr bool runtime_keeps_idle_threads = false;

// 0 for the system's default.
size_t stack_bytes() {
    const char* text = std::getenv("OMP_STACKSIZE");
    if (!text) text = std::getenv("GOMP_STACKSIZE");
    if (!text) return 0;
    char* unit;
    const size_t number = std::strtoull(text, &unit, 10);
    while (*unit == ' ') ++unit;
    const int letter = std::toupper(static_cast<unsigned char>(*unit));
    return number << (letter == 'B' ? 0 : letter == 'M' ? 20 : letter == 'G' ? 30 : 10);
}
#endif

struct TrialThread {
    std::mutex* gate;
    pthread_t handle;
    pid_t id;

    static void* wait_at_gate(void* erased) {
        TrialThread& self = *static_cast<TrialThread*>(erased);
        self.id = gettid();
        const std::lock_guard passing(*self.gate);
        return nullptr;
    }

    // The kernel counts a thread against the limits a moment longer than pthread_join waits.
    void join() const {
        pthread_join(handle, nullptr);
        wait_until([&] { return tgkill(getpid(), id, 0) != 0; });
    }
};

// How many of so many further threads can live at once.
int startable(int wanted) {
    constexpr size_t spare_bytes = 1 << 20;  // for what the runtime allocates beside the stacks
    const std::unique_ptr<TrialThread[], void (*)(void*)> threads(
        static_cast<TrialThread*>(std::malloc(wanted * sizeof(TrialThread) + spare_bytes)), std::free);
    pthread_attr_t attributes;
    if (!threads || pthread_attr_init(&attributes) != 0) return 0;
    if (const size_t bytes = stack_bytes()) pthread_attr_setstacksize(&attributes, bytes);

    std::mutex gate;
    gate.lock();
    int started = 0;
    for (; started < wanted; ++started) {
        TrialThread& thread = threads[started];
        thread.gate = &gate;
        if (pthread_create(&thread.handle, &attributes, TrialThread::wait_at_gate, &thread) != 0) break;
    }
    gate.unlock();
    for (int k = 0; k < started; ++k) threads[k].join();
    pthread_attr_destroy(&attributes);
    return started;
}

// ---- Cores at the start

// Spinning threads of this process, such as those of the host's own regions, look like work for which a core is taken.
bool process_has_other_threads() {
    constexpr unsigned links_of_folder = 2;
    struct stat tasks;
    return stat("/proc/self/task", &tasks) != 0 || tasks.st_nlink != links_of_folder + 1;
}

// Those that a team of this thread can have at once, its own included; all if the system does not tell.
int free_cores() {
    int running = 1;  // threads of the whole machine, this one included
    if (const std::unique_ptr<std::FILE, int (*)(std::FILE*)> load(std::fopen("/proc/loadavg", "re"), std::fclose);
        load)
        if (std::fscanf(load.get(), "%*s %*s %*s %d/", &running) != 1) running = 1;
    return std::max(1, int(sysconf(_SC_NPROCESSORS_ONLN)) - running + 1);
}

// ---- What a calling thread has learnt. All times are seconds.

constexpr double tolerated_loss = 0.25;  // of the time of the regions
constexpr double most_debt = 24e-3;  // lost beyond that before a team is halved; an idle machine has shorter hitches
constexpr double most_new_debt = 10e-3;  // of one region, so that it takes three
constexpr double shortest_rest = 0.05, longest_rest = 2;
constexpr int regions_of_a_rest = 10;  // at least, or the smaller team would never be tried
constexpr double first_rest = 0.5;     // of a team that found cores taken
constexpr double long_work = 0.3;
// Of one thread, before its first team gains more than it costs: to start the threads takes some milliseconds, and two
// of them may spin on one core until the system has spread them.
constexpr double least_for_first_team = 25e-3;

// A bound on the team. It rests after a cut, the longer the more cuts have just gone before, and then doubles in steps.
class Bound {
public:
    int at(double now) {
        if (threads_ < none && now > until_) {
            threads_ = is_outdated(now) ? none : 2 * threads_;
            until_ = now + shortest_rest;
        }
        return threads_;
    }

    void cut(int threads, double now, double least_rest = 0) {
        rest_ = std::clamp(std::max(is_outdated(now) ? 0 : 2 * rest_, least_rest), shortest_rest, longest_rest);
        threads_ = threads;
        until_ = end_of_rest_ = now + rest_;
    }

private:
    bool is_outdated(double now) const { return now > end_of_rest_ + 10 * shortest_rest; }

    static constexpr int none = INT_MAX / 2;
    int threads_ = none;
    double rest_ = 0, end_of_rest_ = -INFINITY, until_ = 0;
};

struct Experience {
    Bound by_crowding, by_limits;
    int running = 1;  // the threads that the runtime holds for this one, and itself
    double debt = 0;
    double expected_work = 0, done_alone = 0;
    bool has_looked_around = false;

    bool work_is_long() const { return expected_work > long_work; }
};

constinit thread_local Experience experience;

}  // namespace

ExpectedWork::ExpectedWork(double seconds) : outer_(std::exchange(experience.expected_work, seconds)) {}

ExpectedWork::~ExpectedWork() { experience.expected_work = outer_; }

int team_size::grant(int wanted, double now) {
    if (omp_get_active_level() >= omp_get_max_active_levels()) return 1;  // the runtime would give no more
    Experience& own = experience;
    if (own.running == 1 && own.done_alone + own.expected_work < least_for_first_team) return 1;
    if (!std::exchange(own.has_looked_around, true) && !process_has_other_threads())
        if (const int free = free_cores(); free < wanted) own.by_crowding.cut(free, now, first_rest);
    int threads = std::min(wanted, own.by_limits.at(now));
    if (!own.work_is_long()) threads = std::min(threads, own.by_crowding.at(now));
    if (threads > own.running) {
        own.running += startable(threads - own.running);
        if (own.running < threads) own.by_limits.cut(own.running, now);
        return own.running;
    }
    if (threads > 1 && !runtime_keeps_idle_threads) own.running = threads;
    return threads;
}

void team_size::learn(int threads, double start, double end, double lost) {
    Experience& own = experience;
    if (threads == 1) own.done_alone += end - start;
    if (threads == 1 || own.work_is_long()) return;
    own.debt = std::max(0., own.debt + std::min(lost - tolerated_loss * (end - start), most_new_debt));
    if (own.debt <= most_debt) return;
    own.debt = 0;
    own.by_crowding.cut(threads / 2, end, regions_of_a_rest * (end - start));
}

void team_size::forget_threads() { experience.running = 1; }

}  // namespace veldris
