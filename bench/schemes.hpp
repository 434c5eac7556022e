#pragma once

#include <utility>
#include <vector>

#include "problem.hpp"

using IparamValues = std::vector<std::pair<int, int>>;  // number and value

// Whether they name the out-of-core or the two-level scheme.
bool asks_for_a_scheme(const IparamValues& settings);

// Prints the peak resident memory and the times of that scheme beside those of the ordinary one. The process must not
// have started threads yet. The files go into a folder inside the working directory, which is removed afterwards.
void compare_schemes(const harness::Problem& problem, const IparamValues& settings, const std::vector<int>& threads);
