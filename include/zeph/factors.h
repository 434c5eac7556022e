/* What incomplete factorizations are built from: the triple of factors, the choice of a row's largest entries, and
 * estimates of how the inverse of a triangular factor grows. */
#ifndef ZEPH_FACTORS_H
#define ZEPH_FACTORS_H

#include "zeph/smat.h"

/* Real, in general storage; the triple owns the members that it has. */
typedef struct ldu {
    smat* L; /* the part below the unit diagonal, transposed: row c lists the entries (r, c) */
    smat* U; /* the part above the diagonal */
    vec* D;
} ldu;

/* The members that ldu_to_smat takes; they can be added. */
enum { LDU_LOWER = 1, LDU_DIAGONAL = 2, LDU_UPPER = 4 };

VELDRIS_BEGIN_C

ldu* ldu_new(void);                                     /* without members */
ldu* ldu_new_dim(uint32_t m, uint32_t n, uint32_t nnz); /* with room for nnz entries in each of L and U */
void ldu_free(ldu* T);
ldu* smat_to_ldu(const smat* A, int only_L); /* splits A, without factorizing; D is 0 where nothing is stored */
smat* ldu_to_smat(const ldu* T, int parts);  /* joins it again */
void ldu_print(const ldu* T);                /* on standard output, if it has at most 40 rows */

/* Solve M x = b, where F is the member L as it is stored. x may be b. */
void ldu_fw_bw_solve_ldu(const ldu* T, vec* x, const vec* b);     /* M = (I + F') (D + U) */
void ldu_fw_bw_solve_udut(const ldu* T, vec* x, const vec* b);    /* M = (D + F') inv(D) (D + F) */
void ldu_fw_bw_solve_ldlt(const ldu* T, vec* x, const vec* b);    /* M = (I + F') D (I + F) */
void ldu_fw_bw_solve_ldlt_V1(const ldu* T, vec* x, const vec* b); /* the same */

/* Sorts n indices with their values by decreasing magnitude; equal ones keep their order, and NaN comes first. */
void sort_factor_row_by_abs_value(uint32_t* indices, double* values, uint32_t n, int unused, int is_complex);
/* Only brings the k largest to the front. Up to 15 entries are sorted all the same. */
void split_factor_row_by_abs_value(uint32_t* indices, double* values, uint32_t n, uint32_t k, int is_complex);

/* The estimates solve L x = b column by column and choose each b[k] from 1 and -1 so that x grows. The step for k = 0
 * starts a run; z carries the sums over the columns so far, and counts how many of them reached each row. */

/* Real, with column k of L in row k of the matrix. The first two return smat_inf_norm times the largest |x[k]|. */
double condest_L_simple(const smat* L);
double condest_L(const smat* L); /* by condest_L_k, whose results go to standard output */
double condest_L_k(const smat* L, vec* estimates, vec* z, uint32_t k); /* also into estimates[k], but 0 for k = 0 */

/* Real, with column k given by a list of rows and a dense array of values; rows up to k are skipped. A step returns
 * the larger of the two possible |x[k]|, and its choice in *x, which may be NULL. An undo takes it back. */
double condest_L_k_indexed(const uint32_t* rows, const double* values, uint32_t count, vec* z, perm* counts, uint32_t k,
                           double* x);
void condest_L_k_indexed_undo(const uint32_t* rows, const double* values, uint32_t count, vec* z, perm* counts,
                              uint32_t k, double x);
/* For a row of an upper factor with the entries values[j] scale; z sums magnitudes. */
double condest_U_k_indexed(const uint32_t* columns, const double* values, uint32_t count, vec* estimates, vec* z,
                           uint32_t k, double scale);
/* For the column values / values[k]. Row j has the place offset + j in z and counts, here and below. */
double condest_L_k_delayed(const uint32_t* rows, const double* values, uint32_t count, vec* z, perm* counts, uint32_t k,
                           double* x, uint32_t offset);
void condest_L_k_delayed_undo(const uint32_t* rows, const double* values, uint32_t count, vec* z, perm* counts,
                              uint32_t k, uint32_t offset, double x);

/* For columns of L D with a 1x1 or 2x2 pivot at k. An estimate leaves z as it is; when the pivot is accepted, commit
 * adds it with the x that the estimate gave. Results and growths are magnitudes, and infinite instead of NaN.
 *
 *   strategy  chooses the signs by                     returns
 *   0, 2      the largest sum of |x| and the new |z|   |x|    (2 commits x plus the mean new |z| for a 1x1 pivot)
 *   1         the same                                 |D x|  (and commits D x for a 1x1 pivot)
 *   3         the most entries of z that grow          the largest of |D x| and the new |z|
 *   4, 5      the most entries of z that grow          |x|
 *
 * Only strategy 3 takes complex values, and only it reads kappa: if the signs with the largest sum give more than that,
 * it returns their estimate, sets x to 0 and writes no growth. Other numbers return 0. */
extern const char* const zeph_condest_strat_names[6];
double cond_Lk11_delayed_est(const uint32_t* rows, const double* values, uint32_t count, int strategy, vec* z,
                             perm* counts, uint32_t k, double* x, uint32_t offset, double* growth, int is_complex,
                             double kappa);
void cond_Lk11_delayed_commit(const uint32_t* rows, const double* values, uint32_t count, vec* z, perm* counts,
                              uint32_t k, const double* x, uint32_t offset, int is_complex);
double cond_Lk22_delayed_est(const uint32_t* rows, const double* values1, const double* values2, uint32_t count,
                             int strategy, vec* z, perm* counts, uint32_t k, double* x1, double* x2, uint32_t offset,
                             double* growth1, double* growth2, int is_complex, double kappa);
void cond_Lk22_delayed_commit(const uint32_t* rows, const double* values1, const double* values2, uint32_t count,
                              vec* z, perm* counts, uint32_t k, const double* x1, const double* x2, uint32_t offset,
                              int is_complex);

/* The same four for a factorization without estimates: they change nothing, and the result is 0. */
double cond_Lk11_skipped_est(const uint32_t* rows, const double* values, uint32_t count, int strategy, vec* z,
                             perm* counts, uint32_t k, double* x, uint32_t offset, double* growth, int is_complex,
                             double kappa);
void cond_Lk11_skipped_commit(const uint32_t* rows, const double* values, uint32_t count, vec* z, perm* counts,
                              uint32_t k, const double* x, uint32_t offset, int is_complex);
double cond_Lk22_skipped_est(const uint32_t* rows, const double* values1, const double* values2, uint32_t count,
                             int strategy, vec* z, perm* counts, uint32_t k, double* x1, double* x2, uint32_t offset,
                             double* growth1, double* growth2, int is_complex, double kappa);
void cond_Lk22_skipped_commit(const uint32_t* rows, const double* values1, const double* values2, uint32_t count,
                              vec* z, perm* counts, uint32_t k, const double* x1, const double* x2, uint32_t offset,
                              int is_complex);

VELDRIS_END_C
#endif
