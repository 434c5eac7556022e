// The tests of index arrays that the input check shares with the exported checks and the diagonal path.
#pragma once

#include "common/matrix.hpp"
#include "entry/complaint.hpp"

namespace veldris {

inline constexpr Complaint null_argument{10, "Invalid NULL pointer argument"};

// Reads ia only.
Complaint check_row_starts(const Pattern& pattern);

// Of several faults the one with the lowest code is found, whatever the number of threads.
Complaint check_pattern(int mtype, const Pattern& pattern, int threads = 1);

// Tells patterns apart at the speed of reading them; two that differ in one index never agree. Only the count of
// entries must be true.
uint64_t fingerprint(const Pattern& pattern, int threads);

// The first place whose index is outside 1 to n or has occurred before, from 1; 0 for a permutation.
int first_clash(const int* indices, int n);

}  // namespace veldris
