// How AMG and SMAGGR choose the points of the next level, and interpolate from them. include/zeph/multilevel.h has the
// formulas. Matrices are real and in general storage.
#pragma once

#include "ZEPH/corelib/matrices/smat_utils.hpp"
#include "zeph/multilevel.h"

namespace veldris::zeph {

// Fine and coarse points: aml_coarsen.cpp

Owned<vec> negative_row_norms(const smat& a);

// A mark for each point, from the pattern of the strong couplings with its diagonal. theta is for the log. A row of
// more than `longest_row` entries raises no priorities.
Owned<perm> split_points(Csr<NoValue> strong, double theta, Index longest_row);

struct SplitOrder {
    Owned<perm> places;  // of the unknowns: the fine first, both kinds in their old order
    Index coarse_size;
};
SplitOrder split_order(const perm& marks, Index block_size);

// The fine rows of the prolongation: amg_interpolation.cpp

Owned<smat> standard_interpolation(const smat& a_ff, const smat& a_fc, const vec& norms, double theta_neg,
                                   double theta_pos);
// Refuses a singular diagonal block.
Owned<smat> block_interpolation(const smat& a_ff, const smat& a_fc, const vec& norms, Index block_size, double theta);

// Aggregates: aml_aggregation.cpp

struct Aggregates {
    Owned<perm> of_point;
    Index count;
};
Aggregates aggregate(const smat& a, double eps);
Owned<smat> tentative_prolongation(std::span<const int32_t> aggregate_of, Index count, Index block_size);
Owned<smat> smoothed_prolongation(const smat& a, const smat& tentative, double eps, double omega);

}  // namespace veldris::zeph
