// As many entries as a pattern has with no two in one row or column, whatever their weights.
#pragma once

#include "analysis/assignment.hpp"

namespace veldris {

// Enlarges `row_of` (by column; -1 if it has no row). The rows and the columns that it holds stay in it.
Array<int> largest_transversal(const Weights& weights, Array<int> row_of);

}  // namespace veldris
