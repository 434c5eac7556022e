/* The pieces of the refinement, for callers that drive an iteration or mix the precisions themselves. The solver does
 * not need them.
 *
 * Arguments are passed by reference. Matrices are those of veldris.h; several vectors lie one after the other. A
 * `void*` points to complex values, each two doubles with the real part first. Nothing is checked. */
#ifndef VELDRIS_REFINEMENT_H
#define VELDRIS_REFINEMENT_H

#include "records.h"

VELDRIS_BEGIN_C

/* ---- Products. veldris_residual for real and for complex types, with the two norms the other way round. */
#define VELDRIS_KERNEL(name, V)                                                                                       \
    void name(const int* mtype, const int* n, const V* a, const int* ia, const int* ja, const V* b, const V* x, V* y, \
              double* norm_residual, double* norm_b)
VELDRIS_KERNEL(veldris_residual_r_, double);
VELDRIS_KERNEL(veldris_residual_c_, void);
#undef VELDRIS_KERNEL

/* y = A x for nb vectors, on at most parctl(1) threads; `tmp` is not used. If `trans` is not 0 and both triangles are
 * stored, A is transposed, without conjugation. */
#define VELDRIS_KERNEL(name, V)                                                                                  \
    void name(const int* trans, const int* n, const int* nb, const int* mtype, const int* parctl, const int* ia, \
              const int* ja, const V* a, const V* x, V* y, V* tmp)
VELDRIS_KERNEL(amuxy_veldris_, double);
VELDRIS_KERNEL(c_amuxy_veldris_, void);
#undef VELDRIS_KERNEL

/* Likewise r = b - A x, and the sum of all its squares. If one triangle is stored, rwork receives r too. */
#define VELDRIS_KERNEL(name, V)                                                                                  \
    void name(const int* trans, const int* n, const int* nb, const int* mtype, const int* parctl, const int* ia, \
              const int* ja, const V* a, const V* x, V* r, V* tmp, const V* b, V* rwork, double* rnorm2)
VELDRIS_KERNEL(amuxy_res_veldris_, double);
VELDRIS_KERNEL(c_amuxy_res_veldris_, void);
#undef VELDRIS_KERNEL

/* ---- Corrections of m values. Despite the names no precision changes. */

/* y = x */
void conv8_16_(const int* m, const double* x, double* y);
void conv16_8_(const int* m, const double* x, double* y);
void c_conv16_32_(const int* m, const void* x, void* y);
void c_conv32_16_(const int* m, const void* x, void* y);
/* y = y + x; s is the sum of |x(i)| */
void sum8_16_(const int* m, const double* x, double* y, double* s);
void c_sum16_32_(const int* m, const void* x, void* y, double* s);
/* d is the real part of z */
void realveldris_(const void* z, double* d);

/* ---- Conjugate gradients squared for B x = r, with nb vectors of n values each. With x = 0 and shadow = r call ..._i_
 * once, then in each step: ..._a_; v = B p; ..._b_, which adds the new v to x; r = r - B v.
 *
 * Each vector has seven coefficients: rho, the rho before, beta, alpha, these two again, and sigma. Inner products do
 * not conjugate. `status` is 0, or tells a breakdown: 1 rho explodes, 2 beta vanishes, 3 sigma does, 4 alpha does. */
#define VELDRIS_KERNEL(name, V)                                                                              \
    void name(const int* nb, const int* n, const V* r, V* x, V* q, V* p, V* v, const V* shadow, int* status, \
              int* steps, V* coefficients)
VELDRIS_KERNEL(cgs_i_, double);
VELDRIS_KERNEL(cgs_a_, double);
VELDRIS_KERNEL(cgs_b_, double);
VELDRIS_KERNEL(c_cgs_i_, void);
VELDRIS_KERNEL(c_cgs_a_, void);
VELDRIS_KERNEL(c_cgs_b_, void);
#undef VELDRIS_KERNEL

/* A step of conjugate gradients, on real vectors: alpha = rho(j) / p'w, x = x + alpha p, r = r - alpha w. If p'w is at
 * most 100 eps |rho(j)|, `status` becomes -1 and all of rho, p and r are cleared. */
void c_cgstep2_(const int* nb, const int* n, int* status, double* rho, double* alpha, double* x, double* r,
                const double* w, double* p, const double* eps);
/* ENDS THE PROGRAM, with status 0. */
void c_cgstep1_(void);

/* With a positive message level, one line on standard output. The format holds quoted texts and the fields fW.D and
 * eW.D, each with an optional count: "('step:',f4.0,2e12.3)". */
void wr_test_cgs_(const char* format, const int* count, const double* values, const int* message_level,
                  int format_length);

/* ---- Blocks in single precision, m by n, column by column. A negative leading dimension counts as 0. */

/* Between doubles and floats without gaps, which may be the same memory; `stage` has room for one column. */
void convert64_32_veldris_(const int* m, const int* n, const void* doubles, double* stage, void* floats);
void convert32_64_veldris_(const int* m, const int* n, void* doubles, double* stage, const void* floats);
/* b = a */
void conv84_(const int* m, const int* n, const double* a, const int* lda, float* b, const int* ldb);
void conv44_(const int* m, const int* n, const float* a, const int* lda, float* b, const int* ldb);
/* d = alpha s + beta d; a NaN in d stays also when beta is 0 */
void add48_(const int* m, const int* n, const double* alpha, const float* s, const int* lds, const double* beta,
            double* d, const int* ldd);
void add44_(const int* m, const int* n, const float* alpha, const float* s, const int* lds, const float* beta, float* d,
            const int* ldd);

VELDRIS_END_C

#endif
