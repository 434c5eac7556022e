// An order and its domains in the arrays of a caller, whose indices count from `base`.
#pragma once

#include <span>

#include "ordering/ordering.hpp"

namespace veldris {

// perm is new to old, like the order; iperm is its inverse.
void hand_back(std::span<const int> order, int base, int* perm, int* iperm);

// Writes the pairs (first, last), fills up with -1 to `room` pairs, and returns how many are in use.
int hand_back(std::span<const Range> domains, int base, size_t room, int* ranges);

}  // namespace veldris
