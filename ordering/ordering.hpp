// Fill-reducing orderings: a graph goes in, the order of elimination comes out.
#pragma once

#include <array>
#include <bit>
#include <span>

#include "common/range.hpp"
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
    int domains = 1;         // wanted; fewer may be found. With one level the tree does not depend on it.
    bool two_level = false;  // wanted; granted if a nested dissection finds just so many domains
};

// What the caller fixes. Vertices are placed in three runs: unmarked, marked, Schur block.
struct OrderingConstraints {
    std::span<const int> given;  // the caller's own order, counted from 0: given[k] is placed k-th
    std::span<const int> marks;  // by vertex; not 0: placed last
    int schur = 0;               // so many of the last vertices stay last, in their natural order
};

// A power of two. More domains than one for 200 vertices would turn most of the graph into separators.
inline int most_domains(int vertices) { return int(std::bit_floor(unsigned(std::max(1, vertices / 200)))); }

// Domains are stretches of the order with no edge between two of them; all else is separator. With D for a domain, s
// and S for separators and T for the trailing vertices:
//
//     plain       D D s D D s S T     at least one position follows the last domain
//     two-level   D D D D s s S       likewise
//
// Only a nested dissection without marks finds several domains. Otherwise there is one, of all but the last position
// and the trailing ones, or none if that leaves nothing.
struct Ordering {
    Array<int> perm, invp;   // perm[k] is the vertex placed k-th; invp is its inverse
    Array<Range> domains;    // ascending, none empty
    int trailing = 0;        // marked and Schur vertices at the end
    bool two_level = false;  // the form
};

// Throws ordering_failed or OutOfMemory.
Ordering order(const Graph& graph, const OrderingOptions& options, const OrderingConstraints& constraints = {});

}  // namespace veldris
