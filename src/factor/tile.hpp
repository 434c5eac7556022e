// What is done for one tile (analysis.hpp), left-looking: it is cleared and loaded, loses the products of its sources
// in the order of their list, then those of the earlier panels of its own block, and at last goes through its pivot
// blocks. In L U all of that holds for its mirror image as well. Tiles of the Schur block stop after their sources.
#pragma once

#include "factor/factor.hpp"
#include "factor/schedule.hpp"

namespace veldris::numeric {

class Thresholds;

// The memory of one thread.
struct Workbench {
    Buffer place;    // by position: its row in the target's block
    Buffer scratch;  // of whichever kernel runs
};
size_t scratch_bytes(const Analysis& analysis, ValueKind kind);

struct Job {
    const Analysis& analysis;
    const void* values;  // of the matrix, scaled
    const Array<char>& stale;
    Thresholds& thresholds;
    Factor& factor;
};

// Computes the stale supernodes, with their interchanges and tallies. Returns false after a pivot that is not usable,
// or a value of the Schur block that is not finite. No other value can be: it would have reached one of these.
bool compute_tiles(const Job& job, Schedule& schedule, const Array<Workbench>& benches);

}  // namespace veldris::numeric
