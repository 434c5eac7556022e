#pragma once

#include <utility>
#include <vector>

#include "problem.hpp"

// Prints time, steps and memory of the direct and the iterative route side by side. A setting is (K, iparam(K)).
void measure_routes(const harness::Problem& problem, const std::vector<int>& threads,
                    const std::vector<std::pair<int, int>>& settings);
