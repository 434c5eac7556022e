// The numerical factorization: Analysis and values in, Factor out. One engine serves all value kinds and pivot rules.
//
//     factorize.cpp    memory, scaled values, which supernodes are stale, the totals
//     schedule         when, and on which thread
//     tile             what: load, subtract the sources in a fixed order, factorize
//     thresholds       which pivots are too small
//     diagonal_shift   a second attempt, if the entries run away
//     stretch_files    out of core: the values of a stretch as text in a `scratch_file`
//     pivot_block, substitution, product    the three dense kernels; `packed` and `lanes` lie beneath them
//
// A tile is computed in the same way whichever thread takes it and however many there are: one analysis gives the same
// bits in every run.
#pragma once

#include "factor/diagonal_shift.hpp"
#include "factor/factor.hpp"
#include "factor/schedule.hpp"
#include "factor/tile.hpp"

namespace veldris {

struct FactorOptions {
    int threads = 1;
    bool bunch_kaufman = false;     // L D L' only
    bool single_precision = false;  // real types but the definite one
    int perturbation_exponent = 0;  // iparam(10)
    bool determinant = false;
    bool after_doubt = false;    // these values gave a doubtful factor that failed its trial: shift at once
    int32_t* changed = nullptr;  // iparam(41): a mark for each entry, 1 if its value is new; set back to 0
};

// What is kept from one factorization to the next, so that none but the first allocates or plans. It belongs to one
// analysis, and serves all its factors, value kinds and thread counts, one call at a time.
struct FactorWorkspace {
    numeric::Schedule schedule;
    Array<numeric::Workbench> benches;
    Array<char> stale;     // by supernode: is to be computed
    Buffer scaled_values;  // of the matrix, if there is a scaling
    Buffer row_sizes;      // for the thresholds of L D L'
    numeric::DiagonalShift shift;
};

// The type of the matrix decides the method; it has the storage of the analysed type. The factor's memory is used
// again where it fits. Throws Failure, FileFailure or OutOfMemory, and leaves the factor failed then.
void factorize(const Analysis& analysis, const Matrix& matrix, const Scaling& scaling, const FactorOptions& options,
               FactorWorkspace& workspace, Factor& factor);

// Of the factor and the workspace together.
size_t factorization_bytes(const Analysis& analysis, MatrixType type, const FactorOptions& options);
// The part of that which a factorization out of core holds only while it runs. No solve holds more for its stretches.
size_t stretches_bytes(const Analysis& analysis, ValueKind kind);

}  // namespace veldris
