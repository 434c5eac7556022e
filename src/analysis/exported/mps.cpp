// The exported matchings of general matrices, and what prepares a saddle point for them.
#include <veldris/matching.h>

#include "analysis/exported/utility.hpp"
#include "analysis/matching.hpp"
#include "analysis/stored_weights.hpp"

using namespace veldris;

namespace {

// Turns callers' raw arrays into matchings with scalings, and cuts a matrix into blocks. The
// matching code works on an Assignment, which names a row for each column and holds logarithms for
// rows and columns; the results reach the caller's arrays once it is finished. The functions on a
// ZEPHVELD_smat share hand_back_assignment, which also decides what a failure leaves behind, while
// mps_veldris takes plain arrays and reports an error code. The rr33adcopy pair turns such
// logarithms into factors and packs them.
Assignment assign_from(const ZEPHVELD_smat& w, const double* v, bool use_v) {
    Assignment assignment = assign(stored_weights(view<double>(w)), start_from_duals(use_v ? v : nullptr, int(w.n)));
    if (w.m == w.n) complete(assignment.row_of);
    return assignment;
}

// Hands back the assignment that find() returns, or none if memory runs out.
template <class Find>
void hand_back_assignment(const ZEPHVELD_smat& a, perm& match, double* rows, double* columns, Find find) {
    // With use_v set, find() reads its starting duals from the array that columns points to, so
    // that array may be written only after find() has returned.
    const bool found = completes([&] {
        const Assignment assignment = find();
        std::ranges::copy(assignment.row_of, match.p);
        std::ranges::copy(assignment.row_log, rows);
        std::ranges::copy(assignment.column_log, columns);
    });
    // Both callers return void, so the -1 in match is how a failure shows. For a matrix of 3 rows
    // and 5 columns, 5 matches become -1, and 3 and 5 logarithms become 0.
    if (!found) {
        std::fill_n(match.p, a.n, -1);
        std::fill_n(rows, a.m, 0);
        std::fill_n(columns, a.n, 0);
    }
}

Assignment match_general(int n, const int* ia, const int* ja, const double* a) {
    const Weights weights = weights_of({MatrixType::real_unsymmetric, {n, ia, ja, 0}, a}, n, 1);
    return match_square(weights, levelled_columns(weights));
}

// Its row_log is by column.
Assignment match_transpose(int n, const int* ia, const int* ja, const double* a) {
    // The rows of t are the columns of the given matrix: an entry in row 0 and column 2 is put at
    // row 2, column 0.
    const Owned<ZEPHVELD_smat> t = as_utility_smat(collect<double>(n, n, false, [&](auto put) {
        for (int i = 0; i < n; ++i)
            for (int k = ia[i]; k < ia[i + 1]; ++k) put(ja[k], i, a[k]);
    }));
    const Assignment mirrored = match_general(n, t->ia, t->ja, t->a);
    // The rows of t are the given columns, so mirrored.row_log serves as column_log unchanged.
    Assignment matching{Array<int>(n), Array<double>(n), mirrored.row_log};
    for (int i = 0; i < n; ++i) {
        // If mirrored.row_of[1] is 3, row 1 belongs to column 3: row_of[3] becomes 1, and the
        // logarithm of row 1 goes to place 3. Each j must be a distinct index below n, since it is
        // a place that is written.
        const int j = mirrored.row_of[i];
        matching.row_of[j] = i;
        matching.row_log[j] = mirrored.column_log[i];
    }
    return matching;
}

// Half open: end is the first index outside, and begin == end is an empty interval.
struct Interval {
    Index begin, end;
};

// Reads the chosen rows in full, drops the columns outside and counts from the corner of the
// block. With rows from 2 and columns from 3, entry (4, 5) becomes (2, 2).
Owned<ZEPHVELD_smat> block_of(const ZEPHVELD_smat& a, Interval rows, Interval columns) {
    return as_utility_smat(visit_stored(a, true, [&]<class V>(Csr<V> all) {
        return collect<V>(rows.end - rows.begin, columns.end - columns.begin, false, [&](auto put) {
            for (Index i = rows.begin; i < rows.end; ++i)
                for (Index k : all.row(i))
                    if (const Index j = all.columns[k]; j >= columns.begin && j < columns.end)
                        put(i - rows.begin, j - columns.begin, all.value(k));
        });
    }));
}

}  // namespace

int mps_veldris(int, int, int, int n, const int* ia, const int* ja, const double* a, int* row_of, double* ur,
                double* vc, int transposed) {
    if (n < 1) return 0;
    // The three output arrays are written after the matching is complete, so they keep their
    // contents if memory runs out in it.
    const bool found = completes([&] {
        const Assignment matching = transposed ? match_transpose(n, ia, ja, a) : match_general(n, ia, ja, a);
        std::ranges::copy(matching.row_of, row_of);
        std::ranges::copy(matching.row_log, ur);
        std::ranges::copy(matching.column_log, vc);
    });
    return int(found ? Error::none : Error::memory);
}

void convert2abs_(const int* nnz, const double* complex_values, double* moduli) {
    // Real and imaginary parts alternate, so entry 1 lies at places 2 and 3. hypot does not
    // overflow where the squares would, and the 64-bit k keeps 2 * k in range for more than 2^30
    // entries.
    for (int64_t k = 0; k < *nnz; ++k) moduli[k] = std::hypot(complex_values[2 * k], complex_values[2 * k + 1]);
}

void rr33adcopy_(const int* mode, const int* n, const int* perm_in, const double* logarithms, int* perm_out,
                 double* factors, const int* mtype, const int* nschur) {
    // Positions count from 1 here. Mode -1 gives the identity 1, 2, 3 and does not read perm_in.
    for (int i = 0; i < *n; ++i) perm_out[i] = *mode == -1 ? i + 1 : perm_in[i];
    rr33adcopy2_(mode, n, perm_in, logarithms, factors, mtype, nschur);
}

void rr33adcopy2_(const int* mode, const int* n, const int* perm_in, const double* logarithms, double* factors,
                  const int* mtype, const int* nschur) {
    if (*n < 1) return;
    // is_known comes first so that is_indefinite is not asked about a number that is no matrix
    // type; such a number counts as unsymmetric.
    const bool symmetric = is_known(MatrixType(*mtype)) && is_indefinite(MatrixType(*mtype));
    double *columns = factors, *rows = factors + *n;
    // The loop does not run for modes 0 and -1, so the fills below set all 2n factors to 1.
    for (int i = 0; *mode != 0 && *mode != -1 && i < *n; ++i) {
        // Indices in the Schur block are skipped and the others close up. With n = 5 and nschur =
        // 2, those at positions 4 and 5 drop out, three factors land at 0 to 2 and at 5 to 7, and
        // rest = 2 ones fill the end of each half.
        if (*nschur > 0 && perm_in[i] > *n - *nschur) continue;
        // The logarithms of the columns come first and those of the rows n places later. size_t
        // keeps the sum from overflowing an int for large n.
        const double column = logarithms[i], row = logarithms[size_t(*n) + i];
        *columns++ = factor_of(symmetric ? (row + column) / 2 : column);
        *rows++ = factor_of(row);
    }
    const ptrdiff_t rest = factors + *n - columns;
    std::fill_n(columns, rest, 1);
    std::fill_n(rows, rest, 1);
}

void ZEPHVELD_smat_maxmatching(const ZEPHVELD_smat* W, perm* match, double* u, double* v, int use_v) {
    hand_back_assignment(*W, *match, u, v, [&] {
        Assignment duals = assign_from(*W, v, use_v);
        turn_into_duals(duals, view<double>(*W));
        return duals;
    });
}

void ZEPHVELD_smat_unsym_reordering_mps(const ZEPHVELD_smat* A, perm* match, double* ur, double* vc, int use_v) {
    hand_back_assignment(*A, *match, ur, vc, [&] {
        const Owned<ZEPHVELD_smat> logarithms(ZEPHVELD_smat_copy_log_to_full(A));
        // The exported copy reports a lack of memory as null; throwing turns this back into what
        // hand_back_assignment handles.
        if (!logarithms) throw std::bad_alloc();
        Assignment matching = assign_from(*logarithms, vc, use_v);
        drop_extreme_scaling(matching);
        return matching;
    });
}

int ZEPHVELD_smat_guess_constraint_size(const ZEPHVELD_smat* A) { return count_constraints(matrix_of(*A), int(A->m)); }

void ZEPHVELD_smat_fc_split(const ZEPHVELD_smat* A, int nf, ZEPHVELD_smat** ff, ZEPHVELD_smat** fc, ZEPHVELD_smat** cf,
                            ZEPHVELD_smat** cc) {
    // A negative nf acts as 0 and one above m as m, which leaves one half empty. The same cut
    // serves rows and columns.
    const Index cut = std::clamp(nf, 0, int(A->m));
    const Interval halves[] = {{0, cut}, {cut, A->m}};
    // Without both cf and cc only the upper two blocks are made.
    const int count = cf && cc ? 4 : 2;
    Owned<ZEPHVELD_smat> blocks[4];
    const bool made = completes([&] {
        // b / 2 picks the half of the rows and b % 2 that of the columns: b = 1 is ff's right
        // neighbour fc, b = 2 is cf below it.
        for (int b = 0; b < count; ++b) blocks[b] = block_of(*A, halves[b / 2], halves[b % 2]);
    });
    ZEPHVELD_smat** const results[] = {ff, fc, cf, cc};
    // All or none: the blocks stay owned here until the last one is made, and after a failure each
    // result is null.
    for (int b = 0; b < count; ++b) *results[b] = made ? blocks[b].release() : nullptr;
}

double ZEPHVELD_vec_inf_norm(const double* values, int length) {
    double largest = 0;
    // An empty vector gives 0. A NaN does not compare as larger, so it is passed over.
    for (int k = 0; k < length; ++k) largest = std::max(largest, std::abs(values[k]));
    return largest;
}
