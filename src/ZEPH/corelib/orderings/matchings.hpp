// Matchings that find large entries for the diagonal, for real or complex values in either storage. row_of[j] becomes
// the row of column j: a permutation, also for a singular matrix. The scalings are logarithms,
//
//     log |a(i, j)| + row_logs[i] + column_logs[j] <= 0,  with equality for the matched entries,
//
// or all 0 if one of them would be too large to multiply with. All fail through stop only.
#pragma once

#include "ZEPH/corelib/matrices/smat_utils.hpp"

namespace veldris::zeph {

// For square matrices. The two differ in their messages only; here both take the rows first.
void match_mps_sr(const smat& a, perm& row_of, vec& row_logs, vec& column_logs);  // smat_unsym_reordering_mps_sr
void match_mps(const smat& a, perm& row_of, vec& row_logs, vec& column_logs);     // smat_unsym_reordering_mps

// smat_maxmatching: the largest sum of the stored values of a real matrix of any shape, in general storage, with duals
// u[i] + v[j] >= w(i, j). Unless the matrix is square, a column may be left with -1.
void match_largest_sum(const smat& weights, perm& row_of, vec& u, vec& v, bool warm = false);

}  // namespace veldris::zeph
