#pragma once

#include <utility>
#include <vector>

#include "problem.hpp"

// Prints the time of the selected inversion, and its ratio to that of the factorization. `settings` are for iparam.
void measure_inverse(const harness::Problem& problem, const std::vector<int>& threads,
                     const std::vector<std::pair<int, int>>& settings, double seconds);
