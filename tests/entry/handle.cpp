// What a handle keeps from call to call, and what each phase does to it.
#include <numeric>

#include "caller.hpp"

namespace {

using namespace harness;

TEST(Factors, OfDifferentMatricesLiveSideBySide) {
    struct Case {
        int type, pivoting;
    };
    // Each has its own interchanges, and with pivoting 2 its own scaling.
    for (const Case c : {Case{2, 0}, {-2, 0}, {-2, 1}, {-2, 2}, {-4, 1}, {6, 1}, {1, 0}, {11, 2}, {13, 0}}) {
        SCOPED_TRACE(testing::Message() << "type " << c.type << ", pivoting " << c.pivoting);
        Solver solver(grid(c.type, 9, 8), 2);
        solver.max_fac_store = 3;
        solver.iparam(21) = c.pivoting;
        solver.iparam(8) = -99;
        solver.iparam(33) = 1;
        if (c.pivoting == 2) solver.iparam(11) = solver.iparam(13) = 1;
        ASSERT_EQ(solver.call(11), 0);

        const Vector values[] = {solver.problem.a, other_values(solver.problem, 1), other_values(solver.problem, 2)};
        const auto choose = [&](int number) { solver.problem.a = values[(solver.matrix_number = number) - 1]; };
        double determinants[3];
        for (int number : {1, 3, 2}) {
            choose(number);
            ASSERT_EQ(solver.call(22), 0);
            determinants[number - 1] = solver.dparam(33);
        }
        for (int number : {1, 2, 3}) {
            choose(number);
            Arguments arguments(solver, 33);
            arguments.a = nullptr;  // so that it cannot factorize again
            EXPECT_EQ(arguments.call(), 0);
            EXPECT_LT(backward_error(solver.problem, arguments.solution, arguments.right_side), accurate);
            EXPECT_EQ(solver.dparam(33), determinants[number - 1]);
        }
    }
}

TEST(Factors, AreReleasedOneByOneAndComeBackWhenASolveNeedsThem) {
    Solver solver(grid(6, 5, 5));
    solver.max_fac_store = 2;
    solver.matrix_number = 0;  // the analysis has no use for it
    ASSERT_EQ(solver.call(11), 0);
    EXPECT_EQ(factor_record(solver.handle, 1), no_factor);
    for (int number : {1, 2}) {
        solver.matrix_number = number;
        ASSERT_TRUE(solves(solver, 33));
    }
    const std::vector<int64_t> first = factor_record(solver.handle, 1);
    EXPECT_NE(first[0], 0);
    EXPECT_THAT(first, testing::ElementsAre(first[0], first[0], 0, 2 * solver.iparam(18), 2, 0));
    EXPECT_EQ(intptr_t(solver.handle[0]), 3);

    EXPECT_EQ(solver.call(0), 0);
    EXPECT_EQ(factor_record(solver.handle, 1), first);
    EXPECT_EQ(factor_record(solver.handle, 2), no_factor);
    EXPECT_EQ(solver.iparam(15) + solver.iparam(16) + solver.iparam(17), 0);
    solver.problem.a = other_values(solver.problem, 1);
    EXPECT_TRUE(solves(solver, 33));
}

TEST(Factors, NoneIsLeftByAFailureAndGoodValuesNeedNoNewAnalysis) {
    for (int threads : {1, 8}) {
        Solver solver(grid(2, 12, 12), threads);
        ASSERT_EQ(solver.call(12), 0);
        const Vector good = std::exchange(solver.problem.a, grid(-2, 12, 12).a);
        EXPECT_EQ(solver.call(22), -4);
        EXPECT_EQ(factor_record(solver.handle, 1)[1], no_factor[1]);
        EXPECT_EQ(solver.solve(33).error, -4);

        solver.problem.type = -2;  // the sign of the type may change
        solver.iparam(10) = 8;
        EXPECT_TRUE(solves(solver, 23));
        EXPECT_EQ(solver.iparam(23), 48);
        solver.problem.type = 2;
        solver.problem.a = good;
        EXPECT_TRUE(solves(solver, 23));
    }
}

TEST(Factors, SurviveARefinementThatFails) {
    Solver solver(grid(11, 5, 5));
    solver.iparam(8) = 2;
    ASSERT_EQ(solver.solve(13, Vector(25, NAN)).error, -4);
    EXPECT_NE(factor_record(solver.handle, 1)[1], no_factor[1]);
    EXPECT_TRUE(solves(solver, 33));
}

TEST(Factors, KeptAsPreconditionersNeverAnswerForNewValues) {
    Solver solver(grid(11, 8, 8));
    solver.iparam(33) = 1;
    ASSERT_EQ(solver.call(12), 0);
    const double old_determinant = solver.dparam(33);
    solver.problem.a = other_values(solver.problem, 1);
    solver.iparam(4) = -61;
    ASSERT_EQ(solver.call(22), 0);
    EXPECT_EQ(solver.dparam(33), old_determinant);
    solver.iparam(4) = 0;
    EXPECT_TRUE(solves(solver, 33));
}

TEST(Analysis, EvenARejectedOneReplacesAllThatTheHandleHeld) {
    for (int phase : {10, 14, 11}) {
        Solver solver(grid(2, 4, 4));
        ASSERT_EQ(solver.call(12), 0);
        solver.problem.ja[1] = 0;
        EXPECT_EQ(solver.call(phase), -7);
        EXPECT_EQ(factor_record(solver.handle, 1), no_factor);
        EXPECT_EQ(Arguments(solver, 33).call(), -7);
        solver.problem = grid(13, 7, 3);
        EXPECT_TRUE(solves(solver, 13));
    }
}

TEST(Analysis, RemembersTheRoomForFactorsAndNotTheLastRequest) {
    Solver solver(grid(2, 4, 4));
    solver.iparam(6) = 2;
    EXPECT_EQ(solver.call(11), -7);
    solver.iparam(6) = 0;
    solver.max_fac_store = 3;
    ASSERT_EQ(solver.call(11), 0);
    solver.max_fac_store = 1;
    EXPECT_TRUE(solves(solver, 13));
    solver.max_fac_store = solver.matrix_number = 3;
    EXPECT_TRUE(solves(solver, 23));
}

TEST(Analysis, ShowsItsMatchingAndTheLatestScalingInTheHandle) {
    Solver solver(from_rows(11, {{1, 30}, {2, 0.5}}));
    const auto matching = [&] {
        const int* rows = static_cast<const int*>(solver.handle[12]);
        return std::vector(rows, rows + 2);
    };
    const auto scaled = [&](int row, int column) {
        const double* factors = static_cast<const double*>(solver.handle[13]);
        return factors[2 + row] * solver.problem.a[2 * row + column] * factors[column];
    };
    ASSERT_EQ(solver.call(11), 0);
    EXPECT_THAT(matching(), testing::ElementsAre(2, 1));
    EXPECT_THAT((Vector{scaled(0, 1), scaled(1, 0)}), testing::Each(testing::DoubleEq(1)));

    solver.problem.a = {1, 7, 500, 0.5};
    solver.iparam(21) = 2;
    ASSERT_EQ(solver.call(22), 0);
    EXPECT_THAT((Vector{scaled(0, 1), scaled(1, 0)}), testing::Each(testing::DoubleNear(1, 1e-14)));

    solver.iparam(13) = 0;
    ASSERT_EQ(solver.call(11), 0);
    EXPECT_THAT(matching(), testing::ElementsAre(1, 2));
    EXPECT_EQ((Vector{scaled(0, 0), scaled(0, 1), scaled(1, 0), scaled(1, 1)}), solver.problem.a);

    solver.problem = grid(2, 2, 1);
    ASSERT_EQ(solver.call(11), 0);
    EXPECT_FALSE(solver.handle[12] || solver.handle[13]);
}

TEST(Handle, RecordFollowsThePhases) {
    Solver solver(grid(11, 50, 1), 3);
    set(solver, {{5, 1}, {12, 2}});
    std::iota(solver.perm.begin(), solver.perm.end(), 1);
    const auto words = [&] {
        Entries found;
        for (int word : {21, 42, 47, 60, 67, 102}) found[word] = record_word(solver.handle, word);
        return found;
    };
    ASSERT_EQ(solver.call(11), 0);
    EXPECT_EQ(words(), (Entries{{21, 1}, {42, 1}, {47, 0}, {60, 36}, {67, 2}, {102, 0}}));
    EXPECT_EQ(record_word<int64_t>(solver.handle, 96), 99);  // a chain has no fill
    ASSERT_EQ(solver.call(22), 0);
    set(solver, {{12, 0}, {41, 5}});
    ASSERT_TRUE(solves(solver, 33));
    EXPECT_EQ(words(), (Entries{{21, 1}, {42, 0}, {47, -1}, {60, 36}, {67, 0}, {102, 5}}));

    solver.iparam(4) = -61;
    solver.problem.a[0] = NAN;
    ASSERT_EQ(solver.solve(33).error, -4);
    EXPECT_EQ(record_word(solver.handle, 42), 1);
}

TEST(Analysis, CountsTheFactorOnlyIfAsked) {
    Solver solver(grid(11, 6, 6));
    ASSERT_EQ(solver.call(11), 0);
    const int entries = solver.iparam(18);
    EXPECT_EQ(entries, record_word<int64_t>(solver.handle, 90) + record_word<int64_t>(solver.handle, 92));
    solver.problem = grid(11, 9, 9);
    ASSERT_EQ(solver.call(12), 0);
    EXPECT_EQ(solver.iparam(18), entries);
    solver.iparam(18) = -1;
    ASSERT_EQ(solver.call(22), 0);
    EXPECT_GT(solver.iparam(18), entries);
}

TEST(Settings, ChangedBetweenThePhasesLeaveTheSolutionAsItWas) {
    struct Change {
        int entry, value;
        bool shapes_factor = false;
    };
    const Change changes[] = {{3, 1},  {3, 8},   {3, 1 << 30},  {3, -1},       {24, 0},       {25, 0},      {34, 1},
                              {2, 0},  {5, 1},   {13, 1},       {11, 0},       {28, 1},       {30, 3},      {31, 1},
                              {31, 2}, {38, 5},  {50, 2},       {51, 2},       {52, 4},       {53, 2},      {54, 3},
                              {1, 0},  {12, -1}, {29, 1, true}, {21, 1, true}, {10, 1, true}, {41, 1, true}};
    for (int type : {2, -2, 11, 6})
        for (int threads : {1, 4}) {
            Solver solver(grid(type, 10, 10, 8), threads);
            const Vector expected = solver.solve(13).x;
            for (const Change& change : changes) {
                SCOPED_TRACE(testing::Message() << "type " << type << ", iparam(" << change.entry << ")");
                const int before = std::exchange(solver.iparam(change.entry), change.value);
                EXPECT_TRUE(solver.solve(33).x == expected);
                EXPECT_TRUE(change.shapes_factor || solver.solve(23).x == expected);
                solver.iparam(change.entry) = before;
            }
        }
}

TEST(Settings, ForStorageOnDiskOrOnNodesAreSafeWithAnyTypeAndValue) {
    for (int type : all_types)
        for (const auto& [disk, two_level, nodes] :
             {std::tuple{1, 0, 0}, {-1, 0, 0}, {40, 1, 0}, {0, 2, 4}, {0, 9, -1}}) {
            Solver solver(grid(type, 12, 12), 4);
            solver.iparam(50) = disk;
            solver.iparam(51) = two_level;
            solver.iparam(52) = nodes;
            EXPECT_TRUE(solves(solver, 13)) << type << " " << disk << " " << two_level;
        }
}

TEST(Settings, ARetryInDoublePrecisionIsAccurateEvenIfFactorsAreKept) {
    for (int krylov : {0, -61}) {
        Solver solver(grid(-2, 12, 12));
        solver.iparam(29) = 1;
        const auto single = solver.solve(13);
        EXPECT_THAT(single.backward_error, testing::AllOf(testing::Gt(1e-10), testing::Lt(1e-5)));
        solver.iparam(29) = 0;
        solver.iparam(4) = krylov;
        ASSERT_EQ(solver.call(22), 0);
        solver.iparam(4) = 0;
        Arguments arguments(solver, 33);
        arguments.a = nullptr;
        EXPECT_EQ(arguments.call(), 0);
        EXPECT_LT(backward_error(solver.problem, arguments.solution, arguments.right_side), accurate);
    }
}

TEST(Solution, GoesIntoBIfAskedAndMayShareItsArray) {
    for (int type : {-2, 13})
        for (const auto& [steps, krylov] : {std::pair{0, 0}, {2, 0}, {-2, 0}, {0, -141}}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", steps " << steps << ", CGS " << krylov);
            Solver solver(grid(type, 6, 6));
            solver.iparam(8) = steps;
            solver.iparam(4) = krylov;
            const Vector given = random_vector(solver.problem, 3);
            Vector b = given, x(b.size());
            ASSERT_EQ(solver.call(13, b.data(), x.data(), 3), 0);
            EXPECT_EQ(b, given);
            EXPECT_LT(backward_error(solver.problem, x, given), accurate);
            const Vector expected = x;

            EXPECT_EQ(solver.call(33, b.data(), b.data(), 3), 0);
            EXPECT_EQ(b, expected);
            solver.iparam(6) = 1;
            b = given;
            x.assign(x.size(), 0);
            EXPECT_EQ(solver.call(33, b.data(), x.data(), 3), 0);
            EXPECT_EQ(b, expected);
            EXPECT_EQ(x, expected);
        }
}

TEST(Solution, IsRefinedForPerturbedPivotsUnlessTheCallerSaysOtherwise) {
    Solver solver(from_rows(-2, {{0, 1}, {1, 0}}));
    ASSERT_TRUE(solves(solver, 13));
    EXPECT_EQ(solver.iparam(14), 1);
    EXPECT_EQ(solver.iparam(7), 2);
    EXPECT_EQ(solver.iparam(20), -34);
    EXPECT_LT(solver.dparam(34), 1e-12);

    struct Case {
        int entry, value, steps, perturbed;
    };
    for (const Case c : {Case{14, 0, 2, 1}, {14, -1, 0, 0}, {8, -99, 0, 1}, {34, 1, 0, 1}, {8, 1, 1, 1}}) {
        SCOPED_TRACE(c.entry);
        const int before = std::exchange(solver.iparam(c.entry), c.value);
        EXPECT_EQ(solver.solve(33).error, 0);
        EXPECT_EQ(solver.iparam(7), c.steps);
        EXPECT_EQ(solver.iparam(14), c.perturbed);
        solver.iparam(c.entry) = before;
    }

    solver.problem.a = {2, 1, 2};
    ASSERT_TRUE(solves(solver, 23));
    EXPECT_EQ(solver.iparam(7), 0);
    solver.iparam(14) = 5;
    ASSERT_TRUE(solves(solver, 33));
    EXPECT_GT(solver.iparam(7), 0);
    EXPECT_EQ(record_word(solver.handle, 61), 5);
}

// The units of the rows are 1e10, 1 and 1e-10: rounding errors of the first exceed b, and x is exact all the same.
TEST(Solution, WithAResidualAboveTheRightHandSideIsTrustedOnceItHasSettled) {
    Solver solver(from_rows(-2, {{3e19, 1e10, 1}, {1e10, 3, 1e-10}, {1, 1e-10, -3e-21}}));
    for (const int steps : {1, 2}) {
        solver.iparam(8) = steps;
        const auto solution = solver.solve(13, {0, 0, 1e-10});
        EXPECT_EQ(solution.error, 0);
        EXPECT_NEAR(1e10 * solution.x[0], 2 / 1.27, 1e-14);
    }
}

TEST(Solution, OfPartOfTheSystemIsNeitherRefinedNorIterated) {
    for (const Entries& part : {Entries{{26, 1}}, {{31, 1}}, {{31, 2}}, {{38, 2}}, {{31, 2}, {38, 2}}}) {
        SCOPED_TRACE(testing::PrintToString(part));
        Solver solver(grid(-2, 4, 4));
        set(solver, part);
        solver.perm[14] = solver.perm[15] = 1;
        const auto plain = solver.solve(13);
        ASSERT_EQ(plain.error, 0);
        for (const Entries& improvement : {Entries{{8, 2}}, {{4, -61}}}) {
            set(solver, improvement);
            EXPECT_EQ(solver.solve(33).x, plain.x);
            EXPECT_EQ(solver.iparam(7) + solver.iparam(20), 0);
        }
    }
}

TEST(Order, ComesBackInPermWhenAsked) {
    // One pivot block, in which the largest diagonal entry is taken first.
    Solver solver(from_rows(-2, {{1, .1, .1}, {.1, 3, .1}, {.1, .1, -9}}));
    const std::vector<int> unwritten{0, 0, 0};
    ASSERT_EQ(solver.call(12), 0);
    EXPECT_EQ(solver.perm, unwritten);

    solver.iparam(5) = -1;
    ASSERT_EQ(solver.call(11), 0);
    const std::vector<int> analysed = std::exchange(solver.perm, unwritten);
    EXPECT_THAT(analysed, testing::UnorderedElementsAre(1, 2, 3));
    solver.iparam(40) = 2;
    ASSERT_EQ(solver.call(22), 0);
    EXPECT_EQ(solver.perm, analysed);
    solver.iparam(40) = 1;
    ASSERT_EQ(solver.call(22), 0);
    EXPECT_THAT(solver.perm, testing::ElementsAre(3, 2, 1));

    solver.perm = unwritten;
    solver.problem.type = 2;
    EXPECT_EQ(solver.call(22), -4);
    EXPECT_EQ(solver.perm, analysed);
}

TEST(Determinant, IsThatOfTheUnscaledMatrixAndHasAPhaseOnlyIfComplex) {
    for (int type : all_types) {
        SCOPED_TRACE(type);
        Solver solver(from_rows(type, {{4, 1}, {1, 4}}));
        solver.dparam(32) = solver.dparam(33) = 7;
        ASSERT_EQ(solver.call(12), 0);
        EXPECT_EQ(solver.dparam(33), 7);
        solver.iparam(33) = 1;
        ASSERT_EQ(solver.call(22), 0);
        EXPECT_NEAR(solver.dparam(33), std::log(15), 1e-14);
        EXPECT_NEAR(std::cos(solver.dparam(32)), type == 3 || type == 6 || type == 13 ? 1 : std::cos(7), 1e-14);
    }
}

}  // namespace
