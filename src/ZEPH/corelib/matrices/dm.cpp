// The dense matrix that lies column by column, and BLAS and LAPACK with arguments by value.
#include <cctype>
#include <cstdio>

#include "ZEPH/corelib/basics/lapack.hpp"
#include "ZEPH/corelib/matrices/dense.hpp"
#include "common/threads.hpp"

// Handles matrices stored by columns by viewing them as their transposes stored by rows, so that
// copies, fills and products share the helpers for row storage. An LU factorization replaces the
// values on the first check or solve and is remembered in the record; functions that write through
// written() make the record forget it. The c_ functions at the end hand their arguments straight
// to BLAS and LAPACK and set no thread limit of their own.
template <>
void veldris::destroy(dm* a) noexcept {
    std::free(a->a);
    std::free(a->ipiv);
    std::free(a);
}

namespace veldris::zeph {
namespace {

// Any letter but N counts as a transpose, so C and T mean the same, as they do for real values.
bool transposes(char op) { return std::toupper(op) != 'N'; }

vec column(const dm& a, int j) { return borrow(transposed_view(a).row(j), a.m); }

// The view has rows and columns exchanged: 2 rows from row 1 and 3 columns from column 4 become
// part(4, 7, 1, 3).
Dense block(const dm& a, int rows, int cols, int row0, int col0) {
    return transposed_view(a).part(col0, col0 + cols, row0, row0 + rows);
}

// The matrix for writing: what it held is no factorization any more.
dm& written(dm* a) {
    // If the flag stayed set, the next solve would skip dgetrf and read the new values as LU
    // factors.
    a->factored = 0;
    return *a;
}

// Each projection is taken from x as the earlier columns left it. It is not divided by the
// column's norm, so the basis columns must have length 1.
void orthogonalise(const dm& basis, int columns, vec& x, double* projections, int passes) {
    for (int pass = 0; pass < passes; ++pass)
        for (int j = 0; j < columns; ++j) {
            const double projection = dot(column(basis, j), x);
            axpby(x, -projection, column(basis, j), 1.0, x);
            // Added, not set, so that several passes give the total coefficient; the caller must
            // supply the starting values, normally zeros.
            if (projections) projections[j] += projection;
        }
}

// Whether the matrix holds usable factors. Pivot indices count from 1, so a 0 can remember a failure.
bool factorize_once(dm& a) {
    if (!a.factored) {
        const SerialBlas serial;
        int info = 0;
        lapack::dgetrf(a.m, a.n, a.a, std::max(a.ld, 1), a.ipiv, info);
        // Set after a failure too, because dgetrf has overwritten the values by then and must not
        // run on them again.
        a.factored = 1;
        if (info != 0) {
            std::printf("WARNING: dgetrf not successful: %i\n", info);
            a.ipiv[0] = 0;
        }
    }
    return a.m == 0 || a.n == 0 || a.ipiv[0] != 0;
}

void sort_with_partners(double* keys, int* partners, int count) {
    // NaN would break the consistent order that a sort relies on, so it is ranked as infinity.
    sort_pairs(partners, keys, count, [](int, double key) { return std::isnan(key) ? HUGE_VAL : key; });
}

}  // namespace

void gemm(double alpha, Dense a, char op_a, Dense b, char op_b, double beta, Dense c) {
    const auto op = [](char letter) { return transposes(letter) ? blas::Op::transposed : blas::Op::plain; };
    const SerialBlas serial;
    blas::gemm<double>(alpha, a, op(op_a), b, op(op_b), beta, c);
}

void gemv(double alpha, Dense a, bool transposed, const double* x, double beta, double* y) {
    if (a.empty()) return small_gemv(alpha, a, transposed, x, beta, y);  // BLAS would leave y unscaled
    const SerialBlas serial;
    // BLAS reads the rows as columns, so the letters are reversed: a plain product with a 2 by 3
    // view is passed as a 3 by 2 matrix with T.
    lapack::dgemv(transposed ? 'N' : 'T', a.cols, a.rows, alpha, a.data, a.stride, x, 1, beta, y, 1);
}

void order_eigenvalues(const double* real, const double* imaginary, double* moduli, int* slots, int n) {
    const auto opens_pair = [&](int slot) { return imaginary[slot] != 0 && slot + 1 < n; };
    int groups = 0;
    for (int slot = 0; slot < n; slot += opens_pair(slot) ? 2 : 1) {
        moduli[groups] = std::hypot(real[slot], imaginary[slot]);
        slots[groups++] = slot;
    }
    sort_with_partners(moduli, slots, groups);
    // Pairs are expanded from the back: each group fills at least one slot, so no group still to
    // be read is overwritten.
    for (int end = n; groups > 0;) {
        const int slot = slots[--groups];
        if (opens_pair(slot)) slots[--end] = slot + 1;
        slots[--end] = slot;
    }
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

dm* dm_new(int m, int n) {
    Owned<dm> a = unless_out_of_memory(new_record<dm>);
    if (!a) return nullptr;
    a->m = a->ld = m;
    a->n = n;
    a->mn = int32_t(int64_t(m) * n);
    a->a = new_zeros<double>(size_t(m) * n);
    // At least one entry, because factorize_once marks a failure in ipiv[0].
    a->ipiv = new_zeros<int32_t>(std::max({m, n, 1}));
    return a.release();
}

void dm_free(dm** A) {
    if (A) discard(std::exchange(*A, nullptr));
}

// v then refers to A's own storage, so it must not outlive A, and a write through it does not
// reset the factored flag.
void dm_assign_vector(const dm* A, vec* v, int j) { *v = column(*A, j); }
void dm_copy(const dm* src, dm* to) { copy(transposed_view(written(to)), transposed_view(*src)); }

void dm_copy_from_columns(dm* to, const dm* src, const int* columns, int count) {
    written(to);
    for (int j = 0; j < count; ++j) copy(block(*to, src->m, 1, 0, j), block(*src, src->m, 1, 0, columns[j]));
}

void dm_copy_sub_matrix(const dm* src, dm* to, int rows, int cols, int row0, int col0) {
    copy(transposed_view(written(to)), block(*src, rows, cols, row0, col0));
}

void dm_set(double value, dm* A) { fill(transposed_view(written(A)), value); }

void dm_set_sub_matrix(double value, dm* A, int rows, int cols, int row0, int col0) {
    fill(block(written(A), rows, cols, row0, col0), value);
}

int dm_gemm(char trans_a, char trans_b, double alpha, const dm* A, const dm* B, double beta, dm* C) {
    // With A 4 by 3 and B 5 by 2, both plain, b is cut from 2 by 5 to 2 by 3: only the first 3
    // rows of B take part, while the stride stays 5.
    Dense b = transposed_view(*B);  // C' = op(B)' op(A)', and A alone says how long the sums are
    (transposes(trans_b) ? b.rows : b.cols) = transposes(trans_a) ? A->m : A->n;
    gemm(alpha, b, trans_b, transposed_view(*A), trans_a, beta, transposed_view(written(C)));
    return 0;
}

int dm_gemv(char trans, double alpha, const dm* A, const vec* x, double beta, vec* y) {
    gemv(alpha, transposed_view(*A), !transposes(trans), x->v, beta, y->v);
    return 0;
}

void dm_orthogonalise_vector(const dm* V, vec* x, double* h, int passes) { orthogonalise(*V, V->n, *x, h, passes); }

void dm_orthogonalise_column(dm* V, int j, double* h, int passes) {
    vec x = column(written(V), j);
    orthogonalise(*V, j, x, h, passes);
}

// Goes from left to right, since each column is projected on earlier ones that must already have
// length 1. The columns must be linearly independent, or the norm to divide by vanishes.
void dm_orthonormalise(dm* V) {
    for (int j = 0; j < V->n; ++j) {
        vec x = column(written(V), j);
        orthogonalise(*V, j, x, nullptr, 1);
        scale(x, 1 / norm(x));
    }
}

int dm_check_is_factored(dm* A) { return !factorize_once(*A); }

int dm_solve_vec(dm* A, vec* b, char trans) {
    // Some builds of LAPACK refuse bad arguments and still report success.
    const bool known = std::string_view("NTC").find(char(std::toupper(trans))) != std::string_view::npos;
    // The arguments are tested before factorize_once, so a refused call leaves an unfactored A as
    // it was. b may be longer than needed; its first n entries become the solution.
    if (!known || A->m != A->n || b->n < Index(A->n) || !factorize_once(*A)) return 1;
    const SerialBlas serial;
    int info = 0;
    lapack::dgetrs(trans, A->n, 1, A->a, std::max(A->ld, 1), A->ipiv, b->v, std::max(A->n, 1), info);
    return info != 0;
}

void ils_sort_eigenvalues(const double* wr, const double* wi, double* mod, int* idx, int n) {
    order_eigenvalues(wr, wi, mod, idx, n);
}

void quicksort_double_int(double* a, int* b, int lo, int hi) {
    // Both ends are inclusive, so hi = lo - 1 is a valid empty range.
    if (lo < hi) sort_with_partners(a + lo, b + lo, hi - lo + 1);
}

void c_dgemm(char transa, char transb, int m, int n, int k, double alpha, const double* A, int lda, const double* B,
             int ldb, double beta, double* C, int ldc) {
    lapack::dgemm(transa, transb, m, n, k, alpha, A, lda, B, ldb, beta, C, ldc);
}

void c_dgemv(char trans, int m, int n, double alpha, const double* A, int lda, const double* x, int incx, double beta,
             double* y, int incy) {
    lapack::dgemv(trans, m, n, alpha, A, lda, x, incx, beta, y, incy);
}

// The pivots count from 1 and must go to c_dgetrs unchanged, together with the overwritten A.
void c_dgetrf(int m, int n, double* A, int lda, int* ipiv, int* info) { lapack::dgetrf(m, n, A, lda, ipiv, *info); }

void c_dgetrs(char trans, int n, int nrhs, const double* A, int lda, const int* ipiv, double* B, int ldb, int* info) {
    lapack::dgetrs(trans, n, nrhs, A, lda, ipiv, B, ldb, *info);
}

void c_dtrmm(char side, char uplo, char transa, char diag, int m, int n, double alpha, const double* A, int lda,
             double* B, int ldb) {
    lapack::dtrmm(side, uplo, transa, diag, m, n, alpha, A, lda, B, ldb);
}

void c_dtrsv(char uplo, char trans, char diag, int n, const double* A, int lda, double* x, int incx) {
    lapack::dtrsv(uplo, trans, diag, n, A, lda, x, incx);
}

void c_dlartg(double f, double g, double* cs, double* sn, double* r) { lapack::dlartg(f, g, *cs, *sn, *r); }

void c_dlartv(int n, double* x, int incx, double* y, int incy, const double* c, const double* s, int incc) {
    lapack::dlartv(n, x, incx, y, incy, c, s, incc);
}

// With lwork = -1 this only writes the wanted workspace size to work[0]; otherwise A is destroyed.
int c_dgeev(char jobvl, char jobvr, int n, double* A, int lda, double* wr, double* wi, double* vl, int ldvl, double* vr,
            int ldvr, double* work, int lwork) {
    int info = 0;
    lapack::dgeev(jobvl, jobvr, n, A, lda, wr, wi, vl, ldvl, vr, ldvr, work, lwork, info);
    return info;
}

int c_dgeqrf(int m, int n, double* A, int lda, double* tau, double* work, int lwork) {
    int info = 0;
    lapack::dgeqrf(m, n, A, lda, tau, work, lwork, info);
    return info;
}

int c_dormqr(char side, char trans, int m, int n, int k, double* A, int lda, const double* tau, double* C, int ldc,
             double* work, int lwork) {
    int info = 0;
    lapack::dormqr(side, trans, m, n, k, A, lda, tau, C, ldc, work, lwork, info);
    return info;
}

double c_dlapy2(double x, double y) { return lapack::dlapy2(x, y); }
