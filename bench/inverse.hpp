// The option --inverse measures the selected inversion.
#pragma once

#include <vector>

#include "solver.hpp"

// Prints the time of the selected inversion, and its ratio to that of the factorization.
void measure_inverse(const harness::Problem& problem, const std::vector<int>& threads,
                     const harness::Settings& settings, double seconds);
