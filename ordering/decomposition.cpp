#include "ordering/decomposition.hpp"

#include <algorithm>
#include <numeric>

#include "ordering/metis.hpp"

namespace veldris {
namespace {

// One end of every cut edge. Of the vertices at the cut each leaves the interface unless a neighbour across has left
// before; those with few neighbours go first, so that a dense vertex stays instead of all that it touches.
Array<char> interface_of(const Graph& graph, const Array<int>& part) {
    Array<char> in_interface(graph.size());
    auto touches_other_interior = [&](int v) {
        return std::ranges::any_of(graph.neighbours(v), [&](int w) { return part[w] != part[v] && !in_interface[w]; });
    };
    Array<int> at_cut;
    for (int v = 0; v < graph.size(); ++v)
        if (touches_other_interior(v)) at_cut.push_back(v);
    for (int v : at_cut) in_interface[v] = true;
    std::ranges::sort(at_cut, {}, [&](int v) { return std::array{graph.degree(v), part[v], v}; });
    for (int v : at_cut) in_interface[v] = touches_other_interior(v);
    return in_interface;
}

}  // namespace

Decomposition decompose(const Graph& graph, int parts) {
    const int n = graph.size();
    const GraphPartition partition = partition_with_metis(graph, parts);
    const Array<char> in_interface = interface_of(graph, partition.part);
    auto block_of = [&](int v) { return size_t(partition.part[v]) + (in_interface[v] ? parts : 0); };

    Array<int> next(2 * size_t(parts) + 1);
    for (int v = 0; v < n; ++v) ++next[block_of(v) + 1];
    std::partial_sum(next.begin(), next.end(), next.begin());
    Decomposition decomposition{Array<int>(n), Array<int>(next.begin(), next.begin() + parts + 1), partition.cut};
    for (int v = 0; v < n; ++v) decomposition.perm[next[block_of(v)]++] = v;
    return decomposition;
}

}  // namespace veldris
