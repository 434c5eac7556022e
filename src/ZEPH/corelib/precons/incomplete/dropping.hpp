// What all incomplete factorizations mean by a drop style and a fill limit, and how they report on them.
#pragma once

#include "ZEPH/corelib/basics/log.hpp"
#include "ZEPH/corelib/basics/numbers.hpp"
#include "common/csr_algorithms.hpp"
#include "zeph/ildlt.h"
#include "zeph/ilu.h"

namespace veldris::zeph {

const char* drop_style_name(int style);  // "unknown" outside the table

// Logs the error and aborts.
[[noreturn]] void unknown_fill_strategy(int strategy);

// trunc(entries * fill / rows) for so many rows of a matrix of order n. A fill that is not positive counts as n.
Index fill_limit(uint64_t entries, Index rows, double fill, Index n);

inline double largest_in_row(Csr<double> a, Index i) {
    double largest = 0;
    for (Index k : a.row(i)) largest = std::max(largest, std::abs(a.values[k]));
    return largest;
}

// One line of the statistics: `label` and how many entries of all were lost.
void log_loss(const char* label, uint64_t lost, uint64_t kept);

// Where something has happened first, or -1.
inline int first_row(const Finding& found) { return found ? int(found.row) : -1; }

}  // namespace veldris::zeph
