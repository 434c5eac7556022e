// What the kinds for saddle-point matrices share, and what the iterative route asks of them.
#pragma once

#include "ZEPH/corelib/matrices/smat_utils.hpp"
#include "ZEPH/corelib/solvers/precons.hpp"
#include "zeph/saddle_point.h"

namespace veldris::zeph {

// General storage need not hold the zeros by which the constraints are known.
inline Index guess_constraints(const smat& a) {
    const Owned<smat> completed = copy(a);
    insert_zero_diagonal(*completed);
    return smat_guess_constraint_size(completed.get());
}

double augblock_bytes(const precon& p);  // of its incomplete factor

}  // namespace veldris::zeph
