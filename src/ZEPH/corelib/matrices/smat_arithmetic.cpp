// Single entries of a sparse matrix, sums of two matrices, and changes of the stored values in place.
#include <cfloat>
#include <functional>

#include "ZEPH/corelib/matrices/smat_utils.hpp"

namespace veldris::zeph {
namespace {

constexpr const Source& here = smat_source;

// Both operands are in one kind of storage.
template <class Combine>
Owned<smat> merged(const smat& a, const smat& b, Combine combine) {
    return as_smat(visit(a, [&]<class V>(Csr<V> left) { return merge(left, view<V>(b), combine); }));
}

// change(i, j, value) for every stored entry.
template <class Change>
void change_entries(smat& matrix, Change change) {
    visit(matrix, [&](auto a) { a.for_each([&](Index i, Index j, Index k) { change(i, j, a.values[k]); }); });
}

// change(i, value) for the stored diagonal.
template <class Change>
void change_diagonal(smat& matrix, Change change) {
    visit(matrix, [&](auto a) { a.for_each_diagonal(change); });
}

void require_row_vector(const smat& a, const vec& u, const char* function = __builtin_FUNCTION()) {
    here.require(a.m == u.n, "mat->m == u->n", function);
}

void require_vectors(const smat& a, const vec& u, const vec& v, const char* function = __builtin_FUNCTION()) {
    require_row_vector(a, u, function);
    here.require(a.n == v.n, "mat->n == v->n", function);
}

template <class Factor>
void scale_and_report(smat& a, Factor factor) {
    const Timer timer;
    scale_entries(a, factor);
    here.debug("Scaling matrix took %f secs.\n", timer.seconds());
}

int get_entry(const smat& a, Index i, Index j, double missing, double* re, double* im) {
    here.require(a.is_complex <= 1, "A->is_complex == 0 || A->is_complex == 1");
    const Complex value = stored_entry(a, i, j).value_or(Complex(missing, missing));
    *re = value.real();
    *im = value.imag();
    return 1;
}

}  // namespace

std::optional<Complex> stored_entry(const smat& a, Index i, Index j) {
    const Index k = i < a.m && j < a.n ? pattern(a).find_mirrored(i, j) : Csr<NoValue>::absent;
    if (k == Csr<NoValue>::absent) return std::nullopt;
    return a.a ? visit(a, [&](auto entries) { return Complex(entries.values[k]); }) : Complex();
}

Owned<vec> diagonal(const smat& matrix) {
    Owned<vec> d = zero_vec(matrix.m, matrix.is_complex);
    visit(matrix,
          [&]<class V>(Csr<V> a) { a.for_each_diagonal([&](Index i, V value) { entries<V>(*d)[i] = value; }); });
    return d;
}

Owned<vec> inverse_diagonal(const smat& a) {
    Owned<vec> inverse = diagonal(a);
    visit_entries(*inverse, []<class V>(std::span<V> d) {
        for (V& value : d) value = value == V() ? V(1) : 1.0 / value;
    });
    return inverse;
}

Owned<smat> sum(const smat& a, const smat& b) {
    here.require(a.m == b.m, "A->m == B->m");
    here.require(a.n == b.n, "A->n == B->n");
    here.require(a.is_complex == b.is_complex && a.is_complex <= 1,
                 "(B->is_complex == 0 && A->is_complex == 0) || (B->is_complex == 1 && A->is_complex == 1)");
    return a.sym && b.sym ? merged(a, b, std::plus()) : merged(*BothTriangles(a), *BothTriangles(b), std::plus());
}

Owned<smat> diagonal_matrix(const vec& values, bool symmetric) {
    return as_smat(visit_entries(values, [&]<class V>(std::span<V> d) {
        return collect<V>(values.n, values.n, symmetric, [&](auto put) {
            for (Index i = 0; i < values.n; ++i) put(i, i, d[i]);
        });
    }));
}

Owned<smat> identity_matrix(Index n) {
    const Owned<vec> ones = new_vec(n);
    fill(*ones, 1);
    return diagonal_matrix(*ones);
}

void scale(smat& a, const vec& rows, const vec& columns) {
    require_vectors(a, rows, columns);
    here.require(!columns.is_complex, "v->is_complex == 0");
    here.debug("Scaling matrix ...\n");
    scale_and_report(a, [u = rows.v, v = columns.v](Index i, Index j) { return v[j] * u[i]; });
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

int smat_get_ij_elem(const smat* A, uint32_t i, uint32_t j, double* re, double* im) {
    return get_entry(*A, i, j, 0, re, im);
}

int smat_get_ij_elem_ex(const smat* A, uint32_t i, uint32_t j, double* re, double* im) {
    return get_entry(*A, i, j, DBL_MIN, re, im);
}

vec* smat_get_diag(const smat* A) { return diagonal(*A).release(); }
smat* smat_add(const smat* A, const smat* B) { return sum(*A, *B).release(); }

smat* smat_sub(const smat* A, const smat* B) {
    here.require(A->m == B->m, "A_src->m == B_src->m");
    here.require(A->n == B->n, "A_src->n == B_src->n");
    here.require(A->is_complex == B->is_complex, "A_src->is_complex == B_src->is_complex");
    return merged(*BothTriangles(*A), *BothTriangles(*B), std::minus()).release();
}

void smat_scale_scalar(smat* A, double alpha) {
    here.require(A, "A");
    scale_entries(*A, [=](Index, Index) { return alpha; });
}

void smat_scale(smat* A, const vec* u, const vec* v) { scale(*A, *u, *v); }

void smat_scale_exp(smat* A, const vec* u, const vec* v) {
    require_vectors(*A, *u, *v);
    here.debug("Scaling matrix by exp (u + v) ...\n");
    scale_and_report(*A, [&](Index i, Index j) { return std::exp(v->v[j] + u->v[i]); });
}

void smat_scale_left(smat* A, const vec* u) {
    require_row_vector(*A, *u);
    here.debug("Row scaling matrix ...\n");
    scale_entries(*A, [&](Index i, Index) { return u->v[i]; });
}

void smat_scale_diag_matrix(smat* A, const smat* D) {
    here.require(A->m <= D->nnz, "A->m <= D->nnz");
    scale_entries(*A, [d = real_view(*D).values](Index i, Index) { return d[i]; });
}

void smat_add_r2(smat* A, const vec* u, const vec* v) {
    require_vectors(*A, *u, *v);
    here.debug("Adding u_i + v_j ...\n");
    change_entries(*A, [&](Index i, Index j, auto& value) { value = value + u->v[i] + v->v[j]; });
}

void smat_scale_diag(smat* A, double alpha) {
    change_diagonal(*A, [&](Index, auto& value) { value *= alpha; });
}

void smat_add_diag(smat* A, double alpha) {
    change_diagonal(*A, [&](Index, auto& value) { value += alpha; });
}

void smat_add_diag_vec(smat* A, const vec* v, uint32_t first, double alpha) {
    here.require(uint64_t(v->n) + first <= A->m, "v->n + ind <= A->m");
    change_diagonal(*A, [&](Index i, auto& value) {
        if (i >= first && i - first < v->n) value += alpha * v->v[i - first];
    });
}

void smat_simplify(smat* A) {
    change_entries(*A, [](Index i, Index j, auto& value) { value = i == j ? 100 : -1; });
}

void smat_simplify_ident(smat* A, uint32_t rows, double on_diagonal) {
    change_entries(*A, [&](Index i, Index j, auto& value) {
        if (i < rows) value = i == j ? on_diagonal : 0;
    });
}

smat* smat_ident(uint32_t n) { return identity_matrix(n).release(); }

smat* vec_trans_matrix(const vec* v) {
    Owned<smat> d = diagonal_matrix(*v, true);
    is_consistent(*d);  // for its warning about zeros
    return d.release();
}

smat* smat_invert_diag(const smat* D) {
    Owned<smat> inverse = copy(*D);
    visit(*inverse, [&](auto d) {
        for (auto& value : std::span(d.values, std::min(D->m, D->nnz))) value = 1.0 / value;
    });
    return inverse.release();
}

void smat_damped_jacobi(const smat* A, vec* v, const vec* rhs, double omega) {
    here.require(v->n == rhs->n, "v->n == rhs->n");
    here.require(A->m == v->n, "mat->m == v->n");
    here.require(A->n == v->n, "mat->n == v->n");
    const Csr<double> a = real_view(*A);
    const double* old = v->v;
    Scratch<double> next(a.rows);  // until its row is reached, what the mirrored entries contribute to it
    for (Index i = 0; i < a.rows; ++i) {
        double pivot = 0, others = next[i];
        for (Index k : a.row(i)) {
            const Index j = a.columns[k];
            if (j == i) {
                pivot = a.values[k];
                continue;
            }
            others += a.values[k] * old[j];
            if (a.symmetric) next[j] += a.values[k] * old[i];
        }
        here.require(pivot != 0, "diag != 0");
        next[i] = (1 - omega) * old[i] + omega * (rhs->v[i] - others) / pivot;
    }
    std::ranges::copy(next, v->v);
}
