// The Schur complement S, as the last supernodes of a valid factor hold it. Neither matching nor scaling nor ordering
// touches that block, so it is the caller's as it stands. Its rows and columns count from 0 here, and its values have
// the type of the factor's, also in single precision.
#pragma once

#include "solve/refine.hpp"

namespace veldris {

// Compressed rows with indices from 1: Analysis::schur_entries entries, for symmetric types of the upper triangle.
void copy_schur(const Analysis& analysis, const Factor& factor, void* values, int* row_starts, int* columns);

// Whether S v is right for a random v: what refined solves with A11 say of it must agree. For a factor whose `schur` is
// in doubt.
bool confirms_schur(const Matrix& matrix, const Factorized& system, int threads, SolveContext& solves,
                    RefinementContext& context);

bool schur_is_full(const Analysis& analysis);

// A caller's block, column by column, that stands for the entries (top, left) to (bottom, right) of S, inclusive.
struct SchurWindow {
    int64_t top, left, bottom, right;
    void* values;
    int64_t stride;
};

// window = alpha window + beta S wherever S has an entry; for symmetric types only on and below its diagonal. alpha and
// beta are real.
void add_schur(const Analysis& analysis, const Factor& factor, const void* alpha, const void* beta,
               const SchurWindow& window);

}  // namespace veldris
