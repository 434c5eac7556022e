// Checks of a sparse matrix, and comparisons of two. A check reads the first nnz entries only, whatever the row starts
// say, and goes on after a fault so that the log names them all.
#include "ZEPH/corelib/matrices/smat_utils.hpp"

namespace veldris::zeph {
namespace {

constexpr const Source& here = smat_source;

// A view of the smat itself would refuse indices that count from 1, where a check tells what is wrong.
CsrArrays arrays(const smat& a) { return {a.m, a.n, a.nnz, a.sym, a.is_complex, a.ia, a.ja, a.a}; }
Csr<NoValue> stored_pattern(const smat& a) { return pattern(arrays(a)); }

ColumnFindings inspect(const smat& a) { return inspect_columns(stored_pattern(a), a.nnz); }

// f(i, j, value) for the entries that both the row starts and nnz admit.
template <class F>
void for_each_admitted(const smat& matrix, F f) {
    if (!matrix.a) return;
    visit(arrays(matrix), [&](auto a) {
        for (Index i = 0; i < a.rows; ++i)
            for (Index k = a.starts[i]; k < std::min(a.starts[i + 1], matrix.nnz); ++k) f(i, a.columns[k], a.values[k]);
    });
}

bool check_starts(const smat& a) {
    if (a.ia[0] != 0) log_error("ia[0] != 0");
    const Finding flat = rows_without_entries(stored_pattern(a));
    if (flat) {
        log_warning("ia[%d] (%d) <= ia[%d] (%d)", flat.row + 1, a.ia[flat.row + 1], flat.row, a.ia[flat.row]);
        log_warning("Matrix has %d non-increasing rows.", flat.count);
    }
    if (a.ia[a.m] != a.nnz) log_error("Matrix nnz not consistent!");
    return a.ia[0] == 0 && !flat && a.ia[a.m] == a.nnz;
}

bool check_columns(const smat& a, const ColumnFindings& found) {
    return report_columns(stored_pattern(a), found, [](Csr<NoValue> entries, Index i, Index k) {
        log_error("ja[%d] (%d) >= ja[%d] (%d) in row %d", k, entries.columns[k], k + 1, entries.columns[k + 1], i);
    });
}

bool check_diagonal(const smat& a, const Finding& missing) {
    Finding zero;
    for_each_admitted(a, [&](Index i, Index j, auto value) {
        if (i == j && value == 0.0) zero.note(i);
    });
    if (missing) log_error("Matrix has %d missing diagonal elements (first: %d).", missing.count, missing.row);
    if (zero) log_warning("Matrix has %d zero diagonal elements (first: %d).", zero.count, zero.row);
    return !missing;
}

// What both consistency checks begin with.
bool check_pattern(const smat& a, const ColumnFindings& found) {
    here.debug("Dimension: %d\n", a.n);
    here.debug("Nonzeros: %d\n", a.nnz);
    const bool starts_are_sound = check_starts(a);
    return check_columns(a, found) && starts_are_sound;
}

// compare(a, b) for two matrices of one shape, brought into one kind of storage.
template <class Compare>
bool compare_alike(const smat& a, const smat& b, Compare compare) {
    if (a.m != b.m || a.n != b.n) return false;
    return a.sym && b.sym ? compare(a, b) : compare(*BothTriangles(a), *BothTriangles(b));
}

}  // namespace

bool report_columns(Csr<NoValue> a, const ColumnFindings& found, void (*log_disorder)(Csr<NoValue>, Index, Index)) {
    const Finding &disorder = found.disorder, &outside = found.out_of_range;
    const bool disorder_first = !outside || disorder.position <= outside.position;
    if (disorder && disorder_first) log_disorder(a, disorder.row, disorder.position);
    if (outside) log_error("ja[%d] out of bounds: %d (>= %d)", outside.position, a.columns[outside.position], a.cols);
    if (disorder && !disorder_first) log_disorder(a, disorder.row, disorder.position);
    if (outside) log_error("Matrix has %d out-of-bounds elements.", outside.count);
    if (disorder) log_error("Matrix has %d elements in wrong order.", disorder.count);
    return found.columns_are_sound();
}

bool report_lower_part(Csr<NoValue> a, const ColumnFindings& found) {
    const Finding& below = found.below_diagonal;
    if (!a.symmetric || !below) return true;
    log_error("Symmetric matrix has element (%d, %d) in lower part.", below.row, a.columns[below.position]);
    log_error("Symmetric matrix has %d elements in lower part.", below.count);
    return false;
}

bool is_consistent(const smat& a) {
    here.debug("Checking consistency of matrix...\n");
    const ColumnFindings found = inspect(a);
    bool sound = check_pattern(a, found);
    if (a.sym) {
        sound &= report_lower_part(stored_pattern(a), found);
        sound &= check_diagonal(a, found.missing_diagonal);
    }
    return sound;
}

bool is_mps_consistent(const smat& a) {
    here.debug("Checking MPS consistency of matrix...\n");
    bool sound = check_pattern(a, inspect(a));
    for_each_admitted(a, [&](Index i, Index j, auto value) {
        const double size = modulus(value);
        if (size <= 1.001 && (i != j || size >= 0.998)) return;
        log_statistics("MPS consistency failed for index (%d, %d, %e) of matrix...", i, j,
                       a.is_complex ? size : std::real(value));
        sound = false;
    });
    return sound;
}

bool equal(const smat& first, const smat& second, double tolerance) {
    const auto values_agree = [&](auto a, auto b) {
        bool same = true;
        for_each_in_union(a, b, [&](Index, Index, Index k, Index l) {
            same = same && agree<Complex>(a.value_or_zero(k), b.value_or_zero(l), tolerance);
        });
        return same;
    };
    return compare_alike(first, second, [&](const smat& x, const smat& y) {
        return visit(x, [&](auto a) { return visit(y, [&](auto b) { return values_agree(a, b); }); });
    });
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

int smat_check_ia(const smat* A) { return check_starts(*A); }
int smat_check_ja(const smat* A) { return check_columns(*A, inspect(*A)); }
int smat_check_diagonal(const smat* A) { return check_diagonal(*A, inspect(*A).missing_diagonal); }
int smat_check_structural_symmetry(const smat* A) { return report_lower_part(stored_pattern(*A), inspect(*A)); }
int smat_is_consistent(const smat* A) { return is_consistent(*A); }

int smat_is_mps_consistent(const smat* A) { return is_mps_consistent(*A); }

int smat_equal(const smat* A, const smat* B) { return equal(*A, *B, 1e-32); }

int smat_equal_structure(const smat* A, const smat* B) {
    smat first = *A, second = *B;
    first.a = second.a = nullptr;  // the values are not needed, and after a change of the pattern may be too few
    return compare_alike(first, second, [](const smat& a, const smat& b) {
        return std::equal(a.ia, a.ia + a.m + 1, b.ia) && std::equal(a.ja, a.ja + a.ia[a.m], b.ja);
    });
}
