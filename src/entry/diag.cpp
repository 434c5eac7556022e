/*
 * Solves and inverts matrices with one stored entry per row by plain division, with no analysis or
 * factorization. diagonal_way sorts a call into one of the ways to treat it; run_diagonal then
 * picks real or complex values and hands over to DiagonalMatrix, which tests the rows before it
 * divides, so that a faulty row leaves b and x as they were. A fault travels as a single int, the
 * row number counted from 1, made negative for a zero entry. take_diagonal_shortcut and
 * invert_diagonal turn it into the caller's code, and the exported routines at the end reach the
 * same templates without a Call.
 */
#include "entry/diag.hpp"

#include <veldris/services.h>

#include <algorithm>

#include "common/failure.hpp"
#include "common/threads.hpp"
#include "entry/check.hpp"
#include "entry/index_checks.hpp"
#include "entry/messages.hpp"
#include "entry/solver.hpp"

namespace veldris {
namespace {

constexpr int rows_per_piece = 32768;

// The first row, from 1, that does not hold exactly one entry; 0 if there is none.
int first_irregular_row(const Pattern& pattern) {
    // Once ia[0] is 1, ia[i] == i + 1 proves that row i holds one entry, provided that the rows
    // before it passed. With ia = {1, 2, 4, 4}, row 1 passes and row 2 is returned, because ia[2]
    // is 4 and not 3.
    if (pattern.ia[0] != 1) return 1;
    for (int i = 1; i <= pattern.n; ++i)
        if (pattern.ia[i] != i + 1) return i;
    return 0;
}

// Takes ja[i] for the column of row i + 1, which holds only where each row has one entry.
int first_off_diagonal_row(const Pattern& pattern) {
    for (int i = 0; i < pattern.n; ++i)
        if (pattern.ja[i] != i + 1) return i + 1;
    return 0;
}

// The vectors are untyped so that one struct serves real and complex values. b and x may be the
// same array.
struct Sides {
    void *b, *x;
    int columns;
    bool solution_in_b;
    int threads;
};

template <class V>
struct DiagonalMatrix {
    Pattern pattern;
    const V* a;

    // The tally covers the rows before a faulty one, and real values only.
    int test_rows(PivotTally& tally) const {
        const int irregular = first_irregular_row(pattern);
        // Entry i belongs to row i + 1 only as far as the rows are regular, so the loop stops
        // short of the irregular one: if that is row 4, entries 0 to 2 are looked at. A zero among
        // them is reported in preference to the irregular row.
        for (int i = 0; i < (irregular ? irregular - 1 : pattern.n); ++i) {
            if (a[i] == V(0)) return -(i + 1);
            if constexpr (!is_complex<V>) {
                // Sums the logarithms of the absolute values, while the signs go into the two
                // counts. Entries 2 and -3 give log 6, one positive and one negative.
                tally.log_determinant += std::log(std::abs(a[i]));
                ++(a[i] > 0 ? tally.positive : tally.negative);
            }
        }
        if (irregular) return irregular;
        // Entries that all lie on the diagonal cannot share a column, so the search for a clash is
        // kept for permuted ones.
        return first_off_diagonal_row(pattern) ? first_clash(pattern.ja, pattern.n) : 0;
    }

    // Row i says a[i] * x[column] = b[i], so the quotient goes to the place of the entry's column.
    // With ja = {2, 1}, a = {4, 5} and b = {8, 15}, x becomes {3, 2}. The rows must have passed
    // test_rows: distinct columns mean that no two pieces write to the same place.
    void solve(const Sides& sides) const {
        V *const b = static_cast<V*>(sides.b), *const x = static_cast<V*>(sides.x);
        const int64_t n = pattern.n, columns = sides.columns;
        Array<V> copy;  // with permuted columns, x must not overwrite b
        // Without a permutation, x may be b itself, as each row then reads its own places before
        // it overwrites them.
        if (x == b && first_off_diagonal_row(pattern)) copy.assign(b, b + n * columns);
        const V* from = copy.empty() ? b : copy.data();
        for_each_piece(sides.threads, n, rows_per_piece, [&](int64_t begin, int64_t end) {
            for (int i = int(begin); i < end; ++i) {
                V* to = x + pattern.column(i);
                // One column is divided directly, several are multiplied by the reciprocal. The
                // last bits of a solution can therefore depend on how many columns are solved
                // together.
                if (columns <= 1) {
                    *to = from[i] / a[i];
                    continue;
                }
                const V reciprocal = 1. / a[i];
                for (int k = 0; k < columns; ++k) to[k * n] = from[i + k * n] * reciprocal;
            }
        });
        // x is filled in either case; b receives a second copy.
        if (sides.solution_in_b && x != b) std::copy_n(x, n * columns, b);
    }

    int run(bool solves, const Sides& sides, PivotTally& tally) const {
        if (const int row = test_rows(tally)) return row;
        if (solves) solve(sides);
        return 0;
    }
};

// Returns the first row whose entry is not on the diagonal. Nothing has changed then.
template <class V>
int invert(const Pattern& pattern, V* a) {
    const int row = first_off_diagonal_row(pattern);
    // The inverse of a diagonal matrix has the same pattern, so the reciprocals can take the
    // places of the entries. That of a permuted one has the transposed pattern, which is why it is
    // refused.
    if (row == 0) std::transform(a, a + pattern.n, a, [](V v) { return 1. / v; });
    return row;
}

// Also in phases that exist for no other matrix, such as 3 and 43.
bool shortcut_solves(const Call& call) { return last_digit(call.phase) == solve_digit; }

// An analysis needs a valid matrix type and nothing more. The other phases need the values and
// columns too, and those that solve also b, x and at least one column.
bool has_arguments(const Call& call) {
    if (!is_matrix_type(call.mtype)) return false;
    if (call.phase == VELDRIS_ANALYSE) return true;
    return call.a && call.ja && (!shortcut_solves(call) || (call.b && call.x && call.columns >= 1));
}

// A matrix with all its entries on the diagonal is its own transpose, so the request matters for a
// permuted one alone.
bool transpose_differs(const Call& call) {
    return call.transposes() && call.ja && first_off_diagonal_row(call.pattern());
}

// For the exported routines, which run outside the driver.
template <class Run>
int or_memory_error(Run run) {
    try {
        return run();
    } catch (const std::bad_alloc&) {
        return int(Error::memory);
    }
}

}  // namespace

// Accepts uneven rows too, if the total is right, so that the faulty row can be named later. With
// n = 3 and ia = {1, 1, 3, 4}, row 1 is empty and row 2 has two entries, but ia[3] is n + 1: the
// matrix counts as diagonal, and test_rows then returns 1.
bool is_diagonal(const Call& call) {
    if (call.n < 1 || !call.ia) return false;
    if (call.ia[0] != 1) return false;  // with indices from 0, the last row start is the same for n + 1 entries
    // The scan comes first because it stops inside ia even if n is too large.
    return !first_irregular_row(call.pattern()) || (size_is_credible(call) && call.ia[call.n] == call.n + 1);
}

DiagonalWay diagonal_way(const Call& call) {
    if (!is_diagonal(call)) return DiagonalWay::none;
    if (!has_arguments(call)) return DiagonalWay::complain;
    if (call.phase == VELDRIS_SELECTED_INVERSE) return DiagonalWay::invert;
    if (!shortcut_solves(call)) return DiagonalWay::divide;

    const bool wants_one_stage = call.iparam[VELDRIS_IPARAM_STAGE] != 0;  // the others must not divide again
    const bool has_short_columns = call.asks_compact_columns();
    // Plain division knows neither single stages, nor shortened columns, nor the transpose of a
    // permuted diagonal, so these go through the general solver.
    if (wants_one_stage || has_short_columns || transpose_differs(call)) return DiagonalWay::factorize;
    return DiagonalWay::divide;
}

void mark_as_diagonal(const Call& call) {
    if (!transpose_differs(call)) call.iparam[VELDRIS_IPARAM_TRANSPOSED] = -1;
}

int run_diagonal(const Call& call, bool solves) {
    PivotTally tally;
    const Sides sides{call.b, call.x, call.columns, call.iparam[VELDRIS_IPARAM_SOLUTION_IN_B] == 1,
                      usable_threads(call.iparam[VELDRIS_IPARAM_THREADS])};
    const Matrix matrix = call.matrix();
    // For complex values the tally stays empty, so the eigenvalue counts in iparam and the
    // determinant in dparam are left untouched.
    if (!is_real(call.type()))
        return DiagonalMatrix{matrix.pattern, matrix.values_as<Complex>()}.run(solves, sides, tally);
    const int row = DiagonalMatrix{matrix.pattern, matrix.values_as<double>()}.run(solves, sides, tally);
    call.iparam[VELDRIS_IPARAM_POSITIVE_EIGENVALUES] = tally.positive;
    call.iparam[VELDRIS_IPARAM_NEGATIVE_EIGENVALUES] = tally.negative;
    call.set_dparam(VELDRIS_DPARAM_LOG_DETERMINANT, tally.log_determinant.real());
    return row;
}

int take_diagonal_shortcut(const Call& call) {
    int error = 0;
    try {
        // The analysis alone looks at no entry, since the values and columns may be absent then.
        error = call.phase == VELDRIS_ANALYSE ? 0 : run_diagonal(call, shortcut_solves(call));
        if (error) report_complaint(call, unusable_diagonal(error));
        // A phase that solves without analysing returns silent_input for a faulty row. The others
        // return the row itself, such as -3 for a zero in row 3.
        if (error && call.solves() && !call.analyses()) error = int(Error::silent_input);
    } catch (const OutOfMemory& lack) {
        error = report_fault(call, {.failure{Error::memory, -100 * int(Allocation::local_integers)},
                                    .bytes = int64_t(lack.bytes),
                                    .kilobytes = kilobytes(lack.bytes)});
    }
    mark_as_diagonal(call);
    int* iparam = call.iparam;
    iparam[VELDRIS_IPARAM_PEAK_MEMORY] = iparam[VELDRIS_IPARAM_KEPT_MEMORY] = iparam[VELDRIS_IPARAM_FACTOR_MEMORY] = 0;
    iparam[VELDRIS_IPARAM_FACTOR_ENTRIES] = call.n;
    // An integer division: 2500000 equations give 2, and fewer than a million give 0.
    iparam[VELDRIS_IPARAM_GIGAFLOPS] = call.n / 1000000;
    iparam[VELDRIS_IPARAM_DIAGNOSTIC] = 0;
    return error;
}

int invert_diagonal(const Call& call) {
    // Must come before the inversion, which takes entry i for that of row i + 1.
    int row = first_irregular_row(call.pattern());
    if (row == 0)
        row = is_real(call.type()) ? invert(call.pattern(), static_cast<double*>(call.a))
                                   : invert(call.pattern(), static_cast<Complex*>(call.a));
    if (row == 0) return 0;
    // At message level 0 nothing is reported, and the code says so.
    return call.message_level == 0 ? int(Error::silent_input) : report_complaint(call, unusable_diagonal(row));
}

}  // namespace veldris

using namespace veldris;

// `error` receives 0, the signed row of a fault or the memory code. The three results of the tally
// are written in each case; after a faulty row they cover the rows before it.
void diag_veldris_(const int* n, const int* columns, const int* ia, const int* ja, const double* a, double* b,
                   double* x, int* error, const int* in_b, const int* solves, int* positive, int* negative,
                   double* log_determinant) {
    PivotTally tally;
    const Sides sides{b, x, *columns, *in_b == 1, usable_threads(0)};
    *error = or_memory_error([&] { return DiagonalMatrix{{*n, ia, ja}, a}.run(*solves == 1, sides, tally); });
    *positive = tally.positive;
    *negative = tally.negative;
    *log_determinant = tally.log_determinant.real();
}

void c_diag_veldris_(const int* n, const int* columns, const int* ia, const int* ja, const void* a, void* b, void* x,
                     int* error, const int* in_b, const int* solves) {
    // The tally counts real values only, so there is nothing to hand back from it.
    PivotTally unused;
    const auto* values = static_cast<const Complex*>(a);
    const Sides sides{b, x, *columns, *in_b == 1, usable_threads(0)};
    *error = or_memory_error([&] { return DiagonalMatrix{{*n, ia, ja}, values}.run(*solves == 1, sides, unused); });
}

// An entry off the diagonal gives the general input code, not its row, and leaves `a` as it was.
// The unnamed arguments are ignored.
void diag_veldris_inv_(const int* n, const int*, const int* ia, const int* ja, double* a, void*, void*, int* error,
                       const int*, const int*, int*, int*) {
    *error = invert({*n, ia, ja}, a) ? int(Error::input) : 0;
}

void c_diag_veldris_inv_(const int* n, const int*, const int* ia, const int* ja, void* a, void*, void*, int* error,
                         const int*, const int*) {
    *error = invert({*n, ia, ja}, static_cast<Complex*>(a)) ? int(Error::input) : 0;
}
