// What the exported orderings share: the way from a caller's arrays to a Graph, and back.
#pragma once

#include "common/failure.hpp"
#include "ordering/hand_back.hpp"
#include "ordering/metis.hpp"

namespace veldris {

template <class Work>
bool fails(Work work) {
    try {
        work();
        return false;
    } catch (const std::bad_alloc&) {
    } catch (const Failure&) {
    }
    return true;
}

// A dissection as the exported entries show it.
struct MarkedDissection {
    Array<int> perm;
    Array<Range> domains;
    Array<int> marks;  // by vertex: -1 if it lies in no node's part, else 0
};

// Lowers `domains`, and `nodes` to 1, if several nodes cannot have the domains that are asked for.
MarkedDissection marked_dissection(const Graph& graph, const MetisOptions& options, int& domains, int& nodes);

// For callers that ask for the parallel dissection, which marks nothing.
MarkedDissection unmarked_dissection(const Graph& graph, int domains);

}  // namespace veldris
