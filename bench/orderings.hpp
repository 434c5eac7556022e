// The option --orderings measures the iterative library's orderings.
#pragma once

#include <vector>

#include "problem.hpp"

// Prints the times of the iterative library's orderings and matchings, and beside the first two what the direct solver
// takes for its graph and the same ordering.
void measure_orderings(const harness::Problem& problem, const std::vector<int>& threads, double seconds);
