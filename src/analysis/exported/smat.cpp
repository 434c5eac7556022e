// The compressed-row matrices of the direct solver's utility interface.
#include <cstdio>

#include "analysis/exported/utility.hpp"
#include "common/export.hpp"
#include "common/files.hpp"

namespace veldris {

// Creates, copies, reshapes, checks and saves compressed-row matrices for C callers. New arrays
// are built apart as a NewCsr; as_utility_smat moves them into a fresh record, while transposing
// or expanding in place hands them to replace_arrays once they are complete, so the matrix keeps
// its old arrays until then. Row starts and columns are kept counting from 0, and arrays that
// count from 1 are shifted when they are wrapped. If sym is set, entries below the diagonal count
// as an error.
Owned<ZEPHVELD_smat> as_utility_smat(NewCsr arrays) {
    Owned<ZEPHVELD_smat> a = new_record<ZEPHVELD_smat>();
    replace_arrays(*a, std::move(arrays));
    return a;
}

template <>
void destroy(ZEPHVELD_smat* a) noexcept {
    // The arrays go first, since their addresses are in the record that is freed next.
    free_arrays(*a);
    std::free(a);
}

template <>
void destroy(ZEPHVELD_smat_col_index* index) noexcept {
    free_column_index(index);
}

}  // namespace veldris

using namespace veldris;

namespace {

constexpr Contracts here{"src/smat"};

// The flag is_complex stays 0 whatever the room is for.
ZEPHVELD_smat* with_room(Index m, Index n, Index entries, int sym, int doubles_per_entry) {
    return matrix_or_null([&] {
        // doubles_per_entry is 0 for a bare pattern, 1 for real and 2 for complex values.
        NewCsr a = empty_csr(m, n, sym, doubles_per_entry == 2);
        set_room(*a, entries, doubles_per_entry > 0);
        // Cleared only after set_room, which still sees the flag that empty_csr was given.
        a->is_complex = 0;
        return a;
    });
}

bool resize(ZEPHVELD_smat& a, Index entries, bool complex) {
    return completes([&] {
        // One spare entry keeps the size above 0: room for 10 complex entries is 22 doubles. The
        // argument complex decides and not the flag in the matrix, which smat_new_nnz_cpx leaves
        // at 0.
        resize_array(a.a, (size_t(entries) + 1) * (complex ? 2 : 1));
        // The values already have their new size, so set_room is told to leave them out.
        set_room(a, entries, false);
    });
}

void count_from_zero(ZEPHVELD_smat& a, const char* function = __builtin_FUNCTION()) {
    here.require(a.ia[0] == 1, "mat->ia[0] == 1", function);
    // With a base of 1 the last start is one more than the number of entries: 4 entries end at 5.
    // Both checks come before the shift, which changes the arrays themselves.
    here.require(pint(a.nnz) == a.ia[a.m] - 1, "(pint) mat->nnz == mat->ia[mat->m]", function);
    shift_indices(a, -1);
}

ZEPHVELD_smat* wrap(ZEPHVELD_smat fields, int base, const char* function = __builtin_FUNCTION()) {
    here.require(base == 0 || base == 1, "base_index == 0 || base_index == 1", function);
    ZEPHVELD_smat* a = record_or_null(new_record<ZEPHVELD_smat>);
    if (!a) return nullptr;
    *a = fields;
    // The caller passes no count, so it comes from the last row start: 5 with base 1 means 4
    // entries. It must be set before count_from_zero, which checks it.
    a->nnz = a->ia[a->m] - base;
    // The record points to the caller's own ia and ja, so the caller sees them shifted too.
    if (base == 1) count_from_zero(*a, function);
    return a;
}

ColumnFindings findings(const ZEPHVELD_smat& a) { return inspect_columns(pattern(a), a.nnz); }

// The columns are inspected only for a symmetric matrix; for others the answer is false at once.
bool lacks_diagonal(const ZEPHVELD_smat& a) { return a.sym && findings(a).missing_diagonal; }

bool expand_in_place(ZEPHVELD_smat& a, bool complex, bool with_values, pint* map) {
    // A matrix that is not symmetric is already full. This counts as success, and map is not
    // filled.
    if (!a.sym) return true;
    if (lacks_diagonal(a)) return false;
    // A shallow copy that shares the arrays; it lets the flag differ from the one in a without
    // changing a.
    ZEPHVELD_smat source = a;
    source.is_complex = complex;
    return completes([&] {
        NewCsr full = expanded_arrays(source, with_values, reinterpret_cast<Index*>(map));
        // Without new values the old array moves over to the new matrix. The exchange leaves null
        // in a, so that the array has a single owner when replace_arrays runs.
        if (!full->a) full->a = std::exchange(a.a, nullptr);
        replace_arrays(a, std::move(full));
    });
}

NewCsr transposed(const ZEPHVELD_smat& a) {
    // A symmetric matrix is its own transpose, so a copy will do.
    return a.sym ? copy_arrays(a, true) : visit_stored(a, true, [](auto entries) { return transpose(entries); });
}

bool starts_are_sound(const ZEPHVELD_smat& a) {
    if (a.ia[0] != 0 || a.ia[a.m] != pint(a.nnz)) return false;
    const Finding flat = rows_without_entries(pattern(a));
    // Of the empty rows only the last one is accepted: for 3 rows the starts 0, 2, 4, 4 pass, but
    // 0, 2, 2, 4 do not.
    return !flat || (flat.row == a.m - 1 && a.ia[a.m - 1] == a.ia[a.m]);
}

void save(const char* name, pint n, const pint* ia, const pint* ja, const double* values, long shift) {
    const TextFile file(name, "w");
    // If the file cannot be opened, nothing is written and the caller is not told.
    if (!file) return;
    // Works for either base: the starts 0, 2, 4 and 1, 3, 5 both mean 4 entries.
    const pint entries = ia[0] == 0 ? ia[n] : ia[n] - 1;
    std::fprintf(file, "%d\n%d\n", n, entries);
    for (pint i = 0; i <= n; ++i) std::fprintf(file, "%ld\n", ia[i] + shift);
    for (pint k = 0; k < entries; ++k) std::fprintf(file, "%ld\n", ja[k] + shift);
    // A bare pattern is saved with the value 1 for each entry.
    for (pint k = 0; k < entries; ++k) std::fprintf(file, "%24.16e\n", values ? values[k] : 1.0);
}

}  // namespace

ZEPHVELD_smat* ZEPHVELD_smat_new(uint32_t m, uint32_t n, int sym) {
    return matrix_or_null([&] { return empty_csr(m, n, sym, false); });
}

ZEPHVELD_smat* ZEPHVELD_smat_new_nnz_struct(uint32_t m, uint32_t n, uint32_t nnz, int sym) {
    return with_room(m, n, nnz, sym, 0);
}

ZEPHVELD_smat* ZEPHVELD_smat_new_nnz(uint32_t m, uint32_t n, uint32_t nnz, int sym) {
    return with_room(m, n, nnz, sym, 1);
}

ZEPHVELD_smat* smat_new_nnz_cpx(uint32_t m, uint32_t n, uint32_t nnz, int sym) { return with_room(m, n, nnz, sym, 2); }

ZEPHVELD_smat* ZEPHVELD_smat_new_from(uint32_t m, uint32_t n, pint* ia, pint* ja, double* a, int sym, int base_index) {
    return wrap({m, n, 0, Index(sym), 0, ia, ja, a, nullptr}, base_index);
}

ZEPHVELD_smat* ZEPHVELD_smat_new_from_cpx(uint32_t m, uint32_t n, pint* ia, pint* ja, double* a, int sym, int complex,
                                          int base_index) {
    return wrap({m, n, 0, Index(sym), complex != 0, ia, ja, a, nullptr}, base_index);
}

int ZEPHVELD_smat_realloc(ZEPHVELD_smat* A, uint32_t nnz) { return resize(*A, nnz, A->is_complex); }
int smat_realloc_cpx(ZEPHVELD_smat* A, uint32_t nnz) { return resize(*A, nnz, true); }

void ZEPHVELD_smat_free(ZEPHVELD_smat* A) {
    if (!A) std::fputs("Trying to free NULL matrix.", stdout);
    discard(A);
}

ZEPHVELD_smat* ZEPHVELD_smat_copy(const ZEPHVELD_smat* A) {
    return matrix_or_null([&] { return copy_arrays(*A, true); });
}
VELDRIS_ALIAS(smat_copy_cpx, ZEPHVELD_smat_copy)

ZEPHVELD_smat* ZEPHVELD_smat_copy_structure(const ZEPHVELD_smat* A) {
    return matrix_or_null([&] { return copy_arrays(*A, false); });
}

ZEPHVELD_smat* ZEPHVELD_smat_copy_trans(const ZEPHVELD_smat* A) {
    here.require(A, "A != NULL");
    return matrix_or_null([&] { return transposed(*A); });
}

int ZEPHVELD_smat_trans(ZEPHVELD_smat* A) {
    here.require(A, "A != NULL");
    // A symmetric matrix is left alone and counts as done. For others the transpose is complete
    // before the old arrays are replaced.
    return A->sym || completes([&] { replace_arrays(*A, transposed(*A)); });
}

// One permutation moves rows and columns alike, so both dimensions have to equal its length.
ZEPHVELD_smat* ZEPHVELD_smat_copy_permute(const ZEPHVELD_smat* A, const perm* p, int with_values) {
    here.require(A->m == p->n, "src->m == perm->n");
    here.require(A->n == p->n, "src->n == perm->n");
    here.require(A->ia[A->m] == pint(A->nnz), "dst->ia[dst->m] == (pint) dst->nnz");
    return matrix_or_null([&] { return permuted_arrays(*A, with_values, p->p); });
}

ZEPHVELD_smat* ZEPHVELD_smat_copy_log_to_full(const ZEPHVELD_smat* A) {
    return matrix_or_null([&] { return log_moduli(*A, true); });
}

ZEPHVELD_smat* ZEPHVELD_smat_copy_full_structure(const ZEPHVELD_smat* A, int with_values, pint* map) {
    // A symmetric matrix that lacks a diagonal entry gives null, which the caller cannot tell from
    // a lack of memory.
    if (lacks_diagonal(*A)) return nullptr;
    return matrix_or_null([&] { return expanded_arrays(*A, with_values, reinterpret_cast<Index*>(map)); });
}

int ZEPHVELD_smat_to_full_structure(ZEPHVELD_smat* A, int with_values, pint* map) {
    return expand_in_place(*A, A->is_complex, with_values, map);
}

int smat_to_full_structure_cpx(ZEPHVELD_smat* A, int with_values, pint* map) {
    // Treats the values as pairs even if the flag in A says otherwise, as it does for matrices
    // from smat_new_nnz_cpx.
    return expand_in_place(*A, true, with_values, map);
}

int ZEPHVELD_smat_symmetrize_structure(ZEPHVELD_smat* A) {
    return completes([&] { replace_pattern(*A, *symmetrize(pattern(*A))); });
}

int ZEPHVELD_smat_insert_zero_diags(ZEPHVELD_smat* A) {
    const auto completed = []<class V>(Csr<V> a) {
        NewCsr result = complete_diagonal(a);
        // Repeats are added up, so values 2 and 3 at one place become 5, and a zero changes
        // nothing. Merging shortens the rows, so the count has to be set again.
        result->nnz = merge_repeats(view<V>(*result), [](Index, Index, V& kept, V repeated) { kept += repeated; });
        return result;
    };
    return completes([&] { replace_arrays(*A, visit(*A, completed)); });
}

void ZEPHVELD_smat_to_c_indexing(ZEPHVELD_smat* A) { count_from_zero(*A); }

void ZEPHVELD_smat_to_fortran_indexing(ZEPHVELD_smat* A) {
    // After the shift ia[0] is 1, so a second call on the same matrix fails here and does not
    // shift twice.
    here.require(A->ia[0] == 0, "mat->ia[0] == 0");
    here.require(pint(A->nnz) == A->ia[A->m], "(pint) mat->nnz == mat->ia[mat->m]-1");
    shift_indices(*A, +1);
}

void ZEPHVELD_smat_scale(ZEPHVELD_smat* A, const double* u, const double* v) {
    scale_entries(*A, [&](Index i, Index j) { return v[j] * u[i]; });
}

void ZEPHVELD_smat_scale_exp(ZEPHVELD_smat* A, const double* u, const double* v) {
    // u and v are logarithms. Adding them before the one exponential keeps the factor finite where
    // exp(u) alone would overflow: 800 and -800 give 1.
    scale_entries(*A, [&](Index i, Index j) { return std::exp(u[i] + v[j]); });
}

void ZEPHVELD_smat_get_diag(const ZEPHVELD_smat* A, double* d) {
    // Of a complex diagonal entry only the real part is kept.
    visit(*A, [&](auto a) { a.for_each_diagonal([&](Index i, auto value) { d[i] = std::real(value); }); });
}

int ZEPHVELD_smat_check_ia(const ZEPHVELD_smat* A) { return starts_are_sound(*A); }
int ZEPHVELD_smat_check_ja(const ZEPHVELD_smat* A) { return findings(*A).columns_are_sound(); }
int ZEPHVELD_smat_check_diagonal(const ZEPHVELD_smat* A) { return !findings(*A).missing_diagonal; }
// Passes any matrix that is not marked as symmetric, without inspecting its columns.
int ZEPHVELD_smat_check_symmetry(const ZEPHVELD_smat* A) { return !A->sym || !findings(*A).below_diagonal; }

int ZEPHVELD_smat_is_consistent(const ZEPHVELD_smat* A) {
    // A single pass over the columns answers all the tests below except that of the row starts.
    const ColumnFindings found = findings(*A);
    return starts_are_sound(*A) && found.columns_are_sound() && !found.missing_diagonal &&
           !(A->sym && found.below_diagonal);
}

ZEPHVELD_smat_col_index* ZEPHVELD_smat_col_index_new(const ZEPHVELD_smat* A) {
    here.require(A, "A != NULL");
    here.require(pint(A->nnz) == A->ia[A->m], "A->nnz == (unsigned) ci->col_start[A->m]");
    return record_or_null([&] { return index_columns<ZEPHVELD_smat_col_index>(*A); });
}

void ZEPHVELD_smat_col_index_free(ZEPHVELD_smat_col_index* index) { discard(index); }

void ZEPHVELD_sort_row(ZEPHVELD_smat* A, uint32_t row, int with_values) {
    visit_stored(*A, with_values, [&](auto a) { sort_row(a, row); });
}
VELDRIS_ALIAS(ZEPHVELD_sort_row_insert, ZEPHVELD_sort_row)
VELDRIS_ALIAS(ZEPHVELD_sort_row_qs, ZEPHVELD_sort_row)

void ZEPHVELD_qsort_int(pint* array, uint32_t n) { std::sort(array, array + n); }

void ZEPHVELD_qsrec_row(pint* columns, double* values, uint32_t n, int with_values) {
    // Lists shorter than short_list are left unsorted, so a caller who needs them in order has to
    // finish them.
    if (n < short_list) return;
    if (with_values)
        sort_pairs(columns, values, n, [](pint j, double) { return j; });
    else
        std::sort(columns, columns + n);
}

void qsrec_int(pint* array, uint32_t n) {
    // Leaves short lists as they are, like ZEPHVELD_qsrec_row, whereas ZEPHVELD_qsort_int sorts
    // any length.
    if (n >= short_list) std::sort(array, array + n);
}

void ZEPHVELD_smat_save_iajaa(const char* file, pint n, const pint* ia, const pint* ja, const double* a) {
    // Adds 1 to starts and columns, so arrays that count from 0 are saved counting from 1.
    save(file, n, ia, ja, a, 1);
}

void smat_save_iajaa_zero_index(const char* file, pint n, const pint* ia, const pint* ja, const double* a) {
    save(file, n, ia, ja, a, 0);
}
