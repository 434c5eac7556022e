// The methods and the matrices that the tests of the factorization share.
#pragma once

#include <gtest/gtest.h>

#include <random>

#include "solver.hpp"

namespace harness {

struct Method {
    int type;
    int bunch_kaufman = 0, single_precision = 0;

    void apply(Solver& solver) const {
        solver.iparam(PIVOTING) = bunch_kaufman, solver.iparam(SINGLE_PRECISION) = single_precision;
    }
    friend std::ostream& operator<<(std::ostream& out, Method m) {
        return out << "type " << m.type << (m.bunch_kaufman ? ", Bunch-Kaufman" : "")
                   << (m.single_precision ? ", single precision" : "");
    }
};

inline constexpr Method all_methods[] = {{2}, {-2}, {-2, 1}, {4},  {-4},       {-4, 1},    {6},       {6, 1},
                                         {1}, {3},  {11},    {13}, {-2, 0, 1}, {-2, 1, 1}, {1, 0, 1}, {11, 0, 1}};

inline bool is_definite(int type) { return type == 2 || type == 4; }

// A random graph: its supernodes have every width, and their rows lie scattered. It is made of pairs of rows, and
// strongly dominated by their 2 x 2 blocks. Where the method can cope, these have a small diagonal and so force
// interchanges; for L D L' each pair gives one negative eigenvalue.
inline Problem random_problem(Method method, int pairs, int neighbours, unsigned seed = 1) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> uniform(-1, 1);
    const auto number = [&] { return Complex{uniform(random), uniform(random)}; };
    const Problem kind{method.type, 0, {}, {}, {}};
    const bool crossed = !kind.triangular() || method.bunch_kaufman;
    std::vector<Entry> entries;
    for (int pair = 0; pair < pairs; ++pair) {
        const int i = 2 * pair;
        const double strong = (16 + 4 * uniform(random)) * neighbours, own = crossed ? 1e-3 * uniform(random) : strong;
        entries.push_back({i, i, own});
        entries.push_back({i + 1, i + 1, is_definite(method.type) ? 1.1 * own : -1.1 * own});
        entries.push_back({i, i + 1, number() + (crossed ? strong : 0)});
        entries.push_back({i + 1, i, number() + (crossed ? strong : 0)});
        for (int k = 0; k < neighbours; ++k) {
            const int j = 2 * int(random() % pairs);
            for (int corner = 0; corner < 4 && j != i; ++corner) {
                entries.push_back({i + corner / 2, j + corner % 2, number()});
                entries.push_back({j + corner % 2, i + corner / 2, number()});
            }
        }
    }
    return from_entries(method.type, 2 * pairs, std::move(entries));
}

// Well-conditioned saddle points side by side: each has `length` constraints x[k - 1] - 4 x[k] + x[k + 1] = 0 and the
// diagonal 1 for its variables, of which the first two come last. In this order every constraint continues the sequence
// from those two: no pivot is small, and yet each step multiplies their entries by 14.
inline Problem marching_problem(int chains, int length, double diagonal_of_constraints = 0, int type = -2,
                                Complex unit = 1) {
    const int order = 2 * length + 2;
    std::vector<Entry> entries;
    for (int first = 0; first < chains * order; first += order) {
        const auto variable = [&](int k) { return first + (k < 2 ? 2 * length + k : 2 * k - 4); };
        for (int k = 0; k < length + 2; ++k) entries.push_back({variable(k), variable(k), 1});
        for (int k = 1; k <= length; ++k) {
            const int constraint = first + 2 * k - 1;
            entries.push_back({constraint, constraint, diagonal_of_constraints});
            for (int j : {k - 1, k, k + 1})
                entries.push_back(
                    {std::min(constraint, variable(j)), std::max(constraint, variable(j)), j == k ? -4. : 1.});
        }
    }
    for (Entry& entry : entries) entry.value *= unit;
    return from_entries(type, chains * order, std::move(entries));
}

// Boundary control: Laplace's equation as a constraint at each inner point of a grid, whose values have weights from
// 1e-3 to 1e3. Convex, so each constraint gives a negative eigenvalue; the condition grows as side^4.
inline Problem control_problem(int side) {
    const int width = side + 2;
    int n = width * width;
    std::vector<Entry> entries;
    for (int i = 0; i < n; ++i) entries.push_back({i, i, std::pow(10., 6 * std::fmod(i * 0.6180339887, 1) - 3)});
    for (int y = 1; y <= side; ++y)
        for (int x = 1; x <= side; ++x, ++n)
            for (int step : {-width, -1, 0, 1, width}) entries.push_back({y * width + x + step, n, step ? -1. : 4.});
    return from_entries(-2, n, std::move(entries));
}

// The caller's own order, which keeps the pairs of a random problem together.
inline void keep_order(Solver& solver) {
    solver.iparam(USER_PERM) = 1;
    for (int i = 0; i < solver.problem.n; ++i) solver.perm[i] = i + 1;
}

// The real part of the entry (row, column), counted from 0, which must be stored.
inline double& value_at(Problem& problem, int row, int column) {
    int k = problem.ia[row] - 1;
    while (problem.ja[k] != column + 1) ++k;
    return problem.a[size_t(k) * problem.width()];
}

}  // namespace harness
