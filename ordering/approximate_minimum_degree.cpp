#include "ordering/approximate_minimum_degree.hpp"

#include <amd.h>

#include <algorithm>
#include <numeric>

namespace veldris {

double approximate_minimum_degree(const Graph& graph, std::span<int> perm) {
    if (graph.adjacent.empty()) {
        std::iota(perm.begin(), perm.end(), 0);
        return double(perm.size());
    }
    double info[AMD_INFO];
    const int status = amd_order(graph.size(), graph.start.data(), graph.adjacent.data(), perm.data(), nullptr, info);
    if (status == AMD_OUT_OF_MEMORY) throw OutOfMemory((graph.adjacent.size() * 6 / 5 + 9 * perm.size()) * sizeof(int));
    if (status < AMD_OK) throw ordering_failed;
    Ledger::book_passing(size_t(info[AMD_MEMORY]));
    // It leaves out the vertices with more than 10 sqrt(n) neighbours and places them last, by number.
    std::ranges::stable_sort(perm.last(size_t(info[AMD_NDENSE])), {}, [&](int v) { return graph.degree(v); });
    return info[AMD_NMULTSUBS_LU] + 2 * info[AMD_LNZ] + double(perm.size());
}

}  // namespace veldris
