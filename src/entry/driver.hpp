// The driver takes a call through the check and its phases, and turns a failure into the error code.
#pragma once

#include "entry/call.hpp"

namespace veldris {

// Every call but the queries and the shortcut for diagonal matrices. Returns the caller's error code.
int drive(const Call& call) noexcept;

}  // namespace veldris
