// The entries that hand out what a factor holds: its Schur block, its columns, the inverse in its place. Those without
// a status write nothing unless they can write all.
#include <cinttypes>
#include <numeric>

#include "common/arithmetic.hpp"
#include "common/stop.hpp"
#include "entry/entry.hpp"
#include "entry/print.hpp"
#include "entry/solver.hpp"
#include "inverse/columns.hpp"
#include "inverse/schur.hpp"

using namespace veldris;

namespace {

template <class... Pointers>
bool all_given(Pointers... pointers) {
    return (... && (pointers != nullptr));
}

// Null unless the handle has a factor of that number in memory, or else the inverse if that will do.
Slot* readable_slot(void* handle, int matrix_number, bool or_inverse = false) {
    Solver* const solver = Solver::of(static_cast<void**>(handle));
    // Matrix numbers count from 1. The range is tested before slot() is asked for one, and a null
    // solver before its capacity is.
    if (!solver || matrix_number < 1 || matrix_number > solver->capacity()) return nullptr;
    Slot& slot = solver->slot(matrix_number);
    const bool readable = slot.valid() || (or_inverse && slot.factor.state == Factor::State::inverse);
    // A factor kept in files is refused even when valid, since the callers read its entries from
    // memory.
    return readable && !slot.factor.in_files() ? &slot : nullptr;
}

// False, with nothing written, if the entries are too many for 32 bits or memory is lacking.
bool try_to_copy(const Analysis& analysis, const Factor& factor, const CompressedColumns& to) {
    // The starts are 32-bit and the closing one is the number of entries plus first_start.
    // Counting from 1, INT_MAX - 1 entries still fit, as the closing start is then INT_MAX; one
    // more would overflow it.
    if (lower_entries(analysis) + to.first_start > INT_MAX) return false;
    return unless_out_of_memory([&] {
        copy_columns(analysis, factor, to);
        return true;
    });
}

template <class V>
void take_out_diagonal(int n, V* l_values, const int* l_starts, V* diagonal) {
    // Relies on the diagonal standing first in its column and on starts that count from 1. With
    // values 4, 2, 3 and starts 1, 3, 4 the diagonal becomes 4, 3 and the values 1, 2, 1, which
    // leaves L with a unit diagonal.
    for (int j = 0; j < n; ++j) diagonal[j] = std::exchange(l_values[l_starts[j] - 1], V(1));
}

int refuse_sparse_block(const Analysis& analysis) {
    // Held in 64 bits for the products below: an order of 50000 already has a square of
    // 2500000000, beyond 32 bits.
    const int64_t order = analysis.schur;
    print_line(stdout, " *** error: SC not full, use veldris_get_schurcomp");
    print_line(stdout, " nnz_schur= %11" PRId64 " nr**2= %11" PRId64 " nr*(nr+1)/2= %11" PRId64, analysis.schur_entries,
               order * order, order * (order + 1) / 2);
    return VELDRIS_ERROR_SCHUR_NOT_FULL;
}

}  // namespace

void get_schur_body(void* handle, const int* matrix_number, void* values, int* row_starts, int* columns) {
    if (!all_given(matrix_number, values, row_starts, columns)) return;
    const Slot* const slot = readable_slot(handle, *matrix_number);
    if (!slot) return;
    // Dereferenced only after readable_slot has accepted the handle; the order of these steps
    // matters in the other entries too.
    const Analysis& analysis = *analysis_of(handle);
    // The count must stay below INT_MAX, so that a closing row start of count + 1 still fits an
    // int. The block need not be full here, unlike in add_schur_body.
    if (analysis.schur > 0 && analysis.schur_entries < INT_MAX)
        copy_schur(analysis, slot->factor, values, row_starts, columns);
}

int add_schur_body(const int* first_row, const int* first_column, const int* last_row, const int* last_column,
                   const void* alpha, const void* beta, void* block, const int* leading_dimension, void* handle,
                   const int* matrix_number) {
    const NoTraps quiet;
    if (!all_given(first_row, first_column, last_row, last_column, alpha, beta, block, leading_dimension,
                   matrix_number))
        return VELDRIS_ERROR_INPUT;
    const Slot* const slot = readable_slot(handle, *matrix_number);
    if (!slot) return VELDRIS_ERROR_INPUT;
    const Analysis& analysis = *analysis_of(handle);
    // A factor without a Schur block has nothing to add, which counts as success and leaves the
    // caller's block alone.
    if (analysis.schur == 0) return 0;
    if (!schur_is_full(analysis)) return refuse_sparse_block(analysis);

    // The caller's bounds count from 1 and include both ends: rows 1 to 3 become top 0 and bottom
    // 2. Widening before the subtraction keeps even the least int from overflowing.
    const auto from_zero = [](const int* index) { return int64_t(*index) - 1; };
    const SchurWindow window{
        from_zero(first_row), from_zero(first_column), from_zero(last_row), from_zero(last_column), block,
        *leading_dimension};
    // An empty window succeeds. It is tested before the stride, so its leading dimension does not
    // matter.
    if (window.top > window.bottom || window.left > window.right) return 0;
    // The stride must be at least the number of rows, bottom - top + 1. For rows 1 to 3 a leading
    // dimension of 3 passes and 2 is refused.
    if (window.stride <= window.bottom - window.top) return VELDRIS_ERROR_INPUT;
    add_schur(analysis, slot->factor, alpha, beta, window);
    return 0;
}

void veldris_get_factor_csc1(void* handle, void* l_values, int* l_starts, int* l_rows, void* d_values, int* d_starts,
                             int* d_rows, int* order, int* positions, int* supernode_starts, int* supernodes,
                             int matrix_number) {
    const Slot* const slot = readable_slot(handle, matrix_number);
    if (!slot || !all_given(l_values, l_starts, l_rows, d_values, d_starts, d_rows)) return;
    if (!all_given(order, positions, supernode_starts, supernodes)) return;
    const Analysis& analysis = *analysis_of(handle);
    // This step can fail, so it precedes all other writing. It also fills order and the starts
    // from 1, on which the lines below depend.
    if (!try_to_copy(analysis, slot->factor, {l_values, l_starts, l_rows, 1, order})) return;

    const int n = analysis.n;
    if (is_real(slot->type))
        take_out_diagonal(n, static_cast<double*>(l_values), l_starts, static_cast<double*>(d_values));
    else
        take_out_diagonal(n, static_cast<Complex*>(l_values), l_starts, static_cast<Complex*>(d_values));
    // D has one entry per column, so its starts are 1 to n + 1 and its rows 1 to n.
    std::iota(d_starts, d_starts + n + 1, 1);
    std::iota(d_rows, d_rows + n, 1);
    // The inverse of order, both counting from 1: an order of 3, 1, 2 gives the positions 2, 3, 1.
    for (int j = 0; j < n; ++j) positions[order[j] - 1] = j + 1;
    *supernodes = int(analysis.supernodes.size());
    // Moves the caller's pointer along and then writes the closing start, so the array needs one
    // place more than there are supernodes. Supernodes beginning at 0 and 2 with n = 5 give 1, 3,
    // 6.
    for (const Supernode& node : analysis.supernodes) *supernode_starts++ = node.first + 1;
    *supernode_starts = n + 1;
}

void veldris_get_inverse_factor_csc1(void* handle, double* values, int* starts, int* rows, int* order,
                                     int matrix_number) {
    // Accepts a slot that holds the inverse as well as one with a valid factor. The starts count
    // from 0 here, not from 1 as in veldris_get_factor_csc1.
    const Slot* const slot = readable_slot(handle, matrix_number, true);
    if (slot && is_real(slot->type) && all_given(values, starts, rows, order))
        try_to_copy(*analysis_of(handle), slot->factor, {values, starts, rows, 0, order});
}

void veldris_get_factor_fenwa2(void* handle, int matrix_number, int* supernodes, double** values,
                               int** supernode_starts, int64_t** column_starts, int64_t** list_starts, int** rows,
                               int** order) {
    Slot* const slot = readable_slot(handle, matrix_number);
    if (!slot || !all_given(supernodes, values, supernode_starts, column_starts, list_starts, rows, order)) return;
    if (slot->type != MatrixType::real_structurally_symmetric && slot->type != MatrixType::real_definite) return;
    const Analysis& analysis = *analysis_of(handle);
    Solver& solver = *Solver::of(static_cast<void**>(handle));
    // Taken before the columns are looked at, so that two threads calling for one slot do not both
    // build them.
    const std::lock_guard lock(solver.record_lock);
    const NumericalMemory memory(solver, matrix_number);
    // Built at the first call and kept in the slot for later ones. If memory runs out the optional
    // stays empty, and the return below leaves the caller's pointers untouched.
    if (!slot->columns) unless_out_of_memory([&] { slot->columns.emplace(analysis, slot->factor); });
    if (!slot->columns) return;

    // The pointers set from here on lead into the slot's own vectors. They hold only as long as
    // this object does, and writing through them changes what later calls hand out.
    SupernodeColumns& columns = *slot->columns;
    *supernodes = int(analysis.supernodes.size());
    *values = columns.values.data();
    *supernode_starts = columns.supernode_starts.data();
    *column_starts = columns.column_starts.data();
    *list_starts = columns.list_starts.data();
    *rows = columns.rows.data();
    *order = columns.order.data();
    print_line(stdout, " in veldris_get_factor_fenwa2");
}
