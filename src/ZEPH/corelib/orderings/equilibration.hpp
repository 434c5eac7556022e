// Symmetric scalings that leave no entry above 1. Only the upper triangle is read.
#pragma once

#include "ZEPH/corelib/matrices/smat_utils.hpp"

namespace veldris::zeph {

// smat_equilibrate: factors d with |d[i] a(i, j) d[j]| <= 1, for real or complex values.
Owned<vec> equilibrate(const smat& a);

// smat_sym_dual: the same in logarithms, u[i] + u[j] >= logs(i, j).
void find_symmetric_duals(const smat& logs, vec& u);

// exp(-dual), but never 0 or infinite.
double factor_from_dual(double dual);

}  // namespace veldris::zeph
