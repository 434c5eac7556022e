// Domain decomposition: a partition of the graph, and an interface of vertices that keeps its parts apart.
#pragma once

#include <span>

#include "ordering/graph.hpp"

namespace veldris {

struct Decomposition {
    Array<int> perm;            // the interior of each part, then the interface of each part; each of them ascending
    Array<int> interior_start;  // by part, where its interior begins in perm; one more for the interface
    int cut = 0;                // edges between two parts

    std::span<const int> interface() const { return std::span(perm).subspan(interior_start.back()); }
};

// No edge joins the interiors of two parts. Throws ordering_failed or OutOfMemory.
Decomposition decompose(const Graph& graph, int parts);

}  // namespace veldris
