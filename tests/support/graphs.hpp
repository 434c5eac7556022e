// Graphs for the tests of the orderings, and what an ordering is judged by. All count from 0 unless a base is given.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <numeric>
#include <random>
#include <span>
#include <vector>

#include "problem.hpp"

namespace graphs {

using Edges = std::vector<std::pair<int, int>>;

inline std::vector<int> shifted(std::vector<int> values, int by) {
    for (int& value : values) value += by;
    return values;
}

inline std::vector<int> identity(int n) {
    std::vector<int> order(n);
    std::iota(order.begin(), order.end(), 0);
    return order;
}

struct Lists {
    int n = 0;
    std::vector<int> xadj{0}, adjncy;

    Lists(int size, const Edges& edges) : n(size) {
        std::vector<std::vector<int>> lists(n);
        for (auto [v, w] : edges)
            if (v != w) {
                lists[v].push_back(w);
                lists[w].push_back(v);
            }
        for (std::vector<int>& list : lists) {
            std::ranges::sort(list);
            std::ranges::unique_copy(list, std::back_inserter(adjncy));
            xadj.push_back(int(adjncy.size()));
        }
    }
    std::span<const int> neighbours(int v) const { return {adjncy.data() + xadj[v], adjncy.data() + xadj[v + 1]}; }
};

inline Edges mesh_edges(int nx, int ny, int nz = 1) {
    Edges edges;
    for (int v = 0; v < nx * ny * nz; ++v) {
        if (v % nx > 0) edges.push_back({v, v - 1});
        if (v / nx % ny > 0) edges.push_back({v, v - nx});
        if (v >= nx * ny) edges.push_back({v, v - nx * ny});
    }
    return edges;
}

inline Lists mesh(int nx, int ny, int nz = 1) { return {nx * ny * nz, mesh_edges(nx, ny, nz)}; }

// The first `hubs` vertices of the mesh are joined to half of all vertices each.
inline Lists mesh_with_hubs(int nx, int ny, int hubs) {
    Edges edges = mesh_edges(nx, ny);
    std::mt19937 random(1);
    for (int hub = 0; hub < hubs; ++hub)
        for (int v = 0; v < nx * ny; ++v)
            if (random() % 2) edges.push_back({hub, v});
    return {nx * ny, edges};
}

// A mesh in which some random vertices are joined to `neighbours` random others each.
inline Lists strip_with_hubs(int nx, int ny, int hubs, int neighbours) {
    Edges edges = mesh_edges(nx, ny);
    std::mt19937 random(1);
    for (int k = 0; k < hubs; ++k)
        for (int hub = int(random() % (nx * ny)), w = 0; w < neighbours; ++w)
            edges.push_back({hub, int(random() % (nx * ny))});
    return {nx * ny, edges};
}

// Cliques of `size` vertices; with `chained`, each is joined completely to the next.
inline Lists cliques(int count, int size, bool chained = false) {
    Edges edges;
    for (int v = 0; v < count * size; ++v)
        for (int w = std::max(0, v / size - chained) * size; w < v; ++w) edges.push_back({v, w});
    return {count * size, edges};
}

inline Lists random_graph(int n, int edge_count) {
    Edges edges(edge_count);
    std::mt19937 random(1);
    for (auto& [v, w] : edges) {
        v = int(random() % n);
        w = int(random() % n);
    }
    return {n, edges};
}

// Each of the first vertices is joined to so many per cent of the others, which come after them.
inline Lists bipartite(int first, int second, int percent) {
    Edges edges;
    std::mt19937 random(1);
    for (int v = 0; v < first; ++v)
        for (int w = 0; w < second; ++w)
            if (int(random() % 100) < percent) edges.push_back({v, first + w});
    return {first + second, edges};
}

// A diagonally dominant matrix with that graph.
inline harness::Problem matrix_of(const Lists& graph, int type) {
    std::vector<harness::Entry> entries;
    for (int v = 0; v < graph.n; ++v) {
        entries.push_back({v, v, graph.neighbours(v).size() + 1.0});
        for (int w : graph.neighbours(v)) entries.push_back({v, w, w < v ? -0.5 : -1.0});
    }
    return harness::from_entries(type, graph.n, std::move(entries));
}

inline bool is_permutation(std::span<const int> order, int base = 0) {
    std::vector<int> sorted(order.begin(), order.end());
    std::ranges::sort(sorted);
    return sorted == shifted(identity(int(order.size())), base);
}

inline std::vector<int> inverse(std::span<const int> order) {
    std::vector<int> position(order.size());
    for (int k = 0; int v : order) position.at(v) = k++;
    return position;
}

struct FactorShape {
    int64_t entries;    // the diagonal included
    int longest_chain;  // of columns that each need the one before: the height of the elimination tree
};

// The Cholesky factor when order[k] is eliminated k-th.
inline FactorShape factor_shape(const Lists& graph, std::span<const int> order) {
    const std::vector<int> position = inverse(order);
    std::vector<int> parent(graph.n, -1), last_row(graph.n, -1), chain(graph.n, 1);
    int64_t entries = graph.n;
    for (int row = 0; row < graph.n; ++row)
        for (int v : graph.neighbours(order[row]))
            for (int column = position[v]; column < row && last_row[column] != row; column = parent[column]) {
                last_row[column] = row;
                if (parent[column] < 0) parent[column] = row;
                ++entries;
            }
    for (int column = 0; column < graph.n; ++column)
        if (const int next = parent[column]; next >= 0) chain[next] = std::max(chain[next], chain[column] + 1);
    return {entries, std::ranges::max(chain)};
}

inline int64_t factor_entries(const Lists& graph, std::span<const int> order) {
    return factor_shape(graph, order).entries;
}

// The pairs (first, last) of positions ascend without overlap, none is empty, and no edge joins two of them.
inline testing::AssertionResult are_independent(const Lists& graph, std::span<const int> order,
                                                std::span<const int> pairs) {
    std::vector<int> owner(graph.n, -1);
    for (int k = 0, end = 0; k < std::ssize(pairs); k += 2) {
        const int first = pairs[k], last = pairs[k + 1];
        if (first < end || last < first || last >= graph.n)
            return testing::AssertionFailure() << "range " << k / 2 << " is (" << first << ", " << last << ")";
        for (end = first; end <= last; ++end) owner[order[end]] = k / 2;
    }
    for (int v = 0; v < graph.n; ++v)
        for (int w : graph.neighbours(v))
            if (owner[v] >= 0 && owner[w] >= 0 && owner[v] != owner[w])
                return testing::AssertionFailure() << "an edge joins the ranges " << owner[v] << " and " << owner[w];
    return testing::AssertionSuccess();
}

}  // namespace graphs
