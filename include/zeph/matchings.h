/* Matchings that find large entries for the diagonal or for pivots of order 2, and the scalings that go with them.
 * Matrices are square, with sorted rows and real or complex values, of which the moduli count. A diagonal entry that is
 * not stored is 0. The caller makes the permutations, real vectors and bit vectors, with the matrix's order.
 *
 * NOTHING HERE CHECKS THE COLUMNS OF A RECORD, and one out of range may overwrite memory: smat_check_ja
 * (zeph/smat_utils.h) finds it. */
#ifndef ZEPH_MATCHINGS_H
#define ZEPH_MATCHINGS_H

#include "zeph/perm.h"
#include "zeph/smat.h"

typedef void (*smat_matching_function)(const smat* A, perm* match, vec* logs, vec* other_logs);
typedef void (*smat_ordering_function)(const smat* A, perm* p);

VELDRIS_BEGIN_C

/* ---- Of rows to columns. match->p[j] becomes the row of column j: invert it to permute the rows. ---- */

/* The largest product, in either storage; match is a permutation also for a singular matrix. r and c become logarithms:
 * |a(i, j)| exp(r[i] + c[j]) is at most 1, and 1 where matched. If one reaches half the logarithm of DBL_MAX, the log
 * says so and all become 0. Entries that are 0 or not finite take no part. Mind the order of r and c. */
void smat_unsym_reordering_mps_sr(const smat* A, perm* match, vec* r, vec* c);
void smat_unsym_reordering_mps(const smat* A, perm* match, vec* c, vec* r);
/* This one warns of each row that finds no column. With `warm` the search starts from the column scaling exp(-c). */
void smat_unsym_reordering_mps_ps(const smat* A, perm* match, vec* r, vec* c, int warm);
/* The largest sum of the real values of G, of any shape and in general storage, with duals u[i] + v[j] >= g(i, j) and
 * equality where matched. An empty row has u = -DBL_MAX. Each row that finds no column gives a warning; unless G is
 * square, a column without a row gets -1. Where not all rows find one, the sum is the largest for those that do.
 * Differences below 1e-12 count as ties. With `warm` the search starts from v, unless columns are left over. */
void smat_maxmatching(const smat* G, perm* match, vec* u, vec* v, int warm);
/* Not available: logs an error and changes nothing. */
void smat_unsym_reordering_mc64(const smat* A, perm* match, vec* r, vec* c);

/* ---- Of a symmetric matrix; general storage gives a warning. match->p[i] becomes the partner of i, or i, and
 * pair_members marks those that have one. The scaled matrix is scale[i] a(i, j) scale[j]. All return 1. ---- */

/* From the first row on, each takes its largest free entry that is not 0. A pair is scaled by 1 / |a(i, j)|, not by the
 * root of that; a single by 1 / sqrt |a(i, i)|, or by 1 with a warning if that entry is below 1e-8. */
int smat_symmatch_greedy(const smat* A, perm* match, bitvec* pair_members, vec* scale);
/* From the last row on, each takes its first free entry. A pair is scaled by 1 / max(|a(i, j)|, 1); a single as above,
 * with the bound 1e-16. The logged numbers include singles that an earlier row took after all. */
int smat_symmatch_greedy2(const smat* A, perm* match, bitvec* pair_members, vec* scale);
/* The matching of the largest product, its cycles cut into pairs; an odd cycle leaves a single. No scaled entry is
 * above 1. The matched ones are 1, unless the matrix is structurally singular. Where that would take extreme factors,
 * the scaling is that of smat_equilibrate. */
int smat_symmatch_mps(const smat* A, perm* match, bitvec* pair_members, vec* scale);
/* The same for the largest sum of a real symmetric G that must have general storage: u[i] + u[j] >= g(i, j), v = u. */
int smat_symmatch_msd(const smat* G, perm* match, bitvec* pair_members, vec* u, vec* v);

/* ---- Equilibration of a symmetric matrix, from its upper triangle: no |d[i] a(i, j) d[j]| is above 1 ---- */

/* For real logarithms L: u[i] + u[j] >= l(i, j), from the last row to the first. Without a diagonal entry, u[i] >= 0.
 */
void smat_sym_dual(const smat* L, vec* u);
vec* smat_equilibrate(const smat* A); /* d = exp(-u) for L = log |A| */
/* Bunch's method; every diagonal entry must be stored. A null row gets an error in the log and d = 1. Unless match is
 * NULL, it pairs each variable, from the last on, with the one of its largest entry if both are still free. */
vec* smat_equilibrate_ts(const smat* A, perm* match);
/* The same in place for the lower triangle a[i][j], 1 <= j <= i <= n - 1, which becomes a[i][j] / (d[i] d[j]). A row
 * with nothing up to its diagonal gets a warning and d = 1. */
void symequil(double** a, int32_t n, double* d);

/* ---- Orders that keep pivots of order 2 together. p is old to new. `singles` has a bit for each position: set for a
 * pivot of order 1, clear for both positions of a pair. ---- */

/* Matches (with smat_unsym_reordering_mps, say), pairs, and orders the pivots (with smat_reordering_metis, say), which
 * `order` gets as a pattern. scale = exp of the mean of both logarithms. `singles` describes the order after the
 * pairing, NOT the final p. Both return 1; the second ends after the pairing and does not call `order`. */
int smat_symmetrize_combine_2x2_frr(const smat* A, perm* p, vec* scale, smat_matching_function match,
                                    smat_ordering_function order, bitvec* singles);
int smat_symmetrize_scaling_frr(const smat* A, perm* p, vec* scale, smat_matching_function match,
                                smat_ordering_function order, bitvec* singles);
/* The pairing: cuts each cycle of the matching into pairs. An odd cycle of three or more sends its smallest index to
 * the last free position. */
void smat_reordering_matching_sym2(const smat* A, const perm* match, perm* p, bitvec* singles);
/* The same from a symmetric matching: each pair stands where its first member would. */
void build_diag22_reordering(const perm* match, const bitvec* pair_members, perm* p, bitvec* singles);

/* A matrix in the paired order becomes the upper triangle with one row for each pivot; its values lose their meaning.
 * cond_map, of the old order, receives the first position of each pivot. */
void compress_2x2_blocks(smat* A, const bitvec* singles, perm* cond_map);
/* From an order of the pivots, which is left inverted, to a new one of the paired positions. */
perm* expand_cond_perm(const bitvec* singles, const perm* cond_map, perm* cond_perm);
/* Both steps, with smat_reordering_metis between them, for the A that p pairs. Compose: perm_permute(p, result). */
perm* condense_metis_perm(const smat* A, const bitvec* singles, const perm* p);

/* These three need symmetric storage. The first moves the singles with a zero diagonal to the end, in reverse order. */
void put_zero_1x1s_to_end(const smat* A, perm* p, const bitvec* singles);
/* The earlier member of a cycle of two waits for the later if its diagonal is below 1e-6; the larger then comes first.
 */
void enforce_2x2_blocking_order(const smat* A, perm* p, const permcycle* cycles);
/* The pattern of A, not permuted and without values, with the entries added that make the two rows of each pair alike.
 * map_o2f, of length nnz, receives the new position of each entry of A. All bits of `singles` become set. */
smat* build_padded_2x2_mat(const smat* A, const perm* p, bitvec* singles, perm* map_o2f);

VELDRIS_END_C
#endif
