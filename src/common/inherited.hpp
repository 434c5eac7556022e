// What a thread has set for itself, and what the members of its teams take over from it.
#pragma once

#include <optional>

#include "common/stop.hpp"

namespace veldris {

struct Inherited {
    StopGuard::Catches catches = StopGuard::Catches::nothing;
    std::optional<int> log_level;  // of the iterative library, in the place of the process's
};

inline thread_local constinit Inherited inherited;

}  // namespace veldris
