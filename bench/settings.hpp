// The entries of iparam that the command line sets with K=V.
#pragma once

#include <utility>
#include <vector>

#include "solver.hpp"

using IparamValues = std::vector<std::pair<int, int>>;  // number and value

inline void set_iparam(harness::Solver& solver, const IparamValues& settings) {
    for (const auto& [number, value] : settings) solver.iparam(number) = value;
}
