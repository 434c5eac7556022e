// What the iterative library adds to the permutations of common/records.hpp.
#pragma once

#include "common/records.hpp"

namespace veldris::zeph {

bool is_consistent(const perm& p);  // logs why not

// Replaces the part labels by the list of the indices part by part, and returns where each part starts.
Owned<perm> group_by_part(perm& labels, Index parts);

}  // namespace veldris::zeph
