#include "ordering/graph.hpp"

#include <algorithm>
#include <limits>
#include <numeric>
#include <utility>

#include "common/failure.hpp"

namespace veldris {

Graph graph_of(const Pattern& pattern, std::span<const int> row_order) {
    const int n = pattern.n;
    auto each_entry = [&](int i, auto use) {
        const int row = row_order.empty() ? i : row_order[i];
        for (int k = pattern.begin(row); k < pattern.end(row); ++k)
            if (pattern.column(k) != i) use(pattern.column(k));
    };

    Array<int> column_start(n + 2);
    for (int i = 0; i < n; ++i) each_entry(i, [&](int j) { ++column_start[j + 2]; });
    std::partial_sum(column_start.begin(), column_start.end(), column_start.begin());
    Array<int> rows(column_start.back());
    for (int i = 0; i < n; ++i) each_entry(i, [&](int j) { rows[column_start[j + 1]++] = i; });

    Graph graph;
    graph.start.reserve(n + 1);
    graph.adjacent.reserve(2 * rows.size());
    Array<int> seen_by(n, -1);
    for (int i = 0; i < n; ++i) {
        auto add = [&](int j) {
            if (std::exchange(seen_by[j], i) != i) graph.adjacent.push_back(j);
        };
        std::for_each(rows.begin() + column_start[i], rows.begin() + column_start[i + 1], add);
        each_entry(i, add);
        if (graph.adjacent.size() > size_t(std::numeric_limits<int>::max())) throw count_overflow;
        graph.start.push_back(int(graph.adjacent.size()));
    }
    return graph;
}

}  // namespace veldris
