/*
 * Lays out the vertices breadth first in one array that is both queue and result: those before
 * `done` are expanded, those from there to `end` are met but still waiting.
 */
#include "ordering/dissection/weighted_graph.hpp"

#include <utility>

namespace veldris::dissection {

Levels search_from(const WeightedGraph& graph, int origin) {
    const int n = graph.size;
    Levels levels{Uncleared<int>(n + size_t(1)), {0}, {0}};
    levels.start.reserve(64);
    enum Mark : uint8_t { met, unmet };
    const Uncleared<Mark> mark(n, unmet);
    int* const order = levels.order.data();
    for (int done = 0, end = 0, lowest = 0; done < n; origin = lowest) {
        order[end++] = origin;
        mark[origin] = met;
        while (done < end) {
            levels.start.push_back(end);
            for (const int level_end = end; done < level_end; ++done)
                for (const int u : graph.neighbours(order[done])) {
                    // Written first, and kept if u was unmet, since unmet is 1 and met is 0. Once
                    // all n are in, this hits the spare last place.
                    order[end] = u;
                    end += std::exchange(mark[u], met);
                }
        }
        levels.component_start.push_back(end);
        while (end < n && mark[lowest] == met) ++lowest;
    }
    return levels;
}

}  // namespace veldris::dissection
