// What all incomplete factorizations mean by a drop style and a fill limit.
#pragma once

#include "ZEPH/corelib/basics/report.hpp"
#include "zeph/ilu.h"

namespace veldris::zeph {

const char* drop_style_name(int style);  // "unknown" outside the table

// Logs the error and aborts.
[[noreturn]] void unknown_fill_strategy(int strategy);

// trunc(entries * fill / rows) for so many rows of a matrix of order n. A fill that is not positive counts as n.
Index fill_limit(uint64_t entries, Index rows, double fill, Index n);

// A count for an int parameter or a message: at most the largest int32.
inline int32_t saturated(uint64_t count) { return int32_t(std::min<uint64_t>(count, INT32_MAX)); }

inline double percent(double part, double whole) { return whole == 0 ? 0 : 100 * part / whole; }

}  // namespace veldris::zeph
