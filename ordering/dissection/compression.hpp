// The graph that is dissected in place of the caller's. Vertices with the same neighbours, themselves included (the
// unknowns of one mesh point), become one. Dense vertices, which would be in the first separator anyway and tie all
// the others together until then, are left out.
#pragma once

#include "ordering/dissection/weighted_graph.hpp"
#include "ordering/graph.hpp"

namespace veldris::dissection {

struct Compression {
    WeightedGraph graph;
    Uncleared<int> leader;       // by vertex of `graph`: the lowest of the caller's vertices that it stands for
    Uncleared<int> next_member;  // by the caller's vertex: another of its group; negative at the end
    List<int> dense;
    int widest_level = 0;  // of the search that numbered the vertices

    // Writes the caller's vertices that v stands for, and returns the place after them.
    int* expand(int v, int* out) const {
        for (int member = leader[v]; member >= 0; member = next_member[member]) *out++ = member;
        return out;
    }
};

struct CompressionOptions {
    bool merge;
    int dense_degree;  // a vertex of more neighbours is dense
    int leaf_size;     // a graph of no more vertices keeps the caller's order
};

// Numbers the vertices as a breadth-first search meets them. Whatever the caller's numbering was, neighbours then lie
// close in memory, and the first and the last vertex of every subgraph far apart.
Compression compress(const Graph& graph, const CompressionOptions& options, Worker worker);

}  // namespace veldris::dissection
