/* Dense and vector kernels for callers that build a factorization of their own. The solver does not need them.
 *
 * Arguments are passed by reference, stored indices count from 1, and matrices lie column by column as in LAPACK. A
 * `void*` points to complex values, each two doubles with the real part first. No kernel allocates or keeps a state.
 * Where a family has several members, a macro gives its arguments and the members follow with their kind of value. */
#ifndef VELDRIS_KERNELS_H
#define VELDRIS_KERNELS_H

#include "records.h"

/* Returned in the same way as a double _Complex. */
typedef struct veldris_complex {
    double re, im;
} veldris_complex;

VELDRIS_BEGIN_C

/* ---- Vectors of n entries; none if n is negative. Long ones are shared among all OpenMP threads, and a sum has the
 * same bits for every number of them. */

/* x = 0 */
void pvclri_(const int* n, int* x);
void pvclrr_(const int* n, double* x);
void pvclrr_32_(const int* n, float* x);
void cclrr_(const int* n, void* x);

/* y = x; the last two on the calling thread alone */
void pvmovxy_(const int* n, const double* x, double* y);
void pvmovxy_32_(const int* n, const float* x, float* y);
void cmovxy_(const int* n, const void* x, void* y);
void pimovxy_(const int* n, const int64_t* x, int64_t* y);
void pjmovxy_(const int64_t* n, const int64_t* x, int64_t* y);
void pi4movxy_(const int* n, const int* x, int* y);
void pj4movxy_(const int64_t* n, const int* x, int* y);
void pimrvxy_(const int* n, const int64_t* x, int64_t* y);
void pi4mrvxy_(const int* n, const int* x, int* y);

/* The sum of x(i) y(i), without conjugation, and that of |x(i)|^2, without a root. */
double pdscap1_(const int* n, const double* x, const double* y);
veldris_complex zscap1_(const int* n, const void* x, const void* y);
double pvnorm2_(const int* n, const double* x);
double cnorm2_(const int* n, const void* x);

void pvrmxay_(const int* n, const double* alpha, const double* x, double* y); /* y = y + alpha x */
void pvrxayx_(const int* n, const double* alpha, double* x, const double* y); /* x = alpha x + y */
void pvaxyrz_(const int* n, const double* x, const double* y, double* z);     /* z = x + y */
void pvsxyry_(const int* n, const double* x, double* y);                      /* y = y - x */
void pvaxyry_(const int* n, const double* x, double* y);                      /* y = y + x */

/* ---- Updates of a supernode whose column j ends before lnz(|xlnz(j + 1)|). A row is found by its offset from the end
 * of the column: 0 for the last. Nothing is checked. */

/* indmap(rows(i)) = m - i */
void ldindx_veldris_(const int* m, const int* rows, int* indmap);
/* dst(i) = src(idx(i)) */
void igtr_veldris_(const int* m, const int* idx, const int* src, int* dst);

/* Adds temp(i, k), m by q, to column base - colrel(k) at the offset rowrel(i). */
#define VELDRIS_KERNEL(name, V)                                                                                     \
    void name(const int* m, const int* q, const V* temp, const int* colrel, const int* rowrel, const int64_t* xlnz, \
              V* lnz, const int* base)
VELDRIS_KERNEL(scatt_veldris_, double);
VELDRIS_KERNEL(scatt_32_veldris_, float);
VELDRIS_KERNEL(c_scatt_veldris_, void);
#undef VELDRIS_KERNEL

/* Subtracts x(i) y(k), m by q, from column colidx(k) at the offset indmap(rowidx(i)). */
#define VELDRIS_KERNEL(name, V)                                                                         \
    void name(const int* m, const int* q, const int* rowidx, const int* colidx, const V* x, const V* y, \
              const int64_t* xlnz, V* lnz, const int* indmap)
VELDRIS_KERNEL(mmpyi_veldris_, double);
VELDRIS_KERNEL(mmpyi_32_veldris_, float);
VELDRIS_KERNEL(c_mmpyi_veldris_, void);
VELDRIS_KERNEL(ch_mmpyi_veldris_, void); /* conjugates y */
#undef VELDRIS_KERNEL

/* out(|map(k)|) = val(k) for k up to n. If mtype is above 10, k runs over the entries (i, j) of the compressed rows ia
 * and ja instead, and each is multiplied by rowscale(i) colscale(j). */
void c_scat_cmplx_(const int* n, const int* map, const void* val, void* out, const int* mtype, const int* nrows,
                   const int* ia, const int* ja, const double* colscale, const double* rowscale);
/* out(|map(k)|) = src(k), conjugated where map(k) is negative */
void ch_scat_cmplx_(const int* n, const int* map, const void* src, void* out);

/* ---- Cholesky: LAPACK's DPOTF2, which also adds ln det to logdet. `info` = k > 0 says that pivot k is not positive or
 * not finite; it then stands at a(k, k), and logdet has those before it. */
void dpotf2_veldris_(const char* uplo, const int* n, double* a, const int* lda, double* logdet, int* info);

/* ---- Factorizations that replace small pivots.
 *
 * A pivot of magnitude `eps` or less becomes eps with the sign of its real part, and adds 1 to npert. With eps = 0, in
 * single precision with any eps up to 5e-8, only exact zeros are replaced, by 1e-8. npos and nneg count the positive
 * and negative pivots; the members with "det" in their name add ln |det| to logdet, the others leave it alone. The
 * caller clears the counters and logdet.
 *
 * The ...tf2 and ...trf kernels set `info` to 0; to -i if argument i is invalid, which they also tell xerbla; or to
 * k > 0 if pivot k is the first that is not finite or has no finite inverse, and the factors are then of no use. */

/* P A P' = L D L' with the pivots of Bunch and Kaufman. The lower triangle, whatever `uplo` says, and ipiv are left as
 * by LAPACK's xSYTF2 and ZHETF2. A pivot is replaced only if all entries below it are as small. */
#define VELDRIS_KERNEL(name, V)                                                                                  \
    void name(const char* uplo, const int* n, V* a, const int* lda, int* ipiv, int* npert, int* npos, int* nneg, \
              double* logdet, const double* eps, int* info)
VELDRIS_KERNEL(dsytf2_veldris_, double);
VELDRIS_KERNEL(dsytf2det_veldris_, double);
VELDRIS_KERNEL(ssytf2_veldris_, float);
VELDRIS_KERNEL(ssytf2det_veldris_, float);
#undef VELDRIS_KERNEL
void zsytf2_veldris_(const char* uplo, const int* n, void* a, const int* lda, int* ipiv, int* npert, const double* eps,
                     int* info);
void zhetf2_veldris_(const char* uplo, const int* n, void* a, const int* lda, int* ipiv, int* npert, const double* eps,
                     int* info);

/* P A P' = L U for an m by n matrix. Pivot k is the last of the largest diagonal entries that remain; rows and columns
 * k and ipiv(k) are exchanged. The pivots of an exactly Hermitian matrix are exactly real. */
#define VELDRIS_KERNEL(name, V)                                                                              \
    void name(const int* m, const int* n, V* a, const int* lda, int* ipiv, int* npert, int* npos, int* nneg, \
              double* logdet, const double* eps, int* info)
VELDRIS_KERNEL(dgetf2_veldris_, double);
VELDRIS_KERNEL(dgetf2det_veldris_, double);
VELDRIS_KERNEL(sgetf2_veldris_, float);
VELDRIS_KERNEL(sgetf2det_veldris_, float);
VELDRIS_KERNEL(sgetrf_p_veldris_, float); /* blocked: each pivot is chosen within its panel of 80 columns */
#undef VELDRIS_KERNEL
void zgetf2_veldris_(const int* m, const int* n, void* a, const int* lda, int* ipiv, int* npert, const double* eps,
                     int* info);

/* P A Q = L U with complete pivoting: step k exchanges the rows k and ipiv(k), and the columns k and jpiv(k). Of equal
 * entries the one in the last row is taken, and there the last. In double precision eps = 0 replaces zeros by 1e-13.
 * Nothing is checked: `info` is always 0, and NaN passes into the factors. */
#define VELDRIS_KERNEL(name, V) \
    void name(const int* n, V* a, const int* lda, int* ipiv, int* jpiv, int* npert, const double* eps, int* info)
VELDRIS_KERNEL(dgetc2_veldris_, double);
VELDRIS_KERNEL(sgetc2_veldris_, float);
VELDRIS_KERNEL(zgetc2_veldris_, void);
#undef VELDRIS_KERNEL

/* The same for the square on top of `a`, m by n with m >= n. The rows below it become rows of L; ut, m - n by n, holds
 * the columns beside it transposed, and they become columns of U. Pivots are chosen by the size that the entries had
 * before any elimination. npert is cleared first, and only eps = 0 means that zeros are replaced by 1e-8. */
#define VELDRIS_KERNEL(name, V, Real) \
    void name(const int* n, const int* m, V* a, V* ut, int* info, int* ipiv, int* jpiv, int* npert, const Real* eps)
VELDRIS_KERNEL(dblocklu_, double, double);
VELDRIS_KERNEL(sblocklu_, float, float);
VELDRIS_KERNEL(zblocklu_, void, double);
#undef VELDRIS_KERNEL

/* The inverse of A from the P A Q = L U of xgetc2. Apart from jpiv, arguments, checks and `info` are those of LAPACK's
 * xGETRI, under whose name and argument numbers xerbla is told. */
#define VELDRIS_KERNEL(name, V)                                                                                \
    void name(const int* n, V* a, const int* lda, const int* ipiv, const int* jpiv, V* work, const int* lwork, \
              int* info)
VELDRIS_KERNEL(dgetci_veldris_, double);
VELDRIS_KERNEL(zgetci_veldris_, void);
#undef VELDRIS_KERNEL

/* ---- Interchanges of i and |ipiv(i)| for i = 1 to m - 1, or backwards, which undoes them. Not for an ipiv with pivots
 * of order 2, where only the second of the two columns was exchanged. */
#define VELDRIS_KERNEL(name, V) void name(const int* n, const int* m, V* a, const int* lda, const int* ipiv)
/* Of columns with n rows. */
VELDRIS_KERNEL(lusp_veldris_, double);
VELDRIS_KERNEL(lusp_32_veldris_, float);
VELDRIS_KERNEL(c_lusp_veldris_, void);
VELDRIS_KERNEL(luspym_veldris_, double);
VELDRIS_KERNEL(luspym_32_veldris_, float);
VELDRIS_KERNEL(c_luspym_veldris_, void);
/* The same backwards. */
VELDRIS_KERNEL(lusp_inverse_veldris_, double);
VELDRIS_KERNEL(c_lusp_inverse_veldris_, void);
/* Of the n consecutive values that begin at those entries of a vector; lda is not read. */
VELDRIS_KERNEL(luspxmt_veldris_, double);
VELDRIS_KERNEL(luspxmt_32_veldris_, float);
VELDRIS_KERNEL(c_luspxmt_veldris_, void);
/* The same backwards. */
VELDRIS_KERNEL(luspxm_veldris_, double);
VELDRIS_KERNEL(luspxm_32_veldris_, float);
VELDRIS_KERNEL(c_luspxm_veldris_, void);
#undef VELDRIS_KERNEL

/* ---- The pieces of LAPACK's xSYTRS and ZHETRS for the lower triangle, with the same arguments and checks, apart from
 * `uplo`, which is not read. */
#define VELDRIS_KERNEL(name, V)                                                                                   \
    void name(const char* uplo, const int* n, const int* nrhs, const V* a, const int* lda, const int* ipiv, V* b, \
              const int* ldb, int* info)
/* B = inv(L) P B */
VELDRIS_KERNEL(dsytrs_bklfw_noscal_veldris_, double);
VELDRIS_KERNEL(ssytrs_bklfw_noscal_veldris_, float);
VELDRIS_KERNEL(zsytrs_bklfw_noscal_veldris_, void);
VELDRIS_KERNEL(zhetrs_bklfw_noscal_veldris_, void);
/* B = inv(D) B */
VELDRIS_KERNEL(dsytrs_bkl_scal_veldris_, double);
VELDRIS_KERNEL(ssytrs_bkl_scal_veldris_, float);
VELDRIS_KERNEL(zsytrs_bkl_scal_veldris_, void);
VELDRIS_KERNEL(zhetrs_bkl_scal_veldris_, void);
/* Both: B = inv(D) inv(L) P B */
VELDRIS_KERNEL(dsytrs_bklfw_veldris_, double);
VELDRIS_KERNEL(ssytrs_bklfw_veldris_, float);
VELDRIS_KERNEL(zsytrs_bklfw_veldris_, void);
VELDRIS_KERNEL(zhetrs_bklfw_veldris_, void);
/* B = P' inv(L') B, which completes the solution */
VELDRIS_KERNEL(dsytrs_bklbw_veldris_, double);
VELDRIS_KERNEL(ssytrs_bklbw_veldris_, float);
VELDRIS_KERNEL(zsytrs_bklbw_veldris_, void);
VELDRIS_KERNEL(zhetrs_bklbw_veldris_, void);
#undef VELDRIS_KERNEL

VELDRIS_END_C

#endif
