/*
 * Times setup and solve of one problem for each thread count, by the iterative and then by the
 * direct route, and prints one row for each pair. Every row builds a solver of its own, so no
 * factor passes from one row to the next.
 */
#include "routes.hpp"

#include <cstdio>

#include "machine.hpp"
#include "solver.hpp"

namespace {

using namespace harness;

void measure(const Problem& problem, int route, int threads, const Settings& settings) {
    Solver solver(problem, threads, route);
    solver.set(settings);
    Vector b = random_vector(problem), x(b.size());
    int error = 0;
    // Read once the solver and both vectors exist, so that they do not count in the memory column.
    const double before = reset_peak();
    const double setup = best_time(0, [&] { error = solver.call(12); });
    const double solve = error ? 0 : best_time(0, [&] { error = solver.call(33, b.data(), x.data()); });
    const double added = process_megabytes("VmHWM:") - before;

    const bool iterates = route == VELDRIS_ITERATIVE;
    // A negative count is in thousands: -2500 stands for 2500000 and prints as 2.50.
    const double entries =
        solver.iparam(FACTOR_ENTRIES) < 0 ? -1e3 * solver.iparam(FACTOR_ENTRIES) : solver.iparam(FACTOR_ENTRIES);
    std::printf("%-9s %7d %9.3f %9.3f %6d %13.2f %9.1f %9.1e %6d\n", iterates ? "iterative" : "direct", threads, setup,
                solve, iterates ? int(solver.dparam(ITERATIONS)) : solver.iparam(REFINEMENT_STEPS), entries * 1e-6,
                added, relative_residual(problem, x, b), error);
    std::fflush(stdout);
}

}  // namespace

void measure_routes(const Problem& problem, const std::vector<int>& threads, const Settings& settings) {
    std::puts("route     threads setup (s) solve (s)  steps entries (1e6) peak (MB)  residual  error");
    for (int count : threads)
        for (int route : {VELDRIS_ITERATIVE, VELDRIS_DIRECT}) measure(problem, route, count, settings);
}
