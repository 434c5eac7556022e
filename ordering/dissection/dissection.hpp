// The library's own nested dissection. It keeps no state, takes no lock of the process and draws no random numbers:
// a graph gets the same order in every run, whatever the numbers of threads and of domains.
//
//     compression   equal vertices merged, dense ones set aside
//     hierarchy     the first coarse graphs (coarsening), made once and inherited by all subgraphs
//     bisection     the search for the separator of one subgraph (separator, minimum_cut)
//     leaves        the order inside the subgraphs that are not dissected
//     team, pool    who does what, and in which memory
//     trace         what is printed on request
#pragma once

#include "ordering/ordering.hpp"

namespace veldris {

enum class LeafOrder { minimum_degree, approximate_minimum_degree, reverse_cuthill_mckee };

inline constexpr int most_dissection_domains = 128;

struct DissectionOptions {
    int threads = 1;
    int domains = 1;  // rounded up to a power of two; but at most 128, and at most one for 200 vertices
    bool compress = true;
    double dense_factor = 0;   // vertices above so many times the mean degree come last; 0: the graph decides
    int leaf_size = 200;       // a subgraph of no more vertices is not dissected
    bool thin_leaves = false;  // nor is a larger one for which minimum degree is enough
    bool all_domains = false;  // unless it is to hold several domains
    bool with_rival = false;   // where separators may be bad, an approximate minimum degree may be the result instead
    LeafOrder leaf_order = LeafOrder::minimum_degree;
    double imbalance =
        1.3;         // the heavier side over the mean of both; more is allowed only for a much lighter separator
    int trials = 1;  // for each separator, at least
    int trace = 0;   // the bits of trace.hpp
};

// What the solvers order with, unless a caller sets options of its own.
inline DissectionOptions usual_dissection(int threads, int domains) {
    return {.threads = threads, .domains = domains, .leaf_size = 120, .thin_leaves = true};
}

struct Dissection {
    Array<int> perm;       // perm[k] is the vertex placed k-th; a subgraph lies at | left | right | separator |
    Array<Range> domains;  // what the top separators leave: ascending, none empty, no edge between two
};

// Throws OutOfMemory.
Dissection dissect(const Graph& graph, const DissectionOptions& options);

}  // namespace veldris
