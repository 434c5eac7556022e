// The library's own nested dissection, through its exported entries.
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <veldris/dissection.h>
#include <veldris/ordering.h>

#include <bit>
#include <thread>

#include "solver.hpp"
#include "support/failing_allocation.hpp"
#include "support/graphs.hpp"

using namespace graphs;
using testing::AllOf;
using testing::Each;
using testing::ElementsAre;
using testing::Ge;
using testing::Le;

namespace {

struct Choices {
    int threads = 1, base = 0;
    // These defaults hold only while the member is left out. A test that passes a shorter list, or
    // {}, gets zeros for the rest, the ninth entry included.
    std::array<int, 9> options{0, 0, 0, 0, 0, 0, 0, 0, 1};
    int leaf_order = 1, leaf_size = 200;
    float imbalance = 0;  // 0: the entry that takes none of these three
};

struct Result {
    // An entry that forgets to report leaves -1 here, which is not taken for success.
    int error = -1;
    std::vector<int> order{}, pairs{};  // counted from 0
};

// Calls an entry, and checks what must hold of every result.
Result dissect(const Lists& graph, const Choices& c = {}) {
    // Stands in places that the library must not write to, and differs from the -1 that marks
    // unused ranges.
    constexpr int guard = -77;
    const std::vector<int> xadj = shifted(graph.xadj, c.base), adjncy = shifted(graph.adjncy, c.base);
    // The library may form as many domains as the threads rounded up to a power of two, at most
    // 128: 3 gives 4, 65 and 1000 give 128, and 0 counts as 1. Each domain needs two places in
    // `ranges`, and one more at the end holds the guard.
    const int room = std::min(128, int(std::bit_ceil(unsigned(std::max(c.threads, 1)))));
    std::vector<int> perm(graph.n), iperm(graph.n), ranges(2 * room + 1, guard);
    Result result;
    int count = guard;
    const int returned =
        c.imbalance == 0
            ? METIS41PARALLELVELDRIS_NodeND_veldris(&graph.n, xadj.data(), adjncy.data(), &c.base, c.options.data(),
                                                    perm.data(), iperm.data(), &c.threads, ranges.data(), &count,
                                                    &result.error)
            : METIS41PARALLELVELDRIS_NodeND_veldris_ord(&graph.n, xadj.data(), adjncy.data(), &c.base, c.options.data(),
                                                        perm.data(), iperm.data(), &c.threads, ranges.data(), &count,
                                                        &c.leaf_order, &c.leaf_size, &result.error, &c.imbalance);
    EXPECT_EQ(returned, result.error);
    // The caller's graph must come back unchanged, also after an error.
    EXPECT_TRUE(xadj == shifted(graph.xadj, c.base) && adjncy == shifted(graph.adjncy, c.base));
    EXPECT_EQ(ranges.back(), guard);
    if (result.error != 0) {
        // On failure the count stays untouched, and the empty order and pairs of the result show
        // that nothing was read from the output.
        EXPECT_EQ(count, guard);
        return result;
    }
    result.order = shifted(perm, -c.base);
    // A pair holds the first and the last place of a domain, both counted from the base, so both
    // are shifted back.
    result.pairs = shifted({ranges.begin(), ranges.begin() + 2 * count}, -c.base);
    EXPECT_TRUE(is_permutation(result.order));
    EXPECT_TRUE(shifted(iperm, -c.base) == inverse(result.order));
    EXPECT_TRUE(are_independent(graph, result.order, result.pairs));
    // Pairs that are not needed are filled with -1 whatever the base is, hence the look at the raw
    // values, up to but without the guard.
    EXPECT_THAT(std::vector(ranges.begin() + 2 * count, ranges.end() - 1), Each(-1));
    return result;
}

Lists star(int n) {
    Edges edges;
    for (int v = 1; v < n; ++v) edges.push_back({0, v});
    return {n, edges};
}

// Paths of 1, 2, 3, ... vertices.
Lists paths(int n) {
    Edges edges;
    // `first` moves on by the old size before the size grows: the paths are 0, then 1-2, then
    // 3-4-5. The last one is cut off at n.
    for (int first = 0, size = 1; first < n; first += size++)
        for (int v = first + 1; v < std::min(n, first + size); ++v) edges.push_back({v - 1, v});
    return {n, edges};
}

// A mesh with a diagonal in some of its cells, numbered at random.
Lists irregular(int nx, int ny, int nz = 1) {
    std::mt19937 random(1);
    Edges edges = mesh_edges(nx, ny, nz);
    const int n = nx * ny * nz;
    // v is the far corner of a cell, so the first column and the first row of each layer are left
    // out. Two cells in three get one of their two diagonals: with nx = 4 and v = 5, that is 5-0
    // or 4-1. In three dimensions the diagonals stay within a layer.
    for (int v = nx; v < n; ++v)
        if (v % nx > 0 && v / nx % ny > 0 && random() % 3)
            edges.push_back(random() % 2 ? std::pair(v, v - nx - 1) : std::pair(v - 1, v - nx));
    // The renaming keeps an ordering from profiting by the regular numbering of the mesh.
    std::vector<int> name = identity(n);
    std::ranges::shuffle(name, random);
    for (auto& [v, w] : edges) {
        v = name[v];
        w = name[w];
    }
    return {n, edges};
}

// A mesh in which every square of 10 x 10 vertices has a further one as common neighbour.
Lists mesh_with_local_hubs(int side) {
    // The side must be a multiple of 10, or the numbers of the hubs would not fit their count. The
    // shift by 5 makes neighbouring hubs share vertices: the one at (7, 7) is joined to the hub of
    // square (0, 0) and, as (12, 12), to that of square (1, 1).
    Edges edges = mesh_edges(side, side);
    for (int v = 0; v < side * side; ++v)
        for (int shift : {0, 5})
            if (const int x = v % side + shift, y = v / side + shift; x < side && y < side)
                edges.push_back({v, side * side + y / 10 * (side / 10) + x / 10});
    return {side * side + side * side / 100, edges};
}

TEST(Dissection, OrdersEveryShapeAndSize) {
    for (int n : {0, 1, 2, 3, 9, 50, 300, 3000, 8000}) {
        // The clique stops at 300 vertices because its edges grow with the square of its size.
        const Lists shapes[] = {mesh(n, 1), star(n),      cliques(1, std::min(n, 300)),
                                paths(n),   Lists(n, {}), random_graph(n, 5 * n)};
        for (const Lists& graph : shapes)
            for (int threads : {0, 1, 3, 8, 65, 1000}) {
                SCOPED_TRACE(testing::Message() << "shape " << &graph - shapes << ", n " << n << ", " << threads);
                // The base follows the parity of the thread count, so both ways of counting are
                // run.
                const Result result = dissect(graph, {.threads = threads, .base = threads % 2});
                ASSERT_EQ(result.error, 0);
                EXPECT_EQ(result.pairs.empty(), n == 0);
                // Small graphs are not cut, whatever the number of threads. The test asks for
                // graph.n, not n, as the clique stays small while n grows.
                if (n > 0 && (graph.n < 400 || threads <= 1)) {
                    EXPECT_THAT(result.pairs, ElementsAre(0, graph.n - 1));
                }
            }
        for (const Lists& graph : shapes)
            for (int leaf_size : {-1, 2, 20})
                EXPECT_EQ(
                    dissect(graph, {.threads = 4, .leaf_order = n % 2, .leaf_size = leaf_size, .imbalance = 1}).error,
                    0);
    }
}

TEST(Dissection, FindsAsManyDomainsAsTheGraphAllows) {
    // `found` counts domains: 3 threads lead to 4 of them, and 65 to 128 on a long path. The mesh
    // of 5184 vertices yields only 16 for 1000 threads, so the size of the graph is a limit too.
    const struct {
        Lists graph;
        int threads;
        size_t found;
    } cases[] = {{mesh(72, 72), 2, 2},          {mesh(72, 72), 3, 4},
                 {mesh(72, 72), 1000, 16},      {mesh(60000, 1), 65, 128},
                 {cliques(500, 6, true), 2, 2}, {cliques(100, 20, true), 8, 1},
                 {Lists(2000, {}), 4, 4},       {mesh_with_hubs(60, 60, 3), 8, 8}};
    for (const auto& [graph, threads, found] : cases)
        EXPECT_EQ(dissect(graph, {threads}).pairs.size(), 2 * found) << "n " << graph.n << ", " << threads;
    EXPECT_THAT(dissect(mesh(72, 72), {.threads = 8, .options = {1, 3, 1, 2, 0, 3, 0, 1}}).pairs, ElementsAre(0, 5183));
}

TEST(Dissection, CutsAMeshIntoEqualDomainsWithThinSeparators) {
    const std::vector<int> pairs = dissect(mesh(400, 400), {8}).pairs;
    ASSERT_EQ(pairs.size(), 16u);
    int separators = 400 * 400;
    for (int k = 0; k < 16; k += 2) {
        // Both ends belong to the domain, hence the + 1. An even split of 160,000 vertices would
        // give 20,000 to each of the eight.
        EXPECT_THAT(pairs[k + 1] - pairs[k] + 1, AllOf(Ge(15000), Le(25000)));
        separators -= pairs[k + 1] - pairs[k] + 1;
    }
    // Straight cuts would take 400 vertices, then 2 * 200, then 4 * 200, together 1600.
    EXPECT_LE(separators, 2000);
}

TEST(Dissection, FillsNoMoreThanMetis) {
    const Lists cases[] = {mesh(120, 120),        mesh(22, 22, 22),          irregular(130, 130),
                           irregular(22, 22, 22), mesh_with_hubs(90, 90, 3), mesh_with_local_hubs(150),
                           cliques(900, 5, true), random_graph(4000, 12000), bipartite(150, 60, 50)};
    for (const Lists& graph : cases) {
        std::vector<int> perm(graph.n), iperm(graph.n);
        int base = 0, one = 1, options[8] = {}, ranges[2], count, error;
        ASSERT_EQ(METIS41VELDRIS_NodeND_veldris(&graph.n, graph.xadj.data(), graph.adjncy.data(), &base, options,
                                                perm.data(), iperm.data(), &one, ranges, &count, &error, &one),
                  0);
        EXPECT_LE(factor_entries(graph, dissect(graph, {8}).order), 1.05 * factor_entries(graph, perm))
            << "case " << &graph - cases;
    }
}

// Every vertex is joined to one or two earlier ones, the more likely the more neighbours they have.
Lists scale_free(int n) {
    Edges edges{{0, 1}};
    std::mt19937 random(1);
    for (int v = 2; v < n; ++v)
        for (int k = 0; k <= (v % 4 == 0); ++k) {
            // Picking an edge and then one of its ends favours a vertex in proportion to its
            // edges. The pair is copied, since push_back may move the edges.
            const auto [a, b] = edges[random() % edges.size()];
            edges.push_back({v, random() % 2 ? a : b});
        }
    return {n, edges};
}

// Thin parts and graphs without good separators are where the solver falls back on minimum degree. The chain of cubes
// looks thin from above but is not.
TEST(Dissection, ServesTheSolverAsWellAsMetisOnAnyNumberOfThreads) {
    Edges cubes;
    for (int first = 0; first < 16000; first += 1000) {
        for (auto [v, w] : mesh_edges(10, 10, 10)) cubes.push_back({first + v, first + w});
        // One edge ties each cube to the last vertex of the one before, as 1000 to 999; the
        // maximum keeps the index of the first cube from turning negative.
        cubes.push_back({first, std::max(first - 1, 0)});
    }
    // Vertices 0 to 2999 form a mesh, and 3000 to 8999 a scrambled graph with no edge to it.
    // Vertex 3000, for one, is joined to 6000 and 6390.
    Edges mixture = mesh_edges(60, 50);
    for (int v = 3000; v < 9000; ++v)
        for (int w : {v * 37 % 6000, v * 61 % 5987}) mixture.push_back({v, 3000 + w});
    const struct {
        Lists graph;
        double most;  // of METIS's fill
    } cases[] = {{irregular(90, 90), 1.02},         {mesh(5, 2000), 1.02},
                 {Lists(16000, cubes), 1.02},       {scale_free(10000), 1.02},
                 {random_graph(8000, 12000), 1.02}, {Lists(9000, mixture), 1.06}};
    for (const auto& [graph, most] : cases) {
        const harness::Problem problem = matrix_of(graph, 2);
        // USER_PERM = -1 makes the analysis write its order to solver.perm, which counts from 1.
        const auto order_with = [&](int threads, int entry, int value) {
            harness::Solver solver(problem, threads);
            solver.iparam(harness::USER_PERM) = -1;
            solver.iparam(entry) = value;
            EXPECT_EQ(solver.call(11), 0);
            return shifted(solver.perm, -1);
        };
        SCOPED_TRACE(testing::Message() << "n " << graph.n);
        const std::vector<int> order = order_with(1, 28, 0);
        EXPECT_LE(factor_entries(graph, order), most * factor_entries(graph, order_with(1, 2, 3)));
        // The order must depend neither on the threads nor on the value of entry 28, so the fill
        // has to be measured only once.
        EXPECT_TRUE(order_with(8, 28, 0) == order && order_with(3, 28, 1) == order);
    }
}

TEST(Dissection, GivesOneOrderForAllThreadsRunsAndEntries) {
    for (const Lists& graph : {irregular(150, 130), irregular(21, 21, 21), random_graph(3000, 9000)}) {
        const std::vector<int> expected = dissect(graph).order;
        for (int run = 0; run < 20; ++run)
            ASSERT_TRUE(dissect(graph, {std::array{2, 3, 8, 65}[run % 4], run % 2}).order == expected) << run;

        // This entry takes neither a thread count nor ranges, and its options are spelled out
        // instead of left at 0; the order must still be the same.
        std::vector<int> perm(graph.n), iperm(graph.n);
        const int base = 0, options[8] = {1, 3, 1, 2, 0, 1, 0, 1};
        METIS41PARALLELVELDRIS_NodeND(&graph.n, graph.xadj.data(), graph.adjncy.data(), &base, options, perm.data(),
                                      iperm.data());
        EXPECT_TRUE(perm == expected);

        // Several callers at once must not disturb each other. The threads are joined when the
        // array goes out of scope, before the graph and the expected order that they refer to.
        std::jthread callers[3];
        for (std::jthread& caller : callers)
            caller = std::jthread([&] { EXPECT_TRUE(dissect(graph, {2}).order == expected); });
    }
}

TEST(Dissection, OrdersLeavesByReverseCuthillMcKee) {
    // Read the last case backwards: it starts at 0, goes on to 1, then takes 3 with one neighbour
    // before 2 with two, then 6, and turns to the separate part 4, 5 at the end.
    const struct {
        Lists graph;
        std::vector<int> order;
    } cases[] = {{mesh(4, 1), {3, 2, 1, 0}},
                 {Lists(3, {}), {0, 1, 2}},
                 {Lists(4, {{0, 3}}), {3, 0, 2, 1}},
                 {star(5), {2, 4, 3, 0, 1}},
                 {Lists(7, {{0, 1}, {1, 2}, {1, 3}, {2, 6}, {4, 5}}), {5, 4, 6, 2, 3, 1, 0}}};
    for (const auto& [graph, order] : cases)
        EXPECT_EQ(dissect(graph, {.options = {}, .leaf_order = 0, .imbalance = 1.1f}).order, order);
}

TEST(Dissection, FollowsItsOptions) {
    const Lists chain = cliques(150, 4, true);  // a leaf once equal vertices are merged
    EXPECT_EQ(dissect(chain, {2}).pairs.size(), 2u);
    EXPECT_EQ(dissect(chain, {.threads = 2, .options = {1, 3, 1, 2, 0, 0, 0, 1}}).pairs.size(), 4u);
    EXPECT_EQ(dissect(chain, {.threads = 2, .options = {}, .imbalance = 1.1f}).pairs.size(), 4u);

    // Both calls print into one capture, so their order matters: first the path of 301 vertices,
    // cut into 150 and 150 by a separator of 1, then the complaint about the second option.
    testing::internal::CaptureStdout();
    EXPECT_EQ(dissect(mesh(301, 1), {.options = {1, 3, 1, 2, 128, 1, 0, -5}}).error, 0);
    EXPECT_EQ(dissect(mesh(301, 1), {.options = {1, 5, 1, 2, 0, 1, 0, 1}}).error, 2);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "Nvtxs:    301, [   150    150      1]\nError! Unknown CType: 5\n");

    Edges edges = mesh_edges(30, 30);
    // Vertex 0 ends up with 20 neighbours where the others have at most 5. With the seventh option
    // set to 30 it has to come last in the order.
    for (int v = 1; v < 20; ++v) edges.push_back({0, v});
    const Lists graph(900, edges);
    std::vector<int> perm(graph.n), iperm(graph.n);
    const int base = 0, pruning[8] = {1, 3, 1, 2, 0, 1, 30, 4};
    EXPECT_EQ(METIS41PARALLELVELDRIS_NodeND_ord(&graph.n, graph.xadj.data(), graph.adjncy.data(), &base, pruning,
                                                perm.data(), iperm.data(), 1, 50, 1.2f),
              0);
    EXPECT_TRUE(is_permutation(perm));
    EXPECT_EQ(perm.back(), 0);
}

TEST(Dissection, TellsOfItsStepsAsTheDebugBitsAsk) {
    using testing::MatchesRegex;
    const Lists graph = mesh(100, 100);
    const std::vector<int> order = dissect(graph, {4}).order;
    const auto printed = [&](int bits) {
        testing::internal::CaptureStdout();
        // The bits may add output but must not change the order.
        EXPECT_TRUE(dissect(graph, {4, 0, {1, 3, 1, 2, bits, 1, 0, 1}}).order == order);
        return testing::internal::GetCapturedStdout();
    };
    EXPECT_THAT(printed(1), MatchesRegex("\nTiming Information -+\n Multilevel: \t\t +[0-9.]+"
                                         "(\n[A-Za-z1-3 ]+: \t+ +[0-9]+[.][0-9]{3}){12}\n[*]{68}"));
    // The mesh has 2 * 100 * 99 edges, and each stands in the lists of both its ends: 39600
    // entries.
    EXPECT_THAT(printed(4), testing::StartsWith(" 10000   39600 [10000] [40 8]\n"));
    EXPECT_THAT(printed(16), MatchesRegex("(Initial Sep: [0-9]+\n)+"));
    EXPECT_EQ(printed(8 | 32), "");
}

TEST(Dissection, ReportsABadIndexAndALackOfMemory) {
    Lists graph = irregular(100, 100);
    constexpr int64_t plenty = 1'000'000'000;
    // The counter starts so high that it cannot run out; what it has lost after a full run is the
    // number of allocations to try below.
    allocations_before_failure = plenty;
    const std::vector<int> expected = dissect(graph, {4}).order;
    const int64_t allocations = plenty - allocations_before_failure;
    // How many blocks the threads need depends on timing, so a late failure may not be reached.
    for (int64_t k = 0; k < allocations; k += 1 + k / 10) {
        allocations_before_failure = k;
        const int error = dissect(graph, {4}).error;
        // A counter below 0 tells that the failure was reached, and just then error 1 is due.
        // Otherwise the run must succeed.
        EXPECT_EQ(error, allocations_before_failure < 0) << "allocation " << k;
    }
    allocations_before_failure = -1;
    // After all these failures the library has to work as before, with nothing left behind that
    // alters the order.
    EXPECT_TRUE(dissect(graph, {4}).order == expected);

    // The vertices count from 0, so n is the first index that is out of range.
    graph.adjncy[7] = graph.n;
    EXPECT_EQ(dissect(graph).error, 1);
}

// The names are looked up in the loaded libraries at run time; this shows that they are exported,
// without calling them.
TEST(Dissection, IsExportedInAllSpellings) {
    for (const char* name : {"METIS41PARALLELVELDRIS_NODEND_VELDRIS", "METIS41PARALLELVELDRIS_NODEND_veldris",
                             "METIS41PARALLELVELDRIS_NODEND_veldris_ord"})
        EXPECT_TRUE(dlsym(RTLD_DEFAULT, name)) << name;
    for (const char* ending : {"", "_", "__", "_ord", "_ord_", "_ord__"})
        EXPECT_TRUE(dlsym(RTLD_DEFAULT, ("metis41parallelveldris_nodend_veldris" + std::string(ending)).c_str()))
            << ending;
}

}  // namespace
