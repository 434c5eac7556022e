// The BLAS and LAPACK routines of the iterative library's small dense problems, for matrices that lie column by column.
// A reference is passed as an address, so scalars can be written as values; the defaults at the end are the lengths of
// the character arguments. Call them under a SerialBlas (common/threads.hpp).
#pragma once

#include <cstddef>

namespace veldris::zeph::lapack {

using Int = const int&;
using Char = const char&;
using Real = const double&;

void dgemm(Char transa, Char transb, Int m, Int n, Int k, Real alpha, const double* a, Int lda, const double* b,
           Int ldb, Real beta, double* c, Int ldc, size_t = 1, size_t = 1) asm("dgemm_");
void dgemv(Char trans, Int m, Int n, Real alpha, const double* a, Int lda, const double* x, Int incx, Real beta,
           double* y, Int incy, size_t = 1) asm("dgemv_");
void dtrmm(Char side, Char uplo, Char trans, Char diag, Int m, Int n, Real alpha, const double* a, Int lda, double* b,
           Int ldb, size_t = 1, size_t = 1, size_t = 1, size_t = 1) asm("dtrmm_");
void dtrsv(Char uplo, Char trans, Char diag, Int n, const double* a, Int lda, double* x, Int incx, size_t = 1,
           size_t = 1, size_t = 1) asm("dtrsv_");

void dlartg(Real f, Real g, double& cs, double& sn, double& r) asm("dlartg_");
void dlartv(Int n, double* x, Int incx, double* y, Int incy, const double* c, const double* s, Int incc) asm("dlartv_");
double dlapy2(Real x, Real y) asm("dlapy2_");

void dgetrf(Int m, Int n, double* a, Int lda, int* pivots, int& info) asm("dgetrf_");
void dgetrs(Char trans, Int n, Int nrhs, const double* a, Int lda, const int* pivots, double* b, Int ldb, int& info,
            size_t = 1) asm("dgetrs_");
void dgetri(Int n, double* a, Int lda, const int* pivots, double* work, Int lwork, int& info) asm("dgetri_");
void dsytrf(Char uplo, Int n, double* a, Int lda, int* pivots, double* work, Int lwork, int& info,
            size_t = 1) asm("dsytrf_");
void dsytri(Char uplo, Int n, double* a, Int lda, const int* pivots, double* work, int& info,
            size_t = 1) asm("dsytri_");

void dgeqrf(Int m, Int n, double* a, Int lda, double* tau, double* work, Int lwork, int& info) asm("dgeqrf_");
void dormqr(Char side, Char trans, Int m, Int n, Int k, double* a, Int lda, const double* tau, double* c, Int ldc,
            double* work, Int lwork, int& info, size_t = 1, size_t = 1) asm("dormqr_");
void dgels(Char trans, Int m, Int n, Int nrhs, double* a, Int lda, double* b, Int ldb, double* work, Int lwork,
           int& info, size_t = 1) asm("dgels_");

void dgeev(Char jobvl, Char jobvr, Int n, double* a, Int lda, double* wr, double* wi, double* vl, Int ldvl, double* vr,
           Int ldvr, double* work, Int lwork, int& info, size_t = 1, size_t = 1) asm("dgeev_");
void dggev(Char jobvl, Char jobvr, Int n, double* a, Int lda, double* b, Int ldb, double* alphar, double* alphai,
           double* beta, double* vl, Int ldvl, double* vr, Int ldvr, double* work, Int lwork, int& info, size_t = 1,
           size_t = 1) asm("dggev_");
void dsyevr(Char jobz, Char range, Char uplo, Int n, double* a, Int lda, Real vl, Real vu, Int il, Int iu, Real abstol,
            int& found, double* w, double* z, Int ldz, int* support, double* work, Int lwork, int* iwork, Int liwork,
            int& info, size_t = 1, size_t = 1, size_t = 1) asm("dsyevr_");

}  // namespace veldris::zeph::lapack
