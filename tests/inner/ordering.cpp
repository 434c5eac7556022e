// What no entry shows of the orderings: the table of domains, and the vertices that the minimum degree holds back.
#include "ordering/ordering.hpp"

#include <gmock/gmock.h>

#include "ordering/minimum_degree.hpp"
#include "support/graphs.hpp"

using namespace graphs;
using veldris::Ordering;
using veldris::OrderingMethod;
using veldris::OrderingOptions;
using veldris::Range;

namespace {

veldris::Graph graph_from(const Lists& lists) {
    return {{lists.xadj.begin(), lists.xadj.end()}, {lists.adjncy.begin(), lists.adjncy.end()}};
}

std::vector<int> pairs_of(std::span<const Range> ranges) {
    std::vector<int> pairs;
    for (const Range& range : ranges) pairs.insert(pairs.end(), {range.begin, range.end - 1});
    return pairs;
}

TEST(Domains, TakeTheFormThatTheOptionsAllow) {
    const Lists square = mesh(70, 60), small = mesh(30, 30), apart = cliques(600, 3), point = mesh(1, 1);
    const OrderingOptions two_level{.threads = 3, .domains = 8, .two_level = true};
    auto changed = [&](auto field, auto value) {
        OrderingOptions options = two_level;
        options.*field = value;
        return options;
    };
    const struct {
        const char* what;
        const Lists& graph;
        OrderingOptions options;
        int schur;
        size_t domains;
        int gaps;  // between the domains
        bool granted = false;
    } cases[] = {
        {"plain", square, {.domains = 8}, 0, 8, 3},
        {"rounded up", square, {.domains = 3}, 0, 4, 1},
        {"too many", square, {.metis = {1}, .domains = 1024}, 0, 16, 7},
        {"one", square, {}, 0, 1, 0},
        {"no separator", apart, {.domains = 2}, 0, 2, 0},
        {"one vertex", point, {.domains = 2}, 0, 0, 0},
        {"all Schur", small, {.domains = 2}, 900, 0, 0},
        {"two-level", square, two_level, 0, 8, 0, true},
        {"one part", square, changed(&OrderingOptions::domains, 1), 0, 1, 0, true},
        {"METIS", square, changed(&OrderingOptions::metis, std::array<int, 8>{1}), 0, 8, 0, true},
        {"too small for two levels", small, two_level, 0, 4, 1},
        {"Schur block", square, two_level, 20, 8, 3},
        {"AMD", square, changed(&OrderingOptions::method, OrderingMethod::approximate_minimum_degree), 0, 1, 0},
    };
    for (const auto& [what, graph, options, schur, domains, gaps, granted] : cases) {
        SCOPED_TRACE(what);
        const Ordering ordering = order(graph_from(graph), options, {{}, {}, schur});
        ASSERT_THAT(ordering.invp, testing::ElementsAreArray(inverse(ordering.perm)));
        ASSERT_EQ(ordering.domains.size(), domains);
        EXPECT_EQ(ordering.two_level, granted);
        EXPECT_TRUE(are_independent(graph, ordering.perm, pairs_of(ordering.domains)));

        int end = 0, gaps_seen = 0;
        for (const Range domain : ordering.domains) gaps_seen += domain.begin != std::exchange(end, domain.end);
        EXPECT_EQ(gaps_seen, gaps);
        EXPECT_LE(end, graph.n - std::max(schur, 1));
    }
}

TEST(MinimumDegree, OrdersHeldVerticesLastWhereverTheyLie) {
    veldris::MinimumDegree minimum_degree;
    for (const Lists& graph : {mesh(20, 20), random_graph(300, 200), random_graph(200, 900), cliques(6, 7, true)})
        for (int step : {1, 2, 7}) {
            std::vector<int> held, perm(graph.n, -1);
            for (int v = 0; v < graph.n; v += step) held.push_back(v);
            minimum_degree.order(graph_from(graph), perm, held);
            EXPECT_TRUE(is_permutation(perm));
            EXPECT_THAT(std::vector(perm.end() - std::ssize(held), perm.end()),
                        testing::UnorderedElementsAreArray(held));
        }
}

TEST(MinimumDegree, WorksTowardsTheHalo) {
    const Lists path = mesh(6, 1);
    std::vector<int> perm(5);
    veldris::MinimumDegree().order_piece(path.xadj, path.adjncy, 1, perm);
    EXPECT_EQ(perm, identity(5));
}

TEST(MinimumDegree, GivesUpWhereDegreesTakeTooLong) {
    const auto finishes = [](const Lists& graph) {
        std::vector<int> perm(graph.n);
        return veldris::MinimumDegree().order_piece(graph.xadj, graph.adjncy, 0, perm, 1e300);
    };
    EXPECT_TRUE(finishes(mesh(60, 60)));
    EXPECT_FALSE(finishes(random_graph(3000, 6000)));
}

}  // namespace
