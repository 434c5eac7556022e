// What the iterative library does with permutations beyond common/records.hpp.
#pragma once

#include "common/records.hpp"
#include "zeph/perm.h"

namespace veldris::zeph {

// Replaces the part labels by the list of the indices part by part, and returns where each part starts.
Owned<perm> group_by_part(perm& labels, Index parts);

}  // namespace veldris::zeph
