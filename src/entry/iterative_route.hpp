// The way of the calls with iparam(32) = 1.
#pragma once

#include "entry/call.hpp"

namespace veldris {

// Returns the error code.
int take_iterative_route(const Call& call) noexcept;

}  // namespace veldris
