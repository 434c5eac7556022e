#include "factor/diagonal_shift.hpp"

namespace veldris::numeric {
namespace {

constexpr double tolerance = 1000;   // growth by so much more than a replacement or a shift explains is a runaway
constexpr int rounds_of_votes = 16;  // each is a pass over the matrix; one is enough unless variables have zeros too
constexpr double safe_spread = 1e5;  // of the pivots: the smallest is a hundred rounding errors of the largest

// A larger shift slows the refinement down, a smaller one drowns in the rounding errors that it causes. If entries of
// both signs are shifted, the errors from one side meet the shift of the other: its square must reach the precision.
// The same holds after a doubt, which comes of small entries that are above the lesser shift.
struct Shifts {
    double of_one_sign, of_both_signs;
};

Shifts shifts_for(const Factor& factor) {
    const double unit = perturbation_unit(factor);
    return factor.kind == ValueKind::single ? Shifts{3e-5, 3e-4} : Shifts{unit / tolerance, unit};
}

template <class Number>
int sign_of(Number v) {
    return (v > 0) - (v < 0);
}

}  // namespace

double DiagonalShift::growth_limit(const Factor& factor) {
    const double unit = perturbation_unit(factor);
    if (!has_diagonal(factor.rule) || unit == 0) return INFINITY;
    if (factor.kind == ValueKind::single) return 1e6;  // leaves one digit
    return factor.kind == ValueKind::real ? tolerance / unit : INFINITY;
}

bool DiagonalShift::is_doubtful(const Analysis& analysis, const Matrix& matrix, double largest, const Factor& factor) {
    if (factor.kind != ValueKind::single || std::isinf(growth_limit(factor)) || analysis.schur > 0) return false;
    if (factor.total.perturbed > 0 || factor.total.largest <= safe_spread * factor.total.smallest) return false;
    const double least = shifts_for(factor).of_one_sign * largest;
    for (int i = 0; i < analysis.n; ++i)
        if (const int k = diagonal_entry(matrix.pattern, i); k >= 0 && std::abs(matrix.values_as<double>()[k]) < least)
            return true;
    return false;
}

// A zero keeps the sign 0 if its neighbours are divided, or if no sign reaches it.
void DiagonalShift::choose_signs(const Matrix& matrix) {
    const Pattern pattern = matrix.pattern;
    const double* values = matrix.values_as<double>();
    signs_.resize(pattern.n);
    for (int i = 0; i < pattern.n; ++i) {
        const int k = diagonal_entry(pattern, i);
        signs_[i] = k < 0 ? 0 : sign_of(values[k]);
    }
    for (int round = 0, open = pattern.n; round < rounds_of_votes; ++round) {
        const int before = std::exchange(open, int(std::ranges::count(signs_, 0)));
        if (open == 0 || open == before) return;
        votes_.assign(pattern.n, 0);
        for (int i = 0; i < pattern.n; ++i)
            for (int k = pattern.begin(i); k < pattern.end(i); ++k)
                if (const int j = pattern.column(k); values[k] != 0) {
                    votes_[i] -= signs_[j];
                    votes_[j] -= signs_[i];
                }
        for (int i = 0; i < pattern.n; ++i) signs_[i] = signs_[i] != 0 ? signs_[i] : sign_of(votes_[i]);
    }
}

int DiagonalShift::make(const Analysis& analysis, const Matrix& matrix, const Factor& factor, Thresholds& thresholds,
                        bool after_doubt) {
    choose_signs(matrix);
    values_.assign(matrix.values_as<double>(), matrix.values_as<double>() + analysis.entries);
    entries_.assign(analysis.n, 0);
    const auto each_entry_below = [&](double shift, auto use) {
        for (int i = 0; i < analysis.n; ++i) {
            const int k = diagonal_entry(matrix.pattern, i);
            if (k < 0 || signs_[i] == 0 || analysis.invp[i] >= analysis.n - analysis.schur) continue;
            const double least = shift * thresholds.scale_of(i);
            if (std::abs(values_[k]) < least) use(i, k, signs_[i] * least);
        }
    };
    const Shifts shifts = shifts_for(factor);
    bool positive = false, negative = false;
    each_entry_below(shifts.of_one_sign, [&](int i, int, double) { (signs_[i] > 0 ? positive : negative) = true; });
    const double shift = after_doubt || (positive && negative) ? shifts.of_both_signs : shifts.of_one_sign;
    int count = 0;
    each_entry_below(shift, [&](int i, int k, double entry) { values_[k] = entries_[i] = entry, ++count; });
    limit_ = tolerance / shift;
    return count;
}

}  // namespace veldris::numeric
