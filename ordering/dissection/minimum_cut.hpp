// The lightest separator near a given one.
#pragma once

#include "ordering/dissection/separator.hpp"

namespace veldris::dissection {

// Replaces the separator by the lightest within `depth` edges of it, if that costs less.
void move_to_minimum_cut(const WeightedGraph& graph, Separator& separator, Balance balance, int depth);

}  // namespace veldris::dissection
