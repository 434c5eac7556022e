#include "ordering/graph.hpp"

#include <algorithm>
#include <functional>
#include <limits>
#include <utility>

namespace veldris {
namespace {

int checked_count(int64_t neighbours) {
    if (neighbours > std::numeric_limits<int>::max()) throw count_overflow;
    return int(neighbours);
}

// The matrix B. Its rows hold the indices as they are stored, counted from `base`.
struct Rows {
    Pattern pattern;
    std::span<const int> order;

    std::span<const int> operator[](int i) const {
        const int row = order.empty() ? i : order[i];
        return {pattern.ja + pattern.begin(row), pattern.ja + pattern.end(row)};
    }
};

bool ascends(std::span<const int> row) { return std::ranges::adjacent_find(row, std::greater_equal()) == row.end(); }

bool is_sorted_upper_triangle(const Rows rows) {
    for (int i = 0; i < rows.pattern.n; ++i) {
        const std::span<const int> row = rows[i];
        if (!row.empty() && (row.front() - rows.pattern.base < i || !ascends(row))) return false;
    }
    return true;
}

// Lists for each column the rows that have an entry in it, without the diagonal. With `mirror`, which is for an upper
// triangle, each list goes on with the row of the same number.
template <bool mirror>
Graph transposed(const Rows rows) {
    const int n = rows.pattern.n, base = rows.pattern.base;
    Graph graph;
    graph.start.assign(n + 1, 0);
    int* const next = graph.start.data() + 1;  // a list's length, then where it goes on, in the end where it ends
    for (int i = 0; i < n; ++i) {
        int length = 0;
        for (int stored : rows[i]) {
            const bool off_diagonal = stored - base != i;
            next[stored - base] += off_diagonal;
            length += off_diagonal;
        }
        if (mirror) next[i] += length;
    }
    int64_t total = 0;
    for (int i = 0; i < n; ++i) total += std::exchange(next[i], int(total));
    graph.adjacent.resize(checked_count(total));

    int* const adjacent = graph.adjacent.data();
    for (int i = 0; i < n; ++i) {
        int own = next[i];
        for (int stored : rows[i]) {
            const int j = stored - base;
            if (j == i) continue;
            adjacent[next[j]++] = i;
            if (mirror) adjacent[own++] = j;
        }
        next[i] = own;
    }
    return graph;
}

bool is_symmetric(const Rows rows, const Graph& columns) {
    for (int i = 0; i < rows.pattern.n; ++i) {
        const std::span<const int> column = columns.neighbours(i);
        auto next = column.begin();
        for (int stored : rows[i]) {
            const int j = stored - rows.pattern.base;
            if (j != i && (next == column.end() || *next++ != j)) return false;
        }
        if (next != column.end() || !ascends(column)) return false;
    }
    return true;
}

Graph merged(const Rows rows, const Graph& columns) {
    const int n = rows.pattern.n, base = rows.pattern.base;
    Graph graph;
    graph.start.reserve(n + 1);
    graph.adjacent.reserve(2 * columns.adjacent.size());
    Array<int> sorted;
    for (int i = 0; i < n; ++i) {
        std::span<const int> row = rows[i];
        if (!ascends(row)) {
            sorted.assign(row.begin(), row.end());
            std::ranges::sort(sorted);
            row = sorted;
        }
        int previous = -1;
        auto add = [&](int j) {
            if (j != i && j != previous) graph.adjacent.push_back(j);
            previous = j;
        };
        auto stored = row.begin();
        for (int j : columns.neighbours(i)) {
            while (stored != row.end() && *stored - base < j) add(*stored++ - base);
            add(j);
        }
        while (stored != row.end()) add(*stored++ - base);
        graph.start.push_back(checked_count(std::ssize(graph.adjacent)));
    }
    return graph;
}

}  // namespace

Graph graph_of(const Pattern& pattern, std::span<const int> row_order) {
    const Rows rows{pattern, row_order};
    if (is_sorted_upper_triangle(rows)) return transposed<true>(rows);
    Graph columns = transposed<false>(rows);
    if (is_symmetric(rows, columns)) return columns;
    return merged(rows, columns);
}

Graph callers_graph(const Pattern& lists) {
    if (lists.n < 0) throw bad_graph;
    if (lists.n == 0) return {};
    if (lists.ia[0] != lists.base || !std::is_sorted(lists.ia, lists.ia + lists.n + 1)) throw bad_graph;
    auto out_of_range = [&](int v) { return v < lists.base || v - lists.base >= lists.n; };
    if (std::any_of(lists.ja, lists.ja + lists.entries(), out_of_range)) throw bad_graph;
    return graph_of(lists);
}

Graph subgraph(const Graph& graph, std::span<const int> vertices) {
    Array<int> new_number(graph.size(), -1);
    size_t most_neighbours = 0;
    for (int k = 0; int v : vertices) {
        new_number[v] = k++;
        most_neighbours += graph.degree(v);
    }
    Graph part;
    part.start.reserve(vertices.size() + 1);
    part.adjacent.reserve(most_neighbours);
    for (int v : vertices) {
        for (int neighbour : graph.neighbours(v))
            if (new_number[neighbour] >= 0) part.adjacent.push_back(new_number[neighbour]);
        part.start.push_back(int(part.adjacent.size()));
    }
    return part;
}

}  // namespace veldris
