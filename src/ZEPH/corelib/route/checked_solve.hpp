// One right-hand side of the iterative route. Whatever the method claims, the status comes from b - A x.
#pragma once

#include "ZEPH/corelib/solvers/precons.hpp"
#include "zeph/route.h"

namespace veldris::zeph {

struct CheckedSolve {
    int status;
    int steps;
    double relative_residual;
};

// Starts from x unless 0 is better, and leaves the best iterate in it. x may be b.
CheckedSolve solve_checked(zeph_pars& pars, const smat& a, precon* m, vec x, const vec& b);

double method_bytes(const zeph_pars& pars, double n);  // an estimate

}  // namespace veldris::zeph
