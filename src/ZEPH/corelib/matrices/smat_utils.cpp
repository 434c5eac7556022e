// Changes of how a sparse matrix is stored, and of the order of its rows and columns.
#include "ZEPH/corelib/matrices/smat_utils.hpp"

template <>
void veldris::destroy(smat_col_index* index) noexcept {
    free_column_index(index);
}

namespace veldris::zeph {
namespace {

constexpr const Source& here = utils_source;

// Both triangles of a matrix in symmetric storage. A missing diagonal entry does no harm, but `tell` is called for it.
template <class Tell>
NewCsr expand_and_report(const smat& a, bool with_values, Index* map, Tell tell) {
    here.debug("Converting to full structure ...\n");
    const Timer timer;
    NewCsr full = expanded_arrays(a, with_values, map);
    if (uint64_t(full->nnz) + a.m != 2 * uint64_t(a.ia[a.m])) tell();
    here.debug("Converting to full structure took %f secs.\n", timer.seconds());
    return full;
}

void expand_in_place(smat& a, bool with_values, Index* map) {
    if (!a.sym) return;
    NewCsr full = expand_and_report(a, with_values, map, [] { here.debug("Matrix has incomplete diagonal!\n"); });
    if (a.a && !with_values) {
        resize_array(a.a, doubles_for(a, size_t(full->nnz) + 1));
        full->a = std::exchange(a.a, nullptr);
    }
    replace(a, std::move(full));
}

void sort_all_rows(smat& a) {
    visit_stored(a, true, [](auto entries) { sort_rows(entries); });
}

NewCsr permute_and_report(const smat& a, const perm& p) {
    here.require(a.m == p.n, "src->m == perm->n");
    here.require(a.n == p.n, "src->n == perm->n");
    here.require(a.sym || a.ia[a.m] == a.nnz, "dst->ia[dst->m] == dst->nnz");
    here.debug("Permuting matrix ...\n");
    const Timer timer;
    NewCsr result = permuted_arrays(a, true, p.p);
    here.debug("Permuting matrix took %f secs.\n", timer.seconds());
    return result;
}

}  // namespace

Owned<smat> expanded(const smat& a, bool with_values, Index* map) {
    if (!a.sym) return as_smat(expanded_arrays(a, with_values, map));
    return as_smat(expand_and_report(a, with_values, map, [] { log_warning("Matrix has incomplete diagonal!"); }));
}

void keep_upper_triangle(smat& a) {
    if (a.sym) return here.debug("Matrix is already symmetric.\n");
    here.require(a.m == a.n, "A->m == A->n");
    here.debug("Cutting off lower triangular part of matrix...\n");
    const auto is_upper = [](Index i, Index j, auto) { return j >= i; };
    a.nnz = visit_stored(a, true, [&](auto entries) { return rebuild_rows(entries, is_upper); });
    a.sym = 1;
}

Owned<smat> permuted(const smat& a, const perm& p) { return as_smat(permute_and_report(a, p)); }

Owned<smat> permuted_rows(const smat& a, const perm& p) {
    here.require(!a.sym, "src->sym == 0");
    here.require(a.m == p.n, "src->m == row_perm->n");
    here.require(a.ia[a.m] == a.nnz, "dst->ia[dst->m] == dst->nnz");
    here.debug("Permuting rows ...\n");
    const Timer timer;
    NewCsr result = rearranged(a, true, [&]<class V>(Csr<V> from) {
        return collect<V>(from.rows, from.cols, false, [&](auto put) {
            from.for_each([&](Index i, Index j, Index k) { put(p.p[i], j, from.value(k)); });
        });
    });
    here.debug("Permuting rows took %f secs.\n", timer.seconds());
    return as_smat(std::move(result));
}

Index insert_zero_diagonal(smat& a) {
    const Index before = a.ia[a.m];
    replace(a, rearranged(a, true, [](auto entries) { return complete_diagonal(entries); }));
    return a.nnz - before;
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

void smat_to_full_structure(smat* A, int with_values, uint32_t* map) { expand_in_place(*A, with_values, map); }

smat* smat_copy_full_structure(const smat* A, int with_values, uint32_t* map) {
    return expanded(*A, with_values, map).release();
}

void smat_symmetrize_structure(smat* A) {
    if (A->sym) return expand_in_place(*A, false, nullptr);
    here.require(A->m == A->n, "A->m == A->n");
    here.debug("Symmetrizing structure ...\n");
    const Timer timer;
    replace_pattern(*A, *symmetrize(pattern(*A)));
    here.debug("sorting took %f secs.\n", timer.seconds());
    here.debug("Symmetrizing structure took %f secs.\n", timer.seconds());
}

void smat_to_symmetric_structure(smat* A) { keep_upper_triangle(*A); }

smat* smat_sym_trans_pta(const smat* A, uint32_t* map) {
    here.require(A, "A != NULL");
    here.require(A->sym, "A->sym");
    uint64_t above = 0;
    pattern(*A).for_each([&](Index i, Index j, Index) { above += j > i; });
    here.require(above + A->m == A->nnz, "AT->nnz == AT->ia[AT->m]");
    return as_smat(transpose_strict_upper(pattern(*A), map)).release();
}

void smat_column_sort(smat* A) {
    here.debug("Sorting column indices ...\n");
    const Timer timer;
    sort_all_rows(*A);
    here.debug("Sorting took %f secs.\n", timer.seconds());
}

void smat_eliminate_double_entries(smat* A) {
    here.debug("Eliminating double entries ...\n");
    const Timer timer;
    Index repeats = 0;
    const auto add = [&]<class V>(Index i, Index j, V& kept, V repeated) {
        if (repeats++ == 0) log_warning("Double entry: a(%d,%d) = %e, %e", i, j, std::real(kept), std::real(repeated));
        kept += repeated;
    };
    resize(*A, visit(*A, [&](auto a) { return merge_repeats(a, add); }));
    if (repeats > 0) log_warning("Matrix had %d inconsistent multiple entries.  Values were ADDED!", repeats);
    here.debug("Eliminating took %f secs.\n", timer.seconds());
}

void smat_insert_zero_diags(smat* A) {
    here.debug("Filling in missing diagonal entries...\n");
    if (const Index added = insert_zero_diagonal(*A)) log_statistics("Filled in %d missing diagonal entries.", added);
}

smat* smat_copy_abs(const smat* A) {
    return as_smat(visit(*A, [](auto a) { return map_moduli(a, false, std::identity()); })).release();
}

smat* smat_copy_log(const smat* A) { return as_smat(log_moduli(*A, false)).release(); }
smat* smat_copy_log_to_full(const smat* A) { return as_smat(log_moduli(*A, true)).release(); }
smat* smat_copy_permute(const smat* A, const perm* p) { return permuted(*A, *p).release(); }
void smat_permute(smat* A, const perm* p) { renew(*A, permute_and_report(*A, *p)); }

smat* smat_copy_permute_rows(const smat* A, const perm* p) { return permuted_rows(*A, *p).release(); }

void smat_permute_columns(smat* A, const perm* p) {
    here.require(A->n == p->n, "A->n == col_perm->n");
    here.debug("Permuting columns ...\n");
    for (Index& j : std::span(pattern(*A).columns, A->ia[A->m])) j = p->p[j];
    sort_all_rows(*A);
}

smat_col_index* smat_col_index_new(const smat* A) {
    smat_source.require(A, "A != NULL");
    smat_source.require(A->nnz == A->ia[A->m], "A->nnz == ci->col_start[A->m]");
    return index_columns<smat_col_index>(*A).release();
}

void smat_col_index_free(smat_col_index* index) { discard(index); }
