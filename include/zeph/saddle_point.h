/* Preconditioners and direct solvers for saddle-point matrices
 *
 *     A11  A12      whose last k rows are constraints.
 *     A21  A22
 *
 * The kinds take either storage, and keep copies of what they need. Where k is not given they guess it as
 * smat_guess_constraint_size does, with missing diagonal entries counting as zeros. The guess never finds a single
 * constraint: give its number. A setup that fails logs why and returns 0. CP_DIRECT and SCHILDERS hand the fields
 * caller_iparam and caller_dparam to the direct solver (zeph/direct.h), and take complex values too. */
#ifndef ZEPH_SADDLE_POINT_H
#define ZEPH_SADDLE_POINT_H

#include "zeph/precon.h"

VELDRIS_BEGIN_C

/* CP_DIRECT: the matrix with only the diagonal of A11, factorized exactly; the field M is the direct_factorization.
 * ipar[0] is k, or negative for a guess (-1). The setup returns the entries of the factor, and leaves them in ipar[7].
 */
ZEPH_PRECON_KIND(cp_direct);
precon* precon_cp_direct_create_param(int constraints);
int precon_cp_direct_setup(precon* P, smat* A);
vec* precon_cp_direct(vec* dst, precon* P, const vec* b);
void precon_cp_direct_free(precon* P);

/* SCHILDERS: a matching chooses a column for each constraint, so that A21 = [S N], and only S is factorized. With D
 * the diagonal of A11 at the columns of N (1 in the place of 0), M is
 *
 *     0  0  S'
 *     0  D  N'
 *     S  N  0
 *
 * `split` is the order of A11, or 0 for a guess. The setup fails without constraints, or if one finds no column. */
ZEPH_PRECON_KIND(schilders);
precon* precon_schilders_create_param(int split);
int precon_schilders_setup(precon* P, smat* A);
vec* precon_schilders_apply(vec* dst, precon* P, const vec* b);
void precon_schilders_free(precon* P);

/* AUGBLOCK, for real symmetric matrices: M has the diagonal blocks A11 + A12 A12' and I. The first has to be positive
 * definite. Each apply solves it to 1e-6 by at most 300 steps of conjugate gradients, preconditioned by ILDLT_BK. */
ZEPH_PRECON_KIND(augblock);
precon* precon_augblock_create_param(void);
int precon_augblock_setup(precon* P, smat* A);
vec* precon_augblock_apply(vec* dst, precon* P, const vec* b);
void precon_augblock_free(precon* P);

/* Direct solvers for a real symmetric system of order n = 2 m + k of this form, whose dotted blocks are IGNORED:
 *
 *     D  .  B'      D is diagonal without a zero, and B is regular; both have order m
 *     .  H  C'      H has order k and stores every entry
 *     B  C  .       C stores every entry too, for the first function
 *
 * The second function finds the rows of H anywhere among those of D, as the first row but row 0 that has an entry
 * beside its diagonal in the first m + k columns. The arguments are those of the main entry (veldris.h): by reference,
 * the upper triangle with indices from 1, and only x is written. Phases 12, 13, 22 and 23 eliminate; 13, 23 and 33
 * solve; -1 releases; the others do nothing. Each function keeps one elimination for the whole process, and serves one
 * thread at a time. They return 1, or 0 with a message for a solve without its elimination, and for one that leaves
 * more than 1e-6 of b, since B is nearly singular. A matrix of another form, or whose border is singular, ends the
 * process with a message and status 9. */
int xxwrenxxhyperpspike_(const int* phase, const int* n, const int* k, const int* ia, const int* ja, const double* a,
                         const double* b, double* x);
int xxwrenxxhyperpspikebounds_(const int* phase, const int* n, const int* k, const int* ia, const int* ja,
                               const double* a, const double* b, double* x);

VELDRIS_END_C
#endif
