/* What is done with a sparse matrix besides multiplying. Rows are taken to be sorted. Unless a function is said to be
 * for real matrices it takes complex ones too, and a magnitude is then a modulus. NaN fails every check and
 * comparison, and is never dropped as small. */
#ifndef ZEPH_SMAT_UTILS_H
#define ZEPH_SMAT_UTILS_H

#include "zeph/smat.h"

/* The entries of a matrix by columns: column j has the slots col_start[j] to col_start[j + 1] - 1, rows increasing. */
typedef struct smat_col_index {
    const smat* A; /* not owned; the index holds while its pattern stays */
    uint32_t* col_start;
    uint32_t* row_ind;
    uint32_t* csr_pos; /* the entry's position in ja and a */
} smat_col_index;

VELDRIS_BEGIN_C

/* ---- Entries ---- */

/* Entry (i, j); both return 1. Where nothing is stored, both parts are 0, or DBL_MIN in the second form. */
int smat_get_ij_elem(const smat* A, uint32_t i, uint32_t j, double* re, double* im);
int smat_get_ij_elem_ex(const smat* A, uint32_t i, uint32_t j, double* re, double* im);
vec* smat_get_diag(const smat* A); /* 0 where nothing is stored */
/* The entries in each row of the whole matrix: all, those up to the diagonal, and those from the diagonal on. */
perm* smat_get_row_nnzs(const smat* A);
perm* smat_get_row_nnzs_L(const smat* A);
perm* smat_get_row_nnzs_U(const smat* A);
smat_col_index* smat_col_index_new(const smat* A); /* of the stored entries */
void smat_col_index_free(smat_col_index* index);

/* ---- Arithmetic ---- */

smat* smat_add(const smat* A, const smat* B); /* in symmetric storage if both are */
smat* smat_sub(const smat* A, const smat* B); /* in general storage */
/* These change the stored entries in place; u and v are real. */
void smat_scale_scalar(smat* A, double alpha);
void smat_scale(smat* A, const vec* u, const vec* v);     /* a(i, j) *= u[i] v[j] */
void smat_scale_exp(smat* A, const vec* u, const vec* v); /* a(i, j) *= exp(u[i] + v[j]) */
void smat_scale_left(smat* A, const vec* u);              /* a(i, j) *= u[i] */
void smat_scale_diag_matrix(smat* A, const smat* D);      /* a(i, j) *= D(i, i); D is real and stores nothing else */
void smat_add_r2(smat* A, const vec* u, const vec* v);    /* a(i, j) += u[i] + v[j] */
void smat_scale_diag(smat* A, double alpha);              /* a(i, i) *= alpha */
void smat_add_diag(smat* A, double alpha);                /* a(i, i) += alpha */
void smat_add_diag_vec(smat* A, const vec* v, uint32_t first, double alpha); /* from row `first` on: += alpha v */
void smat_simplify(smat* A);                                                 /* 100 on the diagonal, -1 elsewhere */
void smat_simplify_ident(smat* A, uint32_t rows, double value); /* in the first rows: value on the diagonal, else 0 */
smat* smat_ident(uint32_t n);                                   /* in general storage */
smat* vec_trans_matrix(const vec* v);                           /* the diagonal matrix, in symmetric storage */
smat* smat_invert_diag(const smat* D);                          /* of a matrix that stores its diagonal only */
/* Real: v = (1 - omega) v + omega inv(D) (rhs - (A - D) v), where D is the diagonal and has no zero. */
void smat_damped_jacobi(const smat* A, vec* v, const vec* rhs, double omega);

/* ---- Norms and measures, of both triangles unless they speak of stored entries ---- */

double smat_frobenius_norm(const smat* A);
vec* smat_col_1_norms(const smat* A); /* for these three, symmetric storage must hold every diagonal entry */
double smat_1_norm(const smat* A);
double smat_inf_norm(const smat* A);
vec* smat_col_inf_norms(const smat* A);
vec* smat_row_inf_norms(const smat* A);
vec* smat_row_1_norms(const smat* A);          /* general storage; a vector of A's kind */
double smat_row_sum_norm(const smat* A);       /* general storage; the sum of the magnitudes of the row sums */
double smat_maxval(const smat* A);             /* the largest magnitude */
vec* smat_get_inf_norm_scaling(const smat* A); /* 1 / sqrt of each row's largest magnitude */
vec* smat_get_diag_scaling(const smat* A);     /* real: 1 / sqrt of the diagonal */
/* The rows or columns whose diagonal entry is no smaller than the sum of their other stored entries, in magnitude. */
uint32_t smat_get_num_diag_dominant_rows(const smat* A);
uint32_t smat_get_num_diag_dominant_cols(const smat* A);
/* The size of a trailing block of constraints, or 0. It starts at the first row, short of the last, that stores nothing
 * from its diagonal on but one entry of at most 1e-8. */
uint32_t smat_guess_constraint_size(const smat* A);
/* Marks the rows with a diagonal entry of at most tau and at most max_lower entries by smat_get_row_nnzs_L. */
bitvec* smat_get_precious_rows(const smat* A, int max_lower, double tau);
void smat_profile_matrix(const smat* A); /* logs the ranges of the magnitudes and suggests a dropping threshold */
double print_residual(const smat* A, const vec* x, const vec* b); /* logs three measures; returns |b - A x| / |b| */

/* ---- Checks: 1 if the matrix passes, else 0, and the log says why ---- */

int smat_check_ia(const smat* A);                  /* from 0 to nnz, and no row is empty */
int smat_check_ja(const smat* A);                  /* columns increase within a row and stay below n */
int smat_check_diagonal(const smat* A);            /* every row stores its diagonal entry; zeros give a warning */
int smat_check_structural_symmetry(const smat* A); /* symmetric storage has nothing below the diagonal */
int smat_is_consistent(const smat* A);             /* the first two, and for symmetric storage all four */
int smat_is_mps_consistent(const smat* A);         /* the first two; magnitudes are 1 on the diagonal, nowhere larger */
int smat_equal(const smat* A, const smat* B);      /* up to 1e-32, whatever their storage; logs nothing */
int smat_equal_structure(const smat* A, const smat* B);

/* ---- Storage and order. A map, unless NULL, receives the old position of each entry of the result. ---- */

/* Both triangles in general storage. Without values, those of a matrix changed in place no longer belong to it. */
void smat_to_full_structure(smat* A, int with_values, uint32_t* map);
smat* smat_copy_full_structure(const smat* A, int with_values, uint32_t* map);
/* The pattern of A + A'. The values are not touched: they no longer belong to it, and may be fewer than nnz. */
void smat_symmetrize_structure(smat* A);
void smat_to_symmetric_structure(smat* A); /* keeps the upper triangle, as symmetric storage */
/* The pattern below the diagonal, from symmetric storage that holds every diagonal entry. */
smat* smat_sym_trans_pta(const smat* A, uint32_t* map);
void smat_column_sort(smat* A);              /* sorts every row */
void smat_eliminate_double_entries(smat* A); /* adds up the entries that repeat a column */
void smat_insert_zero_diags(smat* A);        /* stores a zero where the diagonal has no entry; sorts the rows */
void smat_insert_zero_diags_cpx(smat* A);    /* for complex matrices only; warns if there was one */
/* Real matrices of the magnitudes or their logarithms, without the zeros. */
smat* smat_copy_abs(const smat* A);
smat* smat_copy_log(const smat* A);
smat* smat_copy_log_to_full(const smat* A); /* both triangles */

smat* smat_copy_permute(const smat* A, const perm* p);      /* entry (i, j) moves to (p[i], p[j]) */
void smat_permute(smat* A, const perm* p);                  /* the same in place */
smat* smat_copy_permute_rows(const smat* A, const perm* p); /* row i moves to p[i]; general storage */
void smat_permute_columns(smat* A, const perm* p);          /* column j moves to p[j] */

/* Three names for sorting one row by column; entries of one column keep their order. */
void sort_row_qs(smat* A, uint32_t row, int with_values);
void sort_row_insert(smat* A, uint32_t row, int with_values);
void sort_row_bubble(smat* A, uint32_t row, int with_values);
void sort_int_array(int32_t* array, uint32_t n); /* ascending, like the next two */
void qsort_int(int32_t* array, uint32_t n);
void qsort_real(double* array, uint32_t n);

/* ---- Splitting and joining, of the entries as they are stored ---- */

/* The four blocks of a square matrix cut at nf; the last two only if both are asked for. A11 and A22 keep symmetric
 * storage, which leaves A21 empty: it is the transpose of A12. */
void smat_fc_split(const smat* A, uint32_t nf, smat** A11, smat** A12, smat** A21, smat** A22);
void smat_vert_split(const smat* A, uint32_t rows, smat** top, smat** bottom); /* these two: general storage */
void smat_horiz_split(const smat* A, uint32_t columns, smat** left, smat** right);
/* blocks[I nb + J] becomes block (I, J) in general storage, or NULL if it has no entry. */
void smat_split(const smat* A, uint32_t nb, const uint32_t* sizes, smat** blocks);
void smat_append_col(smat* A, const smat* B); /* A becomes [A B] and keeps its flag sym */
void smat_append_row(smat* A, const smat* B); /* [A; B] */
/* In general storage: A, with B in place of the rectangle that it covers from (row, column) on. */
smat* smat_insert_at(const smat* A, const smat* B, uint32_t row, uint32_t column);
/* From coordinates that count from `base`; complex if im is given; repeated ones stay separate entries. Unless there
 * are entries on both sides of the diagonal, the matrix is taken to be symmetric. */
smat* smat_new_from_coord(uint32_t n, uint32_t nnz, const uint32_t* rows, const uint32_t* columns, const double* re,
                          const double* im, uint32_t base);

/* R + i I as a real matrix. Formulation 1: [R -I; I R], in general storage; 2: [R I; I -R], in the storage of A. */
smat* smat_cpx_to_2x2(const smat* A, int formulation);
smat* smat_2x2_to_cpx(const smat* A); /* back from formulation 1 */

/* ---- Dropping; diagonal entries always stay ---- */

void smat_filter(smat* A, double tau); /* drops magnitudes of at most tau */
/* These two drop where |a(i, j)|^2 < tau |a(i, i) a(j, j)|. The first can add what it drops to the row's diagonal. The
 * second, for symmetric storage, changes both diagonal entries so that A target stays the same. */
void smat_sparsify_thresh_diag(smat* A, int compensate, double tau);
void smat_sparsify_compens_sym(smat* A, const vec* target, double tau);
smat* smat_diagonalize_11(const smat* A, uint32_t nc); /* a copy, with only the diagonal of the leading m - nc block */

/* ---- Blocks ---- */

/* One entry for each block that is not zero: its value of largest magnitude. */
smat* smat_block_condense_max(const smat* A, uint32_t block_size);
/* Real, symmetric storage. The diagonal blocks of order 5; and for a block diagonal matrix with blocks of any order,
 * the inverse and its symmetric square root, whose blocks are dense. A singular block aborts. */
smat* smat_get_sym_block_diag(const smat* A);
smat* smat_inv_sym_block_diag(const smat* BD);
smat* smat_invroot_sym_block_diag(const smat* BD);

/* ---- On standard output ---- */

void smat_print(const smat* A); /* as a table, if it has at most 40 columns */
void smat_print_named(const smat* A, const char* name);
void smat_print_structure(const smat* A); /* the stored pattern, if it has at most 90 rows */
void smat_print_raw(const smat* A);       /* the arrays, of long ones the first and the last 20 elements */

VELDRIS_END_C
#endif
