/*
 * Assigns rows to columns so that the product or the sum of the matched entries is largest, and
 * returns the logarithmic scalings or duals that go with it. Products run through match_product,
 * sums through assign_largest_sum, and both deliver through a Destination, which checks the sizes
 * before the search and copies the result after it. A warm start is read from the caller's column
 * vector, which the new result then overwrites.
 */
#include "ZEPH/corelib/orderings/matchings.hpp"

#include "ZEPH/corelib/basics/loops.hpp"
#include "ZEPH/corelib/orderings/bridge.hpp"
#include "analysis/matching.hpp"
#include "analysis/stored_weights.hpp"
#include "zeph/matchings.h"

namespace veldris::zeph {
namespace {

constexpr const OrderingSource& here = reorder_ext_source;
constexpr OrderingSource maxmatching_source{"src/ZEPH/corelib/maxmatching"};

// Where a caller wants an assignment.
struct Destination {
    perm& row_of;
    vec& rows;
    vec& columns;

    // The permutation must fit exactly, while the vectors may be longer; receive writes only as
    // many entries as the assignment has.
    void require_room(const smat& a, const Source& source, const char* function = __builtin_FUNCTION()) const {
        source.require(row_of.n == a.n, "perm->n == A->n", function);
        source.require(rows.n >= a.m && columns.n >= a.n, "r->n >= A->m && c->n >= A->n", function);
    }
    void receive(const Assignment& assignment) const {
        std::ranges::copy(assignment.row_of, row_of.p);
        std::ranges::copy(assignment.row_log, rows.v);
        std::ranges::copy(assignment.column_log, columns.v);
    }
};

Matrix matrix_of(const smat& a) {
    const MatrixType symmetric = a.is_complex ? MatrixType::complex_symmetric : MatrixType::real_indefinite;
    const MatrixType general = a.is_complex ? MatrixType::complex_unsymmetric : MatrixType::real_unsymmetric;
    return {a.sym ? symmetric : general, pattern_of(a), a.a};
}

// Returns whether the scaling was given up. The search starts from the duals `warm`, if there are any.
bool match_product(const smat& a, const Destination& to, const double* warm = nullptr) {
    // The one dimension n stands for both rows and columns below, so a rectangular matrix has to
    // stop here.
    here.require(a.m == a.n, "mat->m == mat->n");
    to.require_room(a, here);
    Assignment matching = stop_on_failure([&] {
        const Matrix matrix = matrix_of(a);
        const int n = matrix.pattern.n, threads = threads_for(a.nnz);
        if (warm) return match_square(weights_of(matrix, n, threads), start_from_duals(warm, n));
        return match_largest_product(matrix, n, threads);
    });
    // Has to come before receive, so that the caller gets the scaling as it is after the decision
    // to drop it.
    const bool dropped = drop_extreme_scaling(matching);
    to.receive(matching);
    return dropped;
}

// A start counts as a part of the weights of the columns that are left over, so that it will do only if none is.
Assignment assign_largest_sum(const Weights& weights, const double* warm) {
    const int columns = weights.columns;
    // With more columns than rows some column is bound to be left over, as at least 2 are with 3
    // rows and 5 columns, so the warm start is not tried.
    if (warm && columns <= weights.rows()) {
        Assignment assignment = assign(weights, start_from_duals(warm, columns));
        // The warm result counts only if each column has a row; otherwise the search is repeated
        // from no duals.
        if (!std::ranges::count(assignment.row_of, -1)) return assignment;
    }
    return assign(weights, start_from_duals(nullptr, columns));
}

// Of the rows to which row_of gives no column, or one where is_entry(row, column) fails.
template <class IsEntry>
void warn_of_unmatched_rows(Index rows, std::span<const int> row_of, IsEntry is_entry) {
    if (!logs(1)) return;
    Scratch<char> matched(rows);
    // Columns without a row hold -1 and must be skipped, as they would index before the array.
    for (Index j = 0; j < row_of.size(); ++j)
        if (row_of[j] >= 0) matched[row_of[j]] = is_entry(row_of[j], j);
    for (Index i = 0; i < rows; ++i)
        if (!matched[i]) log_warning("Structurally singular matrix (row %d).", i);
}

void warn_of_matched_zeros(const smat& matrix, const perm& row_of) {
    visit(matrix, [&](auto a) {
        // The assignment is a full permutation even for a singular matrix, so a row can be matched
        // to a place that is absent or holds 0. Both give a modulus of 0 here, and the row is
        // reported.
        const auto is_entry = [&](Index i, Index j) { return modulus(a.value_or_zero(a.find_mirrored(i, j))) > 0; };
        warn_of_unmatched_rows(a.rows, items(row_of), is_entry);
    });
}

enum class Singular { silent, reported };

void match_and_report(const smat& a, const Destination& to, Singular singular, const double* warm = nullptr) {
    here.debug("Maximum weighted matching...\n");
    const Timer timer;
    const bool dropped = match_product(a, to, warm);
    // Reads the permutation back from the caller's array, which match_product has just filled.
    if (singular == Singular::reported) warn_of_matched_zeros(a, to.row_of);
    if (dropped) log_warning("Large scaling factors from MPS: Don't scale.");
    log_statistics("Maximum matching took %f secs.", timer.seconds());
}

}  // namespace

void match_mps_sr(const smat& a, perm& row_of, vec& row_logs, vec& column_logs) {
    log_statistics("MPS_SR reordering ...");
    const Timer timer;
    if (match_product(a, {row_of, row_logs, column_logs}))
        log_statistics("Large scaling factors from MPS_SR: Don't scale.");
    log_statistics("MPS_SR reordering took %f secs.", timer.seconds());
}

void match_mps(const smat& a, perm& row_of, vec& row_logs, vec& column_logs) {
    match_and_report(a, {row_of, row_logs, column_logs}, Singular::silent);
}

void match_largest_sum(const smat& weights, perm& row_of, vec& u, vec& v, bool warm) {
    const Destination to{row_of, u, v};
    maxmatching_source.require(!weights.sym, "! G->sym");
    to.require_room(weights, maxmatching_source);
    const Csr<double> w = real_view(weights);
    stop_on_failure([&] {
        Assignment assignment = assign_largest_sum(stored_weights(w), warm ? v.v : nullptr);
        // Must run before `complete`, which gives the left-over columns rows and would hide what
        // is to be reported.
        warn_of_unmatched_rows(w.rows, assignment.row_of, [](Index, Index) { return true; });
        // Only a square matrix has as many free rows as free columns, so otherwise a -1 may
        // remain.
        if (w.rows == w.cols) complete(assignment.row_of);
        turn_into_duals(assignment, w);
        to.receive(assignment);
    });
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

void smat_unsym_reordering_mps_sr(const smat* A, perm* match, vec* r, vec* c) { match_mps_sr(*A, *match, *r, *c); }
// The column scaling comes first in this signature, the reverse of smat_unsym_reordering_mps_sr,
// hence the swap.
void smat_unsym_reordering_mps(const smat* A, perm* match, vec* c, vec* r) { match_mps(*A, *match, *r, *c); }

void smat_unsym_reordering_mps_ps(const smat* A, perm* match, vec* r, vec* c, int warm) {
    // With `warm` the content of c is input as well as output, and must hold column duals on
    // entry.
    match_and_report(*A, {*match, *r, *c}, Singular::reported, warm ? c->v : nullptr);
}

void smat_maxmatching(const smat* G, perm* match, vec* u, vec* v, int warm) {
    match_largest_sum(*G, *match, *u, *v, warm);
}

// Logs and returns; the outputs keep what they held.
void smat_unsym_reordering_mc64(const smat*, perm*, vec*, vec*) { log_error("MC64 reordering not available!"); }
