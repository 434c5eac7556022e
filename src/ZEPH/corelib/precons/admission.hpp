// The check of its matrix with which the setup of a preconditioner begins.
#pragma once

#include "ZEPH/corelib/matrices/smat.hpp"

namespace veldris::zeph {

enum class Admitted { real_or_complex, real, real_and_finite };

// Refuses, in the name of `kind`, a matrix that is not square, has no values, or has others than those admitted.
void admit_matrix(const smat& a, const char* kind, Admitted values);

}  // namespace veldris::zeph
