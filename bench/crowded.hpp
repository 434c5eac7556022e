// The option --busy measures the direct solver on a crowded machine.
#pragma once

#include <vector>

#include "solver.hpp"

// Prints the mean times of factorization and solve beside each number of `busy` threads, which only count.
void measure_crowded(const harness::Problem& problem, const harness::Settings& settings,
                     const std::vector<int>& threads, const std::vector<int>& busy, double seconds);
