// The graph that the orderings and the symbolic analysis work on.
#pragma once

#include <algorithm>
#include <span>

#include "common/failure.hpp"
#include "common/matrix.hpp"
#include "common/memory.hpp"

namespace veldris {

// Undirected, counted from 0: every edge stands at both its ends, once, and no vertex is its own neighbour.
struct Graph {
    Array<int> start{0};
    Array<int> adjacent;

    int size() const { return int(start.size()) - 1; }
    int degree(int v) const { return start[v + 1] - start[v]; }
    std::span<const int> neighbours(int v) const { return {adjacent.data() + start[v], size_t(degree(v))}; }
    int largest_degree() const {
        int largest = 0;
        for (int v = 0; v < size(); ++v) largest = std::max(largest, degree(v));
        return largest;
    }
};

// The graph of B + B', where row k of B is row row_order[k] of the pattern; without a row order B is the pattern.
// Each vertex lists its neighbours in ascending order. The pattern's rows may be in any order and repeat entries.
// Throws count_overflow if the neighbours do not fit 32 bits.
Graph graph_of(const Pattern& pattern, std::span<const int> row_order = {});

inline constexpr Failure bad_graph{Error::input, -1};

// The same for lists that nobody has checked. Throws bad_graph if an index is out of range.
Graph callers_graph(const Pattern& lists);

// The graph among some of the vertices; vertices[k] becomes vertex k.
Graph subgraph(const Graph& graph, std::span<const int> vertices);

}  // namespace veldris
