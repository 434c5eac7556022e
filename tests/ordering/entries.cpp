// The exported serial dissections and the domain decomposition.
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <veldris/ordering.h>

#include <bit>

#include "support/graphs.hpp"

using namespace graphs;
using testing::Each;
using testing::ElementsAre;

namespace {

using Options = std::array<int, 8>;

// One call with its arguments; in the end `order` and `pairs` hold the results counted from 0 and without marks.
struct Dissection {
    // The graph is borrowed, so it must outlive the object. Members are initialized in the order
    // of their declaration: `xadj` and `adjncy` need `graph` and `base`, and `ranges` needs
    // `domains`, so these must stay in front.
    const Lists& graph;
    int base, domains, nodes = 1;
    std::vector<int> xadj = shifted(graph.xadj, base), adjncy = shifted(graph.adjncy, base);
    std::vector<int> perm = std::vector<int>(graph.n), iperm = perm, marks = perm;
    // Two numbers for each domain, with the number of domains rounded up to a power of two: 3
    // asked for give room for 4, so 8 numbers.
    std::vector<int> ranges = std::vector<int>(2 * std::bit_ceil(unsigned(domains))), order{}, pairs{};
    // The error starts as -1, which neither call below takes for success, so a result that was
    // never written cannot pass.
    int count = 0, error = -1;

    Dissection& metis4(const Options& options = {}) {
        METIS41VELDRIS_NodeND_veldris_sep(&graph.n, xadj.data(), adjncy.data(), &base, options.data(), perm.data(),
                                          iperm.data(), &domains, ranges.data(), &count, &error, &nodes, marks.data());
        return error == 0 ? checked() : *this;
    }

    // The status is the return value, and 1 is success. `slot` is written after the base, so a
    // test can spoil option 17 too; the default arguments put back the -1 that is there already.
    // `marks` is not passed, so on a fresh object it stays zero and `checked` then accepts no
    // negative entry.
    Dissection& metis5(int slot = 0, int value = -1) {
        std::vector<int> options(40, -1);
        options[17] = base;
        options[slot] = value;
        error =
            METIS51VELDRIS_NodeND_veldris(&graph.n, xadj.data(), adjncy.data(), nullptr, options.data(), perm.data(),
                                          iperm.data(), &domains, ranges.data(), &count, nullptr, &nodes);
        return error == 1 ? checked() : *this;
    }

    // Turns the raw arrays into `order` and `pairs`. It appends to `order`, so one object can take
    // one successful call; a second would be compared with the results of the first.
    Dissection& checked() {
        for (int k = 0; k < graph.n; ++k) {
            order.push_back(std::abs(perm[k]) - base);
            EXPECT_EQ(std::abs(iperm.at(order[k])) - base, k);
            // A vertex marked -1 has its entries negated in both arrays, but just when counting
            // from 1, since zero has no sign. With base 1, perm[k] = -5 stands for vertex 4 and
            // needs marks[4] == -1.
            EXPECT_EQ(perm[k] < 0, base == 1 && marks[order[k]] == -1);
            EXPECT_EQ(iperm[k] < 0, perm[k] < 0);
        }
        pairs = shifted({ranges.begin(), ranges.begin() + 2 * count}, -base);
        EXPECT_TRUE(are_independent(graph, order, pairs));
        EXPECT_THAT(std::vector(ranges.begin() + 2 * count, ranges.end()), Each(-1));
        return *this;
    }
};

TEST(SerialDissection, FindsAsManyDomainsAsTheGraphAllows) {
    const struct {
        Lists graph;
        // The number found can differ from the number asked for in both directions: 3 become 4,
        // the next power of two, while 300 vertices without edges stay one domain and an empty
        // graph gives none.
        int domains, found;
    } cases[] = {{mesh(80, 70), 1, 1},   {mesh(80, 70), 3, 4},   {mesh(80, 70), 8, 8},
                 {mesh(15, 15), 4, 2},   {mesh(1, 1), 4, 1},     {Lists(0, {}), 4, 0},
                 {Lists(300, {}), 4, 1}, {cliques(1, 50), 2, 1}, {cliques(500, 6, true), 4, 4},
                 {cliques(700, 3), 2, 2}};
    for (const auto& [graph, domains, found] : cases)
        for (int base : {0, 1}) {
            SCOPED_TRACE(testing::Message() << "n " << graph.n << ", domains " << domains << ", base " << base);
            // The extra parentheses keep the macro from splitting its argument at the commas
            // inside the braces.
            EXPECT_EQ((Dissection{graph, base, domains}.metis4().count), found);
            Dissection metis5{graph, base, domains, 2};
            EXPECT_EQ(metis5.metis5().count, found);
            EXPECT_EQ(metis5.nodes, 1);
        }
}

TEST(SerialDissection, TellsOfItsStepsAsTheDebugBitsAsk) {
    const Lists graph = mesh(30, 30);
    for (const auto& [bit, text] :
         {std::pair{1, "Timing Information"}, {4, " 900 "}, {16, "Initial "}, {128, "Nvtxs"}}) {
        testing::internal::CaptureStdout();
        EXPECT_EQ((Dissection{graph, 0, 2}.metis4({1, 3, 1, 2, bit, 1, 0, 1}).error), 0);
        EXPECT_THAT(testing::internal::GetCapturedStdout(), testing::HasSubstr(text));
    }
}

TEST(SerialDissection, MarksTheSeparatorsBetweenTheNodes) {
    const Lists graph = mesh(80, 70);
    for (int nodes : {1, 2, 4})
        for (int base : {0, 1}) {
            // Divides the graph once into 8 domains and once into as many as there are nodes. The
            // marks of the first call must be 0 inside the ranges of the second and -1 elsewhere,
            // which holds only if both calls cut alike at the top.
            Dissection call{graph, base, 8, nodes}, by_node{graph, base, nodes};
            EXPECT_EQ(call.metis4().count, 8);
            EXPECT_EQ(call.nodes, nodes);
            std::vector<int> expected(graph.n, -1);
            by_node.metis4();
            for (int node = 0; node < nodes; ++node)
                for (int k = by_node.pairs[2 * node]; k <= by_node.pairs[2 * node + 1]; ++k)
                    expected[by_node.order[k]] = 0;
            EXPECT_EQ(call.marks, expected) << nodes << " nodes";
        }
}

TEST(SerialDissection, GivesUpTheNodesWhenDomainsAreMissing) {
    const Lists graph = mesh(20, 15);
    Dissection call{graph, 1, 8, 2};
    call.metis4();
    EXPECT_THAT((std::array{call.count, call.domains, call.nodes}), ElementsAre(2, 2, 1));
    EXPECT_THAT(call.marks, Each(0));
}

TEST(SerialDissection, SetsDenseVerticesAsideAndOrdersComponentsApart) {
    const Lists graph = mesh_with_hubs(40, 40, 2);
    Dissection pruned{graph, 1, 1};
    // The 200 in the seventh place makes the call set the two hubs aside. They are vertices 0 and
    // 1, so they end the order as -1 and -2, counted from 1 and marked, and the one range covers
    // the other 1598.
    EXPECT_THAT(pruned.metis4({1, 3, 1, 2, 0, 1, 200, 1}).pairs, ElementsAre(0, 1597));
    EXPECT_THAT(std::vector(pruned.perm.end() - 2, pruned.perm.end()), testing::UnorderedElementsAre(-1, -2));
    EXPECT_THAT((Dissection{graph, 1, 4}.metis4({1, 3, 1, 2, 0, 2, 0, 1}).pairs), ElementsAre(0, 1599));
}

TEST(SerialDissection, RefusesBadInputInSilenceAndMendsHalfEdges) {
    const Lists graph = mesh(30, 30);
    testing::internal::CaptureStdout();
    for (auto [slot, value] : {std::pair{2, 7}, {3, 0}, {4, 0}, {6, 0}, {12, 2}, {15, 0}, {17, 2}})
        EXPECT_EQ((Dissection{graph, 0, 2}.metis5(slot, value).error), -2) << "option " << slot;
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");

    Dissection call{graph, 1, 2};
    call.adjncy[5] = 901;
    EXPECT_EQ(call.metis4().error, 1);
    EXPECT_EQ(call.metis5().error, -2);
    // Now one neighbour is listed twice and another is gone, so an edge stands in one direction
    // only. The order must still be that of the intact graph.
    call.adjncy[5] = call.adjncy[6];
    EXPECT_EQ(call.metis4().order, (Dissection{graph, 1, 2}.metis4().order));
}

TEST(SerialDissection, ShowsTheTopOfItsTree) {
    const Lists graph = mesh(30, 20);
    const Options options{};
    const int base = 0;
    std::vector<int> perm(graph.n), iperm(graph.n);
    // The tree starts with its root in row 0, whose two parts are rows 1 and 2. A row holds the
    // first position of its first part, of its second part and of its separator, and then its last
    // position, inclusive.
    int info[7][4];
    ASSERT_EQ(METIS41VELDRIS_NodeND_partinf2(&graph.n, graph.xadj.data(), graph.adjncy.data(), &base, options.data(),
                                             perm.data(), iperm.data(), info[0], 2),
              0);
    EXPECT_EQ(iperm, inverse(perm));
    EXPECT_THAT((std::array{info[0][0], info[0][3]}), ElementsAre(0, graph.n - 1));
    for (int k = 0; k < 3; ++k)
        EXPECT_TRUE(are_independent(graph, perm, std::array{info[k][0], info[k][1] - 1, info[k][1], info[k][2] - 1}));
    EXPECT_THAT((std::array{info[1][0], info[1][3] + 1, info[2][0], info[2][3] + 1}),
                ElementsAre(0, info[0][1], info[0][1], info[0][2]));
    for (int k = 3; k < 7; ++k) EXPECT_THAT(info[k], Each(-1));  // parts of 140 vertices
}

TEST(SerialDissection, TakesLongIntegers) {
    const Lists graph = mesh(50, 40);
    Dissection expected{graph, 1, 4, 2};
    expected.metis4();
    const std::vector<int64_t> xadj(expected.xadj.begin(), expected.xadj.end());
    std::vector<int64_t> adjncy(expected.adjncy.begin(), expected.adjncy.end()), perm(graph.n), invp(graph.n),
        ranges(8);
    const int64_t n = graph.n, length = std::ssize(adjncy), domains = 4, capacity = 8, nodes = 2;
    int64_t options[5] = {1, 1, 1, 1, 1}, count, error;
    auto call = [&](int64_t mode) {
        return i8metis_(&n, &length, xadj.data(), adjncy.data(), options, perm.data(), invp.data(), &domains, &capacity,
                        ranges.data(), &count, &error, &mode, &nodes);
    };
    ASSERT_EQ(call(0), 0);
    EXPECT_THAT(perm, testing::ElementsAreArray(expected.perm));
    EXPECT_THAT(ranges, testing::ElementsAreArray(expected.ranges));
    EXPECT_THAT(options, Each(0));

    ASSERT_EQ(call(1), 0);
    EXPECT_EQ(count, 4);
    EXPECT_TRUE(
        are_independent(graph, shifted({perm.begin(), perm.end()}, -1), shifted({ranges.begin(), ranges.end()}, -1)));

    // The lower 32 bits still hold a valid vertex, so a plain cast to int would hide the fault.
    adjncy[0] += int64_t(1) << 32;
    EXPECT_EQ(call(0), 1);
}

TEST(SerialDissection, HasItsOtherSpellings) {
    for (std::string name :
         {"metis41veldris_nodend_veldris", "METIS41VELDRIS_NODEND_VELDRIS", "metis41veldris_nodend_partinf2",
          "METIS41VELDRIS_NODEND_PARTINF2", "metis51veldris_nodend_veldris"})
        for (const char* ending : {"", "_", "__"}) EXPECT_TRUE(dlsym(RTLD_DEFAULT, (name + ending).c_str())) << name;
}

TEST(Decomposition, KeepsThePartsApartWithASmallInterface) {
    const struct {
        Lists graph;
        int parts, largest_interface;
    } cases[] = {{mesh(60, 60), 4, 150}, {mesh_with_hubs(60, 60, 3), 4, 400},
                 {mesh(60, 60), 1, 0},   {mesh(3, 2), 50, 3},
                 {Lists(40, {}), 3, 0},  {cliques(1, 20), 4, 19}};
    testing::internal::CaptureStdout();
    for (const auto& [graph, parts, largest_interface] : cases) {
        SCOPED_TRACE(testing::Message() << "n " << graph.n << ", parts " << parts);
        std::vector<int> perm(graph.n), invp(graph.n), start(parts + 1), interiors;
        int cut, held_back;
        METIS41VELDRIS_ddecomp_(&graph.n, graph.xadj.data(), graph.adjncy.data(), &parts, perm.data(), invp.data(),
                                start.data(), &cut);
        EXPECT_EQ(invp, inverse(perm));
        // An empty part would give a range that ends before it begins, so it is left out. With 50
        // parts for 6 vertices this must happen.
        for (int p = 0; p < parts; ++p)
            if (start[p] < start[p + 1]) interiors.insert(interiors.end(), {start[p], start[p + 1] - 1});
        EXPECT_TRUE(are_independent(graph, perm, interiors));
        const int interface = graph.n - start[parts];
        // One end of each cut edge is enough to part the rest, so the interface never needs more
        // vertices than there are cut edges.
        EXPECT_LE(interface, std::min(cut, largest_interface));

        std::vector<int> from_one(graph.n);
        // The same through the other entry, with everything counted from 1. With a single part it
        // must leave the permutation alone, so the zeros remain.
        ixddecomp_(&parts, &graph.n, &held_back, shifted(graph.xadj, 1).data(), shifted(graph.adjncy, 1).data(),
                   from_one.data(), invp.data(), nullptr, &cut);
        EXPECT_EQ(held_back, parts > 1 ? interface + 2 : 0);
        EXPECT_EQ(from_one, parts > 1 ? shifted(perm, 1) : std::vector<int>(graph.n));
    }
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
}

}  // namespace
