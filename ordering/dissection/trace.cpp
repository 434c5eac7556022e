/*
 * Prints what the debug bits ask for: single lines while the work goes on, and a table of
 * processor times. The table reads the sums gathered by time(), so times() belongs after the work
 * it reports. A debug word of 5, which is 1 + 4, gives the coarsening lines and the table.
 */
#include "ordering/dissection/trace.hpp"

#include <cstdio>
#include <utility>

#include "ordering/dissection/weighted_graph.hpp"

namespace veldris::dissection {

void Trace::coarse_graph(const WeightedGraph& graph, int coarsest, int heaviest) const {
    // The second number counts an edge at both its ends: a triangle shows as 3 and 6.
    if (bits_ & show_coarsening)
        std::printf("%6d %7d [%d] [%d %d]\n", graph.size, graph.entries, graph.total_weight, coarsest, heaviest);
}

void Trace::first_separator(int weight) const {
    if (bits_ & show_first_separators) std::printf("Initial Sep: %d\n", weight);
}

void Trace::separator(int vertices, const std::array<int, 3>& weights) const {
    if (bits_ & show_separators)
        std::printf("Nvtxs: %6d, [%6d %6d %6d]\n", vertices, weights[0], weights[1], weights[2]);
}

void Trace::times() const {
    if (!(bits_ & show_times)) return;
    // Coarsening and Uncoarsening are sums of the two lines below them, and the AUX lines are
    // constant zeros.
    const std::pair<const char*, double> lines[] = {
        {" Multilevel: \t\t", seconds(Activity::total)},
        {"     Coarsening: \t\t", seconds(Activity::matching) + seconds(Activity::contraction)},
        {"            Matching: \t\t\t", seconds(Activity::matching)},
        {"            Contract: \t\t\t", seconds(Activity::contraction)},
        {"     Initial Partition: \t", seconds(Activity::growing)},
        {"   Construct Separator: \t", seconds(Activity::levels_and_cuts)},
        {"     Uncoarsening: \t\t", seconds(Activity::refinement) + seconds(Activity::projection)},
        {"          Refinement: \t\t\t", seconds(Activity::refinement)},
        {"          Projection: \t\t\t", seconds(Activity::projection)},
        {"     Splitting: \t\t", seconds(Activity::splitting)},
        {"          AUX1: \t\t", 0},
        {"          AUX2: \t\t", 0},
        {"          AUX3: \t\t", 0},
    };
    std::printf("\nTiming Information -------------------------------------------------");
    for (const auto& [label, time] : lines) std::printf("\n%s %7.3f", label, time);
    std::printf("\n********************************************************************");
    // Redirected output is usually buffered; this brings out the table and the lines before it at
    // once.
    std::fflush(stdout);
}

}  // namespace veldris::dissection
