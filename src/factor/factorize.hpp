// The numerical factorization: Analysis and values in, Factor out.
#pragma once

#include "factor/factor.hpp"

namespace veldris {

struct FactorOptions {
    int threads = 1;
    bool bunch_kaufman = false;     // L D L' only
    bool single_precision = false;  // real types but the definite one
    int perturbation_exponent = 0;  // iparam(10)
    bool determinant = false;
    int32_t* changed = nullptr;  // iparam(41): a mark for each entry, 1 if its value is new; set back to 0
};

// What is kept from one factorization of a handle to the next, so that none but the first allocates.
struct FactorWorkspace {};

// The type of the matrix decides the method; it has the storage of the analysed type. The factor's memory is used
// again where it fits. Throws Failure or OutOfMemory, and leaves the factor failed then.
void factorize(const Analysis& analysis, const Matrix& matrix, const Scaling& scaling, const FactorOptions& options,
               FactorWorkspace& workspace, Factor& factor);

// Of the factor and the workspace together.
size_t factorization_bytes(const Analysis& analysis, MatrixType type, const FactorOptions& options);

}  // namespace veldris
