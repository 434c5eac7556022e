// Checks and statistics of a caller's matrix and right-hand sides, apart from any handle.
#include "entry/index_checks.hpp"

#include <limits>
#include <mutex>
#include <span>
#include <utility>

#include "common/memory.hpp"
#include "common/process_lock.hpp"
#include "common/scalar.hpp"
#include "common/simd.hpp"
#include "common/threads.hpp"
#include "entry/call.hpp"
#include "entry/entry.hpp"
#include "entry/print.hpp"

// Holds the text of the latest complaint, cut to fit. A check that finds nothing leaves the old
// text, so it means something only after a nonzero code.
char GLOBALerrmsg[1024];

namespace veldris {
namespace {

// clang-format off
constexpr Complaint not_real          { 10, "Given matrix type is not real: %d"};
constexpr Complaint not_complex       { 10, "Given matrix type is not complex: %d"};
constexpr Complaint no_rows           { 10, "Invalid dimension argument: %d (required: >1)"};
constexpr Complaint empty_vector      { 10, "Invalid dimension: %d (must be >=1)"};
constexpr Complaint start_below_one   {100, "CSR pointer array entry not ge 1;first error at row index %d"};
constexpr Complaint start_decreases   {100, "CSR pointer array not monotonic; first error at row index %d"};
constexpr Complaint column_outside    {101, "CSR column index out-of-bounds; first error at position %d (index: %d)"};
constexpr Complaint columns_unsorted  {200, "Column indices in row %d not strictly increasing"};
constexpr Complaint diagonal_missing  {201, "Missing diagonal element; first error in row %d"};
constexpr Complaint below_diagonal    {202, "Matrix is not given in upper triangular form. First offending row: %d"};
constexpr Complaint matrix_has_nan    {300, "Matrix contains NaN elements; first Nan at index %d "};
constexpr Complaint matrix_has_inf    {301, "Matrix contains inf elements; first inf at index %d "};
constexpr Complaint vector_has_nan    {300, "RHS contains NaN elements; first inf in RHS %d at index %d "};
constexpr Complaint vector_has_inf    {301, "RHS contains inf elements; first inf in RHS %d at index %d "};
// clang-format on

constexpr int rows_per_piece = 16384;

// An index out of bounds ends the row at once. The other faults need the whole row and are tested
// in order of their codes, so a row yields its gravest one.
Complaint check_row(int mtype, const Pattern& pattern, int row) {
    const int begin = pattern.begin(row), end = pattern.end(row);
    bool sorted = true, has_diagonal = false;
    // Columns count from 1, so a previous of 0 lets any valid first entry pass. The comparison is
    // strict: a duplicate such as 2, 2 counts as unsorted.
    for (int k = begin, previous = 0; k < end; ++k) {
        const int column = pattern.ja[k];
        if (column < 1 || column > pattern.n) return column_outside.with(k + 1, column);
        sorted &= column > previous;
        has_diagonal |= column == row + 1;
        previous = column;
    }
    if (!sorted) return columns_unsorted.with(row + 1);
    // Unsymmetric types need no diagonal entry. An unknown type is let through too; here just the
    // order and bounds of its columns are judged.
    if (!is_matrix_type(mtype) || is_unsymmetric(MatrixType(mtype))) return {};
    if (!has_diagonal) return diagonal_missing.with(row + 1);
    // The row is sorted by now, so its first entry is the leftmost, and it is not empty, since the
    // diagonal was found. If the third row has columns 2 and 3, its first is 1 counted from 0,
    // less than 2, and row 3 is reported.
    if (stores_triangle(MatrixType(mtype)) && pattern.column(begin) < row) return below_diagonal.with(row + 1);
    return {};
}

// Among equal faults the first counts, but of unsorted rows the last.
void keep_graver(Complaint& kept, const Complaint& found) {
    // A smaller code is graver, then a smaller place. Negating the row turns this round for
    // unsorted rows: rows 4 and 9 rank as (200, -4) and (200, -9), so 9 is kept. A diagonal
    // lacking in row 2 has code 201 and loses to both.
    const auto rank = [](const Complaint& c) {
        return std::pair(c.code, c.code == columns_unsorted.code ? -c.first : c.first);
    };
    if (found && (!kept || rank(found) < rank(kept))) kept = found;
}

// The sum of their squares, each scrambled by its place first.
uint64_t fingerprint_of(const int32_t* indices, int64_t count, uint32_t scrambler, int threads) {
    constexpr int64_t piece = 1 << 18;
    std::atomic<uint64_t> total{0};
    for_each_piece(threads, count, piece, [&](int64_t begin, int64_t end) {
        total += with_widest_vectors([=](auto) {
            uint64_t sum = 0;
            // Starts the key where a single pass would have it on reaching this piece, so the
            // entry at place i always gets (i + 1) * scrambler modulo 2^32. The sum therefore does
            // not depend on the pieces or threads.
            uint32_t key = uint32_t(begin) * scrambler;
            for (int32_t index : std::span(indices + begin, indices + end)) {
                // The key changes with the place, so that swapping two indices changes their
                // scrambled values; a plain sum of squares would not notice.
                key += scrambler;
                const uint32_t scrambled = uint32_t(index) ^ key;
                // Widened before multiplying, or the upper half of the square would be lost.
                sum += uint64_t(scrambled) * scrambled;
            }
            return sum;
        });
    });
    return total;
}

// Real or complex values, seen as doubles.
struct Values {
    // count is in values, not doubles: the array holds count * width doubles, with width 1 for
    // real and 2 for complex values.
    const double* parts;
    int64_t count;
    int width;

    Values(const void* values, int64_t length, int doubles_per_value)
        : parts(static_cast<const double*>(values)), count(length), width(doubles_per_value) {}

    // The first value with such a part, or -1.
    template <class Test>
    int64_t find(Test test) const {
        // Dividing by the width turns the place of a double into that of its value: double 5 of a
        // complex array lies in value 2. If nothing is found the quotient is count, which becomes
        // -1.
        const int64_t at = (std::find_if(parts, parts + count * width, test) - parts) / width;
        return at < count ? at : -1;
    }
    int64_t first_nan() const {
        return find([](double v) { return std::isnan(v); });
    }
    int64_t first_infinity() const {
        return find([](double v) { return std::isinf(v); });
    }

    // The least and the largest size, which for a complex value is that of its larger part.
    std::pair<double, double> range() const {
        double least = std::numeric_limits<double>::infinity(), largest = 0;
        // For a real value v[0] and v[width - 1] are the same double. For 3 + 4i the size is 4,
        // not the modulus 5. Without values the result is infinity and 0.
        for (const double* v = parts; v < parts + count * width; v += width) {
            const double size = std::max(std::abs(v[0]), std::abs(v[width - 1]));
            least = std::min(least, size);
            largest = std::max(largest, size);
        }
        return {least, largest};
    }
};

int remember(const Complaint& complaint) {
    // Success returns before the lock and does not clear the stored text.
    if (!complaint) return 0;
    // The message array is shared by all callers; without the lock two failing checks could mix
    // their texts.
    const ProcessLock<Complaint> lock;
    std::snprintf(GLOBALerrmsg, sizeof GLOBALerrmsg, "%s", complaint.text().data());
    return complaint.code;
}

int complain(const char* prefix, const Complaint& complaint) {
    if (complaint) print_line(stderr, "%s%s", prefix, complaint.text().data());
    return remember(complaint);
}

int check_matrix(int width, int mtype, const Pattern& pattern, const void* a) {
    // For real matrices, faults in the pattern or the values print without the prefix, while a
    // wrong type or a null array prints it for both kinds.
    const char *prefix = "[VELDRIS]: CHK ", *prefix_if_complex = width == 2 ? prefix : "";
    // The type must be known before it is cast and asked whether it is real. The complaint follows
    // from the width alone, so an unknown type passed to the _z entry is reported as not complex.
    if (!is_matrix_type(mtype) || is_real(MatrixType(mtype)) != (width == 1))
        return complain(prefix, (width == 1 ? not_real : not_complex).with(mtype));
    // Comes before the values are read, because their number is taken from the row starts, which
    // may be nonsense until checked.
    if (const Complaint fault = check_pattern(mtype, pattern)) return complain(prefix_if_complex, fault);
    if (!a) return complain(prefix, null_argument);
    const Values values(a, pattern.entries(), width);
    // The whole array is searched for NaN before infinity, so a NaN is reported even where an
    // infinity stands earlier. Places are reported from 1.
    if (const int k = int(values.first_nan()); k >= 0) return complain(prefix_if_complex, matrix_has_nan.with(k + 1));
    if (const int k = int(values.first_infinity()); k >= 0)
        return complain(prefix_if_complex, matrix_has_inf.with(k + 1));
    return 0;
}

int check_vectors(int width, int n, int columns, const void* b) {
    // No right-hand sides means no fault, and this is decided before n is looked at.
    if (columns < 1 || !b) return 0;
    const char* prefix = width == 1 ? "[VELDRIS]: CHK: " : "[VELDRIS]: CHK ";
    if (n < 1) return complain(prefix, empty_vector.with(n));
    const Values values(b, int64_t(n) * columns, width);
    // Splits a place in the column-by-column array into a right-hand side and a row, both from 1:
    // with n = 4, place 6 is index 3 of right-hand side 2.
    const auto at = [n](const Complaint& fault, int64_t k) { return fault.with(int(k / n) + 1, int(k % n) + 1); };
    if (const int64_t k = values.first_nan(); k >= 0) return complain(prefix, at(vector_has_nan, k));
    if (const int64_t k = values.first_infinity(); k >= 0) return complain(prefix, at(vector_has_inf, k));
    return 0;
}

const char* long_name(MatrixType type) {
    switch (type) {
        case MatrixType::hermitian_indefinite: return "complex Hermitian";
        case MatrixType::real_indefinite: return "real symmetric";
        case MatrixType::real_structurally_symmetric: return "real structurally symmetric";
        case MatrixType::real_definite: return "real symmetric positive definite";
        case MatrixType::complex_structurally_symmetric: return "complex structurally symmetric";
        case MatrixType::hermitian_definite: return "complex Hermitian positive definite";
        case MatrixType::complex_symmetric: return "complex symmetric";
        case MatrixType::real_unsymmetric: return "general real";
        default: return "general complex";
    }
}

// The largest size is passed before the least, though the line prints them the other way round.
// With no entries the range is left out, as it would read infinity and 0.
void print_matrix(int mtype, int n, int entries, double largest, double least) {
    print_line(stdout, "[VELDRIS]: Matrix type      : %s", long_name(MatrixType(mtype)));
    print_line(stdout, "[VELDRIS]: Matrix dimension : %d", n);
    print_line(stdout, "[VELDRIS]: Matrix non-zeros : %d", entries);
    if (entries > 0) print_line(stdout, "[VELDRIS]: Abs. coeff. range: min %8.2e  max %8.2e", least, largest);
}

int print_statistics(int width, int mtype, const Pattern& pattern, const void* a, int columns, const void* b) {
    // Nothing is printed on stdout unless both checks pass; the ranges below rely on them for
    // valid row starts and arrays that are not null.
    if (const int code = check_matrix(width, mtype, pattern, a)) return code;
    if (const int code = check_vectors(width, pattern.n, columns, b)) return code;
    const auto range = Values(a, pattern.entries(), width).range();
    print_matrix(mtype, pattern.n, pattern.entries(), range.second, range.first);
    // A null b prints no lines for right-hand sides, whatever their number, in keeping with
    // check_vectors.
    for (int k = 0; b && k < columns; ++k) {
        const double* column = static_cast<const double*>(b) + int64_t(k) * pattern.n * width;
        const auto [least, largest] = Values(column, pattern.n, width).range();
        print_line(stdout, "[VELDRIS]: RHS no. %d:  min %8.2e  max %8.2e", k + 1, least, largest);
    }
    return 0;
}

}  // namespace

Complaint check_row_starts(const Pattern& pattern) {
    // Reads n + 1 starts, so the caller must already have ruled out a null ia and an n below 1.
    const std::span starts(pattern.ia, size_t(pattern.n) + 1);
    const auto row_of = [&](auto place) { return int(place - starts.begin()) + 1; };
    if (const auto low = std::ranges::find_if(starts, [](int start) { return start < 1; }); low != starts.end())
        return start_below_one.with(row_of(low));
    // Equal neighbours pass, since a row may be empty here. The place reported is that of the
    // smaller start: 1, 3, 2 gives 3.
    if (const auto fall = std::ranges::is_sorted_until(starts); fall != starts.end())
        return start_decreases.with(row_of(fall));
    return {};
}

Complaint check_pattern(int mtype, const Pattern& pattern, int threads) {
    if (!pattern.ia || !pattern.ja) return null_argument;
    if (pattern.n < 1) return no_rows.with(pattern.n);
    // The rows are visited only once their starts are in order, since those starts say where ja is
    // read.
    if (const Complaint fault = check_row_starts(pattern)) return fault;
    Complaint gravest;
    std::mutex lock;
    for_each_piece(threads, pattern.n, rows_per_piece, [&](int64_t begin, int64_t end) {
        Complaint found;
        for (int row = int(begin); row < end; ++row) keep_graver(found, check_row(mtype, pattern, row));
        // Each piece gathers its own complaint without the lock and merges it once. As keep_graver
        // goes by rank, the outcome does not depend on which piece finishes first.
        const std::lock_guard guard(lock);
        keep_graver(gravest, found);
    });
    return gravest;
}

// Two multipliers keep row starts and columns from being scrambled alike. The closing row start is
// not hashed itself; it counts through the number of columns taken.
uint64_t fingerprint(const Pattern& pattern, int threads) {
    return fingerprint_of(pattern.ia, pattern.n, 0x85ebca6b, threads) +
           fingerprint_of(pattern.ja, pattern.entries(), 0x9e3779b1, threads);
}

// The place, from 1, of the first index out of range or seen before, or 0 if the n indices form a
// permutation. For 2, 3, 2 it is 3. The range is tested first, as the index is then used as a
// subscript into seen.
int first_clash(const int* indices, int n) {
    Array<char> seen(n);
    for (int k = 0; k < n; ++k)
        if (indices[k] < 1 || indices[k] > n || std::exchange(seen[indices[k] - 1], true)) return k + 1;
    return 0;
}

}  // namespace veldris

using namespace veldris;

// Stores the complaint for GLOBALerrmsg without printing it, unlike the veldris_chkmatrix entries.
int check_structural(int mtype, int n, const int* ia, const int* ja) {
    return remember(check_pattern(mtype, {n, ia, ja}));
}

void print_matrix_stats(int mtype, int n, int entries, double largest, double least) {
    print_matrix(mtype, n, entries, largest, least);
}

static void give(int* error, int code) {
    if (error) *error = code;
}

// The width, in doubles per value, is all that tells the two kinds apart inside the checks. These
// bodies take scalars by value; the entries by reference in exports.cpp read theirs and call them.
#define CHECK_BODIES(kind, width)                                                                                 \
    void veldris_chkmatrix##kind##CC(int mtype, int n, const void* a, const int* ia, const int* ja, int* error) { \
        give(error, check_matrix(width, mtype, {n, ia, ja}, a));                                                  \
    }                                                                                                             \
    void veldris_chkvec##kind##CC(int n, int columns, const void* b, int* error) {                                \
        give(error, check_vectors(width, n, columns, b));                                                         \
    }                                                                                                             \
    void veldris_printstats##kind##CC(int mtype, int n, const void* a, const int* ia, const int* ja, int columns, \
                                      const void* b, int* error) {                                                \
        give(error, print_statistics(width, mtype, {n, ia, ja}, a, columns, b));                                  \
    }
CHECK_BODIES(, 1)
CHECK_BODIES(_z, 2)
