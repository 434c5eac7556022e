/* Incomplete factorizations P A P' ~ L D L' of a symmetric matrix, as preconditioners: eight kinds, and the multilevel
 * kind MILDLT. L is unit lower triangular, and D has pivots of order 1 and 2.
 *
 * - A is square and holds its upper triangle; it is only read, and may be freed after the setup. A missing diagonal
 *   entry is a zero. General storage gives a warning, and each row is then used as it is stored. Only ILDLT_STPIV and
 *   MILDLT take complex values, which they do not conjugate.
 * - A setup that succeeds leaves a finite factor. Otherwise it logs why and returns 0, and the preconditioner can
 *   be set up again or freed. Settings that end the process instead are named below.
 * - What the elimination leaves of an entry counts as 0 if it is at most 1e-14 of what has cancelled there.
 * - An entry of a column of L D is dropped if it is at most the drop tolerance times, by the drop style: 0 the pivot;
 *   1 the pivot over an estimate of how the inverse of L grows; 2 the largest entry of the column.
 * - Of the rest, a column keeps the largest. Fill strategy 1 allows it `fill` times the mean length of a row of the
 *   whole matrix, strategy 2 `fill` times the entries stored in its own row. A fill of 0 or less sets no limit.
 * - The tests for 2x2 pivots, and the bound of 0.01 below, expect entries of about 1. Only MILDLT scales for itself.
 * - Outside the direct solver, an apply allocates only a missing dst. A preconditioner serves one thread at a time.
 * - get_L returns a new matrix with column k of L in row k, get_D a new one in symmetric storage, get_perm the
 *   factor's own permutation (old index to position), and get_mem an estimate in bytes. */
#ifndef ZEPH_ILDLT_H
#define ZEPH_ILDLT_H

#include "zeph/precon.h"

/* The fill strategies. */
enum { ZEPH_FILL_MAX_AVERAGE = 1, ZEPH_FILL_MAX_PER_COLUMN = 2 };

/* The factor of ILDLT_COLPIV and ILDLT_WSPIV, to which their field M points.
 *
 * Row k of the matrix L holds column k below the diagonal. A 2x2 pivot keeps both its columns in the first of its two
 * rows, as pairs of entries (i, L(i, k)), (INT_MAX, L(i, k + 1)). The last schur_size positions are not factorized:
 * D and L hold the diagonal and the other entries of their Schur complement. */
#define ZEPH_ILDLT_FIELDS                                                             \
    vec* D;                                                                           \
    vec* E; /* at the first position of a 2x2 pivot: the entry beside its diagonal */ \
    smat* L;                                                                          \
    int32_t schur_size;                                                               \
    bitvec* piv2x2;    /* set for both positions of a 2x2 pivot */                    \
    struct perm* perm; /* old index to position */                                    \
    int32_t owns_perm;                                                                \
    vec* compens_target; /* not owned */                                              \
    vec* work_x;                                                                      \
    vec* work_y
typedef struct ildlt_info {
    ZEPH_ILDLT_FIELDS;
} ildlt_info;

/* That of ILDLT_STPIV also describes D, without the Schur complement. The three figures are 0 for complex values. */
typedef struct ildlt_stpiv_info {
    ZEPH_ILDLT_FIELDS;
    int32_t n_pos_eig, n_neg_eig;
    double log_det; /* log |det D| */
    int32_t is_complex;
} ildlt_stpiv_info;

typedef struct parildlt_info parildlt_info;

/* What ILDLT_STPIV, ILDLT_COLPIV and ILDLT_WSPIV have in common; see below. */
#define ZEPH_ILDLT_FUNCTIONS(kind, Info)                                             \
    ZEPH_PRECON_KIND(kind);                                                          \
    int precon_##kind##_setup(precon* P, smat* A);                                   \
    vec* precon_##kind##_apply(vec* dst, precon* P, const vec* b);                   \
    void precon_##kind##_free(precon* P);                                            \
    smat* precon_##kind##_get_L(const precon* P);                                    \
    smat* precon_##kind##_get_D(const precon* P);                                    \
    perm* precon_##kind##_get_perm(const precon* P);                                 \
    double precon_##kind##_get_mem(const precon* P);                                 \
    vec* kind##_fw_bw_solve_ldlt(Info* info, vec* dst, const vec* b, const perm* p); \
    void kind##_fw_solve_l(Info* info, vec* y, const vec* b, const perm* p);         \
    vec* kind##_bw_solve_lt(Info* info, vec* x, const vec* y, const perm* p);        \
    Info* precon_##kind##_fc_split(Info* info, uint32_t nF, smat** V, smat** S);     \
    void precon_##kind##_fact_free(Info* info)

VELDRIS_BEGIN_C

/* CHOLESKY ("ICHOL" in the table) and LDLT ("ILDLT"): the natural order, no fill limit. dpar[0] is the drop tolerance
 * (0.0015), ipar[0] the drop style (0, or 2). CHOLESKY fails at a negative pivot and takes 1 for one below 1e-15. LDLT
 * takes +-1e-15, and leaves the number of entries of L in ipar[7]. */
ZEPH_PRECON_KIND(cholesky);
precon* precon_cholesky_create_param(int drop_style, double drop);
int precon_cholesky_setup(precon* P, smat* A);
vec* precon_cholesky_apply(vec* dst, precon* P, const vec* b);
void precon_cholesky_free(precon* P);
ZEPH_PRECON_KIND(ldlt);
precon* precon_ldlt_create_param(int drop_style, double drop);
int precon_ldlt_setup(precon* P, smat* A);
vec* precon_ldlt_apply(vec* dst, precon* P, const vec* b);
void precon_ldlt_free(precon* P);
/* y = inv(G G') x, where row k of the real matrix G holds column k of a lower triangle, its diagonal entry first. */
void smat_fw_bw_solve_llt(const smat* G, vec* y, const vec* x);

/* ILDLT_BK: the natural order, with 2x2 pivots of neighbours by Bunch's test for tridiagonal matrices.
 *
 *   dpar[0]  drop tolerance (1e-4)             ipar[0]  drop style (0); others are logged as errors and act as 0
 *   dpar[1]  smaller 1x1 pivots are raised     ipar[2]  fill strategy (1, or 2); others abort
 *            to this (1e-4)                    ipar[3]  3: a warning for each column (2)
 *   dpar[2]  fill (10)                         ipar[4]  2x2 pivots (0, or 1); others exit with status 1
 *                                              ipar[7]  result: the entries of L */
ZEPH_PRECON_KIND(ildlt_bk);
precon* precon_ildlt_bk_create_param(int drop_style, int pivot2x2, int fill_strategy, int marker_mode, double fill,
                                     double drop, double small_pivot);
int precon_ildlt_bk_setup(precon* P, smat* A);
vec* precon_ildlt_bk_apply(vec* dst, precon* P, const vec* b);
void precon_ildlt_bk_free(precon* P);
smat* precon_ildlt_bk_get_L(const precon* P);
smat* precon_ildlt_bk_get_D(const precon* P);
double precon_ildlt_bk_get_mem(const precon* P);

/* ILDLT_PM, which is not in the table: 1x1 pivots of at least 1e-8 in the order p, which stays the caller's and is only
 * read; NULL is the natural order. dpar[0] is the drop tolerance (0.0015), dpar[1] the fill (10), ipar[0] the drop
 * style (0, or 2; others drop zeros only), and ipar[1] the fill strategy (1, or 2; others abort). The setup leaves the
 * number of entries of L in ipar[7]. */
ZEPH_PRECON_KIND(ildltpm);
precon* precon_ildltpm_create_param(int drop_style, int fill_strategy, const perm* p, double drop, double fill);
int precon_ildltpm_setup(precon* P, smat* A);
vec* precon_ildltpm_apply(vec* dst, precon* P, const vec* b);
void precon_ildltpm_free(precon* P);
double precon_ildltpm_get_mem(const precon* P);

/* ILDLT_STPIV ("ILDLT_SP"), ILDLT_COLPIV ("ILDLT_CP") and ILDLT_WSPIV ("ILDLT_WS") delay bad pivots to the end.
 *
 *   dpar[0]  drop tolerance (0.001)            ipar[0]  drop style (0, or 1); others exit with status 1
 *   dpar[1]  fill (10)                         ipar[1]  fill strategy; has to be 1
 *   dpar[2]  smaller 1x1 pivots are small      ipar[2]  small pivots: 0 ignore, 1 raise to dpar[2], 2 delay (2),
 *            (1e-8)                                     and raise when they cannot be delayed any more
 *   dpar[3]  alpha of the 2x2 tests (0.1)      ipar[3]  2x2 mode (1); one that the kind lacks exits with status 1
 *                                              ipar[4]  1 or 2: change D so that M target = A target (0)
 *
 * With d the pivot and e the entry below it, 2x2 mode 1 takes a 2x2 pivot if alpha e^2 > |d| and |e| > dpar[2]. STPIV
 * also has mode 3, for real values: the pivot that dominates its columns more. It delays real 1x1 pivots below 0.01 as
 * well. COLPIV also has mode 2: the row of the column's largest entry e becomes the partner if alpha |e| > |d|. All
 * modes do so for small pivots that cannot be delayed any more. WSPIV has no 2x2 pivots: it delays where mode 1 asks
 * for one, and always position 1, and fails in mode 3. Its drop style 1 drops everything, and it prints its order and
 * small factors on standard output.
 *
 * The target has the order of A and no zero. p, unless NULL, is the order to start from and receives the order of the
 * pivots. Both stay the caller's. The setup returns the entries of L, at least 1, and leaves them in ipar[7].
 *
 * _factorize fills a record from malloc, of which it reads `perm` only; it aborts where a setup would return 0. With
 * kappa > 0 it delays the pivots whose row of inv(L) is estimated to be larger (strategies: see zeph/factors.h). With
 * `schur`, the delayed pivots are left as a Schur complement S. _fc_split then cuts the record down to its first
 * nF = n - schur_size positions, and returns S and V, the transpose of the rows of L that it cut off.
 *
 * The solves compute P' inv(L D L') P b, inv(L) P b and P' inv(L') y, where P is p or, for NULL, the identity.
 * _fact_free frees a record with all that it owns. In COLPIV and WSPIV, get_L has 0 on the diagonal of 1x1 pivots. */
ZEPH_ILDLT_FUNCTIONS(ildlt_stpiv, ildlt_stpiv_info);
precon* precon_ildlt_stpiv_create_param(int drop_style, int small_pivots, int pivot2x2, int fill_strategy,
                                        int compensation, vec* target, perm* p, int is_complex, double drop,
                                        double small_pivot, double alpha, double fill);
void precon_ildlt_stpiv_factorize(ildlt_stpiv_info* info, int drop_style, int fill_strategy, int small_pivots,
                                  int pivot2x2, int compensation, double drop, double fill, double small_pivot,
                                  double alpha, double kappa, const vec* target, int strategy, int schur,
                                  const smat* A);
ZEPH_ILDLT_FUNCTIONS(ildlt_colpiv, ildlt_info);
precon* precon_ildlt_colpiv_create_param(int drop_style, int small_pivots, int pivot2x2, int fill_strategy,
                                         int compensation, vec* target, perm* p, double drop, double small_pivot,
                                         double alpha, double fill);
void precon_ildlt_colpiv_factorize(ildlt_info* info, int drop_style, int fill_strategy, int small_pivots, int pivot2x2,
                                   int compensation, const vec* target, int schur, const smat* A, double drop,
                                   double fill, double small_pivot, double alpha, double kappa);
ZEPH_ILDLT_FUNCTIONS(ildlt_wspiv, ildlt_info);
precon* precon_ildlt_wspiv_create_param(int drop_style, int small_pivots, int pivot2x2, int fill_strategy,
                                        int compensation, vec* target, perm* p, double drop, double small_pivot,
                                        double alpha, double fill);
void precon_ildlt_wspiv_factorize(ildlt_info* info, int drop_style, int fill_strategy, int small_pivots, int pivot2x2,
                                  int compensation, const vec* target, int schur, const smat* A, double drop,
                                  double fill, double small_pivot, double alpha, double kappa);

/* PARILDLT: 1x1 pivots, node by node of a tree of separators, on one thread. It prints the tree on standard output.
 *
 * p is the order of the dissection; without it the setup exits with status 5. ddist holds four positions for each node
 * i, whose children are 2i + 1 and 2i + 2: where the left and the right part start, and the first and the last of the
 * separator. Four times -1, and the second half of the nodes, are not split. METIS41VELDRIS_NodeND_partinf2 makes both.
 * They stay the caller's, and are only read.
 *
 * dpar[0] to dpar[2] and ipar[0] to ipar[2] are those of ILDLT_STPIV, and ipar[4] is the strategy of the estimate (0).
 * A pivot is delayed to the end of its own node. get_L, with 0 on its diagonal, and get_D are numbered by p all the
 * same, so a delay leaves entries of L above the diagonal. get_mem returns -1. The field M points to the
 * parildlt_info. */
ZEPH_PRECON_KIND(parildlt);
precon* precon_parildlt_create_param(const perm* ddist, int ipar5, int drop_style, int small_pivots, int ipar3,
                                     int strategy, int fill_strategy, perm* p, double drop, double small_pivot,
                                     double dpar3, double fill);
int precon_parildlt_setup(precon* P, smat* A);
void precon_parildlt_factorize(precon* P, const smat* A, const perm* ddist); /* aborts where the setup returns 0 */
vec* precon_parildlt_apply(vec* dst, precon* P, const vec* b);
vec* parildlt_fw_bw_solve_ldlt(parildlt_info* info, vec* dst, const vec* b, const perm* p);
void precon_parildlt_free(precon* P);
void precon_parildlt_fact_free(parildlt_info* info);
smat* precon_parildlt_get_L(const precon* P);
smat* precon_parildlt_get_D(const precon* P);
perm* precon_parildlt_get_perm(const precon* P);
double precon_parildlt_get_mem(const precon* P);

/* MILDLT: levels of ILDLT_STPIV, each on the Schur complement that the one before leaves, and the direct solver for the
 * last. A needs symmetric storage. With the defaults it is the direct solver alone.
 *
 *   dpar[0]  drop tolerance (1e-4)             ipar[0]  drop style (0)
 *   dpar[1]  bound of small pivots (1e-4)      ipar[1]  what becomes of small pivots (0)
 *   dpar[2]  fill (10)                         ipar[2]  fill strategy; has to be 1
 *   dpar[3]  kappa (0: none)                   ipar[3]  2x2 mode (0, which acts as 1)
 *   dpar[4]  entries of a Schur complement     ipar[4]  how each level is ordered and scaled (0), as named in
 *            up to this are dropped (0)                 zeph_preorder_style_names; others exit with status 1
 *   dpar[5]  alpha of the 2x2 test (0)         ipar[5]  the most levels, with the direct one (0); at most 32
 *   dpar[7]  strategy of the estimate (0)      ipar[6]  a level of at most this order is the direct one (0)
 *                                              ipar[7]  compensation (0, or 1); 2 exits with status 1
 *
 * Results: ipar[8] the entries of all factors, ipar[10] and ipar[11] their positive and negative eigenvalues, ipar[12]
 * the pivots that the direct solver perturbed, dpar[32] log |det|. They describe the incomplete factor, and the
 * eigenvalues and the determinant only a real one.
 *
 * With P->phase = 11 the setup only orders the first level, or analyses A if that is the direct one, and P cannot be
 * applied yet. With 22 and 23 it keeps that order if it has one of A's size; any other phase does all. iparam and
 * dparam go to the direct solver (zeph/direct.h) and may be NULL; they and the target stay the caller's. Freeing is
 * final in the phases -1, 0, 11, 12 and 13. In others, P stays with its order, for the next setup. */
extern const char* const zeph_preorder_style_names[5];
ZEPH_PRECON_KIND(mildlt);
/* The iterative route's arguments, by default and for a real matrix:
 * 1, 3, 10, 5000, 1, 0, NULL, 3, 2, 1, 0, NULL, NULL, 500, 10, 0.01, 0.005, 1e-8, 0.616. */
precon* precon_mildlt_create_param(int drop_style, int preordering, int max_levels, int min_level_size,
                                   int fill_strategy, int compensation, const vec* target, int strategy,
                                   int small_pivots, int pivot2x2, int is_complex, int32_t* iparam, double* dparam,
                                   double kappa, double fill, double drop, double schur_drop, double small_pivot,
                                   double alpha);
int precon_mildlt_setup(precon* P, smat* A);
vec* precon_mildlt_apply(vec* dst, precon* P, const vec* b);
vec* mildlt_solve_rec(int level, vec* dst, precon* P, const vec* b); /* the apply from this level on, in its order */
void precon_mildlt_free(precon* P, int phase);
double precon_mildlt_get_mem(const precon* P); /* of the levels' records only */

VELDRIS_END_C
#endif
