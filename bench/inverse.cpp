// An inversion in place uses up its factor, so the two phases take turns, and the best time of each counts.
#include "inverse.hpp"

#include <cstdio>
#include <stdexcept>

#include "machine.hpp"
#include "solver.hpp"

void measure_inverse(const harness::Problem& problem, const std::vector<int>& threads,
                     const harness::Settings& settings, double seconds) {
    std::puts("threads  factorize (s)     invert (s)   ratio  factor (MB)  peak grew by (MB)  perturbed  error");
    for (int count : threads) {
        harness::Solver solver(problem, count);
        solver.set(settings);
        if (const int error = solver.call(12)) throw std::runtime_error("phase 12: error " + std::to_string(error));
        // The peak is read after an analysis and a first factorization, so the growth printed
        // below is what the repeated rounds add to it.
        const double before = process_megabytes("VmHWM:");
        double factorization = 1e300, inversion = 1e300;
        int error = 0;
        // This call serves only to repeat the pair, and its own result is dropped. The inner calls
        // with 0 seconds run once and give the single times, of which the minima are kept.
        best_time(seconds, [&] {
            // Each round starts from the caller's values, and the copy stays outside both timed
            // calls.
            solver.problem.a = problem.a;
            factorization = std::min(factorization, best_time(0, [&] { solver.call(22); }));
            // An error is not thrown but printed at the end of the row, as the last round left it.
            inversion = std::min(inversion, best_time(0, [&] { error = solver.call(-22); }));
        });
        std::printf("%7d %14.5f %14.5f %7.2f %12.1f %18.1f %10d %6d\n", count, factorization, inversion,
                    inversion / factorization, solver.iparam(harness::FACTOR_MEMORY) / 1024.,
                    process_megabytes("VmHWM:") - before, solver.iparam(harness::PERTURBED_PIVOTS), error);
        std::fflush(stdout);
    }
}
