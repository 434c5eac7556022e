// Every method through every kernel, on any number of threads.
#include <omp.h>

#include <cmath>
#include <limits>
#include <numbers>

#include "problems.hpp"

using namespace harness;

namespace {

// Of the first `order` rows and columns, by Gaussian elimination.
Complex log_determinant(const Problem& problem, int order) {
    std::vector a(order, std::vector<Complex>(order));
    for (const Entry& e : entries_of(problem))
        if (e.row < order && e.column < order) a[e.row][e.column] = e.value;
    Complex sum = 0;
    for (int k = 0; k < order; ++k) {
        const auto pivot = std::max_element(
            a.begin() + k, a.end(), [&](const auto& x, const auto& y) { return std::norm(x[k]) < std::norm(y[k]); });
        std::swap(a[k], *pivot);
        sum += std::log(pivot == a.begin() + k ? a[k][k] : -a[k][k]);
        for (int i = k + 1; i < order; ++i) {
            const Complex factor = a[i][k] / a[k][k];
            for (int j = k + 1; j < order; ++j) a[i][j] -= factor * a[k][j];
        }
    }
    return sum;
}

}  // namespace

TEST(Factorization, IsAccurateWithoutRefinementAndHasTheSameBitsOnAnyTeam) {
    const struct {
        int pairs, neighbours, pivot_width;
    } shapes[] = {{1, 1, 0}, {9, 1, 0}, {150, 1, 6}, {700, 3, 0}, {330, 12, 600}};
    for (const Method& method : all_methods)
        for (const auto& shape : shapes) {
            SCOPED_TRACE(testing::Message() << method << ", " << shape.pairs << " pairs");
            Solver solver(random_problem(method, shape.pairs, shape.neighbours), 4);
            method.apply(solver);
            solver.iparam(REFINEMENT) = -99;
            solver.iparam(PANEL_WIDTH) = shape.pivot_width;
            solver.iparam(DETERMINANT) = 1;
            if (method.bunch_kaufman) solver.iparam(MATCHING) = 1;
            if (method.type == 1 || method.type == 3 || shape.pairs == 150) keep_order(solver);
            ASSERT_EQ(solver.call(11), 0);

            const auto first = solver.solve(23);
            const double determinant = solver.dparam(LOG_DETERMINANT);
            ASSERT_EQ(first.error, 0);
            EXPECT_LT(first.backward_error, method.single_precision ? 1e-5 : 1e-14);
            EXPECT_EQ(solver.iparam(PERTURBED_PIVOTS), 0);
            EXPECT_EQ(solver.iparam(POSITIVE_EIGENVALUES), method.type == -2 ? shape.pairs : 0);
            EXPECT_EQ(solver.iparam(NEGATIVE_EIGENVALUES), method.type == -2 ? shape.pairs : 0);
            for (int threads : {1, 3, 8}) {
                solver.iparam(THREADS) = threads;
                EXPECT_TRUE(solver.solve(23).x == first.x) << threads << " threads";
                EXPECT_EQ(solver.dparam(LOG_DETERMINANT), determinant);
            }
        }
}

TEST(Factorization, FinishesOnASmallerTeamThanAskedFor) {
    Solver solver(grid(-2, 16, 16, 16), 8);
    const auto expected = solver.solve(13);
#pragma omp parallel num_threads(2)
#pragma omp master
    EXPECT_TRUE(solver.solve(23).x == expected.x);
}

// Minimum degree makes few long paths of small supernodes from such a grid, with and without subtrees beside them.
TEST(Factorization, AndInversionFollowLongPathsWithTheSameBitsOnAnyTeam) {
    for (const auto& [length, width] : {std::pair{20000, 1}, {4000, 4}, {1000, 30}})
        for (const int type : {2, -2, 11}) {
            SCOPED_TRACE(testing::Message() << length << " x " << width << ", type " << type);
            Solver solver(grid(type, length, width));
            const Vector values = solver.problem.a;
            solver.iparam(ORDERING) = VELDRIS_MINIMUM_DEGREE;
            solver.iparam(INVERSE_KEEPS_FACTOR) = 1;
            const Vector solution = solver.solve(13).x;
            Vector inverse;
            for (int threads : {1, 2, 3, 8}) {
                solver.iparam(THREADS) = threads;
                EXPECT_TRUE(solver.solve(23).x == solution) << threads << " threads";
                ASSERT_EQ(solver.call(-22), 0);
                const Vector result = std::exchange(solver.problem.a, values);
                if (inverse.empty()) inverse = result;
                EXPECT_TRUE(result == inverse) << threads << " threads";
            }
        }
}

TEST(Factorization, GivesTheDeterminantOfTheCallersMatrixWithoutTheSchurBlock) {
    for (const Method& method : all_methods)
        for (int schur : {0, 10})
            for (int pairs : {40, 41}) {  // an even and an odd number of rows are moved by the matching
                SCOPED_TRACE(testing::Message() << method << ", " << pairs << " pairs, Schur block " << schur);
                Solver solver(random_problem(method, pairs, 2));
                for (double& value : solver.problem.a) value *= method.single_precision ? 1e10 : 1e170;
                method.apply(solver);
                solver.iparam(DETERMINANT) = 1;
                solver.iparam(SCHUR_SIZE) = schur;
                if (method.bunch_kaufman) solver.iparam(SCALING) = solver.iparam(MATCHING) = 1;
                if (method.type == 1 || method.type == 3) keep_order(solver);
                ASSERT_EQ(solver.call(12), 0);

                Problem small = random_problem(method, pairs, 2);
                const int order = small.n - schur;
                const Complex expected = log_determinant(small, order);
                EXPECT_NEAR(solver.dparam(LOG_DETERMINANT),
                            expected.real() + order * std::log(method.single_precision ? 1e10 : 1e170),
                            method.single_precision ? 1e-4 : 1e-9);
                if (small.width() == 2 && !small.hermitian()) {
                    EXPECT_NEAR(
                        std::remainder(solver.dparam(DETERMINANT_PHASE) - expected.imag(), 2 * std::numbers::pi), 0,
                        1e-10);
                }
            }
}

TEST(Factorization, RefusesValuesThatAreNotFiniteAndRecovers) {
    constexpr int side = 11, n = side * side * side;
    const std::pair<int, int> places[] = {{0, 0}, {0, 1}, {n / 2, n / 2 + side}, {n - 2, n - 1}, {n - 1, n - 1}};
    for (const Method& method : all_methods)
        for (const auto& [threads, schur] : {std::pair{1, 0}, {8, 0}, {3, 5}}) {
            SCOPED_TRACE(testing::Message() << method << ", " << threads << " threads, Schur block " << schur);
            Solver solver(grid(method.type, side, side, side), threads);
            method.apply(solver);
            solver.iparam(SCALING) = 0;
            solver.iparam(SCHUR_SIZE) = schur;
            ASSERT_EQ(solver.call(11), 0);
            const double too_large = method.single_precision ? 1e39 : std::numeric_limits<double>::infinity();
            for (const auto& [row, column] : places)
                for (double bad : {std::nan(""), too_large}) {
                    double& value = value_at(solver.problem, row, column);
                    const double good = std::exchange(value, bad);
                    EXPECT_EQ(solver.call(22), -4) << bad << " at " << row << ", " << column;
                    value = good;
                }
            const auto solution = solver.solve(23);
            EXPECT_EQ(solution.error, 0);
            EXPECT_TRUE(schur > 0 || solution.backward_error < 1e-5) << solution.backward_error;
        }
}

TEST(Factorization, CholeskyOfAnIndefiniteMatrixAlwaysFailsAndNeverHangs) {
    for (int type : {2, 4}) {
        Solver solver(grid(type, 14, 14, 14), 8);
        ASSERT_EQ(solver.call(11), 0);
        for (int run = 0; run < 200; ++run) {
            const int row = run * 131 % solver.problem.n;
            value_at(solver.problem, row, row) *= -1;
            ASSERT_EQ(solver.call(22), -4) << "row " << row;
            value_at(solver.problem, row, row) *= -1;
        }
        EXPECT_LT(solver.solve(23).backward_error, 1e-14);
    }
}

TEST(Factorization, PrecisionAndPivotRuleMayChangeBetweenCalls) {
    Solver solver(grid(-2, 12, 12, 12), 4);
    ASSERT_EQ(solver.call(11), 0);
    for (const Method& method : {Method{-2, 0, 1}, {-2, 1, 0}, {-2, 1, 1}, {-2, 0, 0}}) {
        method.apply(solver);
        const double error = solver.solve(23).backward_error;
        EXPECT_LT(error, method.single_precision ? 1e-5 : 1e-14) << method;
        EXPECT_GT(error, method.single_precision ? 1e-10 : 0) << method;
    }
}
