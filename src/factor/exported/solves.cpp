// The exported interchanges, and the solves with L D L' in LAPACK's form. There an interchange does not reach the
// earlier columns, so L is no triangle but a product P(1) L(1) P(2) L(2) ..., which has to be applied step by step.
#include <algorithm>
#include <cstdlib>

#include "common/simd.hpp"
#include "common/value_kind.hpp"
#include "factor/exported/arguments.hpp"

using namespace veldris;
using namespace veldris::kernels;

namespace {

// Forward repeats the interchanges in the order of the factorization, backward undoes them.
enum class Direction { forward, backward };

template <class V>
void interchange(Columns<V> a, const int* ipiv, Direction direction) {
    // The last column has no later partner, so cols - 1 steps are enough. With 4 columns, forward
    // visits 0, 1, 2 and backward 2, 1, 0.
    for (int step = 1; step < a.cols; ++step) {
        const int j = direction == Direction::forward ? step - 1 : a.cols - 1 - step;
        a.exchange_columns(j, std::abs(ipiv[j]) - 1);
    }
}

// `upper` means L', which is read from the same stored lower triangle through K::mirror.
enum class Piece { lower, diagonal, lower_and_diagonal, upper };

// A view of the caller's factor and its interchanges. It owns nothing, and its methods write only
// to b.
template <class K>
struct SymmetricFactor {
    using V = typename K::factor;

    Columns<const V> a;
    const int* ipiv;

    void solve(Piece piece, Columns<V> b) const {
        with_widest_vectors([&](auto) {
            int j = 0;
            if (piece == Piece::upper) {
                // Ten right-hand sides take two passes of four and two of one.
                for (; j + 4 <= b.cols; j += 4) backward<4>(b, j);
                for (; j < b.cols; ++j) backward<1>(b, j);
            } else if (piece != Piece::diagonal) {
                for (; j < b.cols; ++j) forward(b.column(j));
            }
        });
        if (piece == Piece::lower || piece == Piece::upper) return;
        // D follows only after L is done in every column. Stepping by order_at(k) lands on the
        // first row of the next pivot each time.
        for (int k = 0; k < a.rows; k += order_at(k))
            order_at(k) == 2 ? solve_pair(k, b) : solve_single(k, b, piece == Piece::lower_and_diagonal);
    }

    // Both entries of a pair are negative, so the order can be asked from either row: forward asks
    // at the first, backward at the last.
    int order_at(int k) const { return ipiv[k] < 0 ? 2 : 1; }
    // Of the two rows of a pivot of order 2, `last` is the second.
    void exchange(int last, V* b) const { std::swap(b[last], b[std::abs(ipiv[last]) - 1]); }

    void forward(V* b) const {
        for (int k = 0; k < a.rows;) {
            const int end = k + order_at(k);
            // Comes before the subtraction, because the pivot's columns of L are stored in the row
            // order that holds after its interchange. In a pair only the second row moves.
            exchange(end - 1, b);
            // Subtracting from `end` on, not from k + 1, leaves out a(k + 1, k) of a pair, which
            // belongs to D and not to L.
            for (; k < end; ++k) a.subtract_column(k, end, b[k], b);
        }
    }

    // Several columns at once, since each sum has to wait for its own additions.
    template <int Width>
    void backward(Columns<V> b, int left) const {
        // Goes from the last pivot to the first, so the rows from `end` on are already solved when
        // the sums read them.
        for (int end = a.rows; end > 0; end -= order_at(end - 1)) {
            for (int k = end - order_at(end - 1); k < end; ++k) {
                V sums[Width] = {};
                for (int i = a.rows - 1; i >= end; --i)
                    for (int j = 0; j < Width; ++j) sums[j] += K::mirror(a(i, k)) * b(i, left + j);
                for (int j = 0; j < Width; ++j) b(k, left + j) -= sums[j];
            }
            // Mirrors forward(): the interchange now follows the subtraction, and for a pair it
            // waits until both rows are done.
            for (int j = 0; j < Width; ++j) exchange(end - 1, b.column(left + j));
        }
    }

    // Only real values are ever truly divided.
    void solve_single(int k, Columns<V> b, bool divide) const {
        const V pivot = a(k, k), inverse = K::conjugates ? V(1 / std::real(pivot)) : V(1) / pivot;
        // Multiplying by the rounded inverse can differ from a division in the last digits, so the
        // two branches are not interchangeable bit for bit.
        for (int j = 0; j < b.cols; ++j) b(k, j) = divide && !is_complex<V> ? b(k, j) / pivot : b(k, j) * inverse;
    }

    // Both equations are divided by their entry beside the diagonal, so that the determinant cannot overflow.
    void solve_pair(int k, Columns<V> b) const {
        // Needs an entry beside the diagonal that is not 0. For the pivot {2, 4; 4, 2} and the
        // right side (10, 8), first and second are 0.5 and the determinant is -0.75; x = 2.5 and y
        // = 2 then give (1.25 - 2) / -0.75 = 1 and (1 - 2.5) / -0.75 = 2.
        const V below = a(k + 1, k), above = K::mirror(below);
        const V first = a(k, k) / above, second = a(k + 1, k + 1) / below, determinant = first * second - V(1);
        for (int j = 0; j < b.cols; ++j) {
            // Both values are taken before b(k, j) is overwritten.
            const V x = b(k, j) / above, y = b(k + 1, j) / below;
            b(k, j) = (second * x - y) / determinant;
            b(k + 1, j) = (first * y - x) / determinant;
        }
    }
};

// An empty system passes the check with info = 0 and leaves b alone. The numbers 2, 3, 5 and 8 are
// the places of n, nrhs, lda and ldb in the exported list.
template <class K, class V>
void solve_piece(const char* routine, Piece piece, Columns<const V> a, const int* ipiv, Columns<V> b, int* info) {
    // A stride of at least 1 is required even if n is 0.
    const int least = std::max(1, a.rows);
    if (check_arguments(routine, {{2, a.rows >= 0}, {3, b.cols >= 0}, {5, a.stride >= least}, {8, b.stride >= least}},
                        info) &&
        a.rows > 0 && b.cols > 0)
        SymmetricFactor<K>{a, ipiv}.solve(piece, b);
}

}  // namespace

// With a stride of 1, column j begins at entry j, so for n = 1 the entries of a single vector are
// exchanged, and lda is not read.
#define INTERCHANGE_ENTRY(name, V, stride, direction)                                                      \
    void name(const int* n, const int* m, Given<V>* a, [[maybe_unused]] const int* lda, const int* ipiv) { \
        interchange<V>({typed(a), *n, *m, stride}, ipiv, Direction::direction);                            \
    }
INTERCHANGE_ENTRY(lusp_veldris_, double, *lda, forward)
INTERCHANGE_ENTRY(lusp_32_veldris_, float, *lda, forward)
INTERCHANGE_ENTRY(c_lusp_veldris_, Complex, *lda, forward)
INTERCHANGE_ENTRY(luspym_veldris_, double, *lda, forward)
INTERCHANGE_ENTRY(luspym_32_veldris_, float, *lda, forward)
INTERCHANGE_ENTRY(c_luspym_veldris_, Complex, *lda, forward)
INTERCHANGE_ENTRY(lusp_inverse_veldris_, double, *lda, backward)
INTERCHANGE_ENTRY(c_lusp_inverse_veldris_, Complex, *lda, backward)
INTERCHANGE_ENTRY(luspxmt_veldris_, double, 1, forward)
INTERCHANGE_ENTRY(luspxmt_32_veldris_, float, 1, forward)
INTERCHANGE_ENTRY(c_luspxmt_veldris_, Complex, 1, forward)
INTERCHANGE_ENTRY(luspxm_veldris_, double, 1, backward)
INTERCHANGE_ENTRY(luspxm_32_veldris_, float, 1, backward)
INTERCHANGE_ENTRY(c_luspxm_veldris_, Complex, 1, backward)

#define SOLVE_ENTRY(name, K, routine, piece)                                                                          \
    void name(const char*, const int* n, const int* nrhs, const Given<K::factor>* a, const int* lda, const int* ipiv, \
              Given<K::factor>* b, const int* ldb, int* info) {                                                       \
        solve_piece<K, K::factor>(routine, Piece::piece, {typed(a), *n, *n, *lda}, ipiv, {typed(b), *n, *nrhs, *ldb}, \
                                  info);                                                                              \
    }
SOLVE_ENTRY(dsytrs_bklfw_noscal_veldris_, RealKind, "DSYTRS", lower)
SOLVE_ENTRY(ssytrs_bklfw_noscal_veldris_, SingleKind, "SSYTRS", lower)
SOLVE_ENTRY(zsytrs_bklfw_noscal_veldris_, ComplexKind, "ZSYTRS", lower)
SOLVE_ENTRY(zhetrs_bklfw_noscal_veldris_, HermitianKind, "ZHETRS", lower)
SOLVE_ENTRY(dsytrs_bkl_scal_veldris_, RealKind, "DSYTRS", diagonal)
SOLVE_ENTRY(ssytrs_bkl_scal_veldris_, SingleKind, "SSYTRS", diagonal)
SOLVE_ENTRY(zsytrs_bkl_scal_veldris_, ComplexKind, "ZSYTRS", diagonal)
SOLVE_ENTRY(zhetrs_bkl_scal_veldris_, HermitianKind, "ZHETRS", diagonal)
SOLVE_ENTRY(dsytrs_bklfw_veldris_, RealKind, "DSYTRS", lower_and_diagonal)
SOLVE_ENTRY(ssytrs_bklfw_veldris_, SingleKind, "SSYTRS", lower_and_diagonal)
SOLVE_ENTRY(zsytrs_bklfw_veldris_, ComplexKind, "ZSYTRS", lower_and_diagonal)
SOLVE_ENTRY(zhetrs_bklfw_veldris_, HermitianKind, "ZHETRS", lower_and_diagonal)
SOLVE_ENTRY(dsytrs_bklbw_veldris_, RealKind, "DSYTRS", upper)
SOLVE_ENTRY(ssytrs_bklbw_veldris_, SingleKind, "SSYTRS", upper)
SOLVE_ENTRY(zsytrs_bklbw_veldris_, ComplexKind, "ZSYTRS", upper)
SOLVE_ENTRY(zhetrs_bklbw_veldris_, HermitianKind, "ZHETRS", upper)
