// The solver on a machine that it has to share. The best time would hide what matters here, so these are means.
#include "crowded.hpp"

#include <omp.h>

#include <cstdio>
#include <stdexcept>
#include <thread>

#include "solver.hpp"

namespace {

using namespace harness;

// The clock is read after whole calls, so the last one may run past the limit but is counted in
// full: 7 calls in 1.05 s give 150 ms. With 0 seconds there is one call.
double mean_milliseconds(Solver& solver, int phase, double seconds) {
    Vector b = random_vector(solver.problem), x(b.size());
    const double start = omp_get_wtime();
    for (int calls = 1;; ++calls) {
        if (const int error = solver.call(phase, b.data(), x.data()))
            throw std::runtime_error("phase " + std::to_string(phase) + ": error " + std::to_string(error));
        if (const double taken = omp_get_wtime() - start; taken >= seconds) return 1e3 * taken / calls;
    }
}

// Destroying a jthread asks it to stop and joins it, so the threads spin for as long as the caller
// keeps the vector.
std::vector<std::jthread> start_busy_threads(int count) {
    std::vector<std::jthread> threads;
    while (count-- > 0)
        threads.emplace_back([](std::stop_token stop) {
            while (!stop.stop_requested()) continue;
        });
    return threads;
}

}  // namespace

void measure_crowded(const Problem& problem, const Settings& settings, const std::vector<int>& threads,
                     const std::vector<int>& busy, double seconds) {
    Solver solver(problem, omp_get_max_threads());
    solver.set(settings);
    // One run of all phases, before the crowd starts, provides the analysis that the later
    // factorizations reuse. Its time is dropped.
    mean_milliseconds(solver, 13, 0);
    std::puts("busy threads  factorize (ms)  solve (ms)");
    for (int count : busy) {
        // The name matters: a temporary would be destroyed at once and leave the machine quiet.
        // This crowd ends before the next one starts.
        const auto crowd = start_busy_threads(count);
        for (int team : threads) {
            solver.iparam(THREADS) = team;
            const double factorization = mean_milliseconds(solver, 22, seconds);
            std::printf("%4d %7d %15.3f %11.3f\n", count, team, factorization, mean_milliseconds(solver, 33, seconds));
            std::fflush(stdout);
        }
    }
}
