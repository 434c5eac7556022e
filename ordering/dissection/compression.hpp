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
    Array<int> dense;

    // Writes the caller's vertices that v stands for, and returns the place after them.
    int* expand(int v, int* out) const {
        for (int member = leader[v]; member >= 0; member = next_member[member]) *out++ = member;
        return out;
    }
};

// Vertices of more than `dense_degree` neighbours are dense.
Compression compress(const Graph& graph, bool merge, int dense_degree, Worker worker);

// Numbers the vertices as a breadth-first search meets them. Whatever the caller's numbering was, neighbours then lie
// close in memory, and the first and the last vertex of every subgraph far apart.
void number_by_levels(Compression& compression, Worker worker);

}  // namespace veldris::dissection
