/* Small dense real matrices: dm lies column by column, dmat row by row. */
#ifndef ZEPH_DENSE_H
#define ZEPH_DENSE_H

#include "zeph/smat.h"

/* Entry (i, j) is a[i + j ld]. A user may lower m and n for a while to work on a leading block. */
typedef struct dm {
    double* a;
    int32_t m, n, ld;
    int32_t mn;       /* the doubles in a */
    int32_t* ipiv;    /* max(m, n) pivot indices; the first is 0 after a failed factorization */
    int32_t factored; /* 1 once a holds the LU factors; every function that writes the matrix resets it */
} dm;

/* Entry (i, j) is a[i n + j]. "Packed" means that a holds the upper triangle only, row by row. */
typedef struct dmat {
    uint32_t m, n;
    double* a;
    int32_t* perm; /* the m pivot indices of a factorization, or NULL */
} dmat;

VELDRIS_BEGIN_C

dm* dm_new(int m, int n);                          /* zeros; NULL if there is no memory for the record */
void dm_free(dm** A);                              /* sets *A to NULL */
void dm_assign_vector(const dm* A, vec* v, int j); /* v becomes a view of column j, never to be released */
void dm_copy(const dm* src, dm* to);
void dm_copy_from_columns(dm* to, const dm* src, const int* columns, int count);
void dm_copy_sub_matrix(const dm* src, dm* to, int rows, int cols, int row0, int col0); /* to the top left corner */
void dm_set(double value, dm* A);
void dm_set_sub_matrix(double value, dm* A, int rows, int cols, int row0, int col0);
/* C = alpha op(A) op(B) + beta C and y = alpha op(A) x + beta y, with 'N' or 'T'; they return 0. */
int dm_gemm(char trans_a, char trans_b, double alpha, const dm* A, const dm* B, double beta, dm* C);
int dm_gemv(char trans, double alpha, const dm* A, const vec* x, double beta, vec* y);
/* Modified Gram-Schmidt against all columns, or those before column j. The projections are added to h, if given. */
void dm_orthogonalise_vector(const dm* V, vec* x, double* h, int passes);
void dm_orthogonalise_column(dm* V, int j, double* h, int passes);
void dm_orthonormalise(dm* V);
/* Factorizes in place unless that is done; then solves op(A) x = b in b. Both return 1 for a failure, else 0. */
int dm_check_is_factored(dm* A);
int dm_solve_vec(dm* A, vec* b, char trans);

/* For eigenvalues as dgeev returns them: idx lists the n slots by increasing modulus, a conjugate pair side by side,
 * and mod receives one modulus for each real value or pair. */
void ils_sort_eigenvalues(const double* wr, const double* wi, double* mod, int* idx, int n);
void quicksort_double_int(double* a, int* b, int lo, int hi); /* a[lo] to a[hi] ascending; b moves along */

/* The BLAS and LAPACK routines of these names, with arguments by value. An int result is the routine's info. */
void c_dgemm(char transa, char transb, int m, int n, int k, double alpha, const double* A, int lda, const double* B,
             int ldb, double beta, double* C, int ldc);
void c_dgemv(char trans, int m, int n, double alpha, const double* A, int lda, const double* x, int incx, double beta,
             double* y, int incy);
void c_dgetrf(int m, int n, double* A, int lda, int* ipiv, int* info);
void c_dgetrs(char trans, int n, int nrhs, const double* A, int lda, const int* ipiv, double* B, int ldb, int* info);
void c_dtrmm(char side, char uplo, char transa, char diag, int m, int n, double alpha, const double* A, int lda,
             double* B, int ldb);
void c_dtrsv(char uplo, char trans, char diag, int n, const double* A, int lda, double* x, int incx);
void c_dlartg(double f, double g, double* cs, double* sn, double* r);
void c_dlartv(int n, double* x, int incx, double* y, int incy, const double* c, const double* s, int incc);
int c_dgeev(char jobvl, char jobvr, int n, double* A, int lda, double* wr, double* wi, double* vl, int ldvl, double* vr,
            int ldvr, double* work, int lwork);
int c_dgeqrf(int m, int n, double* A, int lda, double* tau, double* work, int lwork);
int c_dormqr(char side, char trans, int m, int n, int k, double* A, int lda, const double* tau, double* C, int ldc,
             double* work, int lwork);
double c_dlapy2(double x, double y);

dmat* dmat_new(uint32_t m, uint32_t n);                          /* values not set */
dmat* dmat_new_from(uint32_t m, uint32_t n, double* a);          /* takes the array over */
void dmat_init(dmat* A, uint32_t m, uint32_t n);                 /* fills a record of the caller's, without an array */
void dmat_init_from(dmat* A, uint32_t m, uint32_t n, double* a); /* or with this one */
void dmat_free(dmat* A);                                         /* NULL is ignored */
void dmat_free_struct(dmat* A);                                  /* the record alone */
void dmat_init_value(dmat* A, double value);                     /* every entry */
void dmat_clear(dmat* A);                                        /* zeros, and no pivots */
void dmat_ident(dmat* A);                                        /* the identity, and no pivots */
dmat* dmat_copy(const dmat* A);                                  /* these three copy the pivots too */
void dmat_copy_to(dmat* B, const dmat* A);                       /* B = A */
void dmat_copy_trans_to(dmat* B, const dmat* A);                 /* B = A' */
void dmat_trans(dmat* A);                                        /* square, in place */
void dmat_copy_to_full_from_sym(dmat* B, const dmat* packed);    /* B takes the shape too */
void dmat_copy_to_sym_from_full(dmat* packed, const dmat* B);    /* the upper triangle */
void smat_into_dmat(const smat* S, dmat* D);                     /* the first m n stored values, as they lie */
void dmat_from_smat(dmat* B, const smat* A, int trans);          /* B = A, or A' for trans 1; general storage */
dmat* dmat_get_diag_block_from_smat(const smat* A, uint32_t bs, uint32_t start); /* of the stored entries */
void dmat_print(const dmat* A);
double dmat_inf_norm(const dmat* A);
int dmat_equal(const dmat* A, const dmat* B); /* up to 1e-14 */

/* y = alpha A x + beta y, or with A' if trans is not 0: in own loops (A' of a square matrix only), and by BLAS. */
void dmat_gemv(int trans, const dmat* A, const vec* x, vec* y, double alpha, double beta);
void dmat_gemv_blas(int trans, const dmat* A, const vec* x, vec* y, double alpha, double beta);
void dmat_scale_scalar(dmat* A, double s);
void dmat_scale(dmat* A, const vec* l, const vec* r); /* a(i, j) *= l[i] r[j] */
void dmat_scale_left(dmat* A, const vec* d);        /* a square matrix: column j times d[j]; one column: a[i] *= d[i] */
void dmat_smat_scale_right(dmat* A, const smat* D); /* A D, where D stores its diagonal only */
void dmat_smat_scale_left(dmat* A, const smat* D);  /* D A */
void dmat_add(dmat* A, const dmat* B);              /* A += B */
void dmat_add_5x5(dmat* A, const dmat* B);
void dmat_matmul(const dmat* A, const dmat* B, dmat* C); /* C = A B in own loops */
void dmat_matmul_5x5(const dmat* A, const dmat* B, dmat* C);
/* By BLAS, for operands without pivots: A B, A B', and alpha op(A) op(B) + beta C. */
void dmat_matmul_blas(const dmat* A, const dmat* B, dmat* C);
void dmat_matmul_ABt(const dmat* A, const dmat* B, dmat* C);
void dmat_dgemm(const char* trans_a, const char* trans_b, const dmat* A, const dmat* B, dmat* C, double alpha,
                double beta);

/* These three end the process with status 9 when LAPACK fails. The first two factorize and solve with the transpose:
 * for A x = b, call dmat_trans first. */
void dmat_lu(dmat* A);
void dmat_lu_solve(dmat* A, vec* x);
int dmat_invert(dmat* A);
int dmat_invert_sym(dmat* A); /* reads the upper triangle; aborts for a singular matrix */
/* The next three destroy their matrices and return LAPACK's info. */
int dmat_sym_eigenvalues(dmat* A, vec* w, dmat* Z); /* from the lower triangle; ascending, vectors in the rows of Z */
int dmat_generalized_eigenvalues(dmat* A, dmat* B, vec* eig_real, vec* eig_imag); /* of A x = lambda B x */
/* The x of least |A x - b|, or of least norm, in b, which has max(m, n) entries. With lwork 0 it finds its own
 * workspace; with -1 it only writes the best size to work[0]. A result above 0 means that A has no full rank and b
 * holds no solution. */
int dmat_solve_least_squares(dmat* A, vec* b, double* work, int lwork);

/* Not available: they log that and end the process with status 1. */
void smat_eigenvalues(const smat* A, ...);
void smat_eigenvalues_jdbsym(void);

VELDRIS_END_C
#endif
