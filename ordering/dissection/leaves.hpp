// The order inside the subgraphs that are not dissected further.
#pragma once

#include "ordering/dissection/dissection.hpp"
#include "ordering/dissection/weighted_graph.hpp"
#include "ordering/minimum_degree.hpp"

namespace veldris::dissection {

// Holds the work arrays of one thread.
class alignas(64) LeafOrderer {
public:
    // Rearranges some vertices of the graph. Their other neighbours, the halo, must be eliminated later.
    // Returns false, and leaves them as they were, if a minimum degree would cost the factorization more than
    // `most_work`.
    bool order(const WeightedGraph& graph, std::span<int> vertices, LeafOrder method, double most_work);

private:
    void extract(const WeightedGraph& graph, std::span<const int> vertices, bool with_halo);

    Uncleared<int> place_;  // by vertex of the graph; negative between calls
    Array<int> vertices_;   // of the leaf, then of its halo
    Graph leaf_;
    MinimumDegree minimum_degree_;
};

}  // namespace veldris::dissection
