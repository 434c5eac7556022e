// The option --routes measures the direct against the iterative route.
#pragma once

#include <vector>

#include "solver.hpp"

// Prints time, steps and memory of the direct and the iterative route side by side.
void measure_routes(const harness::Problem& problem, const std::vector<int>& threads,
                    const harness::Settings& settings);
