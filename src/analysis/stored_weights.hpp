// The assignment problem as the exported matchings put it: a matrix whose values are the weights, and duals with
//
//     u[i] + v[j] >= weight(i, j),  with equality for the assigned entries.
#pragma once

#include "analysis/assignment.hpp"
#include "common/csr.hpp"

namespace veldris {

// Values that are not finite take no part.
Weights stored_weights(Csr<double> w);

// The start for `assign` that the duals v stand for. Without them, and where one is not finite, it is 0.
Array<double> start_from_duals(const double* v, int columns);

// The logarithms become the duals u and v. An empty row gets the lowest number.
void turn_into_duals(Assignment& assignment, Csr<double> w);

}  // namespace veldris
