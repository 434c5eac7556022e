// An almost best assignment of a square matrix without empty rows, by Bertsekas's auction. A row without a column
// takes its best one from whoever holds it, and lowers that column's log until its second best is better by a margin.
// Every row then holds a column within the margin of its best; round after round the margin shrinks.
#pragma once

#include "analysis/assignment.hpp"

namespace veldris {

struct Sale {
    Array<int> row_of;  // by column; a few may have none
    Array<double> column_log;
    bool was_complete = false;  // in some round, which proves that a complete assignment exists
};

// Starts from `column_log` and the `favourite` rows, if there are any, and ends when little changes any more or the
// margin is below `tolerance`.
Sale auction(const Weights& weights, const Array<double>& column_log, std::span<const int> favourite, double tolerance);

}  // namespace veldris
