// AMD from SuiteSparse: approximate degrees, which make it many times as fast as MinimumDegree where the vertices have
// many neighbours.
#pragma once

#include <span>

#include "ordering/graph.hpp"

namespace veldris {

// perm[k] becomes the vertex placed k-th. Returns about the factorization's work, the sum of the squared lengths of the
// factor's columns; never much less. Throws ordering_failed or OutOfMemory.
double approximate_minimum_degree(const Graph& graph, std::span<int> perm);

}  // namespace veldris
