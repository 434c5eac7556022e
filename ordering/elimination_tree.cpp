#include "ordering/elimination_tree.hpp"

#include <algorithm>
#include <numeric>
#include <utility>

#include "common/threads.hpp"

namespace veldris {

OrderedGraph::OrderedGraph(const Graph& graph, std::span<const int> perm, std::span<const int> invp, int threads)
    : borders_(2 * perm.size() + 1), adjacent_(graph.adjacent.size()) {
    for (size_t j = 0; j < perm.size(); ++j) borders_[2 * j + 2] = borders_[2 * j] + graph.degree(perm[j]);
    int* const adjacent = adjacent_.data();
    for_each_piece(threads, size(), rows_of_a_piece, [&](int64_t begin, int64_t end) {
        for (int64_t j = begin; j < end; ++j) {
            int front = borders_[2 * j], back = borders_[2 * j + 2] - 1;
            for (int v : graph.neighbours(perm[j])) {
                const int i = adjacent[front] = adjacent[back] = invp[v];  // to both ends: a branch would be a guess
                front += i < j;
                back -= i > j;
            }
            borders_[2 * j + 1] = front;
        }
    });
}

// Liu's algorithm, with path compression.
Array<int> elimination_tree(const OrderedGraph& graph) {
    const int n = graph.size();
    Array<int> parent(n, n), ancestor(n, n);
    for (int i = 0; i < n; ++i)
        for (int j : graph.earlier(i))
            while (j < i) {
                const int next = std::exchange(ancestor[j], i);
                if (next == n) parent[j] = i;
                j = next;
            }
    return parent;
}

Array<int> postorder_of(std::span<const int> parent) {
    const int n = int(parent.size());
    Array<int> room(size_t(n) + 1, 1), order(n);  // first the size of a subtree, then where its free places end
    for (int j = 0; j < n; ++j) room[parent[j]] += room[j];
    room[n] = n;
    for (int j = n - 1; j >= 0; --j) {
        const int place = room[parent[j]] - 1;
        room[parent[j]] -= std::exchange(room[j], place);
        order[place] = j;
    }
    return order;
}

// Gilbert, Ng and Peyton: row i of L is a subtree with root i. Count +1 at each of its leaves, -1 where the paths from
// two successive leaves meet and -1 above its root; then the sum over the descendants of j tells whether it holds j.
Array<int> column_counts(const OrderedGraph& graph, std::span<const int> parent) {
    const int n = graph.size();
    struct Row {
        int last_step = -1, last_leaf = -1;  // of the postorder: where the row was last met
    };
    Array<Row> rows(n);
    Array<int> count(size_t(n) + 1), first_step(size_t(n) + 1, n), ancestor(n);
    std::iota(ancestor.begin(), ancestor.end(), 0);
    auto unfinished_ancestor = [&](int j) {
        while (ancestor[j] != j) j = ancestor[j] = ancestor[ancestor[j]];
        return j;
    };
    int step = 0;
    for (int j : postorder_of(parent)) {
        const int first = std::min(first_step[j], step);  // of the descendants of j
        first_step[parent[j]] = std::min(first_step[parent[j]], first);
        count[j] += first == step;
        --count[parent[j]];
        for (int i : graph.later(j)) {
            if (std::exchange(rows[i].last_step, step) >= first) continue;
            ++count[j];
            if (const int leaf = std::exchange(rows[i].last_leaf, j); leaf >= 0) --count[unfinished_ancestor(leaf)];
        }
        if (parent[j] < n) ancestor[j] = parent[j];
        ++step;
    }
    for (int j = 0; j < n; ++j) count[parent[j]] += count[j];
    count.pop_back();
    return count;
}

double factorization_work(const Graph& graph, std::span<const int> perm, int threads) {
    Array<int> invp(perm.size());
    for (int k = 0; int v : perm) invp[v] = k++;
    const OrderedGraph ordered(graph, perm, invp, threads);
    double work = 0;
    for (double length : column_counts(ordered, elimination_tree(ordered))) work += length * length;
    return work;
}

}  // namespace veldris
