// Fill-reducing orderings: a graph goes in, the order of elimination comes out.
#pragma once

#include <array>
#include <span>

#include "ordering/graph.hpp"

namespace veldris {

enum class OrderingMethod {
    minimum_degree = 0,
    constrained_minimum_degree = 1,
    nested_dissection = 2,
    nested_dissection_metis5 = 3,
    approximate_minimum_degree = 4,
};

struct OrderingOptions {
    OrderingMethod method = OrderingMethod::nested_dissection;
    int parallel_dissection = 0;  // iparam(28)
    std::array<int, 8> metis{};   // iparam(55) to iparam(62)
    int threads = 1;
    int domains = 1;  // wanted; fewer may be found
};

// What the caller fixes. Vertices are placed in three runs: unmarked, marked, Schur block.
struct OrderingConstraints {
    std::span<const int> given;  // the caller's own order, counted from 0: given[k] is placed k-th
    std::span<const int> marks;  // by vertex; not 0: placed last
    int schur = 0;               // so many of the last vertices stay last, in their natural order
};

struct Range {
    int first, last;  // positions, inclusive
};

struct Ordering {
    Array<int> perm, invp;  // perm[k] is the vertex placed k-th; invp is its inverse
    Array<Range> domains;   // from position 0, no gap, none empty, no edge between two; the rest is separator
    int trailing = 0;       // marked and Schur vertices at the end
};

// Throws ordering_failed or OutOfMemory.
Ordering order(const Graph& graph, const OrderingOptions& options, const OrderingConstraints& constraints = {});

}  // namespace veldris
