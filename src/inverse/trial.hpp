// Whether the inverse can be trusted. A tiny pivot costs the sweep twice the digits that it costs a solve, and no
// refinement follows. So if pivots were replaced or lie far apart, the entries of the inverse at the smallest ones are
// also found by solves, and the two must agree. Cholesky needs no trial: its entries do not grow.
//
// It is a sample, and it tries the sweep only: what the factor itself has wrong, the solves have wrong too.
#pragma once

#include "solve/solve.hpp"

namespace veldris {

class InverseTrial {
public:
    // Needs the factor: it comes before the sweep. Throws OutOfMemory.
    InverseTrial(const Factorized& system, int threads);

    bool confirms(const Buffer& z) const;

private:
    // An entry of the caller's inverse.
    struct Witness {
        int64_t place;
        double row_scale, column_scale;
        Complex solved;
        double largest;  // of its column
    };

    template <class K>
    void solve_for_witnesses(const Factorized& system, int threads);

    const ValueKind kind_;
    Array<Witness> witnesses_;
};

}  // namespace veldris
