// Parts of a solve: its stages, the marked entries alone, and all but a Schur block.
#include <functional>
#include <numeric>

#include "factors.hpp"

using namespace solve_tests;

namespace {

const Problem small_graph = grid(2, 5, 4, 3), large_graph = grid(2, 11, 10, 10);  // the large one is worth threads

// Runs the stages one after another, each taking the result of the one before as its right-hand
// side. STAGE goes back to 0 at the end, so that a later call of solved() is a whole solve again.
Vector staged(Solver& solver, Vector v, const std::vector<int>& codes, size_t length = 0) {
    for (int code : codes) {
        solver.iparam(STAGE) = code;
        v = solved(solver, v, length);
    }
    solver.iparam(STAGE) = 0;
    return v;
}

using Selection = std::function<bool(int index)>;

// The selected entries of all columns.
Vector compact(const Problem& problem, const Vector& v, Selection selected) {
    // k counts doubles over all columns. With two doubles per entry and n = 120, k = 243 is entry
    // 121, which is index 1 of the second column; both parts of an entry are thus kept or dropped
    // together.
    Vector kept;
    for (size_t k = 0; k < v.size(); ++k)
        if (selected(int(k / problem.width() % problem.n))) kept.push_back(v[k]);
    return kept;
}

// `v` in the selected entries, `other` elsewhere.
Vector mixed(const Problem& problem, const Vector& v, Vector other, Selection selected) {
    for (size_t k = 0; k < v.size(); ++k)
        if (selected(int(k / problem.width() % problem.n))) other[k] = v[k];
    return other;
}

class Stages : public testing::TestWithParam<FactorKind> {};
INSTANTIATE_TEST_SUITE_P(Solve, Stages, testing::ValuesIn(factor_kinds), name_of);

}  // namespace

TEST_P(Stages, InTurnGiveTheWholeSolve) {
    const FactorKind& kind = GetParam();
    // Stages 1 and -1 must agree, and stage 2 must equal -2 followed by -3. The pair -12, -23
    // splits D into two roots, so it joins only where there is no D or where D is a complex
    // diagonal without Bunch-Kaufman blocks.
    std::vector<std::vector<int>> sequences = {{1, 2}, {1, -2, -3}, {-1, -2, -3}};
    if (!kind.has_d() || (kind.type == 6 && !kind.bunch_kaufman)) sequences.push_back({-12, -23});
    for (const Problem& graph : {small_graph, large_graph}) {
        Solver solver(kind.problem(graph), 4);
        kind.set(solver);
        ASSERT_EQ(solver.call(12), 0);
        for (int transposed = 0; transposed <= kind.is_lu(); ++transposed)
            for (int columns : {1, 10}) {
                SCOPED_TRACE(testing::Message() << columns << " columns, transposed " << transposed);
                solver.iparam(TRANSPOSED) = transposed;
                const Vector b = random_vector(solver.problem, columns), x = solved(solver, b);
                for (const auto& codes : sequences)
                    EXPECT_LT(distance(staged(solver, b, codes), x), 1e-13) << testing::PrintToString(codes);
                // With a D, such a code hands the right-hand side back unchanged; without one, it
                // runs the whole solve. Both are compared exactly.
                EXPECT_TRUE(staged(solver, b, {-5}) == (kind.has_d() ? b : x)) << "a code without a meaning";
            }
    }
}

// With A = L D L', the first half y = inv(sqrt(D)) inv(L) b has y' y = b' x.
TEST(Solve, SplitsOnlyAPositiveDiagonalIntoRoots) {
    struct Case {
        int type, values_of, bunch_kaufman, single, error;
    };
    const Case cases[] = {{-2, 2, 0, 0, 0},   {-2, 2, 0, 1, 0},  {-4, 4, 0, 0, 0}, {-2, -2, 0, 0, -4},
                          {-4, -4, 0, 0, -4}, {-2, 2, 1, 0, -4}, {6, 6, 1, 0, -4}};
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &c - cases);
        // The values come from the type in values_of and only the label changes afterwards. Type
        // -2 with the values of type 2 is therefore a definite matrix factored as an indefinite
        // one, whose D is positive.
        Problem problem = paired(c.values_of, small_graph);
        problem.type = c.type;
        Solver solver(problem);
        FactorKind{"", c.type, c.bunch_kaufman, 0, c.single}.set(solver);
        ASSERT_EQ(solver.call(12), 0);
        const Vector b = random_vector(problem, 3), x = solved(solver, b);
        if (c.error == 0) {
            const Vector y = staged(solver, b, {-12});
            // The sums run over the doubles of all three columns at once. The bound of 1e-6 has to
            // leave room for the case with a single precision factor.
            EXPECT_NEAR(std::inner_product(y.begin(), y.end(), y.begin(), 0.) /
                            std::inner_product(b.begin(), b.end(), x.begin(), 0.),
                        1, 1e-6);
            EXPECT_LT(distance(staged(solver, y, {-23}), x), 1e-6);
            continue;
        }
        // Both halves must be refused with the expected error and leave the right-hand side as it
        // was. Only the Bunch-Kaufman cases also print a message.
        for (int code : {-12, -23}) {
            Vector given = b, result(b.size());
            solver.iparam(STAGE) = code;
            testing::internal::CaptureStdout();
            EXPECT_EQ(solver.call(33, given.data(), result.data(), 3), c.error);
            EXPECT_EQ(testing::internal::GetCapturedStdout(),
                      c.bunch_kaufman ? " Not implemented! (ublkldlslvs1)\n" : "");
            EXPECT_TRUE(given == b);
        }
        // After the refusals the same factor must still give the earlier solution bit for bit.
        EXPECT_TRUE(staged(solver, b, {0}) == x);
    }
}

TEST_P(Stages, PartialSolvesGiveTheMarkedEntriesOfTheWholeOne) {
    struct Case {
        const Problem& graph;
        Selection marked;
    };
    const Case cases[] = {{small_graph, [](int i) { return i % 7 == 2; }},
                          {small_graph, [](int) { return true; }},
                          {large_graph, [](int i) { return i % 500 == 3; }},
                          {large_graph, [](int i) { return i % 200 < 70; }}};
    const FactorKind& kind = GetParam();
    for (const Case& c : cases) {
        Solver solver(kind.problem(c.graph), 4);
        const Problem& problem = solver.problem;
        kind.set(solver);
        // The marks go into perm as 0 or 1 and have to be there, with PARTIAL_SOLVE set, before
        // phase 12 analyses the matrix. Later changes of PARTIAL_SOLVE reuse that factor.
        for (int i = 0; i < problem.n; ++i) solver.perm[i] = c.marked(i);
        solver.iparam(PARTIAL_SOLVE) = 1;
        ASSERT_EQ(solver.call(12), 0);
        for (int transposed = 0; transposed <= kind.is_lu(); ++transposed)
            for (int columns : {1, 18}) {
                SCOPED_TRACE(testing::Message()
                             << "case " << &c - cases << ", " << columns << " columns, transposed " << transposed);
                solver.iparam(TRANSPOSED) = transposed;
                // b is zero in the unmarked entries, while noisy has random values there. The
                // whole solve of b is the reference for the partial ones.
                const Vector noisy = random_vector(problem, columns),
                             b = mixed(problem, noisy, Vector(noisy.size()), c.marked);
                solver.iparam(PARTIAL_SOLVE) = 0;
                const Vector x = solved(solver, b), short_x = compact(problem, x, c.marked);
                EXPECT_LT(backward_error(problem, x, b, transposed), kind.tolerance());

                solver.iparam(PARTIAL_SOLVE) = 1;
                // The partial solve gets noisy, yet must match the solution for b: unmarked
                // entries of the right-hand side do not count, and they appear unchanged in the
                // result.
                EXPECT_LT(distance(solved(solver, noisy), mixed(problem, x, noisy, c.marked)), 1e-13);
                EXPECT_LT(distance(compact(problem, staged(solver, b, {1, 2}), c.marked), short_x), 1e-13);

                solver.iparam(PARTIAL_SOLVE) = 2;
                // In this mode the columns hold the marked entries alone, one column directly
                // after the other. With 17 marked entries of one double and 18 columns there are
                // 306 doubles; solved() divides them by the length 17 to get the 18 columns back.
                const Vector short_b = compact(problem, b, c.marked);
                EXPECT_LT(distance(solved(solver, short_b, short_b.size() / columns), short_x), 1e-13);
                EXPECT_LT(distance(staged(solver, short_b, {1, 2}, short_b.size() / columns), short_x), 1e-13);
            }
    }
}

TEST(Solve, CompactColumnsWithoutMarksAreEmpty) {
    Solver solver(paired(2, small_graph));
    solver.iparam(PARTIAL_SOLVE) = 2;
    ASSERT_EQ(solver.call(12), 0);
    // One double each is enough for three columns, because a column without marked entries has
    // length zero. x must keep its 2.
    double b = 1, x = 2;
    EXPECT_EQ(solver.call(33, &b, &x, 3), 0);
    EXPECT_EQ(x, 2);
}

TEST_P(Stages, SchurRowsTakePartOnlyInTheStagesOfLdl) {
    const FactorKind& kind = GetParam();
    for (const Problem& graph : {small_graph, large_graph}) {
        Solver solver(paired(kind.type, graph), 4);
        const Problem& problem = solver.problem;
        kind.set(solver);
        // Dividing first keeps the size even, so the block never cuts through a pair of coupled
        // unknowns: n = 130 gives 12, not 13.
        solver.iparam(SCHUR_SIZE) = problem.n / 20 * 2;
        const Selection in_schur = [&](int i) { return i >= problem.n - solver.iparam(SCHUR_SIZE); };
        ASSERT_EQ(solver.call(12), 0);
        for (int transposed = 0; transposed <= kind.is_lu(); ++transposed)
            for (int columns : {1, 3}) {
                SCOPED_TRACE(testing::Message() << columns << " columns, transposed " << transposed);
                solver.iparam(TRANSPOSED) = transposed;
                const Vector x = random_vector(problem, columns), zero(x.size());
                // Write x as [x1; x2] with x2 in the Schur rows. This is A [x1; 0], so b becomes
                // [A11 x1; x2], and a solve that leaves out the Schur block must return x1 and
                // pass x2 through.
                const Vector leading = multiply(problem, mixed(problem, zero, x, in_schur), transposed);
                const Vector b = mixed(problem, x, leading, in_schur);
                EXPECT_LT(distance(solved(solver, b), x), kind.tolerance());
                EXPECT_TRUE(compact(problem, solved(solver, b), in_schur) == compact(problem, b, in_schur));
                if (!kind.has_d()) {
                    EXPECT_LT(distance(staged(solver, b, {1, 2}), x), kind.tolerance());
                    continue;
                }
                // The Schur rows of b - A [x1; 0] are left; with the rest of the solution there, all of it follows.
                Vector reduced = b;
                for (size_t k = 0; k < b.size(); ++k) reduced[k] -= leading[k];
                EXPECT_LT(
                    distance(compact(problem, staged(solver, b, {1}), in_schur), compact(problem, reduced, in_schur)),
                    kind.tolerance());
                // Stage 1 applied to A x leaves S x2 in the Schur rows, S being the Schur
                // complement. Putting x2 there stands for the caller's own solve with S, after
                // which the remaining stages must recover x1.
                const Vector y = mixed(problem, x, staged(solver, multiply(problem, x), {1}), in_schur);
                EXPECT_LT(distance(staged(solver, y, {2}), x), kind.tolerance());
                EXPECT_LT(distance(staged(solver, y, {-2, -3}), x), kind.tolerance());
            }
    }
}
