// The exported dense factorizations, in LAPACK's storage. Cholesky, Bunch-Kaufman and complete pivoting are the
// engine's own (pivot_block.hpp), with their results rearranged. The engine has no use for the other two: L U with
// pivots on the diagonal of a matrix that need not be symmetric, and L U in Crout's order.
#include <limits>
#include <numeric>

#include "common/arithmetic.hpp"
#include "common/threads.hpp"
#include "factor/exported/arguments.hpp"
#include "factor/pivot_block.hpp"

using namespace veldris;
using namespace veldris::kernels;
using namespace veldris::numeric;

namespace {

// `unblocked` is wider than any matrix can be, so factor_on_diagonal then takes all pivots as a
// single block.
constexpr int block_width = 80, unblocked = std::numeric_limits<int>::max();

// The caller's variables; null where a kernel has none, or does not write it.
struct Results {
    // Counted from 1. A pivot of order 2 leaves the same negative number in both of its entries.
    int* ipiv;
    int* jpiv = nullptr;
    // Raised by one for each replaced pivot. Only factor_in_crout_order clears it first; elsewhere
    // the count goes on from the caller's value, as the signs and the logarithm do.
    int* perturbed;
    int *positive = nullptr, *negative = nullptr;
    double* log_determinant = nullptr;
    int* first_failure = nullptr;
};

// A negative eps is a threshold like any other, and so replaces nothing.
PivotFloor double_floor(double eps, PivotRule rule) {
    return eps < 0 ? PivotFloor{eps, eps} : PivotFloor::of(eps, 1, rule, false);
}

template <class V>
PivotFloor floor_for(double eps, PivotRule rule) {
    // Single precision goes to PivotFloor::of whatever the sign of eps, and its threshold is
    // rounded to float.
    if (!std::is_same_v<V, float>) return double_floor(eps, rule);
    const PivotFloor floor = PivotFloor::of(eps, 1, rule, true);
    return {float(floor.threshold), floor.replacement};
}

// The listener of pivot_block.hpp. It never ends a factorization, so that the record of interchanges is always whole.
template <class V>
class Recorder {
public:
    // The records start as 1, 2, 3, ..., so that a pivot for which no interchange is reported
    // names its own row and column. Without pivots nothing is written.
    Recorder(const Results& results, int pivots, PivotFloor floor) : results_(results), floor_(floor) {
        for (int* record : {results.ipiv, results.jpiv})
            if (record && pivots > 0) std::iota(record, record + pivots, 1);
    }

    // Rows count from 0 and the record from 1: exchanging rows 2 and 5 stores 6 in ipiv[2].
    void exchange_rows(int k, int p) { results_.ipiv[k] = p + 1; }
    void exchange_columns(int k, int q) { results_.jpiv[k] = q + 1; }

    // Zero means that the pivot stays as it is. Any other answer is counted at once, so asking
    // twice about one pivot would count it twice.
    double replacement(int, double size) {
        const double replacement = floor_.replacement_for(size);
        *results_.perturbed += replacement != 0;
        return replacement;
    }

    // Takes a pivot of order 1 after any replacement. The inverse is tested too, because a tiny
    // pivot can be finite while its inverse is not.
    bool accept(int k, V pivot, V inverse) {
        count_sign(pivot);
        add_logarithm(pivot);
        require_finite(k, {pivot, inverse});
        return true;
    }

    bool accept(int k, const PivotPair<V>& pair) {
        // The interchange of row k + 1 has to be on record by now. With k = 3 and rows 4 and 6
        // exchanged, ipiv[4] holds 7, and both entries become -7, LAPACK's mark for a pivot of
        // order 2.
        results_.ipiv[k] = results_.ipiv[k + 1] = -results_.ipiv[k + 1];
        // A positive determinant means two eigenvalues of the same sign, that of d.first, which is
        // then counted twice. Otherwise one of each sign is counted.
        for (V sign : {1, -1}) count_sign(std::real(pair.determinant) > 0 ? pair.d.first : sign);
        // Adds log|determinant| + 2 log|scale|. The product of the three, which could overflow, is
        // never formed.
        for (V factor : {pair.determinant, V(pair.scale), V(pair.scale)}) add_logarithm(factor);
        require_finite(k, {pair.determinant, pair.inverse.first, pair.inverse.below, pair.inverse.second});
        return true;
    }

    // For the eliminations written out in this file. The name is qualified because this method
    // hides the function, and the recorder itself goes along as the listener.
    void replace_if_small(int k, V& pivot) { numeric::detail::replace_if_small(pivot, k, modulus(pivot), *this); }

private:
    void count_sign(V v) {
        // Zero and NaN count as negative, since neither is greater than 0. `negative` has to be
        // given whenever `positive` is, as only the latter is tested.
        if (results_.positive) ++*(std::real(v) > 0 ? results_.positive : results_.negative);
    }
    void add_logarithm(V v) {
        // Only the size of the determinant is summed. For a real matrix its sign follows from the
        // number of negative pivots.
        if (results_.log_determinant) *results_.log_determinant += std::log(std::abs(v));
    }
    void require_finite(int k, std::initializer_list<V> values) {
        int* const first = results_.first_failure;
        // Keeps the first failure alone, counted from 1. This relies on check_arguments having set
        // the variable to 0.
        if (first && *first == 0 && !std::ranges::all_of(values, [](V v) { return is_finite(v); })) *first = k + 1;
    }

    const NoTraps quiet_;  // a pivot that is not finite is told by first_failure
    const Results results_;
    const PivotFloor floor_;
};

// Factorizes in place through the transposed view and then rearranges L. The rearrangement reads
// the whole of ipiv, which is why the recorder must not stop the engine halfway.
template <class K, class V>
void factor_by_bunch_kaufman(const char* routine, Columns<V> a, const Results& results, double eps) {
    const int n = a.rows;
    // The numbers are places in the exported argument list: n is the second, lda the fourth. With
    // n = 5 and lda = 3, info becomes -4 and the matrix stays untouched.
    if (!check_arguments(routine, {{2, n >= 0}, {4, a.stride >= std::max(1, n)}}, results.first_failure)) return;
    // The sum turns -0 into +0: a Hermitian column of zeros always gets a positive pivot.
    for (int k = 0; K::conjugates && k < n; ++k) a(k, k) = std::real(a(k, k)) + RealOf<V>(0);
    Recorder<V> recorder(results, n, floor_for<V>(eps, PivotRule::bunch_kaufman));
    factor_symmetric<K>(PivotRule::bunch_kaufman, a.transposed(), recorder);

    // In LAPACK's form an interchange does not reach the columns before its pivot.
    for (int last = n - 1; last >= 0; --last) {
        // Interchanges are undone from the last to the first, the reverse of how they were made.
        // With ipiv = {1, -4, -4, 4}, last = 2 belongs to a pair that begins at column 1, so rows
        // 2 and 3 are exchanged in column 0 alone.
        const int record = results.ipiv[last], first = record < 0 ? last - 1 : last;
        a.exchange_rows(last, std::abs(record) - 1, first);
        last = first;
    }
}

// Compares exactly, and only in the leading square: one rounded entry is enough for false. The
// diagonal is compared with its own conjugate and so has to be real.
template <class V>
bool is_hermitian(Columns<V> a, int order) {
    for (int j = 0; j < order; ++j)
        for (int i = j; i < order; ++i)
            if (a(i, j) != conjugate(a(j, i))) return false;
    return true;
}

// Eliminates the columns [first, end) among themselves. The interchanges go through the whole matrix.
template <class V>
void factor_block(Columns<V> a, int first, int end, bool real_pivots, Recorder<V>& recorder) {
    for (int k = first; k < end; ++k) {
        int p = k;
        double largest = 0;
        // The search ends with the block, because the diagonal beyond `end` has not yet received
        // this block's updates.
        for (int i = k; i < end; ++i) {
            if (real_pivots) a(i, i) = std::real(a(i, i));
            // Of equal sizes the last wins: 3, 5, 5 selects the third. A NaN fails the comparison,
            // and if all entries are NaN, p stays k.
            if (const double size = modulus(a(i, i)); size >= largest) {
                p = i;
                largest = size;
            }
        }
        recorder.exchange_rows(k, p);
        // Row and column move together, which brings diagonal entry p to place k. The finished
        // columns of L take part as well, so L stays a true triangle, unlike in the Bunch-Kaufman
        // form.
        a.exchange_rows(k, p, a.cols);
        a.exchange_columns(k, p);
        // Has to stand between the interchange and the inverse, so that L is scaled by the pivot
        // that stays in the matrix.
        recorder.replace_if_small(k, a(k, k));
        const V inverse = V(1) / a(k, k);
        recorder.accept(k, a(k, k), inverse);
        // Column k is scaled down to the last row, but only the columns of the block are updated.
        // Those from `end` on wait for update_right_of_block.
        with_widest_vectors([=](auto) {
            for (int i = k + 1; i < a.rows; ++i) a(i, k) *= inverse;
            for (int j = k + 1; j < end; ++j) a.subtract_column(k, k + 1, a(k, j), a.column(j));
        });
    }
}

// What a factorized block does to the columns right of it. BLAS sees the transposed matrix.
template <class V>
void update_right_of_block(DenseView<V> t, int first, int end) {
    using namespace blas;
    const SerialBlas serial;
    const DenseView<V> u12 = t.part(end, t.rows, first, end), l21 = t.part(first, end, end, t.cols);
    // Seen transposed, L11 is an upper triangle on the right, and this solves L11 U12 = A12. It
    // has to come first, as the product below reads the finished U12.
    trsm(Side::right, Triangle::upper, Op::plain, Diagonal::unit, t.part(first, end, first, end), u12);
    // For the matrix itself this is A22 -= L21 U12.
    gemm(-1, u12, Op::plain, l21, Op::plain, 1, t.part(end, t.rows, end, t.cols));
}

// Pivots are taken from the diagonal, so rows and columns are interchanged alike and one ipiv
// describes both.
template <class V>
void factor_on_diagonal(const char* routine, Columns<V> a, int width, const Results& results, double eps) {
    if (!check_arguments(routine, {{1, a.rows >= 0}, {2, a.cols >= 0}, {4, a.stride >= std::max(1, a.rows)}},
                         results.first_failure))
        return;
    // The shorter side sets the number of pivots. Symmetry is tested right after, while the
    // entries are still the caller's.
    const int pivots = std::min(a.rows, a.cols);
    // Rounding would leave imaginary parts on D, which those who go on with L D L' do not read.
    const bool real_pivots = is_complex<V> && is_hermitian(a, pivots);
    Recorder<V> recorder(results, pivots, floor_for<V>(eps, PivotRule::diagonal));
    for (int first = 0, end; first < pivots; first = end) {
        // Taking the minimum before adding keeps an unblocked width from overflowing. With 200
        // pivots and a width of 80, the blocks end at 80, 160 and 200.
        end = first + std::min(width, pivots - first);
        factor_block(a, first, end, real_pivots, recorder);
        // Needed without blocking too: in a matrix wider than it is tall, the columns past the
        // last pivot receive their part of U here.
        if (end < a.cols) update_right_of_block(a.transposed(), first, end);
    }
}

// In place and without conjugation.
template <class V>
void transpose(Columns<V> square) {
    for (int j = 0; j < square.cols; ++j)
        for (int i = 0; i < j; ++i) std::swap(square(i, j), square(j, i));
}

// The engine is given a transposed view, so transposing the entries first lets it work on the
// matrix itself. Otherwise ipiv and jpiv would trade roles.
template <class V>
void factor_completely(Columns<V> a, const Results& results, double eps) {
    Recorder<V> recorder(results, a.rows, floor_for<V>(eps, PivotRule::complete));
    transpose(a);
    factor_general(PivotRule::complete, a.transposed(), recorder);
    transpose(a);
}

// Cholesky neither exchanges nor replaces; it ends at the first pivot that has no root.
struct CholeskyRecorder {
    double& log_determinant;
    int& first_failure;

    bool accept(int k, double pivot, double) {
        // Written as a negation so that NaN is refused as well. The logarithms added before a
        // failure stay in the caller's sum.
        if (!(pivot > 0 && is_finite(pivot))) {
            first_failure = k + 1;
            return false;
        }
        log_determinant += std::log(pivot);
        return true;
    }
    bool accept(int, const PivotPair<double>&) { return false; }
    void exchange_rows(int, int) {}
    double replacement(int, double) { return 0; }

    const NoTraps quiet{};
};

// In the square from (k, k) on. Of equal entries the one in the last row, and there in the last column.
template <class V>
std::pair<int, int> largest_entry(Columns<V> a, int k) {
    int row = k, column = k;
    double largest = 0;
    for (int j = k; j < a.cols; ++j)
        for (int i = k; i < a.cols; ++i) {
            const double size = modulus(a(i, j));
            // Columns are scanned from left to right, so ties need a look at the row. If the
            // largest size stands at (2, 3), (3, 2) and (3, 3), the scan takes (3, 2), passes over
            // (2, 3) for its earlier row and ends with (3, 3).
            if (size >= largest && (size > largest || i >= row)) {
                row = i;
                column = j;
                largest = size;
            }
        }
    return {row, column};
}

// Step k first brings row k and column k up to date; what lies behind them has only been interchanged.
template <class V>
void factor_in_crout_order(Columns<V> a, V* beside, const Results& results, double eps) {
    const int n = a.cols;
    // The entries to the right of the square, stored transposed: column k here belongs to row k of
    // the matrix, so exchanging rows means exchanging columns. It has no rows if the matrix is
    // square.
    const Columns<V> ut{beside, a.rows - n, n, a.rows - n};
    *results.perturbed = 0;
    Recorder<V> recorder(results, n, double_floor(eps, PivotRule::diagonal));
    for (int k = 0; k < n; ++k) {
        // The sizes compared are those of entries from which no earlier pivot has been subtracted
        // yet, since updates wait until a row or column becomes the k-th.
        const auto [p, q] = largest_entry(a, k);
        recorder.exchange_rows(k, p);
        a.exchange_rows(k, p, n);
        ut.exchange_columns(k, p);
        recorder.exchange_columns(k, q);
        a.exchange_columns(k, q);
        with_widest_vectors([=](auto) {
            for (int earlier = 0; earlier < k; ++earlier) {
                const V multiplier = a(k, earlier);
                // Starts at k + 1 because the pivot itself is updated with column k below;
                // starting at k would subtract from it twice.
                for (int j = k + 1; j < n; ++j) a(k, j) -= multiplier * a(earlier, j);
                ut.subtract_column(earlier, 0, multiplier, ut.column(k));
                a.subtract_column(earlier, k, a(earlier, k), a.column(k));
            }
        });
        // The pivot is complete only after all earlier steps have been subtracted, and it has to
        // be settled before L is divided by it.
        recorder.replace_if_small(k, a(k, k));
        const V pivot = a(k, k);
        for (int i = k + 1; i < a.rows; ++i) a(i, k) /= pivot;
    }
}

}  // namespace

// An upper triangle is transposed into the place of the lower one, so that one path serves both.
// It is transposed back even if the factorization ended early, when info holds the number of the
// failed pivot, from 1.
void dpotf2_veldris_(const char* uplo, const int* n, double* a, const int* lda, double* logdet, int* info) {
    const bool upper = *uplo == 'U' || *uplo == 'u', lower = *uplo == 'L' || *uplo == 'l';
    if (!check_arguments("DPOTF2", {{1, upper || lower}, {2, *n >= 0}, {4, *lda >= std::max(1, *n)}}, info)) return;
    const Columns<double> square{a, *n, *n, *lda};
    CholeskyRecorder recorder{*logdet, *info};
    if (upper) transpose(square);
    factor_symmetric<RealKind>(PivotRule::cholesky, square.transposed(), recorder);
    if (upper) transpose(square);
}

// The unnamed first argument is not read: the result has the form of the lower triangle in any
// case. Without `determinant`, logdet is accepted but left as it is.
#define REAL_BUNCH_KAUFMAN_ENTRY(name, K, routine, determinant)                                                     \
    void name(const char*, const int* n, K::factor* a, const int* lda, int* ipiv, int* npert, int* npos, int* nneg, \
              double* logdet, const double* eps, int* info) {                                                       \
        const Results results{ipiv, nullptr, npert, npos, nneg, determinant ? logdet : nullptr, info};              \
        factor_by_bunch_kaufman<K, K::factor>(routine, {a, *n, *n, *lda}, results, *eps);                           \
    }
REAL_BUNCH_KAUFMAN_ENTRY(dsytf2_veldris_, RealKind, "DSYTF2", false)
REAL_BUNCH_KAUFMAN_ENTRY(dsytf2det_veldris_, RealKind, "DSYTF2", true)
REAL_BUNCH_KAUFMAN_ENTRY(ssytf2_veldris_, SingleKind, "SSYTF2", false)
REAL_BUNCH_KAUFMAN_ENTRY(ssytf2det_veldris_, SingleKind, "SSYTF2", true)

#define COMPLEX_BUNCH_KAUFMAN_ENTRY(name, K, routine)                                                       \
    void name(const char*, const int* n, void* a, const int* lda, int* ipiv, int* npert, const double* eps, \
              int* info) {                                                                                  \
        const Results results{.ipiv = ipiv, .perturbed = npert, .first_failure = info};                     \
        factor_by_bunch_kaufman<K, Complex>(routine, {typed(a), *n, *n, *lda}, results, *eps);              \
    }
COMPLEX_BUNCH_KAUFMAN_ENTRY(zsytf2_veldris_, ComplexKind, "ZSYTF2")
COMPLEX_BUNCH_KAUFMAN_ENTRY(zhetf2_veldris_, HermitianKind, "ZHETF2")

#define REAL_DIAGONAL_ENTRY(name, V, routine, width, determinant)                                            \
    void name(const int* m, const int* n, V* a, const int* lda, int* ipiv, int* npert, int* npos, int* nneg, \
              double* logdet, const double* eps, int* info) {                                                \
        const Results results{ipiv, nullptr, npert, npos, nneg, determinant ? logdet : nullptr, info};       \
        factor_on_diagonal<V>(routine, {a, *m, *n, *lda}, width, results, *eps);                             \
    }
REAL_DIAGONAL_ENTRY(dgetf2_veldris_, double, "DGETF2", unblocked, false)
REAL_DIAGONAL_ENTRY(dgetf2det_veldris_, double, "DGETF2", unblocked, true)
REAL_DIAGONAL_ENTRY(sgetf2_veldris_, float, "SGETF2", unblocked, false)
REAL_DIAGONAL_ENTRY(sgetf2det_veldris_, float, "SGETF2", unblocked, true)
REAL_DIAGONAL_ENTRY(sgetrf_p_veldris_, float, "SGETRF_P", block_width, false)

void zgetf2_veldris_(const int* m, const int* n, void* a, const int* lda, int* ipiv, int* npert, const double* eps,
                     int* info) {
    // Signs and logarithm have no place in the complex kernels; their pointers stay null and the
    // recorder passes over them.
    const Results results{.ipiv = ipiv, .perturbed = npert, .first_failure = info};
    factor_on_diagonal<Complex>("ZGETF2", {typed(a), *m, *n, *lda}, unblocked, results, *eps);
}

// No argument is checked, and info is set to 0 whatever the pivots are. Replaced pivots are added
// to npert.
#define COMPLETE_ENTRY(name, V)                                                                               \
    void name(const int* n, Given<V>* a, const int* lda, int* ipiv, int* jpiv, int* npert, const double* eps, \
              int* info) {                                                                                    \
        *info = 0;                                                                                            \
        factor_completely<V>({typed(a), *n, *n, *lda}, {ipiv, jpiv, npert}, *eps);                            \
    }
COMPLETE_ENTRY(dgetc2_veldris_, double)
COMPLETE_ENTRY(sgetc2_veldris_, float)
COMPLETE_ENTRY(zgetc2_veldris_, Complex)

#define CROUT_ENTRY(name, V)                                                                                      \
    void name(const int* n, const int* m, Given<V>* a, Given<V>* ut, int* info, int* ipiv, int* jpiv, int* npert, \
              const RealOf<V>* eps) {                                                                             \
        *info = 0;                                                                                                \
        factor_in_crout_order<V>({typed(a), *m, *n, *m}, typed(ut), {ipiv, jpiv, npert}, *eps);                   \
    }
CROUT_ENTRY(dblocklu_, double)
CROUT_ENTRY(sblocklu_, float)
CROUT_ENTRY(zblocklu_, Complex)
