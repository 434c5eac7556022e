/*
 * Copies a leaf into a small graph with its own numbering, orders that graph by the chosen method
 * and translates the result back. One array, indexed by the large graph's vertices, gives the
 * small numbers; it is negative again after each extraction, so the next leaf can rely on it.
 */
#include "ordering/dissection/leaves.hpp"

#include <numeric>
#include <utility>

#include "ordering/approximate_minimum_degree.hpp"

namespace veldris::dissection {
namespace {

// A quicksort around the last vertex. The library's own, so that ties fall the same way on every system.
void sort_by_degree(const Graph& graph, std::span<int> vertices) {
    while (vertices.size() > 1) {
        const int pivot = graph.degree(vertices.back());
        size_t low = 0;
        // Both scans stop at degrees equal to the pivot's. Degrees 3 1 2 have pivot 2: the swap
        // gives 1 3 2, the scans meet at the 3, and the pivot changes places with it: 1 2 3.
        for (size_t high = vertices.size() - 1; low < high; ++low) {
            if (graph.degree(vertices[low]) < pivot) continue;
            while (--high > low && graph.degree(vertices[high]) > pivot) continue;
            if (high == low) break;
            std::swap(vertices[low], vertices[high]);
        }
        std::swap(vertices[low], vertices.back());
        sort_by_degree(graph, vertices.first(low));
        vertices = vertices.subspan(low + 1);
    }
}

// The reverse of: the isolated vertices, then a breadth-first search from the first vertex of least degree that takes
// neighbours by rising degree.
void reverse_cuthill_mckee(const Graph& graph, std::span<int> perm) {
    const int n = graph.size();
    // Without an edge the search below would have no origin.
    if (graph.adjacent.empty()) return std::iota(perm.begin(), perm.end(), 0);
    Array<char> met(n);
    int end = 0, origin = -1;
    const auto meet = [&](int v) {
        if (!std::exchange(met[v], true)) perm[end++] = v;
    };
    for (int v = 0; v < n; ++v) {
        if (graph.degree(v) == 0)
            meet(v);
        else if (origin < 0 || graph.degree(v) < graph.degree(origin))
            origin = v;
    }
    int done = end;
    meet(origin);
    // When the queue runs dry, the search goes on from the lowest vertex not yet met. One exists
    // while done < n, so `lowest` stays in range.
    for (int lowest = 0; done < n; ++done) {
        while (done == end) meet(lowest++);
        const int first = end;
        for (const int u : graph.neighbours(perm[done])) meet(u);
        sort_by_degree(graph, perm.subspan(first, end - first));
    }
    std::ranges::reverse(perm);
}

}  // namespace

void LeafOrderer::extract(const WeightedGraph& graph, std::span<const int> vertices, bool with_halo) {
    // Sized by the first graph seen, so later ones must not have more vertices.
    if (!place_.data()) place_ = Uncleared<int>(graph.size, -1);
    vertices_.assign(vertices.begin(), vertices.end());
    for (int k = 0; k < int(vertices.size()); ++k) place_[vertices[k]] = k;
    leaf_.start.resize(1);
    leaf_.adjacent.clear();
    for (const int v : vertices) {
        for (const int u : graph.neighbours(v)) {
            // A neighbour outside the leaf is skipped or becomes halo, numbered after the leaf:
            // with leaf 7, 9 and an edge from 9 to 4, vertex 4 gets number 2. Halo vertices get no
            // adjacency list of their own.
            if (place_[u] < 0) {
                if (!with_halo) continue;
                place_[u] = int(vertices_.size());
                vertices_.push_back(u);
            }
            leaf_.adjacent.push_back(place_[u]);
        }
        leaf_.start.push_back(int(leaf_.adjacent.size()));
    }
    // Resets only the entries touched, halo included, which costs far less than clearing the array
    // for each small leaf.
    for (const int v : vertices_) place_[v] = -1;
}

bool LeafOrderer::order(const WeightedGraph& graph, std::span<int> vertices, LeafOrder method, double most_work) {
    extract(graph, vertices, method == LeafOrder::minimum_degree);
    const int halo = int(vertices_.size() - vertices.size());
    bool done = true;
    switch (method) {
        case LeafOrder::minimum_degree:
            done = minimum_degree_.order_piece(leaf_.start, leaf_.adjacent, halo, vertices, most_work);
            break;
        case LeafOrder::approximate_minimum_degree:
            done = approximate_minimum_degree(leaf_, vertices) <= most_work;
            break;
        case LeafOrder::reverse_cuthill_mckee: reverse_cuthill_mckee(leaf_, vertices);
    }
    // The methods leave leaf numbers in `vertices`: for leaf 7, 9, 4 the order 2 0 1 becomes 4 7
    // 9. After a refusal the saved copy restores the input.
    if (done)
        for (int& v : vertices) v = vertices_[v];
    else
        std::copy_n(vertices_.begin(), vertices.size(), vertices.begin());
    return done;
}

}  // namespace veldris::dissection
