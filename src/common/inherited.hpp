// What a thread has set for itself, and what the members of its teams take over from it.
#pragma once

#include <cstdint>
#include <optional>

#include "common/stop.hpp"

namespace veldris {

struct Inherited {
    StopGuard::Catches catches = StopGuard::Catches::nothing;
    std::optional<int> log_level;             // of the iterative library, in the place of the process's
    std::optional<uint64_t> host_arithmetic;  // the mode of the host, while a NoTraps has changed it
    bool in_team = false;
};

// What stop throws in a team that has run out of memory without a guard. The process ends after the region: exit()
// would take BLAS and the host's objects away from under the other members.
struct TeamOutOfMemory {
    const char* text;  // a constant
};

inline thread_local constinit Inherited inherited;

}  // namespace veldris
