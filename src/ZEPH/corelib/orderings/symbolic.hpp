// Patterns of triangular factors and of their inverses. The argument is square and its values are not read. The result
// has sorted rows, no values, and the argument's flags sym and is_complex.
#pragma once

#include "ZEPH/corelib/matrices/smat_utils.hpp"

namespace veldris::zeph {

// gen_symbolic_fact: U of U' U, with its diagonal, for the symmetric matrix that has the upper triangle of `a`.
Owned<smat> factor_pattern(const smat& a);

Owned<smat> inverse_pattern(const smat& lower);          // gen_symbolic_inv
Owned<smat> approximate_inverse_pattern(const smat& a);  // gen_symbolic_inv_approx: A + A A, of the stored entries

}  // namespace veldris::zeph
