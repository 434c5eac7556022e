// LSQR (Paige and Saunders 1982) on any real operator.
#pragma once

#include "ZEPH/corelib/matrices/smat.hpp"
#include "zeph/lsqr.h"

namespace veldris::zeph {

using LsqrOptions = struct lsqr_param;
using LsqrResults = struct lsqr_output;

// For a caller with many small problems to keep from one to the next.
struct LsqrWorkspace {
    Scratch<double> values;
};

// Minimises |op x - b|, or |op' x - b|. The operator's m and n appear in the printed report only.
void least_squares(const linop& op, bool transposed, vec& x, const vec& b, const LsqrOptions& options,
                   LsqrResults& results, LsqrWorkspace& workspace);

}  // namespace veldris::zeph
