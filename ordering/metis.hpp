// All calls of METIS. It draws from the C library's rand(), reseeds it, replaces signal handlers, prints when an
// argument displeases it and ends the process when memory runs out; the functions here keep that from the program
// around. Threads may call them at once and take turns. What cannot be helped: a thread of the caller that calls rand()
// while METIS runs draws from METIS's stream, and so changes the ordering (which stays valid).
#pragma once

#include <array>
#include <span>

#include "ordering/graph.hpp"
#include "ordering/ordering.hpp"

namespace veldris {

// METIS 5's option array; -1 asks for the default.
using MetisOptions = std::array<int, 40>;

MetisOptions default_metis_options();
// The defaults, with pruning if a vertex has an eighth of all vertices as neighbours.
MetisOptions metis_options_for(const Graph& graph);
// From the eight words of METIS 4: given?, matching, first separator, refinement, debug level, flags (1 compress,
// 2 order components apart), prune factor, separators tried. A word out of range asks for the default.
MetisOptions metis_options_from(std::span<const int, 8> words);
// Whether METIS accepts them for an ordering.
bool are_valid(const MetisOptions& options);

// A nested dissection with the upper part of its tree, down to parts of about 200 vertices.
struct SeparatorTree {
    // A part lies at the positions | left half | right half | separator |.
    struct Split {
        int left = -1, right = -1, separator = -1, end = -1;  // where each begins; -1: the part was not split
    };

    Array<int> perm;      // perm[k] is the vertex placed k-th
    int pruned = 0;       // dense vertices that were set aside: they come last and belong to no part
    Array<Split> splits;  // the halves of part k are the parts 2k + 1 and 2k + 2

    // The parts that remain when the top levels of separators are taken out, as many as give at least `wanted` parts if
    // all are there. Ascending, none empty.
    Array<Range> parts(int wanted) const;
};

// The options must be valid; their numbering is ignored. Throws ordering_failed or OutOfMemory.
SeparatorTree dissect_with_metis(const Graph& graph, const MetisOptions& options);

struct GraphPartition {
    Array<int> part;  // by vertex, from 0
    int cut = 0;      // edges between two parts
};

// Parts of about equal size with few edges between them. Some may be empty. Throws ordering_failed or OutOfMemory.
GraphPartition partition_with_metis(const Graph& graph, int parts);

}  // namespace veldris
