// Orderings of the graph of A + A'. The matrix is square, in either storage, and needs no values. p has its order and
// becomes old to new, as `permuted` takes it. All log their time, and fail through stop only.
#pragma once

#include "ZEPH/corelib/matrices/smat_utils.hpp"

namespace veldris::zeph {

void order_by_dissection(const smat& a, perm& p);  // smat_reordering_metis
void order_by_amd(const smat& a, perm& p);         // smat_reordering_amd
void order_by_rcm(const smat& a, perm& p);         // smat_reordering_rcm

}  // namespace veldris::zeph
