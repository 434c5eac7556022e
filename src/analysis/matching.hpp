// Matchings of the caller's matrix: they find large entries for the diagonal, or for pivots of order 2, and a scaling
// that makes these 1 and no other entry larger. Entries that are zero or not finite take no part. The rows and columns
// from `leading` on (a Schur block) keep their places and the factor 1.
#pragma once

#include <span>

#include "analysis/analysis.hpp"
#include "analysis/assignment.hpp"

namespace veldris {

// log |a| of the leading block, with both triangles if only one is stored.
Weights weights_of(const Matrix& matrix, int leading, int threads);

// The largest product. row_of is a permutation, also if the matrix is structurally singular.
Assignment match_largest_product(const Matrix& matrix, int leading, int threads);

// For the upper triangle of [H B'; B 0]: the rows of B, or 0 if the matrix does not end in such a block.
int count_constraints(const Matrix& matrix, int leading);

// Exchanges each constraint with a variable, so that the product of |b(i, j)| / sqrt |h(j, j)| is largest.
Assignment match_constraints(const Matrix& matrix, int leading, int constraints, int threads);

// Gives up a scaling whose factors cannot be multiplied with each other.
void drop_extreme_scaling(Assignment& assignment);

Scaling scaling_of(const Assignment& matching, MatrixType type, int n);

// Cuts the cycles of a symmetric matrix's matching into pivots of order 2, and returns each index's partner or -1.
// Two indices that both have a diagonal entry need no such pivot.
Array<int> pair_up(const Matrix& matrix, std::span<const int> row_of);

}  // namespace veldris
