#include "ordering/dissection/compression.hpp"

#include <numeric>
#include <utility>

namespace veldris::dissection {
namespace {

constexpr uint64_t fingerprint(int v) {
    uint64_t x = (v + uint64_t(1)) * 0x9e3779b97f4a7c15;
    x = (x ^ (x >> 30)) * 0xbf58476d1ce4e5b9;
    x = (x ^ (x >> 27)) * 0x94d049bb133111eb;
    return x ^ (x >> 31);
}

// For every vertex the lowest one that is like it. Such vertices are neighbours, so nothing needs sorting; and they are
// known by a sum of 64 well mixed bits, too many to agree by accident.
void find_leaders(const Graph& graph, int* leader_of, Worker worker) {
    const Uncleared<uint64_t> sum(graph.size());
    for_pieces(worker, graph.size(), [&](int, int begin, int end, Worker) {
        for (int v = begin; v < end; ++v) {
            uint64_t own = fingerprint(v);
            for (const int u : graph.neighbours(v)) own += fingerprint(u);
            sum[v] = own;
        }
    });
    for_pieces(worker, graph.size(), [&](int, int begin, int end, Worker) {
        for (int v = begin; v < end; ++v) {
            int lowest = v;
            for (const int u : graph.neighbours(v)) lowest = std::min(lowest, sum[u] == sum[v] ? u : v);
            leader_of[v] = lowest;
        }
    });
}

}  // namespace

Compression compress(const Graph& graph, const CompressionOptions& options, Worker worker) {
    const int n = graph.size();
    const Uncleared<int> leader_of(n), place(n), members(n);
    if (options.merge)
        find_leaders(graph, leader_of.data(), worker);
    else
        std::iota(leader_of.data(), leader_of.data() + n, 0);

    Compression result{{}, Uncleared<int>(n), Uncleared<int>(n), {}};
    const Uncleared<Mark> mark(n, met);
    int groups = 0;
    for (int v = 0; v < n; ++v) {
        const int leader = leader_of[v];
        place[v] = result.next_member[v] = -1;
        members[v] = 1;
        if (graph.degree(v) > options.dense_degree) {
            result.dense.push_back(v);
        } else if (leader == v) {
            mark[v] = unmet;
            result.leader[groups++] = v;
        } else {
            result.next_member[v] = std::exchange(result.next_member[leader], v);
            ++members[leader];
        }
    }
    if (groups > options.leaf_size) {
        Levels levels = search_from(graph, 0, groups, mark.data());
        result.leader = std::move(levels.order);
        for (size_t k = 1; k < levels.start.size(); ++k)
            result.widest_level = std::max(result.widest_level, levels.start[k] - levels.start[k - 1]);
    }
    for_pieces(worker, groups, [&](int, int begin, int end, Worker) {
        for (int k = begin; k < end; ++k) place[result.leader[k]] = k;
    });
    result.graph =
        subgraph(graph, members.data(), nullptr, {result.leader.data(), size_t(groups)}, place.data(), worker);
    return result;
}

}  // namespace veldris::dissection
