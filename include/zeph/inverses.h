/* Sparse approximate inverses: preconditioners that are applied by sparse products alone. Each row or column is a small
 * problem of its own, so setup and apply use all OpenMP threads, with the same bits for any number of them.
 *
 * The matrix is real, square and finite; it is not read after the setup. A setup that cannot leave a finite result, or
 * meets a parameter outside its range, logs an error and returns 0; the record can then be set up again or freed. */
#ifndef ZEPH_INVERSES_H
#define ZEPH_INVERSES_H

#include "zeph/precon.h"

enum { XFSAI_QR, XFSAI_RESTRICTED_LSQR, XFSAI_LSQR, XFSAI_NE, XFSAI_SUB_ITERATIVE, XFSAI_SUB_DIRECT };
enum { XFSAI_MATRIX_EXPONENT, XFSAI_SYMBOLIC_INVERSE, XFSAI_APPROXIMATE_SYMBOLIC_INVERSE };

VELDRIS_BEGIN_C

/* ---- By columns (Grote and Huckle) ----
 *
 * Column j of the smat behind the field M minimises |A m - e(j)| on a given pattern. One that fails or comes out zero
 * becomes that of DIAG. Either storage will do. The result is not symmetric, even if A is: do not use it with PCG. */

/* SPAIONE: the pattern of A. The class record's setup is the sparse one, which takes a few steps of LSQR for a column
 * and warns of general storage. The dense one solves exactly. If A is symmetric, one full row makes the setup slow. */
ZEPH_PRECON_KIND(spaione);
int precon_spaione_setup_sparse(precon* P, smat* A);
int precon_spaione_setup_dense(precon* P, smat* A);
vec* precon_spaione_apply(vec* dst, precon* P, const vec* b);
vec* precon_spaione_apply_trans(vec* dst, precon* P, const vec* b); /* on one thread */
void precon_spaione_free(precon* P);

/* SPAINDIAG: a band of ipar[0] = n_diag (1) places on each side of the diagonal. Aborts if A has fewer than
 * 2 n_diag + 1 columns. Entries up to 1e-16 in magnitude are left out. */
ZEPH_PRECON_KIND(spaindiag);
precon* precon_spaindiag_create_param(int n_diag);
int precon_spaindiag_setup(precon* P, smat* A);
vec* precon_spaindiag(vec* dst, precon* P, const vec* b);
void precon_spaindiag_free(precon* P);

/* ---- Factorized (after Kolotilina and Yeremin) ----
 *
 * inv(A) is about L' D L, for a symmetric A in general storage; symmetric storage aborts. L is unit lower triangular,
 * and D has blocks of order 1 and 2. The field M points to a record that begins with L and D as two smat pointers.
 *
 *   dpar[0]  drop (0)             the walk through the powers of A ignores products up to this
 *   dpar[1]  fill factor (1)      with an exponent above 0, row i of L keeps at most
 *   dpar[2]  fill exponent (0.5)      dpar[1] * (i - first_col[i]) ^ dpar[2] entries beside its diagonal
 *   dpar[3]  pivot_eps (1e-4)     a smaller pivot is paired with the next row, or else raised to this. The test is
 *                                 absolute: scale A to 1. From the first such row on, the setup runs on one thread.
 *   exponent (2)                  L has the pattern of A to this power; 0: every column from first_col[i] on
 *   blocks                        NULL, or a bit for each row: set for a pivot of order 1. A run of clear bits is cut
 *                                 into pairs. The setup clears the bits of the rows that it pairs.
 *   first_col                     NULL, or for each row i the first column of its pattern, at most i
 *
 * A matrix whose diagonal shows that its rows are in different units, as that of a definite one does, is first brought
 * to the unit of the largest entry there.
 *
 * blocks and first_col stay the caller's. One full row in A makes every pattern reach its limit, and the setup slow. */

/* XFSAI: ipar[2] is the exponent.
 *
 *   ipar[3]  how a row is solved for (XFSAI_LSQR). The first three are least-squares solutions. The last two solve on
 *            the pattern's own rows, by GMRES with ILDLT_BK or by the direct solver, and on one thread. XFSAI_NE is
 *            not available: it ends the process with status 1.
 *   ipar[4]  the pattern (XFSAI_MATRIX_EXPONENT). The others are those of the exact inverse factor, which is nearly
 *            full, and of the square of the Cholesky factor; they heed none of the limits. */
ZEPH_PRECON_KIND(xfsai);
precon* precon_xfsai_create_param(bitvec* blocks, perm* first_col, int exponent, int pattern, int solution, double drop,
                                  double fill_factor, double fill_exp, double pivot_eps);
int precon_xfsai_setup(precon* P, smat* A);
vec* precon_xfsai_apply(vec* dst, precon* P, const vec* b);
void precon_xfsai_free(precon* P);

/* MFSAI: XFSAI with its default pattern and solution. ipar[0] is the exponent; ipar[1] (solution) and ipar[2] (pattern)
 * have to be 0; ipar[3] (pivots, 0 to 4) only chooses a name in the log. */
ZEPH_PRECON_KIND(mfsai);
precon* precon_mfsai_create_param(int exponent, bitvec* blocks, perm* first_col, int pivots, int pattern, int solution,
                                  double drop, double fill_factor, double fill_exp, double pivot_eps);
int precon_mfsai_setup(precon* P, smat* A);
vec* precon_mfsai_apply(vec* dst, precon* P, const vec* b);
void precon_mfsai_free(precon* P);

VELDRIS_END_C
#endif
