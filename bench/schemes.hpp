// The settings 50=V and 51=V measure the out-of-core and the two-level scheme.
#pragma once

#include <vector>

#include "solver.hpp"

// Whether they name the out-of-core or the two-level scheme.
bool asks_for_a_scheme(const harness::Settings& settings);

// Prints the peak resident memory and the times of that scheme beside those of the ordinary one. The process must not
// have started threads yet. The files go into a folder inside the working directory, which is removed afterwards.
void compare_schemes(const harness::Problem& problem, const harness::Settings& settings,
                     const std::vector<int>& threads);
