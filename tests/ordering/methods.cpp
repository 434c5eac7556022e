// The orderings as the main entry shows them.
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>
#include <veldris/ordering.h>

#include <climits>
#include <fstream>
#include <map>
#include <thread>

#include "solver.hpp"
#include "support/graphs.hpp"

using namespace graphs;
using namespace harness;

namespace {

// The index is not the method number beyond 2: entry 3 is the parallel form of method 2, so
// methods[4] is method 3 and methods[5] is method 4.
const Settings methods[] = {{{ORDERING, 0}}, {{ORDERING, 1}}, {{ORDERING, 2}}, {{ORDERING, 2}, {PARALLEL_ORDERING, 1}},
                            {{ORDERING, 3}}, {{ORDERING, 4}}};

// Where both set a parameter the right side wins, so the order of the operands matters:
// `random_matching + metis5` ends with method 3.
Settings operator+(Settings settings, const Settings& more) {
    for (auto [number, value] : more) settings[number] = value;
    return settings;
}

Settings with_metis_words(int method, const std::array<int, 7>& words) {
    Settings settings{{ORDERING, method}, {METIS_OPTIONS, 1}};
    for (int number = 56; int word : words) settings[number++] = word;
    return settings;
}

// Runs phase 11, the analysis, alone and asks `veldris_perm` for the result, which is counted from
// 0, unlike the one that `expect_solved` gets back in `solver.perm`.
std::vector<int> ordering_of(const Problem& problem, const Settings& settings, int threads = 1) {
    Solver solver(problem, threads);
    solver.set(settings);
    EXPECT_EQ(solver.call(11), 0);
    // Not by iparam(5), which the driver's defaults clear.
    veldris_perm(solver.handle, &problem.type, &problem.n, solver.perm.data(), nullptr);
    EXPECT_TRUE(is_permutation(solver.perm));
    return solver.perm;
}

void expect_solved(const Problem& problem, const Settings& settings, int threads) {
    SCOPED_TRACE(testing::Message() << "type " << problem.type << ", n " << problem.n << ", threads " << threads
                                    << ", iparam " << testing::PrintToString(settings));
    Solver solver(problem, threads);
    // Added last so that no setting of the caller can override it: with -1 the permutation comes
    // back in `solver.perm`, counted from 1.
    solver.set(settings + Settings{{USER_PERM, -1}});
    const auto solution = solver.solve(13);
    EXPECT_EQ(solution.error, 0);
    EXPECT_LT(solution.backward_error, 1e-13);
    EXPECT_TRUE(is_permutation(solver.perm, 1));
}

TEST(Methods, EachSolvesEveryKindOfMatrix) {
    for (const Settings& method : methods)
        for (int threads : {1, 8}) {
            for (int type : {2, -2, -4, 1, 11, 13}) expect_solved(harness::grid(type, 15, 14, 9), method, threads);
            for (int type : {-2, -4, 6})
                expect_solved(harness::grid(type, 45, 40), method + Settings{{MATCHING, 1}}, threads);
        }
}

TEST(Methods, EachOrdersGraphsThatResistCutting) {
    const Lists cases[] = {mesh(2, 1),
                           mesh(3, 1),
                           mesh(3, 3),
                           mesh(900, 1),
                           Lists(500, {{7, 9}}),
                           cliques(1, 130),
                           cliques(150, 4),
                           cliques(9, 50, true),
                           random_graph(900, 500),
                           random_graph(400, 4000),
                           mesh_with_hubs(70, 70, 3)};
    for (const Lists& graph : cases)
        for (const Settings& method : methods)
            for (int threads : {1, 8}) expect_solved(matrix_of(graph, threads == 1 ? 2 : 11), method, threads);
}

TEST(Methods, KeepTheFillLow) {
    const Lists cube = mesh(40, 40, 40), square = mesh(400, 400), hubs = mesh_with_hubs(200, 200, 3);
    const Lists coupled = bipartite(150, 60, 50), all_dense = bipartite(300, 400, 100);
    const Lists crossed = bipartite(1100, 1100, 2), small_world = random_graph(1500, 3000);
    const Lists path = strip_with_hubs(3000, 1, 20, 150);
    const Lists strip = strip_with_hubs(1500, 3, 20, 150), many_hubs = strip_with_hubs(1000, 1, 63, 63);
    const struct {
        const Lists& graph;
        // The most entries the factor may have, in millions, so 0.018 is 18,000. Only the methods
        // listed are tried; leaving one out sets no bound for it.
        std::map<int, double> millions;  // by method
    } cases[] = {{cube, {{0, 23}, {1, 23}, {2, 16}, {3, 16}, {4, 23}}},
                 {square, {{2, 5}, {3, 5}}},
                 {hubs, {{0, 1.3}, {1, 1.5}, {2, 1.2}, {3, 1.2}, {4, 1.3}}},
                 {coupled, {{0, 0.01}, {2, 0.01}, {3, 0.01}, {4, 0.01}}},
                 {all_dense, {{0, 0.18}, {2, 0.18}, {3, 0.18}, {4, 0.18}}},
                 {crossed, {{2, 0.64}}},
                 {small_world, {{2, 0.07}, {4, 0.07}}},
                 {path, {{2, 0.018}, {4, 0.018}}},
                 {strip, {{2, 0.045}, {4, 0.045}}},
                 {many_hubs, {{2, 0.016}, {4, 0.016}}}};
    for (const auto& [graph, millions] : cases) {
        const Problem problem = matrix_of(graph, 2);
        for (auto [method, most] : millions)
            EXPECT_LE(factor_entries(graph, ordering_of(problem, {{ORDERING, method}}, 8)) * 1e-6, most)
                << "n " << graph.n << ", method " << method;
    }
}

// The columns of a chain wait for each other, so a strip must not become a single one.
TEST(Methods, ThinGraphsLeaveWorkForSeveralThreads) {
    Edges path_with_full_row = mesh_edges(20000, 1);
    for (int v = 1; v < 20000; ++v) path_with_full_row.push_back({0, v});
    // The empty settings leave the choice of the method to the solver. For the first graph, with
    // 6000 vertices, the bound is a chain of less than 2000 columns.
    for (const Lists& graph : {mesh(2, 3000), mesh(5, 5, 300), mesh(5, 4000), Lists(20000, path_with_full_row)})
        EXPECT_LT(factor_shape(graph, ordering_of(matrix_of(graph, 2), {})).longest_chain, graph.n / 3) << graph.n;
}

TEST(Methods, SettingsChooseTheOrdering) {
    const Settings random_matching = with_metis_words(2, {1, 1, 2, 0, 1, 0, 1}), parallel{{PARALLEL_ORDERING, 1}},
                   metis5{{ORDERING, 3}};
    const struct {
        const char* what;
        Settings one, other;
        // Whether both settings lead to the same number of factor entries. This stands in for
        // comparing the permutations, so a case marked false needs counts that really differ.
        bool same;
    } cases[] = {
        {"defaults replace the method", {{USE_ENTRIES, 0}, {ORDERING, 4}}, {{USE_ENTRIES, 0}, {ORDERING, 2}}, true},
        {"narrow supernodes know no AMD", {{PANEL_WIDTH, 1}, {ORDERING, 4}}, {{PANEL_WIDTH, 1}, {ORDERING, 2}}, true},
        {"AMD is not the minimum degree", {{ORDERING, 4}}, {{ORDERING, 0}}, false},
        {"one part constrains nothing", {{ORDERING, 1}}, {{ORDERING, 0}}, true},
        {"four parts do", {{ORDERING, 1}, {THREADS, 4}}, {{ORDERING, 0}, {THREADS, 4}}, false},
        {"method 3 is never parallel", metis5 + parallel, metis5, true},
        {"options count", random_matching, {{ORDERING, 2}}, false},
        {"but only if switched on", random_matching + Settings{{METIS_OPTIONS, 0}}, {{ORDERING, 2}}, true},
        {"and not in parallel", random_matching + parallel, parallel, true},
        {"method 3 always takes them", random_matching + metis5 + parallel, metis5, false},
        {"zeros are defaults", with_metis_words(3, {}), metis5, true},
        {"more domains, same tree", metis5 + Settings{{THREADS, 8}}, metis5, true},
    };
    const Lists graph = mesh(60, 50);
    const Problem problem = matrix_of(graph, 2);
    auto fill = [&](const Settings& settings) { return factor_entries(graph, ordering_of(problem, settings)); };
    for (const auto& [what, one, other, same] : cases) EXPECT_EQ(fill(one) == fill(other), same) << what;
}

TEST(Methods, TakeAnyMetisOptionsInSilence) {
    const std::array<int, 7> cases[] = {{},
                                        {1, 2, 1, 0, 0, 0, 3},
                                        {2, 1, 2, 0, 2, 0, 1},
                                        {3, 2, 1, 0, 3, 40, 2},
                                        {4, 3, 3, 0, 1, 1, -5},
                                        {-1, -1, -1, -1, -1, -1, -1},
                                        {INT_MAX, INT_MAX, INT_MAX, 0, INT_MAX, INT_MAX, INT_MAX},
                                        {INT_MIN, INT_MIN, INT_MIN, INT_MIN, INT_MIN, INT_MIN, INT_MIN}};
    const Problem problem = matrix_of(mesh_with_hubs(40, 40, 2), -2);
    // Googletest reports failures on stdout too, so a solve that fails in here also breaks the
    // silence checked at the end.
    testing::internal::CaptureStdout();
    for (const auto& words : cases)
        for (int method : {2, 3}) expect_solved(problem, with_metis_words(method, words), 4);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
}

TEST(Methods, UnknownOnesAreRefused) {
    for (const Settings& settings :
         {Settings{{ORDERING, 5}}, Settings{{ORDERING, -1}}, Settings{{ORDERING, 7}, {PANEL_WIDTH, 64}}}) {
        Solver solver(harness::grid(2, 5, 5));
        solver.set(settings);
        EXPECT_EQ(solver.call(11), -7) << testing::PrintToString(settings);
    }
}

TEST(Methods, SurviveAPatternThatIsNotAsSymmetricAsDeclared) {
    std::vector<harness::Entry> entries = harness::entries_of(harness::grid(1, 30, 30));
    // Takes away the entries below the diagonal in each third row and leaves their mirror images:
    // (3, 2) would go while (2, 3) stays, though type 1 promises a symmetric pattern.
    std::erase_if(entries, [](const harness::Entry& e) { return e.column < e.row && e.row % 3 == 0; });
    for (const Settings& method : methods) {
        Solver solver(harness::from_entries(1, 900, entries), 4);
        solver.set(method);
        const auto solution = solver.solve(13);
        // An error is an acceptable answer to such input; a wrong solution reported as success is
        // not.
        if (solution.error == 0) {
            EXPECT_LT(solution.backward_error, 1e-13);
        }
    }
}

TEST(Constraints, TheCallersPermutationIsUsedOrRefused) {
    std::vector<int> given = shifted(identity(400), 1);
    std::ranges::shuffle(given, std::mt19937(1));
    // Counted from the pattern and the given order, without the solver. A shuffled order fills the
    // factor heavily, so a solver that quietly took an ordering of its own would fall short of
    // this number.
    const int64_t entries = factor_entries(mesh(20, 20), shifted(given, -1));
    for (int type : {2, -2, 1, 11})
        for (int threads : {1, 8}) {
            Solver solver(harness::grid(type, 20, 20), threads);
            solver.iparam(USER_PERM) = 1;
            // Three ways to spoil position 17: the value of position 0 again, one below the range
            // 1 to 400, and one above it. The analysis must refuse them with -7, after which the
            // same solver has to work with the good permutation.
            for (int bad : {given[0], 0, 401}) {
                solver.perm = given;
                solver.perm[17] = bad;
                EXPECT_EQ(solver.call(11), -7) << "type " << type << ", entry " << bad;
            }
            solver.perm = given;
            const auto solution = solver.solve(13);
            EXPECT_EQ(solution.error, 0);
            EXPECT_LT(solution.backward_error, 1e-13);
            EXPECT_EQ(solver.perm, given);
            EXPECT_GE(solver.iparam(FACTOR_ENTRIES), entries);  // twice what any method leaves
        }
}

TEST(Constraints, MarkedVerticesAndThenTheSchurBlockComeLast) {
    const int n = 2000;
    // None of these lies among the last 25 vertices, 1975 to 1999, so the marks and the Schur
    // block do not overlap.
    const std::vector<int> marked{0, 77, 1000, 1900};
    for (const Settings& method : methods)
        for (const Settings& constraint :
             {Settings{{PARTIAL_SOLVE, 1}, {SCHUR_SIZE, 0}}, Settings{{PARTIAL_SOLVE, 0}, {SCHUR_SIZE, 25}},
              Settings{{PARTIAL_SOLVE, 1}, {SCHUR_SIZE, 25}},
              Settings{{PARTIAL_SOLVE, 0}, {SCHUR_SIZE, 25}, {TWO_LEVEL, 2}, {NODES, 2}}}) {
            SCOPED_TRACE(testing::PrintToString(method + constraint));
            Solver solver(harness::grid(-2, 50, 40), constraint.contains(51) ? 2 : 8);
            solver.set(method + constraint + Settings{{USER_PERM, -1}});
            // The array carries the marks into the analysis and the permutation out of it, so the
            // marks are gone after the call.
            for (int v : marked) solver.perm[v] = 1;
            ASSERT_EQ(solver.call(11), 0);
            ASSERT_TRUE(is_permutation(solver.perm, 1));
            const std::vector<int> order = shifted(solver.perm, -1);
            const int schur = constraint.at(38);
            // The Schur block keeps its natural order: with 25 vertices the last positions hold
            // 1975 to 1999. With size 0 both sides are empty.
            EXPECT_EQ(std::vector(order.end() - schur, order.end()), shifted(identity(schur), n - schur));
            if (constraint.at(31) == 0) continue;
            // The four marked vertices fill positions 1971 to 1974 when there is a Schur block, or
            // 1996 to 1999 without one, in any order.
            EXPECT_THAT(std::vector(order.end() - schur - 4, order.end() - schur),
                        testing::UnorderedElementsAreArray(marked));
        }
}

TEST(HostProgram, KeepsItsRandomStreamAndSignalHandlers) {
    struct sigaction own = {}, before = {}, after = {};
    own.sa_sigaction = [](int, siginfo_t*, void*) {};
    own.sa_flags = SA_SIGINFO | SA_RESTART;
    sigaction(SIGTERM, &own, &before);
    const Problem problem = harness::grid(2, 40, 40);
    srand(99);
    const int first = rand(), second = rand();
    for (const Settings& method : {methods[1], methods[2], methods[4], with_metis_words(2, {3, 1, 2, 0, 3, 0, 1})}) {
        // Restarts the stream and takes its first number. The next one drawn after the analysis
        // must be the second, so the library may neither draw from `rand` nor seed it.
        srand(99);
        EXPECT_EQ(rand(), first);
        ordering_of(problem, method, 4);
        EXPECT_EQ(rand(), second) << testing::PrintToString(method);
    }
    // Puts the former handler back and reads the one in force in one step.
    sigaction(SIGTERM, &before, &after);
    EXPECT_EQ(after.sa_sigaction, own.sa_sigaction);
    // The flags are masked because the system may report others of its own. SA_RESETHAND is in the
    // mask so that its appearance would show.
    EXPECT_EQ(after.sa_flags & (SA_SIGINFO | SA_RESTART | SA_RESETHAND), own.sa_flags);
}

TEST(HostProgram, ThreadsThatAnalyseAtOnceGetTheSerialOrderings) {
    const Problem problem = harness::grid(2, 70, 60);
    std::vector<std::vector<int>> serial;
    for (const Settings& method : methods) serial.push_back(ordering_of(problem, method, 2));
    // Declared after `serial`, so the threads are joined by their destructors before the results
    // they read are destroyed.
    std::vector<std::jthread> threads;
    // Thread `start` begins with that entry of `methods` and goes round the list, so thread 2 runs
    // 2, 3, 4, 5, 0, 1 and different methods can meet at the same time. `start` is captured by
    // value because the loop goes on changing it.
    for (size_t start = 0; start < serial.size(); ++start)
        threads.emplace_back([&, start] {
            for (size_t k = start; k < start + serial.size(); ++k)
                EXPECT_EQ(ordering_of(problem, methods[k % serial.size()], 2), serial[k % serial.size()]);
        });
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // they need an unlimited address space

// Gives `attempt` more and more room until it returns something other than `no_memory`, then ends the process: with
// status 0 if that was `success` and not the first attempt.
void exit_when_memory_suffices(int no_memory, int success, auto attempt) {
    // The first number in statm is the total size of the process in pages, which is the measure
    // that RLIMIT_AS limits.
    size_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    rlimit unlimited;
    getrlimit(RLIMIT_AS, &unlimited);
    for (size_t step = 0;; ++step) {
        // Step 0 grants no more than the process had at the start, and each further step adds 512
        // KiB, so the failure moves on through the allocations of `attempt`.
        const rlimit limit{pages * getpagesize() + step * (512 << 10), unlimited.rlim_max};
        setrlimit(RLIMIT_AS, &limit);
        const int result = attempt();
        // Lifted at once, so that nothing but `attempt` runs short.
        setrlimit(RLIMIT_AS, &unlimited);
        // `_exit` skips destructors and exit handlers. A success at step 0 ends with status 1,
        // since then no shortage was met.
        if (result != no_memory) _exit(result == success && step > 0 ? 0 : 1);
    }
}

TEST(HostProgram, OutlivesALackOfMemory) {
    // This style starts the test program afresh for a death test instead of going on in a forked
    // copy, so threads left by earlier tests play no part.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    auto analyse = [](const Settings& method) {
        // Built before the memory is measured. The same solver is tried again after each shortage,
        // so a failed analysis must leave it fit for another.
        Solver solver(harness::grid(2, 200, 200));
        solver.set(method);
        exit_when_memory_suffices(-2, 0, [&] { return solver.call(11); });
    };
    for (const Settings& method : methods)
        EXPECT_EXIT(analyse(method), testing::ExitedWithCode(0), "") << testing::PrintToString(method);

    // METIS takes twice as much for a random graph as for a mesh.
    auto dissect = [] {
        const Lists graph = random_graph(30000, 120000);
        std::vector<int> perm(graph.n), iperm(graph.n);
        int domains = 1, ranges[2], count, nodes = 1;
        // For this entry -3 means lack of memory and 1 success. The arrays are allocated
        // beforehand, so the limit bears on the call itself.
        exit_when_memory_suffices(-3, 1, [&] {
            return METIS51VELDRIS_NodeND_veldris(&graph.n, graph.xadj.data(), graph.adjncy.data(), nullptr, nullptr,
                                                 perm.data(), iperm.data(), &domains, ranges, &count, nullptr, &nodes);
        });
    };
    EXPECT_EXIT(dissect(), testing::ExitedWithCode(0), "");
}

#endif

}  // namespace
