/*
 * Writes the matrix, its leading block and the solution of a call to text files, each kind
 * switched on by an environment variable of its own. The constructor of Dumps scans the
 * environment once, and without a matching variable the writers return at once. Each writer tests
 * its arguments before it opens a DumpFile, which names the file and prints integers and values
 * one to a line or as coordinate entries. How much of a vector is written depends on the partial
 * solve: the length comes from the marks in perm or from the analysis in the handle.
 */
#include "entry/dump.hpp"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "common/files.hpp"
#include "entry/diag.hpp"
#include "entry/index_checks.hpp"
#include "entry/solver.hpp"

namespace veldris {
namespace {

// One kind of file, with the variable that asks for it. The counter is shared by the whole process
// and atomic, so that calls in parallel draw different numbers.
struct DumpKind {
    const char *variable, *prefix, *extension;
    std::atomic<int> files{0};
};

DumpKind compressed_rows{"VELDRIS_WRITE_MAT", "mat-veldris", "iajaa"};
DumpKind coordinates{"VELDRIS_WRITE_MTX", "mat-veldris", "mtx"};
DumpKind leading_block{"VELDRIS_WRITE_MAT_SCHUR", "mat-veldris-schur", "iajaa"};
DumpKind solution{"VELDRIS_WRITE_SOL", "sol-veldris", "iajaa"};

std::array<char, 128> next_name(DumpKind& kind, const Call& call) {
    const char* prefix = std::getenv("VELDRIS_WRITE_PREFIX");
    std::array<char, 128> name;
    // Numbers start at 0, so the fifth matrix file, written in phase 13, is
    // mat-veldris_004-phase-13.iajaa. A prefix is cut after 31 characters.
    std::snprintf(name.data(), name.size(), "%.31s_%03d-phase-%02d.%s", prefix ? prefix : kind.prefix, kind.files++,
                  call.phase, kind.extension);
    return name;
}

class DumpFile {
public:
    DumpFile(DumpKind& kind, const Call& call)
        : file_(next_name(kind, call).data(), "w"), width_(call.doubles_per_value()) {}

    explicit operator bool() const { return file_; }

    void integer(int value) const { std::fprintf(file_, "%d\n", value); }
    void integers(const int* values, int64_t count) const {
        for (int64_t k = 0; k < count; ++k) integer(values[k]);
    }
    void value(const void* values, int k, const char* complex_end = "\n") const {
        // Widened before the multiplication: the index of a complex value is doubled and could
        // overflow an int.
        const double* v = static_cast<const double*>(values) + int64_t(k) * width_;
        if (width_ == 1) return number(v[0], "\n");
        number(v[0], " ");
        number(v[1], complex_end);
    }
    void vector(const void* values, int length) const {
        for (int k = 0; k < length; ++k) value(values, k, " \n");
    }
    // Without values, the place alone.
    void entry(int row, int column, const void* values, int k) const {
        // With values the line is left open, and value() ends it.
        std::fprintf(file_, values ? "%d %d " : "%d %d\n", row, column);
        if (values) value(values, k);
    }

private:
    // As "%32.24e", but with a decimal point whatever the host's locale.
    void number(double value, const char* end) const {
        // std::to_chars writes no terminating zero, so the array starts as zeros and its last byte
        // is withheld. The longest number takes 32 characters: sign, digit, point, 24 decimals and
        // an exponent such as e-308.
        char text[40] = {};
        std::to_chars(text, text + sizeof text - 1, value, std::chars_format::scientific, 24);
        std::fprintf(file_, "%32s%s", text, end);
    }

    const TextFile file_;
    const int width_;
};

bool has_values(const Call& call) { return std::abs(last_digit(call.phase)) >= factorization_digit; }

// The columns of a partial solve may hold the marked entries only. The marks stand in `perm` until an analysis has
// taken them; it may then return an order there.
int length_by_marks(const Call& call) {
    if (!call.iparam || !call.asks_compact_columns()) return call.n;
    const bool has_marks = call.perm && (call.analyses() || is_diagonal(call));
    // With n = 5 and perm = {0, 1, 1, 0, 1} the length is 5 - 2 = 3. If the marks can no longer be
    // read the length is 0, and no values are written rather than too many read.
    return has_marks ? call.n - int(std::count(call.perm, call.perm + call.n, 0)) : 0;
}

int column_length(const Call& call) {
    const Solver* solver = Solver::of(call.handle);
    // The handle says nothing about a diagonal matrix, nor about any matrix before its analysis;
    // the arguments must do.
    if (!call.iparam || !solver || !solver->structure() || is_diagonal(call)) return length_by_marks(call);
    const Structure& structure = *solver->structure();
    // Unless iparam is in use in this call, the settings kept from the analysis decide.
    const bool as_before = call.iparam[VELDRIS_IPARAM_USE_ENTRIES] != 1;
    const bool compact = as_before ? solver->settings.guarded.partial >= 2 : call.asks_compact_columns();
    if (!compact || structure.analysis.marked < 0) return call.n;
    return structure.marks_fit_schur_block ? structure.analysis.marked : 0;
}

void write_compressed_rows(const Call& call) {
    const bool has_right_side = last_digit(call.phase) == solve_digit;
    // Returns before the file is created, so that none is left without its right-hand side.
    if (has_right_side && (!call.b || call.columns < 1)) return;
    const DumpFile file(compressed_rows, call);
    if (!file) return;
    const int entries = call.pattern().entries();
    file.integer(call.n);
    file.integer(entries);
    file.integers(call.ia, int64_t(call.n) + 1);
    file.integers(call.ja, entries);
    for (int k = 0; k < entries && has_values(call); ++k) file.value(call.a, k);
    // The dump comes before the driver releases the old analysis. In an analysing phase the handle
    // may thus still describe an earlier matrix, and only the marks count.
    if (has_right_side) file.vector(call.b, call.analyses() ? length_by_marks(call) : column_length(call));
}

// Hermitian values are mirrored as they are, not conjugated.
void write_coordinates(const Call& call) {
    const Pattern pattern = call.pattern();
    // The loops below index ja and the values through the row starts, so faulty ones must not get
    // that far.
    if (check_row_starts(pattern)) return;
    const DumpFile file(coordinates, call);
    if (!file) return;
    const void* values = has_values(call) ? call.a : nullptr;
    for (int row = 1; row <= pattern.n; ++row)
        for (int k = pattern.begin(row - 1); k < pattern.end(row - 1); ++k) {
            file.entry(row, call.ja[k], values, k);
            // If only a triangle is stored, the file still gets the full matrix: an entry at (1,
            // 3) is written again as (3, 1), while diagonal entries appear once.
            if (stores_triangle(call.type()) && call.ja[k] != row) file.entry(call.ja[k], row, values, k);
        }
}

}  // namespace

// One pass that mostly looks at first letters: a small solve takes no longer than a few calls of getenv.
Dumps::Dumps() {
    constexpr std::string_view common = "VELDRIS_WRITE_";
    for (char** variable = environ; variable && *variable && !any_; ++variable)
        any_ = **variable == common[0] && std::strncmp(*variable, common.data(), common.size()) == 0;
}

bool Dumps::wanted(const char* variable) const { return any_ && std::getenv(variable); }

void Dumps::write_matrix(const Call& call) const {
    if (!any_ || first_digit(call.phase) == 0) return;
    // Values are demanded only of phases that use them. An implausible size is turned away before
    // the arrays are read to that length.
    if (!call.ia || !call.ja || (has_values(call) && !call.a) || !size_is_credible(call)) return;
    if (wanted(compressed_rows.variable)) write_compressed_rows(call);
    if (wanted(coordinates.variable)) write_coordinates(call);
}

// Cuts out rows and columns 1 to `order`. The binary search needs ascending columns within each
// row: for columns {1, 3, 5} and order 3 it keeps the first two.
void Dumps::write_leading_block(const Call& call, int order) const {
    if (!wanted(leading_block.variable)) return;
    const DumpFile file(leading_block, call);
    if (!file) return;
    const Pattern pattern = call.pattern();
    const auto end_inside = [&](int row) {
        return int(std::upper_bound(call.ja + pattern.begin(row), call.ja + pattern.end(row), order) - call.ja);
    };
    const auto length = [&](int row) { return end_inside(row) - pattern.begin(row); };

    int entries = 0;
    // Counted in a pass of its own, because the total stands ahead of the arrays in the file.
    for (int row = 0; row < order; ++row) entries += length(row);
    file.integer(order);
    file.integer(entries);
    file.integer(1);
    // The row starts are rebuilt for the shortened rows: lengths 2 and 1 give 1, 3, 4, the first
    // of which is written above.
    for (int row = 0, start = 1; row < order; ++row) file.integer(start += length(row));
    for (int row = 0; row < order; ++row) file.integers(call.ja + pattern.begin(row), length(row));
    for (int row = 0; row < order && has_values(call); ++row)
        for (int k = pattern.begin(row), end = end_inside(row); k < end; ++k) file.value(call.a, k);
}

void Dumps::write_solution(const Call& call) const {
    if (!wanted(solution.variable) || !call.solves() || !call.x || call.columns < 1 || !size_is_credible(call)) return;
    if (const DumpFile file(solution, call); file) file.vector(call.x, column_length(call));
}

}  // namespace veldris
