#include "entry/upper_to_full.hpp"

#include <climits>
#include <cstring>

#include "common/export.hpp"
#include "common/failure.hpp"
#include "common/stop.hpp"
#include "common/value_kind.hpp"
#include "entry/index_checks.hpp"
#include "entry/print.hpp"

namespace veldris {
namespace {

int64_t full_entries(const Pattern& pattern) { return 2 * int64_t(pattern.entries()) - pattern.n; }

}  // namespace

UpperToFull::UpperToFull(const Pattern& pattern) : below_(pattern.n) {
    if (full_entries(pattern) >= INT_MAX) throw count_overflow;
    for (int i = 0; i < pattern.n; ++i)
        for (int k = pattern.begin(i) + 1; k < pattern.end(i); ++k) ++below_[pattern.column(k)];
}

void UpperToFull::expand(MatrixType type, int* ia, int* ja, void* a) {
    if (is_real(type)) return expand_values<RealKind>(ia, ja, static_cast<double*>(a));
    if (is_hermitian(type)) return expand_values<HermitianKind>(ia, ja, static_cast<Complex*>(a));
    expand_values<ComplexKind>(ia, ja, static_cast<Complex*>(a));
}

template <class K>
void UpperToFull::expand_values(int* ia, int* ja, typename K::input* a) {
    const int n = int(below_.size());
    const Pattern pattern{n, ia, ja};

    // From the last row to the first, each moves to the end of its new place.
    for (int i = n - 1, end = int(full_entries(pattern)); i >= 0; --i) {
        const int from = pattern.begin(i), length = pattern.end(i) - from;
        std::memmove(ja + end - length, ja + from, length * sizeof *ja);
        std::memmove(a + end - length, a + from, length * sizeof *a);
        ia[i + 1] = end + 1;
        end -= length + below_[i];
        below_[i] = end;
    }
    // When its turn comes, a row is filled up to its diagonal.
    for (int i = 0; i < n; ++i)
        for (int k = below_[i] + 1; k < pattern.end(i); ++k) {
            const int mirrored = below_[pattern.column(k)]++;
            ja[mirrored] = i + 1;
            a[mirrored] = K::mirror(a[k]);
        }
}

VELDRIS_EXPORT void symcsr_to_fullcsr_(const int* n, int* ia, int* ja, void* a, const int* mtype) {
    const MatrixType type = MatrixType(*mtype);
    const Pattern pattern{*n, ia, ja};
    if (type != MatrixType::real_indefinite && type != MatrixType::complex_symmetric)
        return print_line(stdout, "Trying to free NULL matrix.");
    if (const Complaint fault = a ? check_pattern(*mtype, pattern) : null_argument)
        return print_line(stderr, "%s", fault.text().data());
    if (full_entries(pattern) < INT_MAX) unless_out_of_memory([&] { UpperToFull(pattern).expand(type, ia, ja, a); });
}

}  // namespace veldris
