#pragma once

#include <utility>
#include <vector>

#include "problem.hpp"

// Prints the mean times of factorization and solve beside each number of `busy` threads, which only count.
void measure_crowded(const harness::Problem& problem, const std::vector<std::pair<int, int>>& settings,
                     const std::vector<int>& threads, const std::vector<int>& busy, double seconds);
