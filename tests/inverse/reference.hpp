// What the results are held against: plain dense arithmetic, and solves.
#pragma once

#include "entry/caller.hpp"
#include "factor/problems.hpp"

namespace harness {

using Dense = std::vector<std::vector<Complex>>;

inline Dense zeros(int n) { return Dense(n, std::vector<Complex>(n)); }

inline Dense dense(const Problem& problem) {
    Dense a = zeros(problem.n);
    for (const Entry& entry : entries_of(problem)) a[entry.row][entry.column] = entry.value;
    return a;
}

inline Complex value(const Vector& values, int width, size_t k) {
    return width == 1 ? Complex(values[k]) : Complex(values[2 * k], values[2 * k + 1]);
}

// What is left of the last rows and columns when the others are eliminated.
inline Dense schur_complement(Dense a, int order) {
    const int n = int(a.size()), leading = n - order;
    for (int k = 0; k < leading; ++k) {
        const auto size = [&](const auto& row) { return std::abs(row[k]); };
        std::swap(a[k], *std::ranges::max_element(a.begin() + k, a.begin() + leading, {}, size));
        for (int i = k + 1; i < n; ++i) {
            const Complex factor = a[i][k] / a[k][k];
            for (int j = k; j < n && factor != 0.; ++j) a[i][j] -= factor * a[k][j];
        }
    }
    Dense rest;
    for (int i = leading; i < n; ++i) rest.emplace_back(a[i].begin() + leading, a[i].end());
    return rest;
}

// The Schur complement of [A I; -I 0].
inline Dense inverse(const Dense& a) {
    const int n = int(a.size());
    Dense bordered = zeros(2 * n);
    for (int i = 0; i < n; ++i) {
        std::ranges::copy(a[i], bordered[i].begin());
        bordered[i][n + i] = 1;
        bordered[n + i][i] = -1;
    }
    return schur_complement(bordered, n);
}

// Some columns of the inverse, evenly spread, from refined solves in double precision.
class InverseColumns {
public:
    explicit InverseColumns(const Problem& problem, int most = 48)
        : n_(problem.n), width_(problem.width()), step_((n_ - 1) / most + 1) {
        Vector b(size_t((n_ - 1) / step_ + 1) * n_ * width_);
        for (int c = 0; c < n_; c += step_) b[place(c, c) * width_] = 1;
        Solver solver(problem);
        solver.set({{REFINEMENT, 2}, {PERTURBATION, 12}, {SCALING, 1}, {MATCHING, 1}, {PIVOTING, 1}});
        if (problem.type == 1 || problem.type == 3) keep_order(solver);
        const Solver::Solution solution = solver.solve(13, b);
        EXPECT_LT(solution.backward_error, 1e-14);
        x_ = solution.x;
        largest_.resize(n_);
        for (int c = 0; c < n_; c += step_)
            for (int r = 0; r < n_; ++r) largest_[c] = std::max(largest_[c], std::abs(value(x_, width_, place(r, c))));
    }

    // Of the stored entries in these columns, as a share of the largest entry of the column; infinite for NaN.
    double error_of(const Problem& result) const {
        double worst = 0;
        for (const auto& [r, c, entry] : entries_of(result)) {
            if (c % step_ != 0) continue;
            const double error = std::abs(entry - value(x_, width_, place(r, c))) / largest_[c];
            worst = std::isnan(error) ? INFINITY : std::max(worst, error);
        }
        return worst;
    }

private:
    size_t place(int r, int c) const { return size_t(c / step_) * n_ + r; }

    int n_, width_, step_;
    Vector x_, largest_;
};

// The same entries in other rows, and of many sizes: for matching and scaling to undo.
inline Problem with_rows_moved(const Problem& problem, int leading) {
    std::vector<Entry> entries = entries_of(problem);
    for (Entry& entry : entries) {
        entry.value *= std::pow(3., entry.row % 5 - entry.column % 3);
        if (entry.row < leading) entry.row = (entry.row + leading / 3) % leading;
    }
    return from_entries(problem.type, problem.n, entries);
}

}  // namespace harness
