/* Dense vectors, real or complex. The operands of one call have one length. */
#ifndef ZEPH_VEC_H
#define ZEPH_VEC_H

#include "veldris/records.h"

typedef struct vec {
    uint32_t n;       /* entries */
    double* v;        /* n doubles, or 2 n if complex */
    uint32_t n_alloc; /* the entries that v has room for */
    uint32_t is_complex;
} vec;

VELDRIS_BEGIN_C

vec* vec_new(uint32_t n);     /* real, values not set */
vec* vec_new_cpx(uint32_t n); /* complex, values not set */
vec* vec_new_zero(uint32_t n, int is_complex);
vec* vec_new_zero_cpx(uint32_t n);
vec* vec_new_from(uint32_t n, double* values); /* takes the array over */
vec* vec_new_from_cpx(uint32_t n, double* values);
void vec_init(vec* v, uint32_t n);   /* fills a record of the caller's: real, without an array */
void vec_resize(vec* v, uint32_t n); /* keeps the values; reallocates only beyond n_alloc */
void vec_release(vec* v);            /* frees values and record; NULL is ignored */
void vec_free(vec* v);               /* the same */

vec* vec_copy(vec* dst, const vec* src); /* a real source may go into a complex destination */
void vec_copy_from(vec* v, const double* values);
vec* vec_copy_scaled(vec* dst, const vec* src, double alpha);                         /* alpha src */
vec* vec_copy_scaled_cpx(vec* dst, const vec* src, double alpha_re, double alpha_im); /* src is complex */
vec* vec_set(vec* v, double value);                                                   /* every entry; returns v */
vec* vec_set_cpx(vec* v, double re, double im);
void vec_clear(vec* v);
vec* vec_rand(vec* v);                                   /* real numbers in [0, 1) from rand(); returns v */
vec* vec_concat(vec* dst, const vec* v1, const vec* v2); /* [v1; v2] */

/* Entry by entry. A complex scale needs a complex v. */
vec* vec_scale(vec* v, double alpha);                 /* v *= alpha; returns v */
void vec_scale_vec(vec* v, const vec* scale);         /* v *= scale */
void vec_scale_vec_squared(vec* v, const vec* scale); /* v *= scale^2 */
vec* vec_copy_scale_vec(vec* dst, const vec* v, const vec* scale);
vec* vec_copy_scale_vec_squared(vec* dst, const vec* v, const vec* scale);
void vec_scale_vec_recip(vec* v, const vec* scale); /* v /= scale, which is real; NULL does nothing */
void vec_recip(vec* v);                             /* of each stored double, like the next two */
void vec_sqrt(vec* v);
void vec_apply_func(vec* v, double (*function)(double));

/* Sums run in index order. A NaN entry makes a norm NaN and fails a test. */
double vec_dot(const vec* v1, const vec* v2);                           /* real vectors */
void vec_dot_cpx(const vec* v1, const vec* v2, double* re, double* im); /* complex vectors, not conjugated */
double vec_1_norm(const vec* v);
double vec_euclid_norm(const vec* v);
double vec_euclid_norm_cpx(const vec* v); /* not a norm: the modulus of the unconjugated sum of squares */
double vec_inf_norm(const vec* v);
double vec_min_norm(const vec* v); /* the smallest modulus; the largest double if there is none */
int vec_equal_up_to(const vec* v1, const vec* v2, double tolerance); /* absolute, for each stored double */
int vec_equal(const vec* v1, const vec* v2);                         /* up to 1e-16 */
int vec_check_positive(const vec* v);                                /* no stored double is negative */
int vec_check_bound(const vec* v, double bound);                     /* none is larger in magnitude */

/* The destination may be one of the operands. */
vec* vec_add(vec* dst, const vec* v1, const vec* v2);
vec* vec_sub(vec* dst, const vec* v1, const vec* v2);
vec* vec_mul(vec* dst, const vec* v1, const vec* v2);                  /* entry by entry */
vec* vec_axpy(vec* dst, double alpha, const vec* x, const vec* y);     /* alpha x + y */
vec* vec_axpy_cpx(vec* dst, double alpha, const vec* x, const vec* y); /* the same, for complex vectors only */
vec* vec_axpby(vec* dst, double alpha, const vec* x, double beta, const vec* y); /* alpha x + beta y */
vec* vec_axpby_cpx(vec* dst, double alpha_re, double alpha_im, const vec* x, double beta, const vec* y);

vec* vec_copy_permute(vec* dst, const vec* src, const perm* p);         /* dst[p[i]] = src[i] */
vec* vec_copy_permute_inverse(vec* dst, const vec* src, const perm* p); /* dst[i] = src[p[i]] */
void vec_permute(vec* v, const perm* p);                                /* the same two in place */
void vec_permute_inverse(vec* v, const perm* p);
/* The same for a real vector whose blocks of bs entries move together. */
vec* vec_copy_block_permute(vec* dst, const vec* src, const perm* p, uint32_t bs);
vec* vec_copy_block_permute_inverse(vec* dst, const vec* src, const perm* p, uint32_t bs);

/* As statistics messages in the log. */
void vec_print(const vec* v);                         /* the first and the last 13 values */
void vec_print_named(const vec* v, const char* name); /* the name goes to standard output */
void vec_print_full(const vec* v);

/* The principal square root of z[0] + i z[1]. */
void zeph_cpx_sqrt(double* root, const double* z);

VELDRIS_END_C
#endif
