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
        solver.iparam(PIVOTING) = c.pivoting;
        // With -99 no refinement takes place, so a solve with the factors of another matrix could
        // not be repaired unnoticed.
        solver.iparam(REFINEMENT) = -99;
        solver.iparam(DETERMINANT) = 1;
        if (c.pivoting == 2) solver.iparam(SCALING) = solver.iparam(MATCHING) = 1;
        ASSERT_EQ(solver.call(11), 0);

        const Vector values[] = {solver.problem.a, other_values(solver.problem, 1), other_values(solver.problem, 2)};
        // Number and values change together; matrix numbers count from 1 and the array from 0.
        const auto choose = [&](int number) { solver.problem.a = values[(solver.matrix_number = number) - 1]; };
        double determinants[3];
        // The factors are stored out of order, so a place must follow from the matrix number and
        // not from the order of the calls.
        for (int number : {1, 3, 2}) {
            choose(number);
            ASSERT_EQ(solver.call(22), 0);
            determinants[number - 1] = solver.dparam(LOG_DETERMINANT);
        }
        for (int number : {1, 2, 3}) {
            choose(number);
            Arguments arguments(solver, 33);
            arguments.a = nullptr;  // so that it cannot factorize again
            EXPECT_EQ(arguments.call(), 0);
            EXPECT_LT(backward_error(solver.problem, arguments.solution, arguments.right_side), accurate);
            // A solve reports the determinant that belongs to its own factors, not the one
            // computed last.
            EXPECT_EQ(solver.dparam(LOG_DETERMINANT), determinants[number - 1]);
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
        // No phase 22 has run, so phase 33 finds no factors and computes them itself.
        ASSERT_TRUE(solves(solver, 33));
    }
    const std::vector<int64_t> first = factor_record(solver.handle, 1);
    EXPECT_NE(first[0], 0);
    // The size counts doubles, two for each complex entry of the factor.
    EXPECT_THAT(first, testing::ElementsAre(first[0], first[0], 0, 2 * solver.iparam(FACTOR_ENTRIES), 2, 0));
    EXPECT_EQ(intptr_t(solver.handle[0]), 3);

    // Phase 0 releases the factors of the current matrix number, 2, and leaves those of matrix 1
    // and the analysis alone.
    EXPECT_EQ(solver.call(0), 0);
    EXPECT_EQ(factor_record(solver.handle, 1), first);
    EXPECT_EQ(factor_record(solver.handle, 2), no_factor);
    EXPECT_EQ(solver.iparam(PEAK_MEMORY) + solver.iparam(KEPT_MEMORY) + solver.iparam(FACTOR_MEMORY), 0);
    // New values make sure that the solve below succeeds only with factors computed afresh.
    solver.problem.a = other_values(solver.problem, 1);
    EXPECT_TRUE(solves(solver, 33));
}

TEST(Factors, NoneIsLeftByAFailureAndGoodValuesNeedNoNewAnalysis) {
    for (int threads : {1, 8}) {
        Solver solver(grid(2, 12, 12), threads);
        ASSERT_EQ(solver.call(12), 0);
        // The pattern stays and the values become those of an indefinite matrix, which type 2
        // cannot factorize.
        const Vector good = std::exchange(solver.problem.a, grid(-2, 12, 12).a);
        EXPECT_EQ(solver.call(22), -4);
        EXPECT_EQ(factor_record(solver.handle, 1)[1], no_factor[1]);
        // With no factors left the solve tries to factorize again and meets the same failure,
        // instead of using what the broken factorization left behind.
        EXPECT_EQ(solver.solve(33).error, -4);

        solver.problem.type = -2;  // the sign of the type may change
        solver.iparam(PERTURBATION) = 8;
        EXPECT_TRUE(solves(solver, 23));
        EXPECT_EQ(solver.iparam(NEGATIVE_EIGENVALUES), 48);
        solver.problem.type = 2;
        solver.problem.a = good;
        EXPECT_TRUE(solves(solver, 23));
    }
}

TEST(Factors, SurviveARefinementThatFails) {
    Solver solver(grid(11, 5, 5));
    solver.iparam(REFINEMENT) = 2;
    // The right-hand side of NaNs makes the refinement fail with -4, the code of a failed
    // factorization too. Here the factors are sound and have to stay.
    ASSERT_EQ(solver.solve(13, Vector(25, NAN)).error, -4);
    EXPECT_NE(factor_record(solver.handle, 1)[1], no_factor[1]);
    EXPECT_TRUE(solves(solver, 33));
}

TEST(Factors, KeptAsPreconditionersNeverAnswerForNewValues) {
    Solver solver(grid(11, 8, 8));
    solver.iparam(DETERMINANT) = 1;
    ASSERT_EQ(solver.call(12), 0);
    const double old_determinant = solver.dparam(LOG_DETERMINANT);
    solver.problem.a = other_values(solver.problem, 1);
    solver.iparam(KRYLOV) = -61;
    ASSERT_EQ(solver.call(22), 0);
    // Under this setting phase 22 keeps the old factors for the iteration, as the unchanged
    // determinant shows.
    EXPECT_EQ(solver.dparam(LOG_DETERMINANT), old_determinant);
    solver.iparam(KRYLOV) = 0;
    // Without the iteration the old factors would solve the old matrix, so phase 33 has to notice
    // that they are outdated and factorize the new values.
    EXPECT_TRUE(solves(solver, 33));
}

TEST(Analysis, EvenARejectedOneReplacesAllThatTheHandleHeld) {
    for (int phase : {10, 14, 11}) {
        Solver solver(grid(2, 4, 4));
        ASSERT_EQ(solver.call(12), 0);
        // Column 0 does not exist in indices that count from 1, so each analysis is rejected. The
        // old factors and the old analysis are gone all the same, and phase 33 has nothing to work
        // with.
        solver.problem.ja[1] = 0;
        EXPECT_EQ(solver.call(phase), -7);
        EXPECT_EQ(factor_record(solver.handle, 1), no_factor);
        EXPECT_EQ(Arguments(solver, 33).call(), -7);
        // The handle remains usable for a matrix of another type and size.
        solver.problem = grid(13, 7, 3);
        EXPECT_TRUE(solves(solver, 13));
    }
}

TEST(Analysis, RemembersTheRoomForFactorsAndNotTheLastRequest) {
    Solver solver(grid(2, 4, 4));
    solver.iparam(SOLUTION_IN_B) = 2;
    // The rejected setting must leave no trace in the handle, so the next analysis succeeds once
    // it is withdrawn.
    EXPECT_EQ(solver.call(11), -7);
    solver.iparam(SOLUTION_IN_B) = 0;
    solver.max_fac_store = 3;
    ASSERT_EQ(solver.call(11), 0);
    solver.max_fac_store = 1;
    // Phase 13 passes room for one, yet the three places made before remain, and matrix 3 can
    // still be factorized below.
    EXPECT_TRUE(solves(solver, 13));
    solver.max_fac_store = solver.matrix_number = 3;
    EXPECT_TRUE(solves(solver, 23));
}

TEST(Analysis, ShowsItsMatchingAndTheLatestScalingInTheHandle) {
    // The diagonal has the product 1 * 0.5 and the other two entries 30 * 2, so the matching picks
    // the latter: rows 2 and 1.
    Solver solver(from_rows(11, {{1, 30}, {2, 0.5}}));
    const auto matching = [&] {
        const int* rows = static_cast<const int*>(solver.handle[12]);
        return std::vector(rows, rows + 2);
    };
    const auto scaled = [&](int row, int column) {
        const double* factors = static_cast<const double*>(solver.handle[13]);
        // The array holds the two column factors first and the two row factors after them.
        return factors[2 + row] * solver.problem.a[2 * row + column] * factors[column];
    };
    ASSERT_EQ(solver.call(11), 0);
    EXPECT_THAT(matching(), testing::ElementsAre(2, 1));
    EXPECT_THAT((Vector{scaled(0, 1), scaled(1, 0)}), testing::Each(testing::DoubleEq(1)));

    // With pivoting 2 the factorization computes a new scaling. The factors from the analysis
    // would turn the matched entries into 7 / 30 and 500 / 2 = 250 instead of 1.
    solver.problem.a = {1, 7, 500, 0.5};
    solver.iparam(PIVOTING) = 2;
    ASSERT_EQ(solver.call(22), 0);
    EXPECT_THAT((Vector{scaled(0, 1), scaled(1, 0)}), testing::Each(testing::DoubleNear(1, 1e-14)));

    solver.iparam(MATCHING) = 0;
    ASSERT_EQ(solver.call(11), 0);
    EXPECT_THAT(matching(), testing::ElementsAre(1, 2));
    // Without matching the four products equal the entries exactly, so the scaling changes
    // nothing.
    EXPECT_EQ((Vector{scaled(0, 0), scaled(0, 1), scaled(1, 0), scaled(1, 1)}), solver.problem.a);

    solver.problem = grid(2, 2, 1);
    ASSERT_EQ(solver.call(11), 0);
    // Type 2 is neither matched nor scaled here, and the pointers must be null rather than left
    // over from the matrix before.
    EXPECT_FALSE(solver.handle[12] || solver.handle[13]);
}

TEST(Handle, RecordFollowsThePhases) {
    Solver solver(grid(11, 50, 1), 3);
    solver.set({{USER_PERM, 1}, {TRANSPOSED, 2}});
    // The given order follows the chain from end to end, which is what keeps the factor free of
    // fill: 50 diagonal entries and 49 beside them make the 99 below.
    std::iota(solver.perm.begin(), solver.perm.end(), 1);
    const auto words = [&] {
        Settings found;
        for (int word : {21, 42, 47, 60, 67, 102}) found[word] = record_word(solver.handle, word);
        return found;
    };
    ASSERT_EQ(solver.call(11), 0);
    EXPECT_EQ(words(), (Settings{{21, 1}, {42, 1}, {47, 0}, {60, 36}, {67, 2}, {102, 0}}));
    EXPECT_EQ(record_word<int64_t>(solver.handle, 96), 99);  // a chain has no fill
    ASSERT_EQ(solver.call(22), 0);
    solver.set({{TRANSPOSED, 0}, {CHANGED_VALUES, 5}});
    ASSERT_TRUE(solves(solver, 33));
    // Words 67 and 102 follow iparam(TRANSPOSED) and iparam(CHANGED_VALUES) as last passed, so the
    // record reflects the latest call and not the analysis.
    EXPECT_EQ(words(), (Settings{{21, 1}, {42, 0}, {47, -1}, {60, 36}, {67, 0}, {102, 5}}));

    solver.iparam(KRYLOV) = -61;
    solver.problem.a[0] = NAN;
    // The NaN makes the iteration fail, and word 42, which a successful solve sets to 0, returns
    // to 1.
    ASSERT_EQ(solver.solve(33).error, -4);
    EXPECT_EQ(record_word(solver.handle, 42), 1);
}

TEST(Analysis, CountsTheFactorOnlyIfAsked) {
    Solver solver(grid(11, 6, 6));
    ASSERT_EQ(solver.call(11), 0);
    const int entries = solver.iparam(FACTOR_ENTRIES);
    EXPECT_EQ(entries, record_word<int64_t>(solver.handle, 90) + record_word<int64_t>(solver.handle, 92));
    // iparam(FACTOR_ENTRIES) is both request and answer. It still holds the positive count of the
    // smaller grid, which asks for nothing, so phase 12 leaves the old number there. A value of -1
    // asks again, and phase 22 can answer as well.
    solver.problem = grid(11, 9, 9);
    ASSERT_EQ(solver.call(12), 0);
    EXPECT_EQ(solver.iparam(FACTOR_ENTRIES), entries);
    solver.iparam(FACTOR_ENTRIES) = -1;
    ASSERT_EQ(solver.call(22), 0);
    EXPECT_GT(solver.iparam(FACTOR_ENTRIES), entries);
}

TEST(Settings, ChangedBetweenThePhasesLeaveTheSolutionAsItWas) {
    struct Change {
        int entry, value;
        // Set for entries that may alter the bits of a new factorization. For these only the solve
        // with the kept factors is compared.
        bool shapes_factor = false;
    };
    const Change changes[] = {{THREADS, 1},
                              {THREADS, 8},
                              {THREADS, 1 << 30},
                              {THREADS, -1},
                              {PARALLEL_FACTORIZATION, 0},
                              {PARALLEL_SOLVE, 0},
                              {FIXED_ORDER, 1},
                              {ORDERING, 0},
                              {USER_PERM, 1},
                              {MATCHING, 1},
                              {SCALING, 0},
                              {PARALLEL_ORDERING, 1},
                              {PANEL_WIDTH, 3},
                              {PARTIAL_SOLVE, 1},
                              {PARTIAL_SOLVE, 2},
                              {SCHUR_SIZE, 5},
                              {OUT_OF_CORE, 2},
                              {TWO_LEVEL, 2},
                              {NODES, 4},
                              {BLOCK_SIZE, 2},
                              {DENSE_COLUMNS, 3},
                              {USE_ENTRIES, 0},
                              {TRANSPOSED, -1},
                              {SINGLE_PRECISION, 1, true},
                              {PIVOTING, 1, true},
                              {PERTURBATION, 1, true},
                              {CHANGED_VALUES, 1, true}};
    for (int type : {2, -2, 11, 6})
        for (int threads : {1, 4}) {
            Solver solver(grid(type, 10, 10, 8), threads);
            const Vector expected = solver.solve(13).x;
            for (const Change& change : changes) {
                SCOPED_TRACE(testing::Message() << "type " << type << ", iparam(" << change.entry << ")");
                const int before = std::exchange(solver.iparam(change.entry), change.value);
                EXPECT_TRUE(solver.solve(33).x == expected);
                // For a change that shapes the factor, the short circuit skips phase 23. The
                // factors thus keep the bits of the first solve, and the later changes are
                // compared with the same solution.
                EXPECT_TRUE(change.shapes_factor || solver.solve(23).x == expected);
                // The entry goes back to its old value so that the changes are tried one at a
                // time.
                solver.iparam(change.entry) = before;
            }
        }
}

TEST(Settings, ForStorageOnDiskOrOnNodesAreSafeWithAnyTypeAndValue) {
    // The values include negative ones and combinations of several settings; whatever they select,
    // the solution has to be as accurate as usual.
    for (int type : all_types)
        for (const auto& [disk, two_level, nodes] :
             {std::tuple{1, 0, 0}, {-1, 0, 0}, {40, 1, 0}, {0, 2, 4}, {0, 9, -1}}) {
            Solver solver(grid(type, 12, 12), 4);
            solver.iparam(OUT_OF_CORE) = disk;
            solver.iparam(TWO_LEVEL) = two_level;
            solver.iparam(NODES) = nodes;
            EXPECT_TRUE(solves(solver, 13)) << type << " " << disk << " " << two_level;
        }
}

TEST(Settings, ARetryInDoublePrecisionIsAccurateEvenIfFactorsAreKept) {
    for (int krylov : {0, -61}) {
        Solver solver(grid(-2, 12, 12));
        solver.iparam(SINGLE_PRECISION) = 1;
        const auto single = solver.solve(13);
        // The bounds show that the first factors really are in single precision: the error is too
        // large for double and still small enough for a working solve.
        EXPECT_THAT(single.backward_error, testing::AllOf(testing::Gt(1e-10), testing::Lt(1e-5)));
        solver.iparam(SINGLE_PRECISION) = 0;
        solver.iparam(KRYLOV) = krylov;
        // With krylov -61 this phase would normally keep the old factors as a preconditioner.
        // Since the precision has changed, it has to compute new ones.
        ASSERT_EQ(solver.call(22), 0);
        // The iteration is switched off and the values are withheld, so the accuracy below can
        // come only from double precision factors that phase 22 has stored.
        solver.iparam(KRYLOV) = 0;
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
            solver.iparam(REFINEMENT) = steps;
            solver.iparam(KRYLOV) = krylov;
            // The copy is needed to check that phase 13 leaves b as it was, and to restore it
            // after the solves that overwrite it.
            const Vector given = random_vector(solver.problem, 3);
            Vector b = given, x(b.size());
            ASSERT_EQ(solver.call(13, b.data(), x.data(), 3), 0);
            EXPECT_EQ(b, given);
            EXPECT_LT(backward_error(solver.problem, x, given), accurate);
            const Vector expected = x;

            // b and x are one array here. Refinement and iteration need the right-hand side for
            // their residuals after the first solution has been found, so it must be kept
            // elsewhere while the array is overwritten.
            EXPECT_EQ(solver.call(33, b.data(), b.data(), 3), 0);
            EXPECT_EQ(b, expected);
            solver.iparam(SOLUTION_IN_B) = 1;
            b = given;
            // x is cleared so that the solution of the earlier call cannot pass for a new one.
            x.assign(x.size(), 0);
            EXPECT_EQ(solver.call(33, b.data(), x.data(), 3), 0);
            EXPECT_EQ(b, expected);
            EXPECT_EQ(x, expected);
        }
}

TEST(Solution, IsRefinedForPerturbedPivotsUnlessTheCallerSaysOtherwise) {
    // Both diagonal entries are zero, so a pivot has to be perturbed. That alone brings on two
    // steps of refinement, though the caller asked for none.
    Solver solver(from_rows(-2, {{0, 1}, {1, 0}}));
    ASSERT_TRUE(solves(solver, 13));
    EXPECT_EQ(solver.iparam(PERTURBED_PIVOTS), 1);
    EXPECT_EQ(solver.iparam(REFINEMENT_STEPS), 2);
    EXPECT_EQ(solver.iparam(DIAGNOSTIC), -34);
    EXPECT_LT(solver.dparam(RELATIVE_RESIDUAL), 1e-12);

    struct Case {
        int entry, value, steps, perturbed;
    };
    // iparam(PERTURBED_PIVOTS) is also read by the solve. Zero does not hide the pivot recorded
    // with the factors, while -1 gives up the refinement and the count. The other rows show that
    // -99 and a fixed order turn refinement off, and that a given number of steps replaces the
    // two.
    for (const Case c : {Case{PERTURBED_PIVOTS, 0, 2, 1},
                         {PERTURBED_PIVOTS, -1, 0, 0},
                         {REFINEMENT, -99, 0, 1},
                         {FIXED_ORDER, 1, 0, 1},
                         {REFINEMENT, 1, 1, 1}}) {
        SCOPED_TRACE(c.entry);
        const int before = std::exchange(solver.iparam(c.entry), c.value);
        EXPECT_EQ(solver.solve(33).error, 0);
        EXPECT_EQ(solver.iparam(REFINEMENT_STEPS), c.steps);
        EXPECT_EQ(solver.iparam(PERTURBED_PIVOTS), c.perturbed);
        solver.iparam(c.entry) = before;
    }

    // The values 2, 1, 2 need no perturbed pivot, so no step follows by itself. A count of 5
    // written by the caller then brings refinement back, and the record takes it over.
    solver.problem.a = {2, 1, 2};
    ASSERT_TRUE(solves(solver, 23));
    EXPECT_EQ(solver.iparam(REFINEMENT_STEPS), 0);
    solver.iparam(PERTURBED_PIVOTS) = 5;
    ASSERT_TRUE(solves(solver, 33));
    EXPECT_GT(solver.iparam(REFINEMENT_STEPS), 0);
    EXPECT_EQ(record_word(solver.handle, 61), 5);
}

// The units of the rows are 1e10, 1 and 1e-10: rounding errors of the first exceed b, and x is exact all the same.
TEST(Solution, WithAResidualAboveTheRightHandSideIsTrustedOnceItHasSettled) {
    Solver solver(from_rows(-2, {{3e19, 1e10, 1}, {1e10, 3, 1e-10}, {1, 1e-10, -3e-21}}));
    for (const int steps : {1, 2}) {
        solver.iparam(REFINEMENT) = steps;
        const auto solution = solver.solve(13, {0, 0, 1e-10});
        EXPECT_EQ(solution.error, 0);
        // Taken in the units of the rows, the matrix is (0.3, 1, 1), (1, 3, 1), (1, 1, -0.3) with
        // the right-hand side 0, 0, 1. Its determinant is -1.27 and the cofactor for the first
        // unknown is -2, so that unknown is 2 / 1.27, and x[0] is 1e-10 times as large.
        EXPECT_NEAR(1e10 * solution.x[0], 2 / 1.27, 1e-14);
    }
}

TEST(Solution, OfPartOfTheSystemIsNeitherRefinedNorIterated) {
    for (const Settings& part : {Settings{{STAGE, 1}},
                                 {{PARTIAL_SOLVE, 1}},
                                 {{PARTIAL_SOLVE, 2}},
                                 {{SCHUR_SIZE, 2}},
                                 {{PARTIAL_SOLVE, 2}, {SCHUR_SIZE, 2}}}) {
        SCOPED_TRACE(testing::PrintToString(part));
        Solver solver(grid(-2, 4, 4));
        solver.set(part);
        // Marks the last two of the 16 rows, which the partial solves read from perm.
        solver.perm[14] = solver.perm[15] = 1;
        const auto plain = solver.solve(13);
        ASSERT_EQ(plain.error, 0);
        for (const Settings& improvement : {Settings{{REFINEMENT, 2}}, {{KRYLOV, -61}}}) {
            solver.set(improvement);
            // A partial solution does not satisfy the full system, so a residual would be large
            // for a correct result, and a correction would spoil it. The settings therefore must
            // change nothing, down to the last bit.
            EXPECT_EQ(solver.solve(33).x, plain.x);
            EXPECT_EQ(solver.iparam(REFINEMENT_STEPS) + solver.iparam(DIAGNOSTIC), 0);
        }
    }
}

TEST(Order, ComesBackInPermWhenAsked) {
    // One pivot block, in which the largest diagonal entry is taken first.
    Solver solver(from_rows(-2, {{1, .1, .1}, {.1, 3, .1}, {.1, .1, -9}}));
    const std::vector<int> unwritten{0, 0, 0};
    ASSERT_EQ(solver.call(12), 0);
    EXPECT_EQ(solver.perm, unwritten);

    solver.iparam(USER_PERM) = -1;
    ASSERT_EQ(solver.call(11), 0);
    // perm is set back to zeros, so that the next check sees what phase 22 writes and not what the
    // analysis left.
    const std::vector<int> analysed = std::exchange(solver.perm, unwritten);
    EXPECT_THAT(analysed, testing::UnorderedElementsAre(1, 2, 3));
    solver.iparam(RETURN_ORDER) = 2;
    ASSERT_EQ(solver.call(22), 0);
    EXPECT_EQ(solver.perm, analysed);
    solver.iparam(RETURN_ORDER) = 1;
    ASSERT_EQ(solver.call(22), 0);
    // Setting 1 includes the interchanges within the block: the diagonal is 1, 3, -9 and by
    // modulus row 3 comes first, then 2, then 1. Setting 2 above gave the order of the analysis
    // alone.
    EXPECT_THAT(solver.perm, testing::ElementsAre(3, 2, 1));

    solver.perm = unwritten;
    solver.problem.type = 2;
    // Type 2 does not allow the pivot -9, so the factorization fails. There are no complete
    // interchanges to report, and perm receives the order of the analysis.
    EXPECT_EQ(solver.call(22), -4);
    EXPECT_EQ(solver.perm, analysed);
}

TEST(Determinant, IsThatOfTheUnscaledMatrixAndHasAPhaseOnlyIfComplex) {
    for (int type : all_types) {
        SCOPED_TRACE(type);
        Solver solver(from_rows(type, {{4, 1}, {1, 4}}));
        // The 7s show which entries are written: neither without a request, and the phase only for
        // types 3, 6 and 13.
        solver.dparam(DETERMINANT_PHASE) = solver.dparam(LOG_DETERMINANT) = 7;
        ASSERT_EQ(solver.call(12), 0);
        EXPECT_EQ(solver.dparam(LOG_DETERMINANT), 7);
        solver.iparam(DETERMINANT) = 1;
        ASSERT_EQ(solver.call(22), 0);
        EXPECT_NEAR(solver.dparam(LOG_DETERMINANT), std::log(15), 1e-14);
        // The determinant is 4 * 4 - 1 = 15, so its phase is a multiple of a full turn. Comparing
        // cosines accepts any such multiple, and cos(7), about 0.75, stands for the untouched
        // mark.
        EXPECT_NEAR(std::cos(solver.dparam(DETERMINANT_PHASE)), type == 3 || type == 6 || type == 13 ? 1 : std::cos(7),
                    1e-14);
    }
}

}  // namespace
