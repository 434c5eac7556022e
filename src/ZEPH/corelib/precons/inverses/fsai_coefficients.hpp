// The entries g of a row of the factorized approximate inverse, on its pattern J. With R the rows before the pivot:
//
//     minimise | A(R, J) g + A(R, row) |,      or solve      A(J, J) g = -A(J, row).
#pragma once

#include "ZEPH/corelib/precons/inverses/fsai.hpp"
#include "ZEPH/corelib/precons/inverses/rows.hpp"
#include "ZEPH/corelib/precons/inverses/small_problem.hpp"

namespace veldris::zeph {

struct ProblemSize {
    Index unknowns = 0, equations = 0;

    void include(ProblemSize other) {
        unknowns = std::max(unknowns, other.unknowns);
        equations = std::max(equations, other.equations);
    }
};

// One thread's way from a pattern to its entries.
class RowCoefficients {
public:
    RowCoefficients(Csr<double> a, const FsaiOptions& options, Laps& laps)
        : a_(a), options_(options), laps_(laps), problem_(a) {}

    // The row's pivot begins in row `pivot`. Zeros if the solve fails. Valid until the next call.
    std::span<const double> of(Index row, Index pivot, std::span<const Index> pattern);

    ProblemSize largest() const { return largest_; }

private:
    bool solve_least_squares(Index row, Index pivot, std::span<const Index> pattern);
    bool solve_sub_system(Index row, std::span<const Index> pattern);

    Csr<double> a_;
    const FsaiOptions& options_;
    Laps& laps_;
    SmallProblem problem_;
    Scratch<double> g_;
    ProblemSize largest_;
};

// f(place in the pattern, value) for the entries of row i of `a` that lie on the pattern.
template <class F>
void for_each_on_pattern(Csr<double> a, Index i, std::span<const Index> pattern, F f) {
    for (Index k : a.row(i)) {
        if (pattern.empty() || a.columns[k] > pattern.back()) continue;
        const auto place = std::ranges::lower_bound(pattern, a.columns[k]);
        if (*place == a.columns[k]) f(Index(place - pattern.begin()), a.values[k]);
    }
}

}  // namespace veldris::zeph
