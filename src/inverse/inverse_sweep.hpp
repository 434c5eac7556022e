// The entries of Z = inv(B) on the pattern of the factor of B, by the recurrence of Takahashi, Fagan and Chin.
//
// The pivot blocks c are taken from the last to the first. In the terms of factor.hpp, let R be the rows after c,
// T = inv(L11) P and W = Q inv(U11); for symmetric types W = T' inv(D), and for Cholesky P = D = I. Then
//
//     Z(R, c) = -Z(R, R) L(R, c) T       Z(c, R) = -W U(c, R) Z(R, R)       Z(c, c) = (W - Z(c, R) L(R, c)) T
//
// and all of Z(R, R) lies on the pattern. Z(i, j) takes the place that B(i, j) was loaded into, so no interchange is
// left in it; the square of a symmetric supernode gets both triangles. The bits are the same for any number of threads.
//
//     descent                    when, and on which thread
//     panel_step, narrow_step    what
//     ancestors, fronts          where Z(R, R) lies
#pragma once

#include <memory>

#include "factor/factor.hpp"

namespace veldris {

class InverseSweep {
public:
    // Takes all the memory that the sweep needs, or throws OutOfMemory. The factor is valid and has no Schur block.
    static std::unique_ptr<InverseSweep> prepare(const Analysis& analysis, const Factor& factor, int threads);
    virtual ~InverseSweep() = default;

    // Turns `values`, the factor's or a copy of them, into Z. It runs once and cannot fail. Returns the time of the
    // clock at which the last supernode, the first to be inverted, was done.
    virtual double run(const Buffer& values) = 0;
};

}  // namespace veldris
