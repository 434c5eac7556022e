/*
 * Builds a stack of ever coarser graphs and cuts from it the part that belongs to a subgraph. The
 * cutting does no new matching: layer by layer it takes the members' subgraph and sums their
 * weights into the coarse vertices. Those that receive weight are the members of the next layer.
 */
#include "ordering/dissection/hierarchy.hpp"

#include "ordering/dissection/coarsening.hpp"

namespace veldris::dissection {

namespace {

constexpr int coarse_layers = 3;
constexpr int smallest_layer = 40;       // vertices
constexpr double least_shrinking = 0.8;  // a layer that keeps more of the vertices is not worth having
constexpr int heaviest_in_means = 8;     // the weight of a coarse vertex, in mean weights of the finer layer

// Refinement does as well on every other graph as on all, so a layer is two matchings away from the last.
Coarsening coarsen_twice(const WeightedGraph& fine, uint32_t seed, Worker worker) {
    // The bound is taken from the finer graph and serves both matchings: 100 vertices of total
    // weight 1000 have mean 10, so it is 80. The product needs 64 bits.
    const int heaviest =
        std::min<int64_t>(fine.total_weight, int64_t(heaviest_in_means) * fine.total_weight / fine.size);
    worker.team.trace().coarse_graph(fine, smallest_layer, heaviest);
    Coarsening once = coarsen(fine, heaviest, scramble(seed, 0), worker);
    worker.team.trace().coarse_graph(once.graph, smallest_layer, heaviest);
    Coarsening twice = coarsen(once.graph, heaviest, scramble(seed, 1), worker);
    // Joins both maps in place, so that a fine vertex leads straight into the second graph.
    for_pieces(worker, fine.size, [&](int, int begin, int end, Worker) {
        for (int v = begin; v < end; ++v) once.vertex_of[v] = twice.vertex_of[once.vertex_of[v]];
    });
    return {std::move(twice.graph), std::move(once.vertex_of)};
}

}  // namespace

Hierarchy hierarchy_of(WeightedGraph graph, Worker worker) {
    Hierarchy hierarchy;
    hierarchy.push_back({std::move(graph), {}});
    for (int layer = 0; layer < coarse_layers && hierarchy.back().graph.size > smallest_layer; ++layer) {
        Layer& fine = hierarchy.back();
        Coarsening coarse = coarsen_twice(fine.graph, layer, worker);
        // This test precedes the link, so the last layer's map stays empty. From 1000 vertices,
        // 700 make a new layer, but 850 end the hierarchy.
        if (coarse.graph.size < smallest_layer || coarse.graph.size > least_shrinking * fine.graph.size) break;
        fine.coarse_vertex = std::move(coarse.vertex_of);
        hierarchy.push_back({std::move(coarse.graph), {}});
    }
    return hierarchy;
}

Hierarchy share_of(const Hierarchy& hierarchy, std::span<const int> members, Worker worker) {
    Hierarchy share;
    share.reserve(hierarchy.size());
    const Uncleared<int> place(hierarchy.front().graph.size, -1);  // of a layer's vertices among the members
    for (size_t k = 0; k < members.size(); ++k) place[members[k]] = int(k);
    Uncleared<int> coarse_members, coarse_weight;
    for (size_t depth = 0;; ++depth) {
        const Layer& layer = hierarchy[depth];
        const int* weight = depth == 0 ? layer.graph.weight.data() : coarse_weight.data();
        share.push_back(
            {subgraph(layer.graph, weight, layer.graph.strength.data(), members, place.data(), worker), {}});
        if (depth + 1 == hierarchy.size()) return share;

        Layer& own = share.back();
        const int coarse_size = hierarchy[depth + 1].graph.size;
        own.coarse_vertex = Uncleared<int>(own.graph.size);
        coarse_weight = Uncleared<int>(coarse_size, 0);
        for (int k = 0; k < own.graph.size; ++k)
            coarse_weight[own.coarse_vertex[k] = layer.coarse_vertex[members[k]]] += own.graph.weight[k];
        // The old list must last until here, because from the second round on `members` points
        // into it.
        coarse_members = Uncleared<int>(coarse_size);
        int count = 0;
        for (int c = 0; c < coarse_size; ++c) {
            coarse_members[count] = c;
            // OR with -1 gives -1, so coarse vertices without weight here drop out. Weights 5, 0,
            // 2 give places 0, -1, 1 and members 0, 2.
            place[c] = count | -int(coarse_weight[c] == 0);
            count += coarse_weight[c] != 0;
        }
        if (count < smallest_layer) return share;
        // Turns numbers of the inherited coarse layer into those of the share's own next layer.
        for (int k = 0; k < own.graph.size; ++k) own.coarse_vertex[k] = place[own.coarse_vertex[k]];
        members = {coarse_members.data(), size_t(count)};
    }
}

}  // namespace veldris::dissection
