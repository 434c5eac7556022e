/* The records as a C program sees them. Callers compiled against these offsets read and write the fields directly. */
#include <stdlib.h>

#include "veldris/utility.h"
#include "zeph.h"

#define AT(record, field, offset) _Static_assert(offsetof(record, field) == offset, #record "." #field)
#define SIZE(record, bytes) _Static_assert(sizeof(record) == bytes, #record)

SIZE(vec, 24);
AT(vec, v, 8);
AT(vec, is_complex, 20);
SIZE(perm, 16);
AT(perm, p, 8);
AT(bitvec, words, 16);
AT(prioq, size, 32);
AT(permcycle, cycle_start, 16);
AT(jdxlist, items, 8);
AT(smat, nnz, 8);
AT(smat, is_complex, 16);
AT(smat, ia, 24);
AT(smat, ja, 32);
AT(smat, a, 40);
AT(smat, op, 48);
AT(linop, vecmul, 24);
AT(smat_col_index, csr_pos, 24);
AT(ldu, D, 16);
AT(bmat, ia, 24);
AT(bmat, sym, 48);
AT(bmat, op, 56);
AT(sbmat, blocks, 24);
AT(dm, ipiv, 24);
AT(dmat, perm, 16);
AT(ZEPHVELD_smat, ia, 24);
AT(ZEPHVELD_smat, map_o2f, 48);

/* y = [2 1; 1 3] (1, 1) on the caller's own arrays, which count from 1. Returns whether they come back unchanged. */
int multiply_from_c(double y[2]) {
    uint32_t ia[] = {1, 3, 4}, ja[] = {1, 2, 2};
    double a[] = {2, 1, 3}, ones[] = {1, 1};
    smat* A = smat_new_from(2, 2, ia, ja, a, SMAT_SYMMETRIC, 1);
    vec x, result;
    vec_init(&x, 2);
    vec_init(&result, 2);
    x.v = ones;
    result.v = y;
    A->op.vecmul(A->op.data, &x, &result, 1, 0);
    smat_to_fortran_indexing(A);
    free(A);
    return ia[0] == 1 && ia[2] == 4 && ja[0] == 1 && ja[2] == 2;
}
