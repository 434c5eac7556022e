/* The small types on which the direct solver's matchings and orderings are offered to C callers: a sparse matrix,
 * permutations, their cycles, bit vectors, heaps and index lists. Indices count from 0.
 *
 * When memory runs out, a function that returns a record returns NULL, and one marked "(0)" returns 0 and leaves its
 * arguments as they were. A broken argument contract prints the condition and aborts. Free functions accept NULL. */
#ifndef VELDRIS_UTILITY_H
#define VELDRIS_UTILITY_H

#include "veldris/records.h"

typedef int32_t pint;

/* Row i holds the entries ia[i] to ia[i + 1] - 1. It begins like the iterative library's smat, but is another type. */
typedef struct ZEPHVELD_smat {
    uint32_t m, n; /* rows, columns */
    uint32_t nnz;
    uint32_t sym; /* 1: the upper triangle stands for both; complex values are mirrored without conjugation */
    uint32_t is_complex;
    pint* ia;
    pint* ja;
    double* a;     /* NULL for a bare pattern */
    perm* map_o2f; /* for the matrix's owner; never read or freed here */
} ZEPHVELD_smat;

/* The entries of a matrix by columns: column j has the slots col_start[j] to col_start[j + 1] - 1, rows increasing. */
typedef struct ZEPHVELD_smat_col_index {
    const ZEPHVELD_smat* A; /* not owned */
    pint* col_start;
    pint* row_ind;
    pint* csr_pos; /* the entry's position in ja and a */
} ZEPHVELD_smat_col_index;

typedef struct ZEPHVELD_vec {
    uint32_t n;
    double* v;
} ZEPHVELD_vec;

VELDRIS_BEGIN_C

/* New real matrices, all their row starts 0: without room, with room for nnz columns, and for their values too. */
ZEPHVELD_smat* ZEPHVELD_smat_new(uint32_t m, uint32_t n, int sym);
ZEPHVELD_smat* ZEPHVELD_smat_new_nnz_struct(uint32_t m, uint32_t n, uint32_t nnz, int sym);
ZEPHVELD_smat* ZEPHVELD_smat_new_nnz(uint32_t m, uint32_t n, uint32_t nnz, int sym);
/* With room for complex values; the caller sets is_complex. */
ZEPHVELD_smat* smat_new_nnz_cpx(uint32_t m, uint32_t n, uint32_t nnz, int sym);
/* Take the caller's arrays over. With base_index 1, ia and ja are changed in place to count from 0. */
ZEPHVELD_smat* ZEPHVELD_smat_new_from(uint32_t m, uint32_t n, pint* ia, pint* ja, double* a, int sym, int base_index);
ZEPHVELD_smat* ZEPHVELD_smat_new_from_cpx(uint32_t m, uint32_t n, pint* ia, pint* ja, double* a, int sym,
                                          int is_complex, int base_index);
int ZEPHVELD_smat_realloc(ZEPHVELD_smat* A, uint32_t nnz); /* sets nnz and resizes ja and a to it (0) */
int smat_realloc_cpx(ZEPHVELD_smat* A, uint32_t nnz);      /* for complex values, whatever is_complex says (0) */
void ZEPHVELD_smat_free(ZEPHVELD_smat* A);                 /* NULL prints a warning */

ZEPHVELD_smat* ZEPHVELD_smat_copy(const ZEPHVELD_smat* A);
ZEPHVELD_smat* smat_copy_cpx(const ZEPHVELD_smat* A);                /* the same */
ZEPHVELD_smat* ZEPHVELD_smat_copy_structure(const ZEPHVELD_smat* A); /* without values */
ZEPHVELD_smat* ZEPHVELD_smat_copy_trans(const ZEPHVELD_smat* A);     /* A', with sorted rows */
int ZEPHVELD_smat_trans(ZEPHVELD_smat* A);                           /* the same in place (0) */
/* P A P': row and column i become p[i]; sorted rows, and the storage of A. */
ZEPHVELD_smat* ZEPHVELD_smat_copy_permute(const ZEPHVELD_smat* A, const perm* p, int with_values);
/* Both triangles, with the logarithm of each modulus; zeros are dropped. */
ZEPHVELD_smat* ZEPHVELD_smat_copy_log_to_full(const ZEPHVELD_smat* A);

/* Both triangles in general storage, as a copy or in place (0). A map, unless NULL, receives the old position of each
 * entry. The result is NULL or 0 also when a row of a symmetric matrix has no diagonal entry. */
ZEPHVELD_smat* ZEPHVELD_smat_copy_full_structure(const ZEPHVELD_smat* A, int with_values, pint* map);
int ZEPHVELD_smat_to_full_structure(ZEPHVELD_smat* A, int with_values, pint* map);
int smat_to_full_structure_cpx(ZEPHVELD_smat* A, int with_values, pint* map); /* sets is_complex */
/* The pattern of A + A' (0). The values are not touched and no longer belong to it. */
int ZEPHVELD_smat_symmetrize_structure(ZEPHVELD_smat* A);
/* Sorts the rows, stores a zero where the diagonal has no entry, and adds up repeated entries (0). */
int ZEPHVELD_smat_insert_zero_diags(ZEPHVELD_smat* A);

void ZEPHVELD_smat_to_c_indexing(ZEPHVELD_smat* A);       /* from counting from 1 to counting from 0 */
void ZEPHVELD_smat_to_fortran_indexing(ZEPHVELD_smat* A); /* and back */
void ZEPHVELD_smat_scale(ZEPHVELD_smat* A, const double* u, const double* v);     /* a(i, j) *= u[i] v[j] */
void ZEPHVELD_smat_scale_exp(ZEPHVELD_smat* A, const double* u, const double* v); /* a(i, j) *= exp(u[i] + v[j]) */
void ZEPHVELD_smat_get_diag(const ZEPHVELD_smat* A, double* d); /* real; d[i] stays where there is no entry */

/* 1 if the matrix passes, else 0; nothing is printed. */
int ZEPHVELD_smat_check_ia(const ZEPHVELD_smat* A);       /* from 0 to nnz, and only the last row may be empty */
int ZEPHVELD_smat_check_ja(const ZEPHVELD_smat* A);       /* columns increase within a row and stay below n */
int ZEPHVELD_smat_check_diagonal(const ZEPHVELD_smat* A); /* every row stores its diagonal entry */
int ZEPHVELD_smat_check_symmetry(const ZEPHVELD_smat* A); /* symmetric storage has nothing below the diagonal */
int ZEPHVELD_smat_is_consistent(const ZEPHVELD_smat* A);  /* all four */

ZEPHVELD_smat_col_index* ZEPHVELD_smat_col_index_new(const ZEPHVELD_smat* A);
void ZEPHVELD_smat_col_index_free(ZEPHVELD_smat_col_index* index);

/* Three names for sorting one row by column. */
void ZEPHVELD_sort_row(ZEPHVELD_smat* A, uint32_t row, int with_values);
void ZEPHVELD_sort_row_insert(ZEPHVELD_smat* A, uint32_t row, int with_values);
void ZEPHVELD_sort_row_qs(ZEPHVELD_smat* A, uint32_t row, int with_values);
void ZEPHVELD_qsort_int(pint* array, uint32_t n); /* ascending */
/* The stage before an insertion sort: lists of fewer than 40 entries are left as they are. */
void ZEPHVELD_qsrec_row(pint* columns, double* values, uint32_t n, int with_values);
void qsrec_int(pint* array, uint32_t n);

/* Write n, the entry count, ia, ja and a (ones if it is NULL), one number a line. The first adds 1 to indices. */
void ZEPHVELD_smat_save_iajaa(const char* file, pint n, const pint* ia, const pint* ja, const double* a);
void smat_save_iajaa_zero_index(const char* file, pint n, const pint* ia, const pint* ja, const double* a);

perm* ZEPHVELD_perm_new(uint32_t n);                   /* entries not set */
perm* ZEPHVELD_perm_new_from(uint32_t n, pint* array); /* to keep the array, release the record alone with free() */
perm* ZEPHVELD_perm_new_copy_from(uint32_t n, const pint* array);
void ZEPHVELD_perm_free(perm* p);
void ZEPHVELD_perm_set(perm* p, pint value); /* every entry */
void ZEPHVELD_perm_clear(perm* p);
void ZEPHVELD_perm_ident(perm* p);
perm* ZEPHVELD_perm_copy(perm* dst, const perm* src);        /* dst NULL: a new one */
perm* ZEPHVELD_perm_copy_invert(perm* dst, const perm* src); /* dst[src[i]] = i */
int ZEPHVELD_perm_invert(perm* p);                           /* (0) */
void ZEPHVELD_perm_permute(perm* p1, const perm* p2);        /* p1[i] = p2[p1[i]] */
void ZEPHVELD_perm_mirror(perm* p);                          /* reverses the entries */
int ZEPHVELD_perm_equal(const perm* p1, const perm* p2);
int ZEPHVELD_perm_is_consistent(const perm* p); /* 1 for a permutation; else says why not on standard output */
void ZEPHVELD_perm_print(const perm* p);
void ZEPHVELD_vec_copy_permute_dstsrc(double* dst, const double* src, const perm* p); /* dst[p[i]] = src[i] */

permcycle* ZEPHVELD_permcycle_new(uint32_t n); /* no cycles yet */
permcycle* ZEPHVELD_permcycle_new_copy_from(uint32_t n, uint32_t ncycles, const uint32_t* elems,
                                            const uint32_t* starts);
permcycle* ZEPHVELD_permcycle_new_from(const perm* p); /* each cycle starts with its smallest index */
perm* ZEPHVELD_permcycle_to_new_perm(const permcycle* pc);
permcycle* ZEPHVELD_permcycle_split_2(const permcycle* pc); /* into pairs; odd cycles leave their first index single */
void ZEPHVELD_permcycle_print(const permcycle* pc);
void ZEPHVELD_permcycle_print_hist(const permcycle* pc); /* how many cycles there are of each length */
void ZEPHVELD_permcycle_free(permcycle* pc);

bitvec* ZEPHVELD_bitvec_new(uint32_t size);                       /* all clear */
bitvec* ZEPHVELD_bitvec_new_from(uint32_t size, uint32_t* words); /* the words stay the caller's */
void ZEPHVELD_bitvec_free(bitvec* bv);
void ZEPHVELD_bitvec_clear(bitvec* bv);
void ZEPHVELD_bitvec_invert(bitvec* bv);
void ZEPHVELD_bitvec_set(bitvec* bv, uint32_t bit);
void ZEPHVELD_bitvec_unset(bitvec* bv, uint32_t bit);
void ZEPHVELD_bitvec_unset_sloppily(bitvec* bv, uint32_t bit); /* clears the whole word */
int ZEPHVELD_bitvec_is_set(const bitvec* bv, uint32_t bit);
bitvec* ZEPHVELD_bitvec_copy_permute(const bitvec* bv, const perm* p); /* bit i moves to p[i] */
int ZEPHVELD_bitvec_permute(bitvec* bv, const perm* p);                /* the same in place (0) */
void ZEPHVELD_bitvec_print(const bitvec* bv);

prioq* ZEPHVELD_prioq_new(uint32_t capacity);
prioq* ZEPHVELD_pq_new_from_array(const double* priorities, uint32_t n); /* holds all n items */
void ZEPHVELD_pq_free(prioq* pq);
double ZEPHVELD_prioq_insert(prioq* pq, pint item, double priority); /* an absent item; returns the priority */
/* Inserts the item or raises its priority; 0 if it is there with at least this one. */
int ZEPHVELD_prioq_insert_replace_larger(prioq* pq, pint item, double priority);
double ZEPHVELD_pq_heap_shiftup(prioq* pq, pint slot); /* after its item's priority was raised, which is returned */
pint ZEPHVELD_pq_get_max_index(const prioq* pq);       /* these three need an item in the heap */
double ZEPHVELD_pq_get_max_priority(const prioq* pq);
pint ZEPHVELD_pq_remove_max(prioq* pq);
void ZEPHVELD_pq_inc1(prioq* pq, pint item); /* priority + 1 */
void ZEPHVELD_pq_dec1(prioq* pq, pint item); /* priority - 1 */
void ZEPHVELD_prioq_clear(prioq* pq);
void ZEPHVELD_pq_print(const prioq* pq);
int ZEPHVELD_pq_heap_sort(ZEPHVELD_vec* v); /* ascending, in place (0) */

jdxlist* ZEPHVELD_jdxlist_new(uint32_t capacity);
void ZEPHVELD_jdxlist_free(jdxlist* list);
int ZEPHVELD_jdxlist_contains(const jdxlist* list, pint index);
int ZEPHVELD_jdxlist_contains_remove(jdxlist* list, pint index); /* 1 if found; the last item takes its place */
void ZEPHVELD_jdxlist_print_as_int(const jdxlist* list);

VELDRIS_END_C
#endif
