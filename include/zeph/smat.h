/* Sparse matrices in compressed rows: the record, its constructors and its products. */
#ifndef ZEPH_SMAT_H
#define ZEPH_SMAT_H

#include "zeph/linop.h"

/* Row i holds the entries ia[i] to ia[i + 1] - 1, by increasing column. */
typedef struct smat {
    uint32_t m, n; /* rows, columns */
    uint32_t nnz;  /* ia[m]; while the matrix is being filled, the room in ja and a */
    uint32_t sym;  /* 1: the upper triangle stands for both; complex values are mirrored without conjugation */
    uint32_t is_complex;
    uint32_t* ia;
    uint32_t* ja;
    double* a; /* NULL for a bare pattern */
    linop op;  /* the matrix as an operator */
    /* What a factorization found out about the matrix; 0 in every new matrix and copy. */
    int32_t positive_eigenvalues, negative_eigenvalues;
    double log_determinant;
    int32_t perturbed_pivots;
} smat;

/* The argument `type` of the constructors. */
enum { SMAT_GENERAL = 0, SMAT_SYMMETRIC = 1, SMAT_COMPLEX_GENERAL = 2, SMAT_COMPLEX_SYMMETRIC = 3 };

VELDRIS_BEGIN_C

/* New matrices, all their row starts 0. */
smat* smat_new(uint32_t m, uint32_t n, int type); /* without room for entries */
smat* smat_new_cpx(uint32_t m, uint32_t n, int sym);
smat* smat_new_nnz_struct(uint32_t m, uint32_t n, uint32_t nnz, int type); /* with room for nnz columns */
smat* smat_new_nnz(uint32_t m, uint32_t n, uint32_t nnz, int type);        /* and for their values */
/* For a factor of unknown size: room for up to 14 nnz entries, as far as memory reaches. The field nnz tells. */
smat* Lmat_new_nnz(uint32_t m, uint32_t n, uint32_t nnz, int type);
/* Take the caller's arrays over. With base_index 1, ia and ja are changed in place to count from 0. */
smat* smat_new_from(uint32_t m, uint32_t n, uint32_t* ia, uint32_t* ja, double* a, int type, int base_index);
smat* smat_new_from_cpx(uint32_t m, uint32_t n, uint32_t* ia, uint32_t* ja, double* a, int sym, int base_index);
void smat_realloc(smat* A, uint32_t nnz); /* sets nnz and resizes ja and a to it */
void smat_free(smat* A);                  /* NULL gives a warning */

smat* smat_copy(const smat* A);            /* NULL for NULL */
smat* smat_copy_structure(const smat* A);  /* real, without values */
smat* smat_complex_to_real(const smat* A); /* the real parts */
smat* smat_copy_trans(const smat* A);      /* A', not conjugated, with sorted rows */
void smat_trans(smat* A);                  /* the same in place */
void smat_to_c_indexing(smat* A);          /* from counting from 1 to counting from 0 */
void smat_to_fortran_indexing(smat* A);    /* and back; no other function takes the matrix then */

/* Products with vectors of the matrix's kind; they return their result. A' is not conjugated, and x may be y. Large
 * products with general storage run on all OpenMP threads and give the same bits for any number of them. */
vec* smat_vecmul(vec* dst, const smat* A, const vec* x);                              /* A x */
vec* smat_vecmul_cpx(vec* dst, const smat* A, const vec* x);                          /* the same */
vec* smat_vecmul_trans(vec* dst, const smat* A, const vec* x);                        /* A' x */
vec* smat_vecaddmul(vec* y, const smat* A, const vec* x);                             /* y += A x */
vec* smat_vecaddmul_trans(vec* dst, const smat* A, const vec* x);                     /* dst += A' x */
vec* smat_gemv(const smat* A, const vec* x, vec* y, double alpha, double beta);       /* y = alpha A x + beta y */
vec* smat_gemv_trans(const smat* A, const vec* x, vec* y, double alpha, double beta); /* y = alpha A' x + beta y */
vec* smat_calc_residual(vec* dst, const smat* A, const vec* x, const vec* b); /* b - A x in twice the precision */
vec* smat_vecmul_mkl(vec* dst, const smat* A, const vec* x); /* not implemented: ends the process with status 7 */

/* Products of matrices of one kind in general storage. Rows come out sorted; entries that cancel stay stored. */
smat* smat_matmul(const smat* A, const smat* B);
smat* smat_matmul3(const smat* A, const smat* B, const smat* C);      /* A (B C) */
smat* smat_matmul3_ABCt(const smat* A, const smat* B, const smat* C); /* A (B C') */
vec* smat_matmul_diag_BBt(const smat* B);                             /* the sum of squares of each stored row */
vec* smat_matmul_diag_BBt_kkt(const smat* B, uint32_t k);             /* only of rows before k, columns from k on */

VELDRIS_END_C
#endif
