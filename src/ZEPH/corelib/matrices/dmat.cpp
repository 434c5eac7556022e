// The dense matrix that lies row by row. LAPACK reads it as its transpose.
#include <cstdio>

#include "ZEPH/corelib/basics/lapack.hpp"
#include "ZEPH/corelib/matrices/dense.hpp"
#include "common/threads.hpp"

// Offers operations on matrices stored by rows, from plain loops for small blocks to BLAS products
// and LAPACK solves, inverses and eigenvalues. LAPACK takes each row for a column, so triangles,
// transpose letters and the meaning of the factors are chosen for the transpose. The pivots in
// perm are created by the first LU factorization, and their presence marks the values as factors:
// the BLAS products refuse such a matrix, and the LU solve refuses one without them. Several
// LAPACK calls share a helper that first asks how much workspace they want.
template <>
void veldris::destroy(dmat* a) noexcept {
    std::free(a->perm);
    std::free(a->a);
    std::free(a);
}

namespace veldris::zeph {
namespace {

constexpr Source here{"src/ZEPH/corelib/dmat"};
constexpr Source utils{"src/ZEPH/corelib/dmat_utils"};

// LAPACK rejects a leading dimension of 0 even when the matrix is empty.
int at_least_one(Index n) { return std::max(int(n), 1); }

std::span<double> values(const dmat& a) { return {a.a, size_t(a.m) * a.n}; }

// Kept for later factorizations once made. One entry per row is enough, since dgetrf writes min(m,
// n) of them.
int32_t* pivots(dmat& a) {
    if (!a.perm) a.perm = new_zeros<int32_t>(a.m);
    return a.perm;
}

void drop_pivots(dmat& a) { std::free(std::exchange(a.perm, nullptr)); }

void copy_pivots(dmat& to, const dmat& from) {
    // A source without pivots must also clear those of the target, or its new values would pass
    // for factors.
    if (from.perm)
        std::copy_n(from.perm, std::min(to.m, from.m), pivots(to));
    else
        drop_pivots(to);
}

void clear(dmat& a) {
    fill(dense_view(a), 0);
    drop_pivots(a);
}

void check_info(const char* routine, int info) {
    if (info == 0) return;
    char text[40];
    std::snprintf(text, sizeof text, "Error after %s %d", routine, info);
    stop(Ending::numerical, text);
}

// Calls routine(work, size, info) to ask for the size of its workspace, then with one. Returns info.
template <class Routine>
int with_workspace(Routine routine) {
    const SerialBlas serial;
    double size = 0;
    int info = 0;
    // A size of -1 makes LAPACK report the wanted size in the first workspace entry and leave the
    // matrices alone.
    routine(&size, -1, info);
    if (info != 0) return info;
    Scratch<double> work(std::max(size_t(size), size_t(1)));
    routine(work.data(), int(work.size()), info);
    return info;
}

// Row i of C is B' times row i of A. Entries of C are written while A and B are still being read,
// so C must not share storage with either.
void multiply_small(Dense a, Dense b, Dense c) {
    for (int i = 0; i < a.rows; ++i) small_gemv(1, b, true, a.row(i), 0, c.row(i));
}

void multiply_by_blas(double alpha, const dmat& a, char op_a, const dmat& b, char op_b, double beta, Dense c) {
    here.require(!a.perm, "A->perm == NULL");
    here.require(!b.perm, "B->perm == NULL");
    gemm(alpha, dense_view(a), op_a, dense_view(b), op_b, beta, c);
}

// The part of C that takes a product of this shape.
Dense corner(const dmat& c, Index rows, Index cols) { return dense_view(c).part(0, rows, 0, cols); }

// The default argument is evaluated at the call, so a failed check names the calling function and
// not this helper.
template <class Matrix>
Matrix& given(Matrix* a, const char* function = __builtin_FUNCTION()) {
    here.require(a, "A != NULL", function);
    return *a;
}

Dense square(dmat* a, const char* function = __builtin_FUNCTION()) {
    // The name is passed on, as given() would otherwise report this helper as the caller.
    here.require(given(a, function).m == a->n, "A->m == A->n", function);
    return dense_view(*a);
}

void require_same_shape(const dmat& a, const dmat& b, const char* function = __builtin_FUNCTION()) {
    here.require(a.m == b.m, "A->m == B->m", function);
    here.require(a.n == b.n, "A->n == B->n", function);
}

void add(Dense a, Dense b) {
    for_each_entry(a, [&](int i, int j, double& value) { value += b(i, j); });
}

// Ignores m and n; the matrix must hold 25 values in a row.
Dense five_by_five(const dmat& a) { return {a.a, 5, 5, 5}; }

}  // namespace

Owned<dmat> new_dmat(Index m, Index n) {
    Owned<dmat> a = new_record<dmat>();
    *a = {m, n, new_array<double>(size_t(m) * n), nullptr};
    return a;
}

void assign(dmat& to, const smat& a, bool transposed) {
    utils.require(!a.sym, "A->sym == 0");
    utils.require(a.m == (transposed ? to.n : to.m), transposed ? "A->m == B->n" : "A->m == B->m");
    utils.require(a.n == (transposed ? to.m : to.n), transposed ? "A->n == B->m" : "A->n == B->n");
    // The loop below visits only stored entries, so all others have to be zero beforehand. If an
    // entry is stored twice, the last one wins.
    clear(to);
    const Dense dense = dense_view(to);
    real_view(a).for_each([&](Index i, Index j, Index k) { (transposed ? dense(j, i) : dense(i, j)) = a.a[k]; });
}

// The largest sum of magnitudes in a row: 7 for the rows (1, -2) and (3, 4), and 0 for an empty
// matrix. For the transposed view of a dm this is the largest column sum of the dm itself.
double inf_norm(Dense a) {
    double largest = 0;
    for (int i = 0; i < a.rows; ++i) {
        double sum = 0;
        for (int j = 0; j < a.cols; ++j) sum += std::abs(a(i, j));
        largest = larger(largest, sum);
    }
    return largest;
}

// The matrix must be square: m is passed as the leading dimension, which for this layout is the
// row length n.
void factorize_transpose(dmat& a) {
    const SerialBlas serial;
    int info = 0;
    lapack::dgetrf(a.m, a.n, a.a, at_least_one(a.m), pivots(a), info);
    check_info("DGETRF", info);
}

void solve_transposed(dmat& factors, vec& x) {
    // Some builds of LAPACK refuse bad arguments and still report success: these are its numbers for them.
    int info = factors.m < factors.n ? -5 : !factors.perm ? -6 : x.n < factors.n ? -8 : 0;
    const SerialBlas serial;
    // Skipped for refused arguments, so that check_info reports the number chosen above and x is
    // left alone.
    if (info == 0)
        lapack::dgetrs('N', factors.n, 1, factors.a, at_least_one(factors.m), factors.perm, x.v, at_least_one(x.n),
                       info);
    check_info("DGETRS", info);
}

int symmetric_eigenvalues(dmat& a, double* eigenvalues, dmat& vectors_by_rows) {
    const NoTraps quiet;  // LAPACK divides by zero, to find out whether it may
    const size_t n = at_least_one(a.m);
    // These are the smallest workspaces that dsyevr accepts, so no query is needed.
    Scratch<double> work(26 * n);
    Scratch<int> support(2 * n), integers(10 * n);
    const SerialBlas serial;
    int found = 0, info = 0;
    // U for LAPACK is the lower triangle of the rows here, and only that one is read. The
    // eigenvectors it writes as columns are rows of the result.
    lapack::dsyevr('V', 'A', 'U', a.m, a.a, at_least_one(a.n), 0, 0, 0, 0, 1e-16, found, eigenvalues, vectors_by_rows.a,
                   at_least_one(vectors_by_rows.n), support.data(), work.data(), work.size(), integers.data(),
                   integers.size(), info);
    return info;
}

// LAPACK sees A', hence the T. For a 5 by 2 matrix it is told 2 by 5; b brings 5 values and
// returns the solution in its first 2, which is why b needs the larger of both sizes.
int solve_least_squares(dmat& a, vec& b, double* work, int work_size) {
    here.require(doubles(b).size() >= std::max(a.m, a.n), "b->n >= A->m && b->n >= A->n");
    const auto solve = [&](double* space, int size, int& info) {
        lapack::dgels('T', a.n, a.m, 1, a.a, at_least_one(a.n), b.v, at_least_one(std::max(a.m, a.n)), space, size,
                      info);
    };
    // A size of 0 means that the caller brings no workspace.
    if (work_size == 0) return with_workspace(solve);
    const SerialBlas serial;
    int info = 0;
    solve(work, work_size, info);
    return info;
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

dmat* dmat_new(uint32_t m, uint32_t n) { return new_dmat(m, n).release(); }

// The record takes the pointer, not a copy of the values. dmat_free would release them with
// free(); dmat_free_struct leaves them to the caller.
dmat* dmat_new_from(uint32_t m, uint32_t n, double* a) {
    const dmat fields{m, n, a, nullptr};
    return new_copy(&fields, 1);
}

void dmat_init(dmat* A, uint32_t m, uint32_t n) { *A = {m, n, nullptr, nullptr}; }
void dmat_init_from(dmat* A, uint32_t m, uint32_t n, double* a) { *A = {m, n, a, nullptr}; }
void dmat_free(dmat* A) { discard(A); }
void dmat_free_struct(dmat* A) { std::free(A); }
void dmat_init_value(dmat* A, double value) { fill(dense_view(*A), value); }
void dmat_clear(dmat* A) { clear(*A); }

void dmat_ident(dmat* A) {
    for_each_entry(square(A), [](int i, int j, double& value) { value = i == j; });
    drop_pivots(*A);
}

// Pivots are copied along, so the copy of a factorized matrix can be used for solving at once.
dmat* dmat_copy(const dmat* A) {
    const dmat& from = given(A);
    Owned<dmat> result = new_dmat(from.m, from.n);
    copy(dense_view(*result), dense_view(from));
    copy_pivots(*result, from);
    return result.release();
}

void dmat_copy_to(dmat* B, const dmat* A) {
    given(A);
    here.require(B, "B != NULL");
    require_same_shape(*A, *B);
    copy(dense_view(*B), dense_view(*A));
    copy_pivots(*B, *A);
}

void dmat_copy_trans_to(dmat* B, const dmat* A) {
    given(A);
    here.require(B, "B != NULL");
    here.require(A->m == B->n, "A->m == B->n");
    here.require(A->n == B->m, "A->n == B->m");
    // With A 2 by 3, entry (1, 2) goes to 2 * 2 + 1 = 5 in B. B must have storage of its own,
    // since entries are written before all have been read.
    for_each_entry(dense_view(*A), [&](int i, int j, double value) { B->a[size_t(j) * B->n + i] = value; });
    copy_pivots(*B, *A);
}

void dmat_trans(dmat* A) {
    const Dense a = square(A);
    for_each_entry(a, [&](int i, int j, double& value) {
        // Only entries above the diagonal start a swap; swapping at both places would undo it.
        if (j > i) std::swap(value, a(j, i));
    });
}

void dmat_copy_to_full_from_sym(dmat* B, const dmat* packed) {
    B->m = packed->m;
    B->n = packed->n;
    const Dense full = dense_view(*B);
    const double* next = packed->a;
    // The packed form lists the upper triangle row by row: 1 to 6 become the rows 1 2 3, 2 4 5 and
    // 3 5 6. The mirrored entry full(j, i) lies in an earlier row and is already set. B needs room
    // for the full square.
    for_each_entry(full, [&](int i, int j, double& value) { value = j < i ? full(j, i) : *next++; });
}

void dmat_copy_to_sym_from_full(dmat* packed, const dmat* B) {
    double* next = packed->a;
    for_each_entry(corner(*B, packed->n, packed->n), [&](int i, int j, double value) {
        if (j >= i) *next++ = value;
    });
}

// Values are taken in storage order and the indices of S are not consulted, so the entries must
// already be stored in D's row order.
void smat_into_dmat(const smat* S, dmat* D) {
    here.require(values(*D).size() <= doubles_for(*S, S->nnz), "D->m * D->n <= S->nnz");
    std::copy_n(S->a, values(*D).size(), D->a);
}

// Only the value 1 asks for the transpose; any other number copies plainly.
void dmat_from_smat(dmat* B, const smat* A, int trans) { assign(*B, *A, trans == 1); }

dmat* dmat_get_diag_block_from_smat(const smat* A, uint32_t bs, uint32_t start) {
    // Cuts the block off at the edge of the matrix: with start 8, bs 4 and size 10 the end is 10,
    // and the last two rows and columns of the block stay zero. The sum is formed in 64 bits so
    // that it cannot wrap.
    const auto end = [&](Index size) { return Index(std::clamp<uint64_t>(size, start, uint64_t(start) + bs)); };
    const NewCsr stored = copy_block(real_view(*A), start, end(A->m), start, end(A->n));
    Owned<dmat> block = new_dmat(bs, bs);
    clear(*block);
    pattern(*stored).for_each([&](Index i, Index j, Index k) { block->a[size_t(i) * bs + j] = stored->a[k]; });
    return block.release();
}

void dmat_print(const dmat* A) {
    for (Index i = 0; i < A->m; ++i) {
        for (Index j = 0; j < A->n; ++j) std::printf("% 8.2f ", dense_view(*A)(i, j));
        std::putchar('\n');
    }
    std::putchar('\n');
}

double dmat_inf_norm(const dmat* A) { return inf_norm(dense_view(*A)); }

int dmat_equal(const dmat* A, const dmat* B) {
    const auto close = [](double a, double b) { return agree(a, b, 1e-14); };
    // The shapes are compared first, as a 2 by 3 and a 3 by 2 matrix have equally many values.
    return A->m == B->m && A->n == B->n && std::ranges::equal(values(*A), values(*B), close);
}

void dmat_gemv(int trans, const dmat* A, const vec* x, vec* y, double alpha, double beta) {
    here.require(A->n == x->n, "A->n == x->n");
    here.require(A->m == y->n, "A->m == y->n");
    // The two checks above fit the plain product; for a transposed one they are right only if the
    // matrix is square.
    here.require(!trans || A->m == A->n, "A->m == A->n");
    small_gemv(alpha, dense_view(*A), trans, x->v, beta, y->v);
}

void dmat_gemv_blas(int trans, const dmat* A, const vec* x, vec* y, double alpha, double beta) {
    gemv(alpha, dense_view(*A), trans, x->v, beta, y->v);
}

void dmat_scale_scalar(dmat* A, double s) {
    for (double& value : values(given(A))) value *= s;
}

void dmat_scale(dmat* A, const vec* l, const vec* r) {
    for_each_entry(dense_view(given(A)), [&](int i, int j, double& value) { value *= l->v[i] * r->v[j]; });
}

// Column j is multiplied by d(j), but a single column is scaled row by row with d(i). The rows (1,
// 2) and (3, 4) with d = (10, 100) become (10, 200) and (30, 400).
void dmat_scale_left(dmat* A, const vec* d) {
    for_each_entry(dense_view(given(A)), [&](int i, int j, double& value) { value *= d->v[A->n == 1 ? i : j]; });
}

// The j-th stored value of D serves as its j-th diagonal entry, so D must store exactly the
// diagonal, in order.
void dmat_smat_scale_right(dmat* A, const smat* D) {
    for_each_entry(dense_view(given(A)), [&](int, int j, double& value) { value *= D->a[j]; });
}

void dmat_smat_scale_left(dmat* A, const smat* D) {
    for_each_entry(dense_view(given(A)), [&](int i, int, double& value) { value *= D->a[i]; });
}

void dmat_add(dmat* A, const dmat* B) {
    require_same_shape(*A, *B);
    // The pointers are compared: two matrices with separate pivots are refused, since adding
    // factors does not add the matrices.
    here.require(A->perm == B->perm, "A->perm == B->perm");
    add(dense_view(*A), dense_view(*B));
}

void dmat_add_5x5(dmat* A, const dmat* B) { add(five_by_five(*A), five_by_five(*B)); }
void dmat_matmul(const dmat* A, const dmat* B, dmat* C) {
    // The result is packed with rows of B->n values, whatever C->n says. For a 2 by 2 product and
    // a C with 3 columns, row 1 starts at a[2] here but at a[3] in dmat_matmul_blas.
    multiply_small(dense_view(*A), dense_view(*B), dense_view({A->m, B->n, C->a, nullptr}));
}

void dmat_matmul_5x5(const dmat* A, const dmat* B, dmat* C) {
    multiply_small(five_by_five(*A), five_by_five(*B), five_by_five(*C));
}

void dmat_matmul_blas(const dmat* A, const dmat* B, dmat* C) {
    multiply_by_blas(1, *A, 'N', *B, 'N', 0, corner(*C, A->m, B->n));
}

void dmat_matmul_ABt(const dmat* A, const dmat* B, dmat* C) {
    multiply_by_blas(1, *A, 'N', *B, 'T', 0, corner(*C, A->m, B->m));
}

void dmat_dgemm(const char* trans_a, const char* trans_b, const dmat* A, const dmat* B, dmat* C, double alpha,
                double beta) {
    multiply_by_blas(alpha, *A, *trans_a, *B, *trans_b, beta, dense_view(*C));
}

void dmat_lu(dmat* A) { factorize_transpose(*A); }
void dmat_lu_solve(dmat* A, vec* x) { solve_transposed(*A, *x); }

// The inverse of the transpose is the transpose of the inverse, so read by rows the result is the
// inverse of A itself.
int dmat_invert(dmat* A) {
    const Dense dense = square(A);
    factorize_transpose(*A);
    return with_workspace([&](double* work, int size, int& info) {
        lapack::dgetri(A->n, A->a, dense.stride, A->perm, work, size, info);
    });
}

int dmat_invert_sym(dmat* A) {
    here.require(!A->perm, "A->perm == NULL");
    const Dense dense = square(A);
    Scratch<int> swaps(A->m);
    Scratch<double> inverse_work(A->m);
    const int status = with_workspace([&](double* work, int size, int& info) {
        lapack::dsytrf('L', A->m, A->a, dense.stride, swaps.data(), work, size, info);
        // During the size query there are no factors yet; dsytri may run only after dsytrf has
        // succeeded on the real call.
        if (size > 0 && info == 0)
            lapack::dsytri('L', A->m, A->a, dense.stride, swaps.data(), inverse_work.data(), info);
    });
    here.require(status == 0, "info == 0");
    // LAPACK's L is the upper triangle of the rows here, and only that was filled; the other half
    // is mirrored from it.
    for_each_entry(dense, [&](int i, int j, double& value) {
        if (j < i) value = dense(j, i);
    });
    return 0;
}

int dmat_sym_eigenvalues(dmat* A, vec* w, dmat* Z) { return symmetric_eigenvalues(*A, w->v, *Z); }

int dmat_generalized_eigenvalues(dmat* A, dmat* B, vec* eig_real, vec* eig_imag) {
    const Index n = given(A).m;
    here.require(B, "B != NULL");
    here.require(n == B->m, "A->m == B->m");
    here.require(eig_real, "eig_real != NULL");
    here.require(eig_real->n == n, "eig_real->n == A->m");
    here.require(eig_imag, "eig_imag != NULL");
    here.require(eig_imag->n == n, "eig_imag->n == A->m");
    const Owned<vec> denominators = zero_vec(n);
    const int status = with_workspace([&](double* work, int size, int& info) {
        // Transposing both matrices leaves the eigenvalues as they are, so the row layout needs no
        // correction. Both A and B are overwritten.
        lapack::dggev('N', 'N', n, A->a, at_least_one(A->n), B->a, at_least_one(B->n), eig_real->v, eig_imag->v,
                      denominators->v, nullptr, 1, nullptr, 1, work, size, info);
    });
    // dggev returns each eigenvalue as a fraction whose two parts share a denominator: 3, 4 and 2
    // stand for 1.5 + 2i.
    divide_entries(*eig_real, *denominators);
    divide_entries(*eig_imag, *denominators);
    return status;
}

int dmat_solve_least_squares(dmat* A, vec* b, double* work, int lwork) {
    return solve_least_squares(*A, *b, work, lwork);
}

void smat_eigenvalues(const smat*, ...) { give_up(Ending::unavailable, "ARPACK not available!"); }
void smat_eigenvalues_jdbsym() { give_up(Ending::unavailable, "JDBSYM not available!"); }
