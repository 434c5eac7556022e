// iparam(41): the caller marks the values that changed, behind the column indices.
#include <algorithm>

#include "problems.hpp"

using namespace harness;

namespace {

struct Marking : Solver {
    Marking(Problem p, Method method, int threads) : Solver(std::move(p), threads) {
        method.apply(*this);
        problem.ja.resize(2 * problem.entries());
        iparam(REFINEMENT) = -99;
        iparam(DETERMINANT) = iparam(CHANGED_VALUES) = 1;
    }
    int& mark(int entry) { return problem.ja[problem.entries() + entry]; }
    int marks() { return int(std::count(problem.ja.begin() + problem.entries(), problem.ja.end(), 1)); }
    void change(int entry, double factor) { problem.a[size_t(entry) * problem.width()] *= factor, mark(entry) = 1; }

    // All that a factorization gives.
    auto results() {
        const Solution solution = solve(23);
        return std::tuple(solution.error, solution.x, iparam(PERTURBED_PIVOTS), iparam(POSITIVE_EIGENVALUES),
                          iparam(NEGATIVE_EIGENVALUES), dparam(DETERMINANT_PHASE), dparam(LOG_DETERMINANT));
    }
    void expect_results_of_a_fresh_factorization() {
        const auto partial = results();
        EXPECT_EQ(std::get<0>(partial), 0);
        EXPECT_EQ(marks(), 0);
        iparam(CHANGED_VALUES) = 0;
        EXPECT_TRUE(partial == results());
        iparam(CHANGED_VALUES) = 1;
    }
};

}  // namespace

TEST(ChangedEntries, GiveTheBitsAndCountsOfAFreshFactorization) {
    for (const Method& method : all_methods)
        for (int threads : {1, 8}) {
            if (is_definite(method.type)) continue;
            SCOPED_TRACE(testing::Message() << method << ", " << threads << " threads");
            Marking solver(grid(method.type, 14, 13, 12), method, threads);
            ASSERT_EQ(solver.call(11), 0);
            solver.expect_results_of_a_fresh_factorization();  // there is no factor yet
            for (int step : {1 << 30, 3001, 7}) {
                for (int entry = 0; entry < solver.problem.entries(); entry += step) solver.change(entry, -1.25);
                solver.expect_results_of_a_fresh_factorization();
            }
        }
}

TEST(ChangedEntries, LeaveUnmarkedValuesUnread) {
    for (int type : {-2, 11}) {
        Marking solver(grid(type, 30, 30), {type}, 1);
        ASSERT_EQ(solver.call(11), 0);
        const auto before = solver.results();
        solver.problem.a[0] *= 2;  // only 1 is a mark
        solver.mark(0) = 2;
        EXPECT_TRUE(solver.results() == before);
        EXPECT_EQ(solver.mark(0), 2);
        solver.mark(0) = 1;
        EXPECT_LT(solver.solve(23).backward_error, 1e-14);
    }
}

TEST(ChangedEntries, KeepPerturbedPivotsCountedAndTheirThresholdsCurrent) {
    Marking solver(saddle_point(10, 10, 10, 300), {-2}, 4);
    solver.iparam(USER_PERM) = 1;  // the constraints first: their pivots are 0
    for (int i = 0; i < solver.problem.n; ++i) solver.perm[i] = solver.problem.n - i;
    ASSERT_EQ(solver.call(12), 0);
    ASSERT_GT(solver.iparam(PERTURBED_PIVOTS), 0);
    solver.change(1, 4);  // the largest entry beside the diagonal, and so every threshold
    solver.expect_results_of_a_fresh_factorization();
}

TEST(ChangedEntries, ShiftTheDiagonalWhenAFreshFactorizationDoes) {
    Marking solver(marching_problem(2, 100, -1), {-2}, 1);
    for (int row = 203; row < 207; row += 2) value_at(solver.problem, row, row) = 0;  // harmless, but shifted too
    keep_order(solver);
    ASSERT_EQ(solver.call(12), 0);
    for (double factor : {1e-30, 1e30}) {  // the entries of the first chain run away, and then no longer
        for (int row = 1; row < 200; row += 2) solver.change(solver.problem.ia[row] - 1, factor);
        solver.expect_results_of_a_fresh_factorization();
        EXPECT_EQ(solver.iparam(PERTURBED_PIVOTS), factor < 1 ? 102 : 0);
    }
}

TEST(ChangedEntries, StartAfreshAfterAFailureOrWithOtherOptions) {
    Marking solver(grid(-2, 20, 20), {-2}, 1);
    ASSERT_EQ(solver.call(12), 0);
    const double good = solver.problem.a[0];
    solver.change(0, std::nan(""));
    EXPECT_EQ(solver.call(22), -4);
    solver.problem.a[0] = 2 * good;
    solver.expect_results_of_a_fresh_factorization();
    for (const auto& [number, value] :
         {std::pair{PIVOTING, 1}, {SINGLE_PRECISION, 1}, {DETERMINANT, 0}, {DETERMINANT, 1}, {PERTURBATION, 1}}) {
        SCOPED_TRACE(testing::Message() << "iparam(" << number << ") = " << value);
        solver.problem.a[0] *= 1.5;
        solver.iparam(number) = value;
        solver.expect_results_of_a_fresh_factorization();
    }
}

TEST(ChangedEntries, AreIgnoredByCholesky) {
    Marking solver(grid(2, 20, 20), {2}, 1);
    ASSERT_EQ(solver.call(12), 0);
    solver.problem.a[0] *= 2;
    solver.mark(5) = 1;
    EXPECT_LT(solver.solve(23).backward_error, 1e-14);
    EXPECT_EQ(solver.marks(), 1);
}
