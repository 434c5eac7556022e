// Residual correction, and CG and CGS with a factor that is kept from an earlier matrix.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "solver.hpp"
#include "support/output.hpp"

namespace {

using namespace harness;
using testing::HasSubstr;

// The last digit picks the method, 1 for CGS and 2 for CG, and the digits before it are the
// exponent of the tolerance: -121 stops at 1e-12, the -61 further down at 1e-6.
constexpr int cgs = -121, cg = -122;  // to 1e-12, with a step limit that does not depend on the clock

void scale(Vector& values, double factor) {
    for (double& value : values) value *= factor;
}

// Symmetric types stay so; a definite matrix stays definite.
void change_diagonal(Problem& p, double by) {
    // The factor runs from 1 to 1 + by with i % 7, so this is no mere scaling of the matrix: with
    // by = 1e-3, row i = 3 is multiplied by 1.0005. The index k * width() hits the real part
    // alone, so a Hermitian diagonal stays real.
    for (int i = 0; i < p.n; ++i)
        for (int k = p.ia[i] - 1; k < p.ia[i + 1] - 1; ++k)
            if (p.ja[k] == i + 1) p.a[k * p.width()] *= 1 + by * (i % 7) / 6;
}

TEST(Refinement, MendsTheFactorOfANearbyMatrixAtAnyScale) {
    for (int type : all_types)
        for (int steps : {30, -30})
            for (double size : {1., 1e-200, 1e200}) {
                SCOPED_TRACE(testing::Message() << "type " << type << ", steps " << steps << ", size " << size);
                Solver solver(grid(type, 7, 6, 5));
                ASSERT_EQ(solver.call(12), 0);
                // From here the factor belongs to the old values and the residual to the new ones.
                // They differ by at most one part in a thousand, so a step gains roughly three
                // digits: several steps are needed, but far fewer than the 30 allowed.
                change_diagonal(solver.problem, 1e-3);
                solver.iparam(REFINEMENT) = steps;
                solver.iparam(TRANSPOSED) = steps < 0;
                Vector b = random_vector(solver.problem, 2);
                // The square of 1e200 overflows and that of 1e-200 is 0, so norms taken from plain
                // sums of squares would fail at these sizes.
                scale(b, size);
                const auto solution = solver.solve(33, b);
                EXPECT_EQ(solution.error, 0);
                EXPECT_LT(solution.backward_error, 1e-15);
                EXPECT_THAT(solver.iparam(REFINEMENT_STEPS), testing::AllOf(testing::Gt(3), testing::Lt(15)));
                EXPECT_THAT(solver.dparam(RELATIVE_RESIDUAL), testing::AllOf(testing::Gt(0), testing::Lt(1e-14)));
            }
}

TEST(Refinement, TakesAHermitianDiagonalForRealAsTheFactorDoes) {
    for (int type : {4, -4})
        for (const Settings& improvement : {Settings{{REFINEMENT, 5}}, Settings{{KRYLOV, cgs}}}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", iparam " << improvement.begin()->first);
            // The solver gets a diagonal with imaginary parts 1 and -2, but its answer is measured
            // against this matrix, which lacks them. Residuals that included them would pull x
            // towards another system than the one the factor solves.
            const Problem real = from_rows(type, {{4, Complex(1, 2)}, {0, 5}});
            Solver solver(from_rows(type, {{Complex(4, 1), Complex(1, 2)}, {0, Complex(5, -2)}}));
            solver.set(improvement);
            const Vector b{1, 2, 3, 4};
            const auto solution = solver.solve(13, b);
            EXPECT_EQ(solution.error, 0);
            EXPECT_LT(backward_error(real, solution.x, b), 1e-15);
        }
}

TEST(Refinement, ReportsWhatItCannotMend) {
    Solver solver(grid(11, 8, 8));
    ASSERT_EQ(solver.call(12), 0);
    solver.iparam(REFINEMENT) = 10;

    Vector b = random_vector(solver.problem);
    b[3] = NAN;
    EXPECT_EQ(solver.solve(33, b).error, -4);

    // The factor is still that of A while the matrix is now 4 A. The first x is 4 times the
    // solution, an error of 3 solutions, and a correction turns an error e into e - 4 e = -3 e:
    // next come -9, then 27.
    scale(solver.problem.a, 4);  // every step triples the error
    for (int steps : {1, 2, -3, 10}) {
        solver.iparam(REFINEMENT) = steps;
        EXPECT_EQ(solver.solve(33).error, -4) << steps << " steps";
    }

    scale(solver.problem.a, 0.25);
    // A zero b must give a residual of 0, not 0 / 0.
    EXPECT_EQ(solver.solve(33, Vector(b.size())).error, 0);
    EXPECT_EQ(solver.dparam(RELATIVE_RESIDUAL), 0);
}

TEST(Refinement, FailsWhenItStallsFarFromAnySolution) {
    // Without scaling every pivot is replaced by one that is far too large: x stays near 0, and no step changes that.
    Solver tiny(from_rows(11, {{2e-20, 1e-20}, {1e-20, 3e-20}}));
    tiny.iparam(SCALING) = tiny.iparam(MATCHING) = 0;
    ASSERT_EQ(tiny.call(12), 0);
    for (int steps : {0, 1, 3, -3}) {
        tiny.iparam(REFINEMENT) = steps;
        EXPECT_EQ(tiny.solve(33).error, -4) << steps << " steps";
    }

    // The scaling of the analysis does the same to a single row, once its values have changed.
    Solver kept(from_rows(11, {{1e20, 1}, {1, 3}}));
    // The analysis takes its scaling from 1e20 and keeps it for the 2 put there afterwards. For b
    // = (1, 0.5) the solution is (0.5, 0), wholly in the badly scaled unknown. For (1e9, 3e9) it
    // is (0, 1e9), which does without that unknown, so this column is solved, and its size must
    // not hide the failure of the other.
    ASSERT_EQ(kept.call(11), 0);
    kept.problem.a.front() = 2;
    for (int steps : {0, 3, -3}) {
        kept.iparam(REFINEMENT) = steps;
        EXPECT_EQ(kept.solve(23, {1, 0.5}).error, -4) << steps << " steps";
        EXPECT_EQ(kept.solve(33, {1, 0.5, 1, 0.5}).error, -4) << steps << " steps";
        EXPECT_EQ(kept.solve(33, {1e9, 3e9, 1, 0.5}).error, -4) << steps << " steps, beside a large solved column";
    }

    Solver solver(grid(11, 8, 8));
    ASSERT_EQ(solver.call(12), 0);
    scale(solver.problem.a, 2);  // x goes back and forth between 0 and twice the solution
    solver.iparam(REFINEMENT) = 2;
    // An error e becomes e - 2 e = -e, so the residual keeps the norm of b: it does not grow, but
    // a lack of progress is a failure too.
    EXPECT_EQ(solver.solve(33).error, -4);
}

TEST(Refinement, FailsWithoutASolutionInAnyColumn) {
    for (int type : {-2, 11}) {
        Solver solver(from_rows(type, {{1, 1}, {1, 1}}));
        ASSERT_EQ(solver.call(12), 0);
        EXPECT_EQ(solver.iparam(PERTURBED_PIVOTS), 1);
        for (int steps : {0, 1, 2, -3, 10}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", " << steps << " steps");
            solver.iparam(REFINEMENT) = steps;
            // The matrix is singular, and it can produce just vectors with two equal entries. That
            // rules out (1, -1) and (1, 0) but not (1e9, 1e9) or (1, 1). The verdict falls by
            // column: a large solvable one does not excuse its neighbour.
            EXPECT_EQ(solver.solve(33, {1, -1}).error, -4);
            EXPECT_EQ(solver.iparam(DIAGNOSTIC), steps == 0 ? -34 : 0);
            EXPECT_EQ(solver.solve(33, {1, 0}).error, -4);
            EXPECT_EQ(solver.solve(33, {1e9, 1e9, 1, -1}).error, -4);
            EXPECT_EQ(solver.solve(33, {1e9, 1e9, 1, 1}).error, 0);
        }
    }
}

// Beside the large entry, the rounding errors of A x exceed b; and in single precision the first correction is no tiny
// one.
TEST(Refinement, TrustsAnXThatHasSettledWhateverItsResidual) {
    // The determinant is 50 - 49 = 1 and the solution is (-7, 1e16). In the first row two terms of
    // 7e16 cancel, where neighbouring doubles are 8 apart, so the residual can exceed the 1 in b
    // though x is as good as doubles allow. The digits lost in 50 - 49 are why x[1] is checked
    // loosely.
    Solver solver(from_rows(11, {{1e16, 7}, {7, 5e-15}}));
    solver.iparam(SCALING) = solver.iparam(MATCHING) = 0;
    solver.iparam(SINGLE_PRECISION) = solver.iparam(REFINEMENT) = 1;
    const auto solution = solver.solve(13, {0, 1});
    EXPECT_EQ(solution.error, 0);
    EXPECT_NEAR(solution.x[1], 1e16, 1e5);
}

// Large enough for parallel products and sums.
TEST(Refinement, SameBitsForEveryNumberOfThreads) {
    const struct { int type, transposed, iteration; } cases[] = {{2, 0, cg}, {-4, 0, 0}, {11, 1, cgs}, {13, 0, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type);
        Solver solver(grid(c.type, 300, 230), 4);
        ASSERT_EQ(solver.call(12), 0);
        change_diagonal(solver.problem, 1e-4);
        solver.iparam(KRYLOV) = c.iteration;
        solver.iparam(REFINEMENT) = 8;
        solver.iparam(TRANSPOSED) = c.transposed;
        const auto parallel = solver.solve(33);
        EXPECT_LT(parallel.backward_error, 1e-13);
        solver.iparam(THREADS) = 1;
        // A floating-point sum depends on the order of its additions, so equal bits need partial
        // sums that are cut alike for one thread and for four. Both solves use the same factor, so
        // this compares the solve phase alone.
        EXPECT_TRUE(solver.solve(33).x == parallel.x);
    }
}

TEST(Iteration, KeptFactorSolvesNewValuesBesideAZeroColumn) {
    const struct {
        int type, method;
    } cases[] = {{2, cg}, {2, cgs}, {-2, cgs}, {11, cgs}, {6, cgs}, {4, cgs}, {13, cgs}};
    for (const auto& c : cases)
        for (double size : {1., 1e-200, 1e200}) {
            SCOPED_TRACE(testing::Message() << "type " << c.type << ", method " << c.method << ", size " << size);
            Solver solver(grid(c.type, 9, 8, 7));
            solver.iparam(KRYLOV) = c.method;
            Vector b = random_vector(solver.problem, 3);
            scale(b, size);
            const size_t length = b.size() / 3;
            std::fill_n(b.begin(), length, 0.);

            const auto fresh = solver.solve(13, b);
            EXPECT_EQ(fresh.error, 0);
            EXPECT_LT(fresh.backward_error, 1e-14);
            EXPECT_EQ(solver.iparam(DIAGNOSTIC), c.method == cg ? 2 : 1);

            change_diagonal(solver.problem, 0.1);
            // With KRYLOV set, phase 23 keeps the factor of the first call as a preconditioner and
            // does not compute a new one. The step count shows it: more than two, where the fresh
            // factor took one or two.
            const auto kept = solver.solve(23, b);
            EXPECT_EQ(kept.error, 0);
            EXPECT_LT(kept.backward_error, 1e-11);
            EXPECT_GT(solver.iparam(DIAGNOSTIC), 2);
            EXPECT_EQ(Vector(kept.x.begin(), kept.x.begin() + length), Vector(length));
        }
}

// The solve of so many columns takes far longer than the factorization.
TEST(Iteration, FactorOfThePresentValuesGetsAllTheStepsItNeeds) {
    Solver solver(grid(11, 16, 16));
    solver.iparam(SINGLE_PRECISION) = 1;
    // This asks for CGS to 1e-10 and, being positive, leaves the step limit tied to the clock. A
    // factor in single precision needs further steps, which a limit measured against the short
    // factorization would cut off.
    solver.iparam(KRYLOV) = 101;
    for (int phase : {13, 33}) {
        const auto solution = solver.solve(phase, random_vector(solver.problem, 1024));
        EXPECT_EQ(solution.error, 0);
        EXPECT_LT(solution.backward_error, 1e-12);
    }
}

// One step hits the solution, and the next one would divide 0 by 0.
TEST(Iteration, ExactStepIsNoBreakdown) {
    for (int method : {cg, cgs}) {
        Solver solver(from_rows(2, {{4, 2}, {2, 5}}));
        solver.iparam(KRYLOV) = method;
        ASSERT_EQ(solver.call(12), 0);
        // The matrix is now twice the factored one, so the preconditioned matrix is 2 I. The first
        // direction is (2, 2), and a step of 1/2 lands on (1, 1) with residual 0.
        scale(solver.problem.a, 2);
        const auto solution = solver.solve(33, {12, 14});
        EXPECT_EQ(solution.error, 0);
        EXPECT_EQ(solution.x, Vector({1, 1}));
    }
}

// A tiny pivot inflates the first solution, by which corrections are measured; a huge one hides a residual.
TEST(Iteration, FactorOfAVeryDifferentMatrixGivesNoFalseSuccess) {
    for (int method : {-61, -62})
        for (double factor : {1e-7, 1e14}) {
            SCOPED_TRACE(testing::Message() << "method " << method << ", factor " << factor);
            Solver solver(grid(2, 20, 20));
            const Vector values = solver.problem.a;
            // The first row loses the ia[1] - 2 entries after its diagonal, so the factor treats
            // the first unknown on its own, with a pivot that is wrong by factor: 1e-7 blows up
            // its share of a solution, 1e14 shrinks it to almost nothing.
            std::fill_n(&solver.problem.a[1], solver.problem.ia[1] - 2, 0.);
            solver.problem.a[0] *= factor;
            solver.iparam(KRYLOV) = method;
            ASSERT_EQ(solver.call(12), 0);
            solver.problem.a = values;
            change_diagonal(solver.problem, 0.5);
            const auto solution = solver.solve(33);
            EXPECT_TRUE(solution.error == -4 || solution.backward_error < 1e-4) << solution.backward_error;
        }
}

// These come upon a small correction long before the solution.
TEST(Iteration, OneSmallCorrectionIsNoSolution) {
    using Rows = std::vector<std::vector<Complex>>;
    const struct {
        int method;
        Rows before, now;
        Vector b;
    } cases[] = {
        {-61, {{7, 9, -5}, {9, -4, 7}, {-5, 7, -8}}, {{8, 8, -6}, {8, -5, 8}, {-6, 8, -8}}, {4, 3, 4}},
        {-62,
         {{-3, 9, -9, 2}, {9, -1, 6, -5}, {-9, 6, 1, 7}, {2, -5, 7, -1}},
         {{-2, 10, -10, 2}, {10, 0, 7, -6}, {-10, 7, 0, 7}, {2, -6, 7, -1}},
         {-2, 3, -1, -3}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.method);
        Solver solver(from_rows(-2, c.before));
        solver.iparam(KRYLOV) = c.method;
        ASSERT_EQ(solver.call(12), 0);
        solver.problem = from_rows(-2, c.now);
        const auto solution = solver.solve(33, c.b);
        EXPECT_EQ(solution.error, 0);
        EXPECT_LT(solution.backward_error, 1e-5);
    }
}

TEST(Iteration, FailureIsAnErrorAndTheNextCallFactorizes) {
    const struct {
        int type, method;
        double factor;
    } cases[] = {{2, cg, 1e-16}, {2, cgs, 1e-16}, {11, cgs, 1e16}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "type " << c.type << ", method " << c.method);
        Solver solver(grid(c.type, 9, 8));
        solver.iparam(KRYLOV) = c.method;
        ASSERT_EQ(solver.call(12), 0);
        scale(solver.problem.a, c.factor);
        change_diagonal(solver.problem, 0.5);
        EXPECT_EQ(solver.solve(33).error, -4);
        EXPECT_LT(solver.iparam(DIAGNOSTIC), 0);
        // KRYLOV still asks for the kept factor, yet this phase 23 has to compute a new one: the
        // handle must remember that the old one failed.
        const auto again = solver.solve(23);
        EXPECT_EQ(again.error, 0);
        EXPECT_LT(again.backward_error, 1e-14);
    }
}

TEST(Iteration, ComplexValuesHaveNoConjugateGradients) {
    Solver solver(grid(4, 4, 4));
    solver.iparam(KRYLOV) = cg;
    EXPECT_EQ(solver.solve(13).error, -4);
    EXPECT_EQ(solver.iparam(DIAGNOSTIC), -999990);
}

TEST(Iteration, PrintsItsSteps) {
    const struct {
        int type, iteration, steps;
        const char* line;
    } cases[] = {
        {2, cg, 0, "[VELDRIS] cg-iteration:  2.   0."},
        {2, cgs, 0, " cgs-init:  0.   0."},
        {2, cgs, 0, "   0.100E-11\n[VELDRIS] cgs-iteration:  1.   0."},
        {6, cgs, 0, "\n cgs-iteration:  1.   0."},
        {2, 0, 2, "[VELDRIS] ref_it:           2  rel res: "},
    };
    for (const auto& c : cases) {
        Solver solver(grid(c.type, 5, 5));
        solver.iparam(KRYLOV) = c.iteration;
        solver.iparam(REFINEMENT) = c.steps;
        ASSERT_EQ(solver.call(12), 0);
        change_diagonal(solver.problem, 0.01);
        // The level is raised after the factorization, so the captured text comes from the solve.
        // The line break that opens the text for type 6 pins that complex CGS prints its steps
        // without the [VELDRIS] of the real one.
        solver.message_level = 1;
        EXPECT_THAT(output_of([&] { solver.solve(33); }).out, HasSubstr(c.line));
    }
}

}  // namespace
