// The test of a pattern that the input check shares with the exported checks.
#pragma once

#include "common/matrix.hpp"
#include "entry/complaint.hpp"

namespace veldris {

inline constexpr Complaint null_argument{10, "Invalid NULL pointer argument"};

// Reads ia only.
Complaint check_row_starts(const Pattern& pattern);

// Of several faults the one with the lowest code is found, whatever the number of threads.
Complaint check_pattern(int mtype, const Pattern& pattern, int threads = 1);

}  // namespace veldris
