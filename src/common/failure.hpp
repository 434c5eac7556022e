// How a phase fails. A Failure is thrown where the fault is found and caught once, in the exported entry, which turns
// it into the caller's error code and message. It never crosses a parallel region (see threads.hpp).
#pragma once

#include <array>

namespace veldris {

enum class Error {
    none = 0,
    input = -1,
    memory = -2,
    ordering = -3,
    numerical = -4,
    matching = -6,
    silent_input = -7,  // an input error while messages are off
    overflow = -8,
};

struct Failure {
    Error error;
    int code;  // the internal code: which check failed; shown as "error_num"
};

inline constexpr Failure ordering_failed{Error::ordering, -1};
inline constexpr Failure count_overflow{Error::overflow, -182};
inline constexpr Failure bad_pivot{Error::numerical, -1};  // zero, not finite, or not positive in Cholesky
inline constexpr Failure iteration_failed{Error::numerical, -3};
inline constexpr Failure file_failed{Error::numerical, -5};
inline constexpr Failure preconditioner_failed{Error::numerical, -6};
inline constexpr Failure refinement_diverged{Error::numerical, -112};

using FileName = std::array<char, 40>;

// What has failed on a file. It is thrown as it is, and reported as file_failed.
struct FileFailure {
    FileName name{};
    const char* action = "";  // that was not possible
    int reason = 0;           // errno; 0: the file does not hold what was written into it
};

}  // namespace veldris
