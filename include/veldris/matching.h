/* The matchings of the direct solver, apart from any handle. They choose for each column a row, so that the product of
 * the chosen entries' moduli is largest, and find the natural logarithms ur and vc of a scaling:
 *
 *     log |a(i, j)| + ur[i] + vc[j] <= 0,  with equality for the chosen entries.
 *
 * Values are real; those that are zero or not finite count as absent. Indices count from 0 unless said otherwise. A
 * square matrix that is structurally singular gets as many entries as its pattern allows, and the rest is paired off.
 */
#ifndef VELDRIS_MATCHING_H
#define VELDRIS_MATCHING_H

#include "utility.h"

VELDRIS_BEGIN_C

/* For a matrix with both triangles: row_of[j] receives the row of column j. With `transposed`, ur[j] belongs to the
 * row row_of[j] instead of row j. Returns 0, or -2 if memory runs out. */
int mps_veldris(int unused1, int unused2, int unused3, int n, const int* ia, const int* ja, const double* a,
                int* row_of, double* ur, double* vc, int transposed);

void convert2abs_(const int* nnz, const double* complex_values, double* moduli);

/* Copies a matching that counts from 1, and turns its 2n logarithms (vc, then ur) into factors of at most 1e25. For the
 * types -4, -2 and 6 the first n are those of the symmetric scaling. Positions whose perm_in is among the last `nschur`
 * are moved to the end of the factors, as 1. `mode` 0 makes all factors 1; -1 also makes perm_out the identity. */
void rr33adcopy_(const int* mode, const int* n, const int* perm_in, const double* logarithms, int* perm_out,
                 double* factors, const int* mtype, const int* nschur);
/* The factors alone. */
void rr33adcopy2_(const int* mode, const int* n, const int* perm_in, const double* logarithms, double* factors,
                  const int* mtype, const int* nschur);

/* ---- Rectangular matrices and saddle points ---- */

/* The largest sum of the stored values w, zeros included. match->p[j] is the row of column j, or -1, and
 * u[i] + v[j] >= w(i, j) with equality for the chosen entries; an empty row has u = -DBL_MAX. With `use_v` the search
 * starts from v, which then counts against the weights of its column. Without memory: no row, and u = v = 0. */
void ZEPHVELD_smat_maxmatching(const ZEPHVELD_smat* W, perm* match, double* u, double* v, int use_v);
/* The same for the largest product. With `use_v`, vc[j] is on entry the logarithm of what column j counts as divided
 * by. If a logarithm reaches half that of DBL_MAX, all become 0. */
void ZEPHVELD_smat_unsym_reordering_mps(const ZEPHVELD_smat* A, perm* match, double* ur, double* vc, int use_v);

/* For the upper triangle of [H B'; B 0], the rows of B: all from the first row on, other than the last, that stores
 * just one entry, of modulus at most 1e-8. */
int ZEPHVELD_smat_guess_constraint_size(const ZEPHVELD_smat* A);
/* The stored entries as four new general matrices [ff fc; cf cc], ff of order nf. The lower two are made only if both
 * pointers are given. Without memory all are NULL. */
void ZEPHVELD_smat_fc_split(const ZEPHVELD_smat* A, int nf, ZEPHVELD_smat** ff, ZEPHVELD_smat** fc, ZEPHVELD_smat** cf,
                            ZEPHVELD_smat** cc);
double ZEPHVELD_vec_inf_norm(const double* values, int length);

/* ---- Symmetric matrices, as upper triangles with sorted rows: pivots of order 2 ----
 *
 * `pivots` has a bit for each position of an order: set for a pivot of order 1, clear for both halves of a pair. */

/* Cuts the cycles of a matching into pairs, keeps those that lack a diagonal entry above 1e-8, and finds an order in
 * which each stays together. `order` holds the matching on entry, and on return the index at each position. `method` is
 * as iparam(2); `domains`, `ranges` (room for `domains` pairs, and for two at least), `parallel` and `nodes` are as in
 * veldris/utility_ordering.h. If two nodes or more remain, marks[k] is -1 at the positions of their separators and 0
 * elsewhere. Returns 1, or -2 if memory runs out. */
int ZEPHVELD_mps_sym_veldris(int n, const int* ia, const int* ja, const double* a, int method, int domains, int* order,
                             bitvec* pivots, int* domains_found, int* ranges, int parallel, int* nodes, int* marks);
/* Orders the matrix without regard to pairs, and brings them together afterwards with the next function. Prints how
 * many cycles there are of each length. The methods that find no domains give the ranges (1, n), (n + 1, n + 1). */
int ZEPHVELD_mps_sym_2(int n, const int* ia, const int* ja, const double* a, int method, int domains, int* order,
                       bitvec* pivots, int* domains_found, int* ranges, int parallel, int* nodes);
/* p->p[i] is the position of index i, and the cycles have one or two members. The earlier of two waits for the later if
 * its row begins with a modulus below 1e-4; the larger beginning then comes first. Returns 1, or 0 without memory. */
int ZEPHVELD_enforce_2x2_blocking_order(const ZEPHVELD_smat* A, perm* p, const permcycle* pairs);
/* Not available: changes nothing and returns 0. */
int ZEPHVELD_put_zero_1x1s_to_end(void);

/* The pattern of A with the entries added that make the two rows of each pair alike. order->p[k] is the index at
 * position k; map->p receives the new place of each entry of A; all bits of `pivots` become set. NULL if a diagonal
 * entry is not stored or memory runs out. */
ZEPHVELD_smat* ZEPHVELD_build_padded_2x2_mat(const ZEPHVELD_smat* A, const perm* order, bitvec* pivots, perm* map);
/* The pattern below the diagonal. Every diagonal entry must be stored. NULL without memory. */
ZEPHVELD_smat* ZEPHVELD_smat_sym_trans_pta(const ZEPHVELD_smat* A);

/* Factors d, found in one pass, that make the largest |d[i] a(i, j) d[j]| of each row 1. Every row must begin with its
 * diagonal entry. */
void ZEPHVELD_smat_equilibrate_ts(const ZEPHVELD_smat* A, double* d);
/* u and v are the row and column factors (not their logarithms) of a matching of A. Multiplies u[index] by sqrt(x), or
 * divides it, for x >= 1, and changes as little else as keeps the matched entries 1 and all others at most 1. They
 * return 1, or 0 without memory. */
int ZEPHVELD_adapt_symscaling_greater(const ZEPHVELD_smat* A, const perm* match, double* u, double* v, int index,
                                      double x);
int adapt_symscaling_smaller(const ZEPHVELD_smat* A, const perm* match, double* u, double* v, int index, double x);

VELDRIS_END_C

#endif
