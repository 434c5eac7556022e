// Orders of a symmetric matrix in which the two variables of each pivot of order 2 are neighbours.
//
//     matching -> its cycles, cut into pairs -> one vertex for each pivot -> ordering -> back to the variables
//
// `singles` has a bit for each position of the order after the pairing, not of the final one: it is set for a pivot of
// order 1, and clear for both positions of a pair.
#pragma once

#include <functional>

#include "ZEPH/corelib/matrices/smat_utils.hpp"

namespace veldris::zeph {

using MatchingStep = std::function<void(const smat& a, perm& row_of, vec& logs, vec& other_logs)>;  // as match_mps
using OrderingStep = std::function<void(const smat& a, perm& p)>;  // as order_by_dissection

// smat_symmetrize_combine_2x2_frr. p becomes old to new, and `scale` the factors (not logarithms) of both sides.
void order_in_pairs(const smat& a, perm& p, vec& scale, const MatchingStep& match, const OrderingStep& order,
                    bitvec& singles);

// smat_symmetrize_scaling_frr: the same up to the pairing, whose order p receives.
void pair_and_scale(const smat& a, perm& p, vec& scale, const MatchingStep& match, bitvec& singles);

}  // namespace veldris::zeph
