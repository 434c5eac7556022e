// The orderings of a graph: dissection, minimum degree, partitions, level structures.
#include <omp.h>

#include <thread>

#include "matrices.hpp"

namespace zeph_test {
namespace {

using graphs::Lists;

// Gives every method a new permutation of the right length and returns the entries as a plain
// list, so orders from different methods can be compared after the perm is freed.
Integers order_of(const smat* a, smat_ordering_function method) {
    const Own p = perm_new(a->m);
    method(a, p);
    return entries(p);
}

// The temporary for the ranges lives until the end of the full expression, so it outlasts the
// call. Its content is dropped here.
void with_domains(const smat* a, perm* p) { smat_reordering_metis_ddist(a, p, Own(perm_new(8))); }

void by_parts(const smat* a, perm* p) {
    // Three parts need four bounds, as part c runs from starts[c] to starts[c + 1].
    int32_t starts[4];
    smat_reordering_metis_PartGraphKway(a, p, 3, starts);
}

// The vertices are renamed by a shuffle, so that a method cannot owe a good result to the row by
// row numbering of the mesh.
Lists shuffled_mesh(int side) {
    const Integers number = Random(1).shuffle(side * side);
    graphs::Edges edges = graphs::mesh_edges(side, side);
    for (auto& edge : edges) edge = {number[edge.first], number[edge.second]};
    return {side * side, edges};
}

TEST(GraphOrders, OddGraphsGetAPermutation) {
    graphs::Edges star;
    for (int v = 0; v < 200'000; ++v) star.push_back({7, v});
    // No vertex, one vertex, 500 vertices without an edge, a graph in separate pieces, and a star
    // whose hub 7 touches all the others. The star also contains the pair {7, 7}.
    const Lists cases[] = {{0, {}}, {1, {}}, {500, {}}, graphs::cliques(100, 5), {200'000, star}};
    for (const Lists& graph : cases)
        for (auto method : {smat_reordering_metis, smat_reordering_amd, smat_reordering_rcm, with_domains, by_parts})
            EXPECT_TRUE(graphs::is_permutation(order_of(as_pattern(graph), method))) << graph.n;
}

TEST(GraphOrders, AMeshGetsLittleFillOrANarrowBand) {
    const Lists mesh = shuffled_mesh(60);
    for (int type : {2, 11}) {
        const Own a = as_smat(graphs::matrix_of(mesh, type));
        for (auto method : {smat_reordering_metis, smat_reordering_amd})
            EXPECT_LT(graphs::factor_entries(mesh, graphs::inverse(order_of(a, method))), 80'000);
        // The permutation gives the new place of each old vertex, so it can be indexed by v
        // directly. The methods above needed the inverse, the list of vertices in their new order.
        const Integers position = order_of(a, smat_reordering_rcm);
        // Neighbours appear in both lists, so the signed difference bounds the distance in both
        // directions. Numbered row by row, a mesh of side 60 has vertical neighbours 60 apart, so
        // 62 leaves little slack.
        for (int v = 0; v < mesh.n; ++v)
            for (int w : mesh.neighbours(v)) ASSERT_LE(position[v] - position[w], 62);
    }
}

TEST(GraphOrders, DomainsAreIndependentAndFitTheirArray) {
    const Lists mesh = shuffled_mesh(60);
    const Own a = as_pattern(mesh);
    // The length offered and the length used. The call lowers ranges->n to what it filled: 6
    // offered entries become 4, and 1000 become 32 on this mesh. The lengths are even because the
    // method requires it.
    for (auto [length, found] : {std::pair{0, 0}, {2, 2}, {6, 4}, {8, 8}, {1000, 32}}) {
        const Own p = perm_new(mesh.n), ranges = perm_new(length);
        smat_reordering_metis_ddist(a, p, ranges);
        EXPECT_EQ(int(ranges->n), found);
        EXPECT_TRUE(graphs::are_independent(mesh, graphs::inverse(entries(p)), entries(ranges)));
    }
}

TEST(GraphOrders, PartsAreListedNewToOld) {
    const Lists mesh = shuffled_mesh(20);
    const Own p = perm_new(mesh.n);
    Integers starts(5), part(mesh.n);
    const std::string log = log_of([&] { smat_reordering_metis_PartGraphKway(as_pattern(mesh), p, 4, starts.data()); });
    for (int c = 0; c < 4; ++c) {
        // 400 vertices in 4 parts make 100 each, so the bounds should lie near 100, 200, 300 and
        // 400.
        EXPECT_NEAR(starts[c + 1], 100 * (c + 1), 10);
        EXPECT_TRUE(std::is_sorted(p->p + starts[c], p->p + starts[c + 1]));
        // Here p->p[k] is the old vertex at the new place k, the reverse of what the other
        // orderings return, so part ends up indexed by old numbers.
        for (int k = starts[c]; k < starts[c + 1]; ++k) part[p->p[k]] = c;
    }
    int cut = 0;
    // An edge is seen from both of its ends, and the comparison is true from one of them at most,
    // so each cut edge counts once.
    for (int v = 0; v < mesh.n; ++v)
        for (int w : mesh.neighbours(v)) cut += part[v] < part[w];
    // The words on both sides pin the whole number: a cut of 12 would not match a log that says
    // 120.
    EXPECT_THAT(log, HasSubstr("edge cut " + std::to_string(cut) + " edgecut"));
}

TEST(GraphOrders, ThreadsDoNotChangeTheOrder) {
    const Own a = as_pattern(shuffled_mesh(200));
    for (auto method : {smat_reordering_metis, smat_reordering_amd}) {
        Integers orders[3];
        std::vector<std::jthread> callers;
        // k is captured by value because the loop changes it while the threads run. Each thread
        // writes its own element of orders and they share the matrix a.
        for (int k = 0; k < 3; ++k)
            callers.emplace_back([&, k] {
                // The setting belongs to the calling thread, so the three callers ask for 1, 3 and
                // 5 threads without disturbing each other.
                omp_set_num_threads(1 + 2 * k);
                orders[k] = order_of(a, method);
            });
        // Destroying a jthread joins it, so all the orders are complete before they are compared.
        callers.clear();
        EXPECT_TRUE(orders[0] == orders[1] && orders[0] == orders[2]);
    }
}

TEST(GraphOrders, AdjacencyIsSymmetricWithoutTheDiagonal) {
    const Own a = matrix({{1, 0, 1, 0}, {1, 0, 0, 0}, {1, 0, 1, 0}, {0, 0, 0, 0}});
    // xadj points to an array of the caller that is filled in place, while adjncy starts as null
    // and receives an array that the caller must free.
    int32_t given[5], *xadj = given, *adjncy = nullptr;
    EXPECT_EQ(log_of([&] { EXPECT_EQ(smat_build_adjacency(a, &xadj, &adjncy), 2u); }),
              "WARNING: Matrix has 2 missing diagonal elements.\n");
    // Vertex 0 has the neighbours 1 and 2. The entry (1, 0) has no mirror image in the matrix, yet
    // the edge is listed at both ends. Vertex 3 has an empty list.
    EXPECT_THAT(given, ElementsAre(0, 2, 3, 4, 4));
    EXPECT_THAT(Integers(adjncy, adjncy + 4), ElementsAre(1, 2, 0, 0));
    std::free(adjncy);
}

// The path 1 to 5, a triangle of 3, 6 and 7, and 8 alone.
TEST(LevelStructures, FollowTheirRules) {
    const Lists graph(8, {{0, 1}, {1, 2}, {2, 3}, {3, 4}, {2, 5}, {2, 6}, {5, 6}});
    // The routines count from 1. They get xadj as writable memory, so an untouched copy is kept in
    // given for the check at the end.
    const Integers given = graphs::shifted(graph.xadj, 1), lists = graphs::shifted(graph.adjncy, 1), ones(8, 1);
    const int32_t n = 8, *adjncy = lists.data();
    Integers xadj = given, mask = ones, xls(9), ls(8), out(8);
    int32_t root = 3, count = 0;

    rootlsveldris_(&root, xadj.data(), adjncy, mask.data(), &count, xls.data(), ls.data());
    // From root 3 the levels are {3}, {2, 4, 6, 7} and {1, 5}. Vertex 8 is out of reach, so the
    // last place of ls keeps its 0.
    EXPECT_THAT(Integers(xls.begin(), xls.begin() + count + 1), ElementsAre(1, 2, 6, 8));
    EXPECT_THAT(ls, ElementsAre(3, 2, 4, 6, 7, 1, 5, 0));
    fnrootveldris_(&root, xadj.data(), adjncy, mask.data(), &count, xls.data(), ls.data());
    // The search moves from 3 to the end 5, where the levels are 5, 4, 3, then 2, 6, 7, then 1,
    // which makes five.
    EXPECT_THAT((Integers{root, count}), ElementsAre(5, 5));
    EXPECT_EQ(mask, ones);

    // Hiding vertex 2 cuts off vertex 1. The component of 5 is then 3 to 7, and vertex 3 has
    // degree 3 instead of 4.
    mask[1] = 0;
    degreeveldris_(&root, xadj.data(), adjncy, mask.data(), out.data(), &count, ls.data());
    EXPECT_THAT(out, ElementsAre(0, 0, 3, 2, 1, 2, 2, 0));
    root = 6;
    rcmveldris_(&root, xadj.data(), adjncy, mask.data(), out.data(), &count, xls.data());
    // From 6 the neighbour 7 comes before 3, because its degree is smaller, then follow 4 and 5.
    // The result is that order reversed. Numbered vertices lose their mask, so 1 and 8 keep
    // theirs.
    EXPECT_THAT(Integers(out.begin(), out.begin() + count), ElementsAre(5, 4, 3, 7, 6));
    EXPECT_THAT(mask, ElementsAre(1, 0, 0, 0, 0, 0, 0, 1));

    mask = ones;
    fndsepveldris_(&root, xadj.data(), adjncy, mask.data(), &count, out.data(), xls.data(), ls.data());
    // Whichever end of the path the search settles on, vertex 3 alone forms the middle one of five
    // levels.
    EXPECT_THAT(Integers(out.begin(), out.begin() + count), ElementsAre(3));
    // The mask is not refilled before this call or the next, so both must prepare it themselves to
    // cover all 8 vertices.
    genrcmveldris_(&n, xadj.data(), adjncy, out.data(), mask.data(), xls.data());
    EXPECT_THAT(out, ElementsAre(1, 7, 6, 2, 3, 4, 5, 8));
    genndveldris_(&n, xadj.data(), adjncy, mask.data(), out.data(), xls.data(), ls.data());
    // The separator 3, found first, is numbered last.
    EXPECT_THAT(out, ElementsAre(8, 7, 6, 5, 4, 2, 1, 3));
    EXPECT_EQ(xadj, given);
}

}  // namespace
}  // namespace zeph_test
