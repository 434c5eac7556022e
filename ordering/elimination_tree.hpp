// The elimination tree and the lengths of the factor's columns, in time almost linear in the edges of the graph.
// A forest is an array of parents, each larger than its children; a root's parent is the size of the array.
#pragma once

#include <span>

#include "ordering/graph.hpp"

namespace veldris {

// A graph whose vertices are numbered by position.
class OrderedGraph {
public:
    OrderedGraph(const Graph& graph, std::span<const int> perm, std::span<const int> invp, int threads);

    int size() const { return int(borders_.size() / 2); }
    std::span<const int> earlier(int j) const { return part(2 * size_t(j)); }  // neighbours
    std::span<const int> later(int j) const { return part(2 * size_t(j) + 1); }

private:
    std::span<const int> part(size_t k) const {
        return {adjacent_.data() + borders_[k], adjacent_.data() + borders_[k + 1]};
    }

    Array<int> borders_;
    UnsetArray<int> adjacent_;
};

Array<int> elimination_tree(const OrderedGraph& graph);

// Each subtree as a run that ends in its root; siblings keep their order.
Array<int> postorder_of(std::span<const int> parent);

// The entries of each column of L, its diagonal included.
Array<int> column_counts(const OrderedGraph& graph, std::span<const int> parent);

// The squares of these lengths, summed.
double factorization_work(const Graph& graph, std::span<const int> perm, int threads);

}  // namespace veldris
