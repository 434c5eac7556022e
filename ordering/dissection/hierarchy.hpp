// A graph with its first coarse versions. They are the larger part of the work of a multilevel bisection, so they are
// made once, for the whole graph, and every subgraph inherits its share of them. A coarse vertex that a separator cuts
// goes to both sides, each time with the weight that lies there. It keeps all its edges, so a coarse graph may have a
// few too many; its separators still separate the finer graph.
#pragma once

#include "ordering/dissection/weighted_graph.hpp"

namespace veldris::dissection {

struct Layer {
    WeightedGraph graph;
    Uncleared<int> coarse_vertex;  // in the next layer, if there is one
};

using Hierarchy = List<Layer>;  // finest first

Hierarchy hierarchy_of(WeightedGraph graph, Worker worker);

// The hierarchy of the subgraph whose vertex k is members[k].
Hierarchy share_of(const Hierarchy& hierarchy, std::span<const int> members, Worker worker);

}  // namespace veldris::dissection
