// A vertex separator, what it costs, and how it is improved.
#pragma once

#include <array>

#include "ordering/dissection/weighted_graph.hpp"

namespace veldris::dissection {

enum Side : uint8_t { left, right, middle };
constexpr Side opposite(Side side) { return Side(side ^ 1); }

using SideWeights = std::array<int, 3>;  // by side

// No edge joins the left and the right side.
struct Separator {
    Uncleared<Side> side;
    List<int> vertices;  // of the middle
    SideWeights weight{};
};

// Judges separators by their weight over the product of the sides' shares, with a steep surcharge once these differ by
// more than the tolerance. Unlike a hard limit this leads every search towards balance, from wherever it starts.
struct Balance {
    double tolerance;  // the difference of the sides as a share of their sum

    double cost(const SideWeights& weight) const {
        constexpr double surcharge = 20;
        const double sum = double(weight[left]) + weight[right];
        const double skew = std::abs(weight[left] - weight[right]) / std::max(sum, 1.0);
        const double excess = std::max(0.0, skew - tolerance);
        // The small terms keep empty separators comparable and the cost of an empty side finite.
        return (weight[middle] + 0.01) * (1 + surcharge * excess * excess) / (1.000001 - skew * skew);
    }
};

// Moves the separator while that lowers its cost.
void refine(const WeightedGraph& graph, Separator& separator, Balance balance);

// Grows one side from a vertex, and returns the best separator on the way.
Separator grow(const WeightedGraph& graph, int origin, Balance balance);

}  // namespace veldris::dissection
