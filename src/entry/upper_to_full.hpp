// From the upper triangle of a symmetric or Hermitian matrix to both, in the caller's arrays.
#pragma once

#include "common/matrix.hpp"
#include "common/memory.hpp"

namespace veldris {

class UpperToFull {
public:
    // For a pattern that has passed the input check. Throws OutOfMemory, or Failure if both do not fit 32 bits.
    explicit UpperToFull(const Pattern& pattern);

    // Once, on the arrays of that pattern. It cannot fail.
    void expand(MatrixType type, int* ia, int* ja, void* a);

private:
    template <class K>
    void expand_values(int* ia, int* ja, typename K::input* a);

    Array<int> below_;  // by row: its entries left of the diagonal, and then where the next of them goes
};

}  // namespace veldris
