/*
 * Times the orderings and matchings of the iterative library, and next to two of them the same
 * kind of ordering inside the direct solver. A row is printed piece by piece for one number of
 * threads, so the order of the calls must match the heading. The library's times are taken by the
 * clock, while those of the direct solver come from its own record, because its analysis does more
 * than order.
 */
#include "orderings.hpp"

#include <cstdio>
#include <functional>
#include <stdexcept>

#include "machine.hpp"
#include "solver.hpp"
#include "zeph_system.hpp"

namespace {

using namespace harness;

constexpr int dissection = 2, approximate_minimum_degree = 4;  // iparam(2)

// Entries 0 and 1 of the control record's timing area.
double direct_ordering_time(const Problem& problem, int method, int threads, double seconds) {
    Solver solver(problem, threads);
    solver.iparam(ORDERING) = method;
    // Scaling and matching are switched off so that the analysis orders the plain matrix, as the
    // library's functions do.
    solver.iparam(SCALING) = solver.iparam(MATCHING) = 0;
    double best = 1e300;
    // Used for its repetition alone. The time kept is the sum of two entries that the solver
    // recorded, not the duration of the call.
    best_time(seconds, [&] {
        // A diagonal matrix leaves no control record even when the call succeeds, so the handle is
        // tested before it is read.
        if (solver.call(11) != 0 || !solver.handle[1]) throw std::runtime_error("the direct solver made no analysis");
        const double* steps = static_cast<const double*>(solver.handle[1]) + 150;
        best = std::min(best, steps[0] + steps[1]);
    });
    return best;
}

void measure(const Problem& problem, const smat* a, int threads, double seconds) {
    std::vector<int32_t> positions(problem.n);
    // One bit for each row, with a word to spare when the division is exact: 100 rows take 4
    // words, 64 rows take 3.
    std::vector<uint32_t> words(problem.n / 32 + 1);
    Vector row_logs(problem.n), column_logs(problem.n);
    // The records below point into these arrays and own nothing. Each ordering overwrites the
    // result of the one before, as only its time is wanted.
    perm p{a->m, positions.data()};
    vec r{a->m, row_logs.data(), a->m, 0}, c{a->m, column_logs.data(), a->m, 0};
    bitvec singles{a->m, uint32_t(words.size()), 0, words.data()};
    const auto print_time = [&](const std::function<void()>& work) { std::printf(" %9.4f", best_time(seconds, work)); };

    omp_set_num_threads(threads);
    std::printf("%7d", threads);
    print_time([&] { smat_reordering_metis(a, &p); });
    std::printf(" %9.4f", direct_ordering_time(problem, dissection, threads, seconds));
    print_time([&] { smat_reordering_amd(a, &p); });
    std::printf(" %9.4f", direct_ordering_time(problem, approximate_minimum_degree, threads, seconds));
    print_time([&] { smat_reordering_rcm(a, &p); });
    print_time([&] { smat_unsym_reordering_mps_sr(a, &p, &r, &c); });
    // This method runs on a stored triangle only; for general storage the row ends one column
    // earlier.
    if (a->sym)
        print_time([&] {
            smat_symmetrize_combine_2x2_frr(a, &p, &r, smat_unsym_reordering_mps, smat_reordering_metis, &singles);
        });
    std::puts("");
}

}  // namespace

void measure_orderings(const Problem& problem, const std::vector<int>& threads, double seconds) {
    zeph_debug_set_level(0);
    const ZephSystem system(problem);
    std::puts("threads dissected  (direct)       AMD  (direct)       RCM  matching  in pairs  (s)");
    for (int count : threads) measure(problem, system.a(), count, seconds);
}
