// The option --preconditioners measures the kinds of preconditioner.
#pragma once

#include <string>
#include <vector>

#include "problem.hpp"

// Prints setup, apply and a whole solve for the kinds whose names begin with one of `names`; without names, for all
// that suit the problem.
void measure_preconditioners(const harness::Problem& problem, const std::vector<std::string>& names,
                             const std::vector<int>& threads, double seconds);
