// The orderings of a ZEPHVELD_smat.
#include <gmock/gmock.h>
#include <veldris/utility_ordering.h>

#include "support/graphs.hpp"

using namespace graphs;
using testing::Each;
using testing::ElementsAre;

namespace {

// A matrix with that graph, and room for the results.
struct Adapted {
    // The start values, -1 for positions and 7 for marks and table, show up in the checks if a
    // call leaves them unwritten.
    explicit Adapted(const Lists& graph, int type = 2, size_t table_length = 16)
        : problem(matrix_of(graph, type)), positions(graph.n, -1), marks(graph.n, 7), table(table_length, 7) {}

    harness::Problem problem;
    // The structures below point into these vectors, so the vectors have to be declared first. A
    // copy of an Adapted would still point into the original.
    std::vector<int> positions, marks, table, ia = shifted(problem.ia, -1), ja = shifted(problem.ja, -1);
    uint32_t n = problem.n;
    ZEPHVELD_smat a{n, n, uint32_t(ja.size()), problem.triangular(), 0, ia.data(), ja.data(), nullptr, nullptr};
    perm p{n, positions.data()}, ddist{uint32_t(table.size()), table.data()};
};

TEST(Adapters, BuildTheGraphInNewOrGivenArrays) {
    const Lists graph = random_graph(50, 90);
    for (auto [type, build] : {std::pair{2, &ZEPHVELD_smat_build_adjacency},
                               {11, ZEPHVELD_smat_build_adjacency},
                               {11, ZEPHVELD_smat_build_sym_adjacency}}) {
        const Adapted call(graph, type);
        std::vector<int> given(graph.n + 1, -1);
        // One array is given and the other is null. The call has to fill the first in place and
        // allocate the second, which the test then frees.
        pint *xadj = given.data(), *adjncy = nullptr;
        ASSERT_EQ(build(&call.a, &xadj, &adjncy), 1);
        ASSERT_EQ(given, graph.xadj);
        EXPECT_EQ(std::vector(adjncy, adjncy + given.back()), graph.adjncy);
        std::free(adjncy);
    }
}

TEST(Adapters, MinimumDegreesReturnPositions) {
    const Lists graph = mesh(50, 50);
    // Fixing the last argument gives the same signature as the others. The plus sign below turns
    // the lambda into a function pointer, so that the list has one type.
    auto constrained = [](const ZEPHVELD_smat* a, perm* p) { return ZEPHVELD_smat_reordering_gepcmd(a, p, 4); };
    for (auto reorder : {ZEPHVELD_smat_reordering_amd, ZEPHVELD_smat_reordering_gepmmd, +constrained}) {
        Adapted call(graph);
        ASSERT_EQ(reorder(&call.a, &call.p), 1);
        ASSERT_TRUE(is_permutation(call.positions));
        EXPECT_LT(factor_entries(graph, inverse(call.positions)), 45000);  // the band has 125,000
        // Indices count from 0, so n is one too large. The call has to refuse it by returning 0.
        call.ja.back() = graph.n;
        EXPECT_EQ(reorder(&call.a, &call.p), 0);
    }
    // Without edges all degrees are equal, and the vertices come out in reverse order.
    Adapted diagonal(Lists(4, {}));
    ZEPHVELD_smat_reordering_gepmmd(&diagonal.a, &diagonal.p);
    EXPECT_THAT(diagonal.positions, ElementsAre(3, 2, 1, 0));
}

TEST(Adapters, DissectionsReturnDomainsAndMarks) {
    const auto metis4 = ZEPHVELD_smat_reordering_metis_ddist, metis5 = smat_reordering_metis51_ddist;
    const struct {
        decltype(metis4) reorder;
        int parallel, nodes, room, found, nodes_kept;
        bool marks;
    } cases[] = {{metis4, 0, 1, 8, 8, 1, false},
                 {metis4, 0, 2, 8, 8, 2, true},
                 {metis4, 1, 2, 8, 8, 2, false},
                 {metis4, 0, 1, 5, 4, 1, false},
                 {metis5, 1, 2, 8, 8, 1, false}};
    const Lists graph = mesh(70, 60), tiny = mesh(4, 2);
    for (auto [reorder, parallel, nodes, room, found, nodes_kept, marks] : cases) {
        SCOPED_TRACE(testing::Message() << "parallel " << parallel << ", nodes " << nodes << ", room " << room);
        // Each domain takes two entries of the table, hence twice the room. With room for 5 of the
        // 8 domains asked for, 4 are found.
        Adapted call(graph, 2, 2 * room);
        ASSERT_EQ(reorder(&call.a, &call.p, 8, &call.ddist, parallel, &nodes, call.marks.data()), 1);
        ASSERT_EQ(int(call.ddist.n), 2 * found);
        // The call may change the number of nodes: the metis51 ordering sets 2 back to 1.
        EXPECT_EQ(nodes, nodes_kept);
        const std::vector<int> order = inverse(call.positions);
        EXPECT_TRUE(are_independent(graph, order, std::span(call.table).first(call.ddist.n)));
        // The last vertex in the order gets the mark -1 only with two nodes and without
        // `parallel`. The first one has 0 in each case.
        EXPECT_EQ(call.marks[order.back()], marks ? -1 : 0);
        EXPECT_EQ(call.marks[order.front()], 0);

        // Eight vertices are too few to dissect. They keep their order as one domain from 0 to 7,
        // the second pair is the empty 8, 8, and ddist.n is 1 instead of twice the number of
        // domains.
        Adapted small(tiny, 2, 4);
        ASSERT_EQ(reorder(&small.a, &small.p, 2, &small.ddist, parallel, &nodes, small.marks.data()), 1);
        EXPECT_EQ(small.positions, identity(8));
        EXPECT_THAT(small.table, ElementsAre(0, 7, 8, 8));
        EXPECT_EQ(small.ddist.n, 1u);
        EXPECT_THAT(small.marks, Each(0));
    }
}

TEST(Adapters, BrokenContractsStopTheProcess) {
    // This style runs the test program anew for each death test instead of only forking, which
    // matters once other threads exist.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // The table length of 3 serves both checks: as a permutation it does not match the 16
    // vertices, and as a table of pairs it is odd.
    Adapted call(mesh(4, 4), 2, 3);
    int nodes = 1;
    EXPECT_DEATH(ZEPHVELD_smat_reordering_gepmmd(&call.a, &call.ddist), "perm->n == A->m");
    EXPECT_DEATH(smat_reordering_metis51_ddist(&call.a, &call.p, 1, &call.ddist, 0, &nodes, nullptr), "ddist->n & 1");
}

}  // namespace
