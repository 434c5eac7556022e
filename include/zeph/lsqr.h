/* LSQR: the x that minimises |op(A) x - b|^2 + damp^2 |x|^2, for a real matrix of any shape. */
#ifndef ZEPH_LSQR_H
#define ZEPH_LSQR_H

#include "zeph/smat.h"

/* These two records have no typedef: their names are also those of variables. */
struct lsqr_param {
    double damp;      /* 0 */
    double atol;      /* 1e-8: the relative error in A */
    double btol;      /* 1e-8: and in b */
    double conlim;    /* 0; if positive, stop when the condition exceeds it */
    int32_t itnlim;   /* 50 */
    int32_t printing; /* 1: a report on standard output */
};

/* The norms are estimates. */
struct lsqr_output {
    int32_t istop; /* why it stopped: an index into term_msg; with itnlim 0 always 0 */
    int32_t itn;
    double r1norm; /* of r = b - op(A) x */
    double r2norm; /* the same with the damping term */
    double anorm, acond;
    double arnorm; /* of op(A)' r */
    double xnorm;
    /* If it is not NULL on entry, a new vector takes its place, with the diagonal of the inverse normal matrix. The
     * vector that stood here is then the caller's to release. */
    vec* var;
};

/* The sub-matrix A(R, C) of a matrix of order n. The products read col_marks, col_map, first_col, col_cnt, row_lst. */
typedef struct rs_info {
    bitvec* col_marks; /* the columns of C */
    perm* col_map;     /* for each of them, its place in x */
    int32_t first_col, last_col;
    int32_t col_cnt;
    bitvec* row_marks; /* the rows of R */
    perm* row_lst;     /* R in its order; the field n is their number */
    perm* row_map;     /* for each of them, its place in row_lst */
    int32_t row_bound, row;
} rs_info;

VELDRIS_BEGIN_C

extern const char* const term_msg[8];

/* Places for one pair of records that the whole process shares; NULL until given to lsqr_init. */
extern struct lsqr_param* lsqr_param;
extern struct lsqr_output* lsqr_output;

/* Makes both records, with the defaults above, and returns the first. */
struct lsqr_param* lsqr_init(struct lsqr_param** param, struct lsqr_output** output);
void lsqr_free(struct lsqr_param* param, struct lsqr_output* output); /* with output->var */

/* op(A) is A, or A' if trans is not 0. Starts from x = 0. */
void lsqr(const smat* A, int trans, vec* x, const vec* b, const struct lsqr_param* param, struct lsqr_output* output);

rs_info* rs_info_new(uint32_t n); /* nothing marked; the maps and the list are not set */
void rs_info_free(rs_info* rs);
int rs_info_setup(void); /* does nothing and returns 1 */

/* y = alpha A(R, C) x + beta y, and with the transpose. General storage; NULL for y asks for a new vector. */
vec* smat_gemv_rs(const smat* A, const vec* x, vec* y, const rs_info* rs, double alpha, double beta);
vec* smat_gemv_trans_rs(const smat* A, const vec* x, vec* y, const rs_info* rs, double alpha, double beta);

/* lsqr on A(R, C), which has to be square if trans is not 0. */
void lsqr_rs(const smat* A, int trans, vec* x, const vec* b, const struct lsqr_param* param, struct lsqr_output* output,
             const rs_info* rs);

VELDRIS_END_C
#endif
