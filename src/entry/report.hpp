// The statistics of a call, on standard output.
#pragma once

#include "entry/phases.hpp"

namespace veldris {

// Prints nothing unless the last accepted call had messages on too.
void print_report(const Call& call, const Solver& solver, const Journal& journal);

}  // namespace veldris
