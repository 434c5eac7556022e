// One step of coarsening: neighbours are matched in pairs, and each pair becomes a vertex.
#pragma once

#include "ordering/dissection/weighted_graph.hpp"

namespace veldris::dissection {

struct Coarsening {
    WeightedGraph graph;
    Uncleared<int> vertex_of;  // by fine vertex
};

// No pair weighs more than `heaviest`. Other seeds give other pairs.
Coarsening coarsen(const WeightedGraph& fine, int heaviest, uint32_t seed, Worker worker);

}  // namespace veldris::dissection
