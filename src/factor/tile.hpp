// What is done for one tile (analysis.hpp), left-looking: it is cleared and loaded, loses the products of its sources
// in the order of their list, then those of the earlier panels of its own block, and at last goes through its pivot
// blocks. In L U all of that holds for its mirror image as well. Tiles of the Schur block stop after their sources.
//
// With two levels, a tile of the global separator first takes the parts as if each lived in a memory of its own: their
// products go into slices, the slices are added in pairs, and their total is added to the tile once.
#pragma once

#include <climits>

#include "factor/factor.hpp"
#include "factor/schedule.hpp"

namespace veldris::numeric {

class Thresholds;

// The memory of one thread.
struct Workbench {
    Buffer place;    // by position: its row in the target's block
    Buffer scratch;  // of whichever kernel runs
    Buffer slices;   // two levels: the sums of parts for one tile
};
size_t scratch_bytes(const Analysis& analysis, ValueKind kind);
size_t slices_bytes(const Analysis& analysis, ValueKind kind);

// How much of that is done at one go: all, or out of core what the sources of one stretch allow.
struct Pass {
    Excerpt targets{}, sources{};
    int first_source = 0, end_of_sources = INT_MAX;
    bool loads = true, finishes = true;
};

struct Job {
    const Analysis& analysis;
    const void* values;  // of the matrix, scaled
    const Array<char>& stale;
    Thresholds& thresholds;
    Factor& factor;
    Pass pass{};
};

// Computes the stale supernodes of the schedule, with their interchanges and tallies. Returns false after a pivot that
// is not usable, or a value of the Schur block that is not finite. No other value can be: it would have reached one of
// these.
bool compute_tiles(const Job& job, Schedule& schedule, const Array<Workbench>& benches);

}  // namespace veldris::numeric
