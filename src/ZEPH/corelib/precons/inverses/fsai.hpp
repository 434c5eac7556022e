// The factorized sparse approximate inverse of a symmetric matrix (after Kolotilina and Yeremin 1993):
//
//     inv(A) ~ L' D L,      L unit lower triangular,      D the inverses of pivots of order 1 and 2.
//
// Row i of L is (g, 1), where g lies on a pattern (fsai_pattern.hpp) and makes A g + A(:, i) small in the rows before
// the pivot. The rows are independent, with one exception: a small pivot is paired with the next row, and later
// patterns leave such a pair out. So all threads work up to the first small pivot, and one goes on from there.
#pragma once

#include "ZEPH/corelib/matrices/smat.hpp"
#include "zeph/inverses.h"

namespace veldris::zeph {

// zeph/inverses.h tells their meaning. All have been checked.
struct FsaiOptions {
    int exponent, pattern, solution;
    double drop, fill_factor, fill_exponent, pivot_threshold;
    bitvec* blocks;             // may be null
    const perm* first_columns;  // may be null

    Index first_column(Index row) const { return first_columns ? first_columns->p[row] : 0; }
};

struct FsaiFactors {
    Owned<smat> l, d;
};

// Logs the sizes, counts and times, except the last line. The matrix is real, square and in general storage.
FsaiFactors factorized_inverse(const Source& source, const smat& a, const FsaiOptions& options);

}  // namespace veldris::zeph
