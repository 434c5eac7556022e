// A finished incomplete L D L', in the one format that all symmetric kinds leave (ildlt_info in zeph/ildlt.h): how it
// is applied, looked at and cut in two. With a 2x2 pivot at k and k + 1, and a 1x1 pivot after it:
//
//     row k of the matrix L:    (i, L(i, k)) (pair_mark, L(i, k + 1))   (j, L(j, k)) (pair_mark, L(j, k + 1)) ...
//     row k + 1:                empty
//     row k + 2:                (i, L(i, k + 2)) (j, L(j, k + 2)) ...
#pragma once

#include "ZEPH/corelib/matrices/smat_utils.hpp"
#include "zeph/ildlt.h"

template <>
void veldris::destroy(ildlt_info* factor) noexcept;

namespace veldris::zeph {

inline constexpr Index pair_mark = INT32_MAX;

// Frees and clears what a factorization has made. A caller's permutation and target stay in the record.
void clear_factor(ildlt_info& factor) noexcept;

// The sweeps work in place, and pass over as many columns as L has left.
void sweep_down(const ildlt_info& factor, vec& x);           // x = inv(L) x
void sweep_up(const ildlt_info& factor, vec& x);             // x = inv(L') x
void divide_and_sweep_up(const ildlt_info& factor, vec& x);  // x = inv(D L') x

// P is the identity if there is no p. The result may be the argument.
void solve_ldlt(const ildlt_info& factor, vec& x, const vec& b, const perm* p);  // x = P' inv(L D L') P b
void solve_l(const ildlt_info& factor, vec& y, const vec& b, const perm* p);     // y = inv(L) P b
void solve_lt(const ildlt_info& factor, vec& x, const vec& y, const perm* p);    // x = P' inv(L') y

// L' with every column in a row of its own. On the diagonal, 1x1 pivots get this value, and 2x2 pivots 1.
Owned<smat> plain_l(const ildlt_info& factor, double diagonal_of_singles);
Owned<smat> plain_d(const ildlt_info& factor);

// Of the pivots; all 0 for complex ones.
struct Inertia {
    int32_t positive = 0, negative = 0;
    double log_determinant = 0;
};
Inertia inertia_of(const ildlt_info& factor);

// Takes the positions from `first` on out of the factor, as a matrix. L keeps its entries in their rows, so the sweeps
// then eliminate the leading block from a system of the whole order.
Owned<smat> cut_off_schur_complement(const ildlt_info& factor, Index first);
// The same, but those entries leave L too. The caller receives them, transposed, and the Schur complement.
void split_factor(const ildlt_info& factor, Index first, smat** coupling, smat** schur);

}  // namespace veldris::zeph
