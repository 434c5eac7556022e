#include "factor/diagonal_shift.hpp"

namespace veldris::numeric {
namespace {

constexpr double tolerance = 1000;   // growth by so much more than a replacement or a shift explains is a runaway
constexpr int rounds_of_votes = 16;  // each is a pass over the matrix; one is enough unless variables have zeros too
constexpr double rounding_of_votes = 1e-6;  // complex ones that cancel leave so much at most
constexpr double safe_spread = 1e5;         // of the pivots: the smallest is a hundred rounding errors of the largest

// A larger shift slows the refinement down, a smaller one drowns in the rounding errors that it causes. If entries of
// both signs are shifted, the errors from one side meet the shift of the other: its square must reach the precision.
// The same holds after a doubt, which comes of small entries that are above the lesser shift. A threshold below the
// usual one makes neither error smaller.
struct Shifts {
    double of_one_sign, of_both_signs;
};

Shifts shifts_for(const Factor& factor) {
    const double unit = std::max(perturbation_unit(factor), 1e-8);
    return factor.kind == ValueKind::single ? Shifts{3e-5, 3e-4} : Shifts{unit / tolerance, unit};
}

// It leaves one digit in single precision, three in double.
double bearable_growth(const Factor& factor) { return factor.kind == ValueKind::single ? 1e6 : 1e13; }

// The sign of a real number; in general a number of modulus 1, or 0.
Complex sign_of(Complex v) {
    const double size = modulus(v);
    return size > 0 ? v / size : 0;
}

// Of a Hermitian diagonal only the real part counts.
Complex on_diagonal(const Matrix& matrix, int entry) {
    const Complex value = value_of(matrix, entry);
    return is_hermitian(matrix.type) ? value.real() : value;
}

}  // namespace

bool DiagonalShift::is_allowed(const Factor& factor) {
    return has_diagonal(factor.rule) && perturbation_unit(factor) > 0;
}

Attempt DiagonalShift::first_attempt(const Factor& factor) {
    if (!is_allowed(factor)) return last_attempt(factor);
    return {std::min(tolerance / perturbation_unit(factor), bearable_growth(factor)), false};
}

Attempt DiagonalShift::last_attempt(const Factor& factor) {
    return {has_diagonal(factor.rule) ? bearable_growth(factor) : INFINITY, true};
}

bool DiagonalShift::is_doubtful(const Analysis& analysis, const Matrix& matrix, double largest, const Factor& factor) {
    if (factor.kind != ValueKind::single || !is_allowed(factor)) return false;
    if (factor.total.perturbed > 0 || factor.total.largest <= safe_spread * factor.total.smallest) return false;
    const double least = shifts_for(factor).of_one_sign * largest;
    for (int i = 0; i < analysis.n; ++i)
        if (const int k = diagonal_entry(matrix.pattern, i); k >= 0 && modulus(value_of(matrix, k)) < least)
            return true;
    return false;
}

// A zero takes the sign that eliminating its neighbours gives it: for a neighbour a(j, j) that of -a(i, j) a(j, i) /
// a(j, j). Where they are divided, or no sign reaches it, the zeros take theirs one after the other, by the sizes of
// the entries between them: the two of a strong pair get opposite signs.
void DiagonalShift::choose_signs(const Matrix& matrix) {
    const Pattern pattern = matrix.pattern;
    const bool squares = !is_real(matrix.type) && !is_hermitian(matrix.type);  // else a(i, j) a(j, i) is positive
    signs_.resize(pattern.n);
    for (int i = 0; i < pattern.n; ++i) {
        const int k = diagonal_entry(pattern, i);
        signs_[i] = k < 0 ? 0 : sign_of(on_diagonal(matrix, k));
    }
    for (int round = 0, open = pattern.n; round < rounds_of_votes; ++round) {
        const int before = std::exchange(open, int(std::ranges::count(signs_, Complex(0))));
        if (open == 0) return;
        if (open == before) break;
        votes_.assign(pattern.n, 0);
        for (int i = 0; i < pattern.n; ++i)
            for (int k = pattern.begin(i); k < pattern.end(i); ++k)
                if (const Complex value = value_of(matrix, k); value != 0.) {
                    const int j = pattern.column(k);
                    const Complex product = squares ? sign_of(value) * sign_of(value) : 1;
                    votes_[i] -= product * std::conj(signs_[j]);
                    votes_[j] -= product * std::conj(signs_[i]);
                }
        for (int i = 0; i < pattern.n; ++i)
            if (signs_[i] == 0. && modulus(votes_[i]) > rounding_of_votes) signs_[i] = sign_of(votes_[i]);
    }
    votes_.assign(pattern.n, 0);
    for (int i = 0; i < pattern.n; ++i) {
        if (signs_[i] == 0.) signs_[i] = votes_[i] == 0. ? 1 : sign_of(votes_[i]);
        for (int k = pattern.begin(i); k < pattern.end(i); ++k) {
            const Complex value = value_of(matrix, k), weight = squares ? value * sign_of(value) : modulus(value);
            votes_[pattern.column(k)] -= weight * std::conj(signs_[i]);
        }
    }
}

int DiagonalShift::make(const Analysis& analysis, const Matrix& matrix, const Factor& factor, Thresholds& thresholds,
                        bool after_doubt) {
    choose_signs(matrix);
    const size_t parts = is_real(matrix.type) ? 1 : 2;
    values_.assign(matrix.values_as<double>(), matrix.values_as<double>() + parts * analysis.entries);
    entries_.assign(analysis.n, 0);
    const auto each_entry_below = [&](double shift, auto use) {
        for (int i = 0; i < analysis.n; ++i) {
            const int k = diagonal_entry(matrix.pattern, i);
            if (k < 0 || signs_[i] == 0. || analysis.invp[i] >= analysis.n - analysis.schur) continue;
            const double least = shift * thresholds.scale_of(i);
            if (modulus(on_diagonal(matrix, k)) < least) use(i, k, signs_[i] * least);
        }
    };
    const Shifts shifts = shifts_for(factor);
    Complex first = 0;
    bool agree = true;
    each_entry_below(shifts.of_one_sign, [&](int i, int, Complex) {
        if (first == 0.) first = signs_[i];
        agree &= std::real(std::conj(first) * signs_[i]) > 0;
    });
    const double shift = after_doubt || !agree ? shifts.of_both_signs : shifts.of_one_sign;
    int count = 0;
    each_entry_below(shift, [&](int i, int k, Complex entry) {
        entries_[i] = entry;
        std::copy_n(reinterpret_cast<const double*>(&entry), parts, &values_[parts * k]);
        ++count;
    });
    limit_ = tolerance / shift;
    return count;
}

}  // namespace veldris::numeric
