#include "ordering/ordering.hpp"

#include <amd.h>
#include <metis.h>

#include <algorithm>
#include <numeric>

#include "common/failure.hpp"

namespace veldris {

Ordering order(const Graph& graph, const OrderingOptions& options, const OrderingConstraints& constraints) {
    int n = graph.size();
    Ordering ordering{Array<int>(n), Array<int>(n), {}, 0};
    Array<int>& perm = ordering.perm;
    if (!constraints.given.empty()) {
        std::ranges::copy(constraints.given, perm.begin());
    } else if (graph.adjacent.empty()) {
        std::iota(perm.begin(), perm.end(), 0);
    } else if (options.method == OrderingMethod::approximate_minimum_degree) {
        if (amd_order(n, graph.start.data(), graph.adjacent.data(), perm.data(), nullptr, nullptr) < AMD_OK)
            throw ordering_failed;
    } else {
        Graph copy = graph;
        if (METIS_NodeND(&n, copy.start.data(), copy.adjacent.data(), nullptr, nullptr, perm.data(),
                         ordering.invp.data()) != METIS_OK)
            throw ordering_failed;
    }
    const int leading = n - constraints.schur;
    const auto schur = std::stable_partition(perm.begin(), perm.end(), [&](int v) { return v < leading; });
    std::iota(schur, perm.end(), leading);
    const auto marked = std::stable_partition(
        perm.begin(), schur, [&](int v) { return constraints.marks.empty() || constraints.marks[v] == 0; });
    ordering.trailing = int(perm.end() - marked);
    for (int k = 0; k < n; ++k) ordering.invp[perm[k]] = k;
    return ordering;
}

}  // namespace veldris
