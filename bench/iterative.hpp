// The option --iterative measures the Krylov methods.
#pragma once

#include <vector>

#include "problem.hpp"

// Prints the time of a step of each iterative method that suits the problem, in runs of at most `steps` steps.
void measure_iterative(const harness::Problem& problem, const std::vector<int>& threads, int steps, double seconds);
