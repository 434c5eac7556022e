/* Anything that can multiply a vector. Sparse and block matrices carry such a header in their field `op`. */
#ifndef ZEPH_LINOP_H
#define ZEPH_LINOP_H

#include "zeph/vec.h"

/* y = alpha op(x) + beta y; returns y. With beta 0, y is not read. */
typedef vec* (*linop_product)(void* data, const vec* x, vec* y, double alpha, double beta);

typedef struct linop {
    uint32_t m, n;    /* rows, columns */
    void* data;       /* handed to the products; not owned */
    const char* name; /* not owned */
    linop_product vecmul;
    linop_product vecmul_trans;
} linop;

VELDRIS_BEGIN_C

/* A new destination is of x's kind. */
vec* linop_vecmul(vec* dst, const linop* op, const vec* x);                      /* op(x) */
vec* linop_vecmul_trans(vec* dst, const linop* op, const vec* x);                /* op'(x) */
vec* linop_vecaddmul(vec* dst, const linop* op, const vec* x);                   /* dst + op(x) */
vec* linop_vecaddmul_trans(vec* dst, const linop* op, const vec* x);             /* dst + op'(x) */
vec* linop_calc_residual(vec* dst, const linop* op, const vec* x, const vec* b); /* b - op(x); op is square */

VELDRIS_END_C
#endif
