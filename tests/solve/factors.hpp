// Systems whose factors are full of interchanges, and every kind of factor that a solve can meet.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "solver.hpp"

namespace solve_tests {

using namespace harness;

// Two unknowns for each row of `graph`. Unless the type is definite, their coupling is larger than their diagonal
// entries, so every pivot rule has something to do; yet any order of elimination is stable.
inline Problem paired(int type, const Problem& graph) {
    const Problem kind{type, 0, {}, {}, {}};
    const bool definite = type == 2 || type == 4;
    std::mt19937 engine(7);
    const auto between = [&](double low, double high) { return std::uniform_real_distribution(low, high)(engine); };
    const auto phase = [&] { return kind.width() == 2 ? std::polar(1., between(0, 6)) : Complex(1); };
    const std::vector<Entry> edges = entries_of(graph);
    std::vector<int> degree(graph.n);
    for (const Entry& e : edges) ++degree[e.row];

    std::vector<Entry> entries;
    for (const Entry& e : edges)
        for (int i : {2 * e.row, 2 * e.row + 1})
            for (int j : {2 * e.column, 2 * e.column + 1}) {
                Complex value = between(-0.1, 0.1) / std::max(degree[e.row], degree[e.column]) * phase();
                if (e.row == e.column) value = between(1, 1.2) * phase();
                if (i == j) value = definite ? between(2, 3) : between(0.3, 0.5) * (i % 2 ? -1 : 1);
                entries.push_back({i, j, value});
            }
    return from_entries(type, 2 * graph.n, entries);
}

// Of type 11 or 13: the rows in another order and of very different sizes.
inline Problem shuffled(const Problem& problem, double largest_factor) {
    std::mt19937 engine(3);
    std::vector<int> row(problem.n);
    std::vector<double> factor(problem.n);
    for (int i = 0; i < problem.n; ++i) {
        row[i] = i;
        factor[i] = std::pow(largest_factor, std::uniform_real_distribution(-1., 1.)(engine));
    }
    std::shuffle(row.begin(), row.end(), engine);
    std::vector<Entry> entries = entries_of(problem);
    for (Entry& e : entries) {
        e.value *= factor[e.row];
        e.row = row[e.row];
    }
    return from_entries(problem.type, problem.n, entries);
}

struct FactorKind {
    const char* name;
    int type;
    int bunch_kaufman = 0, matching = 0, single = 0;

    bool has_d() const { return type == -2 || type == -4 || type == 6; }
    bool is_lu() const { return type % 2 != 0; }
    double tolerance() const { return single ? 1e-4 : 1e-12; }

    Problem problem(const Problem& graph) const {
        return matching && is_lu() ? shuffled(paired(type, graph), 3) : paired(type, graph);
    }
    // Without refinement, which would hide a fault of the sweeps.
    void set(Solver& solver) const {
        solver.iparam(REFINEMENT) = -99;
        solver.iparam(SCALING) = solver.iparam(MATCHING) = matching;
        solver.iparam(PIVOTING) = bunch_kaufman;
        solver.iparam(SINGLE_PRECISION) = single;
    }
};

inline constexpr FactorKind factor_kinds[] = {
    {"Cholesky", 2},
    {"HermitianCholesky", 4},
    {"DiagonalPivots", -2},
    {"BunchKaufman", -2, 1, 1},
    {"HermitianDiagonalPivots", -4},
    {"HermitianBunchKaufman", -4, 1, 1},
    {"ComplexDiagonalPivots", 6},
    {"ComplexBunchKaufman", 6, 1},
    {"RowPivots", 1},
    {"ComplexRowPivots", 3},
    {"CompletePivots", 11, 0, 1},
    {"ComplexCompletePivots", 13, 0, 1},
    {"SingleDiagonalPivots", -2, 0, 0, 1},
    {"SingleBunchKaufman", -2, 1, 1, 1},
    {"SingleRowPivots", 1, 0, 0, 1},
    {"SingleCompletePivots", 11, 0, 1, 1},
};

inline std::string name_of(const testing::TestParamInfo<FactorKind>& info) { return info.param.name; }

// Phase 33 for columns of `length` doubles (0: whole columns). What the solve leaves unwritten is NaN.
inline Vector solved(Solver& solver, Vector b, size_t length = 0) {
    Vector x(b.size(), NAN);
    if (length == 0) length = solver.problem.n * solver.problem.width();
    EXPECT_EQ(solver.call(33, b.data(), x.data(), int(b.size() / length)), 0);
    return x;
}

// Relative to the largest entry expected; infinite for NaN.
inline double distance(const Vector& actual, const Vector& expected) {
    double largest = 0, difference = actual.size() == expected.size() ? 0 : INFINITY;
    for (size_t i = 0; i < expected.size() && difference < INFINITY; ++i) {
        largest = std::max(largest, std::abs(expected[i]));
        difference =
            std::isnan(actual[i] - expected[i]) ? INFINITY : std::max(difference, std::abs(actual[i] - expected[i]));
    }
    return difference == 0 ? 0 : difference / largest;
}

}  // namespace solve_tests
