/* Block matrices: bmat is a sparse pattern of dense blocks, sbmat a dense grid of sparse blocks. */
#ifndef ZEPH_BLOCKS_H
#define ZEPH_BLOCKS_H

#include "zeph/smat.h"

/* Block row I holds the blocks ia[I] to ia[I + 1] - 1; entry (r, c) of block k is a[k bn2 + r bn + c]. */
typedef struct bmat {
    uint32_t m, n; /* block rows, block columns */
    uint32_t nzb;  /* stored blocks */
    uint32_t bn;   /* the order of a block */
    uint32_t bn2;  /* its square */
    uint32_t* ia;
    uint32_t* ja;
    double* a;
    uint32_t sym;        /* 1: no block below the diagonal is stored; the diagonal blocks hold both their triangles */
    uint32_t is_complex; /* 0 in every new matrix; only bmat_get_ij_elem takes one where it is set */
    linop op;
} bmat;

typedef struct sbmat {
    uint32_t nblocks; /* block rows, and block columns */
    uint32_t m;       /* the order of the whole matrix */
    uint32_t nnz;     /* the entries of all blocks */
    uint32_t* block_sizes;
    smat** blocks; /* block (I, J) at I nblocks + J, in general storage; NULL if it has no entry */
} sbmat;

VELDRIS_BEGIN_C

bmat* bmat_new(uint32_t m, uint32_t n, uint32_t bn, int sym);                   /* without room for blocks */
bmat* bmat_new_nzb(uint32_t m, uint32_t n, uint32_t bn, uint32_t nzb, int sym); /* with room for nzb */
/* Takes the caller's arrays over. */
bmat* bmat_new_from(uint32_t m, uint32_t n, uint32_t bn, uint32_t* ia, uint32_t* ja, double* a, int sym);
void bmat_realloc(bmat* B, uint32_t nzb); /* sets nzb and resizes ja and a to it; 0 warns and keeps them */
void bmat_free(bmat* B);

bmat* bmat_new_from_smat(const smat* A, uint32_t block_size); /* real; both dimensions are multiples of the size */
smat* bmat_to_smat(const bmat* B, double threshold);          /* unless that is 0, without the values up to it */
/* The block pattern over B's own arrays: release it with free(), not with smat_free. */
smat* bmat_fake_smat(const bmat* B);
/* For general storage B itself. Else a new pattern of both triangles, never with values; the map, unless NULL,
 * receives the old position of each block. */
bmat* bmat_copy_full_structure(bmat* B, int with_values, uint32_t* map);

void bmat_get_ij_elem(const bmat* B, uint32_t i, uint32_t j, double* re, double* im); /* 0 where nothing is stored */
/* NULL if it is not stored. Below the diagonal of symmetric storage, the block above, not transposed. */
double* bmat_get_ij_block(const bmat* B, uint32_t block_row, uint32_t block_column);
vec* bmat_get_diag_scaling(const bmat* B); /* 1 / sqrt of the diagonal; aborts if a diagonal block is missing */
void bmat_scale(bmat* B, const vec* rows, const vec* columns); /* b(i, j) *= rows[i] columns[j] */

/* y = alpha B x + beta y, or with B'; they return y. With beta 0, y is not read. */
vec* bmat_gemv(const bmat* B, const vec* x, vec* y, double alpha, double beta);
vec* bmat_gemv_trans(const bmat* B, const vec* x, vec* y, double alpha, double beta);

int bmat_equal(const bmat* A, const bmat* B); /* exactly, in one kind of storage, like the next */
int bmat_equal_smat(const bmat* B, const smat* A);
int bmat_check_ia(const bmat* B); /* these three: as for an smat */
int bmat_check_ja(const bmat* B);
int bmat_check_structural_symmetry(const bmat* B);

/* On standard output; the first two only for up to 20 block columns. */
void bmat_print(const bmat* B);
void bmat_print_ij(const bmat* B); /* the first row */
void bmat_print_raw(const bmat* B);

/* Cut a square matrix, both its triangles, into blocks of these sizes or of those that smat_find_blocks gives. */
sbmat* sbmat_new(const smat* A, uint32_t nblocks, const uint32_t* sizes);
sbmat* sbmat_new_blockdim(const smat* A, uint32_t nblocks);
/* Equal sizes, the last with the remainder. If *sizes is NULL it becomes a new array. */
void smat_find_blocks(const smat* A, uint32_t nblocks, uint32_t** sizes);
void sbmat_free(sbmat* S);
smat* sbmat_to_smat(const sbmat* S); /* in general storage */
/* A table of the blocks' smat_1_norm or smat_row_sum_norm, on standard output. */
void sbmat_print_block_norms(const sbmat* S);
void sbmat_print_block_row_sums(const sbmat* S);

VELDRIS_END_C
#endif
