// Matrices with as many entries as rows.
#include <veldris/services.h>

#include "caller.hpp"

namespace {

using namespace harness;
using testing::DoubleEq;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;

// Row i has its entry in column (i + shift) mod n.
Problem diagonal(int type, const std::vector<Complex>& values, int shift = 0) {
    const int n = int(values.size());
    std::vector<Entry> entries;
    // Rows and columns count from 0 here. With three values and shift 1 the columns are 1, 2 and
    // 0.
    for (int i = 0; i < n; ++i) entries.push_back({i, (i + shift) % n, values[i]});
    return from_entries(type, n, entries);
}

TEST(Diagonal, IsSolvedAndCountedWithoutAnyState) {
    for (int type : all_types)
        for (int columns : {1, 3}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", " << columns << " columns");
            Solver solver(diagonal(type, {4, {-2, 1}, {0.25, 3}}));
            // The 7s are marks: an entry that still holds 7 after the call was not written.
            solver.iparam(PEAK_MEMORY) = solver.iparam(DIAGNOSTIC) = solver.iparam(POSITIVE_EIGENVALUES) =
                solver.iparam(NEGATIVE_EIGENVALUES) = 7;
            solver.dparam(LOG_DETERMINANT) = 7;
            // The solution overwrites b as well as x, so the residual below needs the copy in
            // given.
            solver.iparam(SOLUTION_IN_B) = 1;
            solver.message_level = 1;
            const Vector given = random_vector(solver.problem, columns);
            Vector b = given, x(b.size());
            const Output output = output_of([&] { EXPECT_EQ(solver.call(33, b.data(), x.data(), columns), 0); });
            EXPECT_EQ(output.out, "");
            EXPECT_THAT(Vector(x), Pointwise(DoubleEq(), b));
            // The residual is taken as for a general matrix of the same arithmetic, so the stored
            // values count as they stand, whatever symmetry the type promises.
            Problem general = solver.problem;
            general.type = general.width() == 1 ? 11 : 13;
            EXPECT_LT(backward_error(general, x, given), 1e-15);

            const bool real = solver.problem.width() == 1;
            // Real types have the diagonal 4, -2, 0.25, which gives two positive and one negative
            // eigenvalue and a determinant of -2, of which the logarithm of the modulus is
            // reported. Complex types leave the marks in place.
            EXPECT_EQ(solver.iparam(POSITIVE_EIGENVALUES), real ? 2 : 7);
            EXPECT_EQ(solver.iparam(NEGATIVE_EIGENVALUES), real ? 1 : 7);
            EXPECT_DOUBLE_EQ(solver.dparam(LOG_DETERMINANT), real ? std::log(2) : 7);
            EXPECT_EQ(solver.iparam(TRANSPOSED), -1);
            // The range ends just before PIVOTING and so holds six entries. The marks in it are
            // overwritten, and the 3 equals the number of entries of the matrix.
            EXPECT_THAT(std::vector(&solver.iparam(PEAK_MEMORY), &solver.iparam(PIVOTING)),
                        ElementsAre(0, 0, 0, 3, 0, 0));
            EXPECT_TRUE(is_empty(solver.handle));
        }
}

TEST(Diagonal, OfAMillionRowsIsSharedAmongThreads) {
    // An odd number of rows, so that eight threads cannot take equal shares.
    const int n = 1000001;
    Problem problem{11, n, {1}, {}, {}};
    for (int i = 1; i <= n; ++i) {
        problem.ia.push_back(i + 1);
        problem.ja.push_back(i);
        problem.a.push_back(i);
    }
    Solver solver(std::move(problem), 8);
    // With b equal to the diagonal each quotient is i / i, which is exactly 1 in floating point,
    // so the ones can be counted without a tolerance. A row left out or divided twice would lower
    // the count.
    Vector b = solver.problem.a, x(n);
    EXPECT_EQ(solver.call(13, b.data(), x.data()), 0);
    EXPECT_EQ(std::ranges::count(x, 1), n);
    EXPECT_EQ(solver.iparam(GIGAFLOPS), 1);
}

TEST(Diagonal, NamesTheRowThatItCannotUse) {
    struct Case {
        Problem problem;
        // Negative for a row whose value is zero, positive for a row whose pattern is no
        // permutation: it is empty, or its column is out of range or already taken. For {0, 1, 0,
        // 0} of type 6 the code is -2, because the first value is i, which can be divided by, and
        // the second is zero.
        int row_code;
    };
    const Case cases[] = {
        {{11, 3, {1, 2, 3, 4}, {1, 2, 3}, {1, 1, 0}}, -3}, {{6, 2, {1, 2, 3}, {1, 2}, {0, 1, 0, 0}}, -2},
        {{11, 3, {1, 2, 2, 4}, {1, 2, 3}, {1, 1, 1}}, 2},  {{11, 2, {1, 2, 3}, {1, 1}, {1, 1}}, 2},
        {{11, 2, {1, 2, 3}, {1, 7}, {1, 1}}, 2},           {{11, 2, {1, 2, 3}, {0, 1}, {1, 1}}, 1},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(&c - cases);
        Solver solver(c.problem);
        Vector b(c.problem.a.size(), 1), x(b.size(), 7);
        const auto call = [&](int phase) { return solver.call(phase, b.data(), x.data()); };
        // The analysis alone accepts every one of these matrices; the rows are looked at from
        // phase 12 on.
        EXPECT_EQ(call(11), 0);
        const std::string row = std::to_string(std::abs(c.row_code));
        // Runs the phase silently and then with messages. Every text ends with the empty string,
        // so the check that nothing is printed at level 0 is the separate one on text.empty().
        const auto expect = [&](int phase, int error) {
            for (int level : {0, 1}) {
                solver.message_level = level;
                const std::string text = output_of([&] { EXPECT_EQ(call(phase), error); }).err;
                const std::string reason = "-" + row + "\n*** something wrong with diagonal matrix row " + row + "\n";
                EXPECT_THAT(text, testing::EndsWith(level ? reason : "")) << "phase " << phase;
                EXPECT_EQ(text.empty(), level == 0);
            }
        };
        for (int phase : {12, 13, 22}) expect(phase, c.row_code);
        // Phases that begin after the analysis report the general input error instead of the row,
        // though the printed message still names it.
        for (int phase : {23, 33}) expect(phase, -7);

        solver.iparam(ITERATIVE) = 2;  // past the shortcut, only solves look at the rows
        EXPECT_EQ(call(12), 0);
        expect(33, -7);
        // x is never refilled, so this covers all the failing calls above as well.
        EXPECT_THAT(x, testing::Each(7));
    }
}

TEST(Diagonal, LeavesWrongArgumentsToTheInputCheck) {
    Solver solver(diagonal(2, {1, 2}));
    // The unary plus turns each lambda into a plain function pointer, which gives the list a
    // single element type. The last one makes the matrix type read the phase number.
    for (auto spoil : {+[](Arguments& p) { p.a = nullptr; }, +[](Arguments& p) { p.ja = nullptr; },
                       +[](Arguments& p) { p.x = nullptr; }, +[](Arguments& p) { p.columns = 0; },
                       +[](Arguments& p) { p.mtype = &p.phase_value; }}) {
        Arguments arguments(solver, 33);
        spoil(arguments);
        EXPECT_EQ(arguments.call(), -7);
    }
    solver.problem = {2, 0, {1}, {}, {}};
    EXPECT_EQ(solver.call(11), -7);
    // The last start less one is 3, the number of rows. Only the difference from the first start,
    // 4 - 0, shows that there are four entries and no diagonal matrix.
    solver.problem = {2, 3, {0, 2, 3, 4}, {0, 1, 1, 2}, {4, 1, 4, 4}};  // indices from 0, and no diagonal matrix
    EXPECT_EQ(solver.call(11), -7);
}

TEST(Diagonal, WithPermutedColumnsIsSolvedInPlaceAndTransposed) {
    for (int type : {11, 13})
        for (int route : {0, 2})
            for (int transposed : {0, 1}) {
                SCOPED_TRACE(testing::Message() << "type " << type << ", route " << route << ", " << transposed);
                // Shift 1 puts the entries in columns 2, 3, 4 and 1. Row 1 then determines the
                // second unknown, b1 / 2, and writing that into a shared array before b2 has been
                // read would spoil the solution of row 2.
                Solver solver(diagonal(type, {2, {3, 1}, -5, 7}, 1));
                solver.iparam(ITERATIVE) = route;
                solver.iparam(TRANSPOSED) = transposed;
                ASSERT_EQ(solver.call(12), 0);
                const Vector b = random_vector(solver.problem, 2);
                Vector x = b;
                EXPECT_EQ(solver.call(33, x.data(), x.data(), 2), 0);
                EXPECT_LT(backward_error(solver.problem, x, b, transposed), 1e-15);
                // Neither the shortcut nor route 2 leaves anything in the handle to be released.
                EXPECT_TRUE(is_empty(solver.handle));
            }
}

TEST(Diagonal, IsDividedOnlyOnceByAllStagesTogether) {
    for (int type : {2, -2, 11, 6})
        for (const std::vector<int>& stages : {std::vector{1, 2}, {-1, -2, -3}, {-12, -23}}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", stages " << testing::PrintToString(stages));
            Solver solver(diagonal(type, {2, {3, 1}, 5}));
            ASSERT_EQ(solver.call(12), 0);
            const Vector b = random_vector(solver.problem);
            Vector x = b;
            // Each stage takes what the one before left in x. Were two of them to divide, the
            // first row would end as b / 4 instead of b / 2, and without any division it would
            // stay b.
            for (int stage : stages) {
                solver.iparam(STAGE) = stage;
                EXPECT_EQ(solver.call(33, x.data(), x.data()), 0);
            }
            EXPECT_LT(backward_error(solver.problem, x, b), 1e-15);
            EXPECT_TRUE(is_empty(solver.handle));
        }
}

TEST(Diagonal, StaysInsideCompactColumns) {
    Solver solver(diagonal(-2, {1, 2, 3, -4}));
    solver.iparam(PARTIAL_SOLVE) = 2;
    solver.perm = {0, 1, 0, 1};
    // Rows 2 and 4 are marked in perm, so b holds just their two values and nothing may be read
    // past them. The solution is packed the same way, 1 / 2 and 1 / -4, and the rest of x keeps
    // its 7s.
    Vector b{1, 1}, x{7, 7, 7, 7};
    EXPECT_EQ(solver.call(13, b.data(), x.data()), 0);
    EXPECT_THAT(x, ElementsAre(0.5, -0.25, 7, 7));
    for (int unknown_phase : {3, 43}) {
        x.assign(4, 7);
        EXPECT_EQ(solver.call(unknown_phase, b.data(), x.data()), -7);
        EXPECT_THAT(x, testing::Each(7));
        EXPECT_TRUE(is_empty(solver.handle));
    }
}

TEST(Diagonal, DoesNotMakeTheNextMatrixTransposed) {
    Solver solver(diagonal(11, {1, 2}));
    ASSERT_TRUE(solves(solver, 13));
    // The solve of a diagonal matrix leaves -1 in iparam(TRANSPOSED), which must not carry over.
    // Here 3 * 2 = 6 and 1 + 2 * 2 = 5 give the solution 1, 2, while the transposed matrix would
    // give 5 and -4/3.
    solver.problem = from_rows(11, {{1, 2}, {0, 3}});
    EXPECT_THAT(solver.solve(13, {5, 6}).x, Pointwise(DoubleNear(1e-14), {1., 2.}));
}

TEST(Diagonal, IsInvertedInPlaceOnEitherRouteUnlessPermuted) {
    Solver real(diagonal(2, {4, -2})), complex(diagonal(6, {{0, 2}})), permuted(diagonal(11, {4, 2}, 1));
    complex.iparam(ITERATIVE) = 1;
    EXPECT_EQ(real.call(-22), 0);
    EXPECT_THAT(real.problem.a, ElementsAre(0.25, -0.5));
    // Unlike a solve, the inversion does not leave -1 here.
    EXPECT_EQ(real.iparam(TRANSPOSED), 0);
    EXPECT_EQ(complex.call(-22), 0);
    // 1 / 2i is -0.5i.
    EXPECT_THAT(complex.problem.a, ElementsAre(0, -0.5));
    // The inverse of the rows (0, 4) and (2, 0) is (0, 1/2) and (1/4, 0), so reciprocals put in
    // place of the values would belong to the wrong rows. The call is refused before any value
    // changes.
    EXPECT_EQ(permuted.call(-22), -7);
    EXPECT_THAT(permuted.problem.a, ElementsAre(4, 2));
}

TEST(Diagonal, HasEntriesOfItsOwn) {
    // The array indices serves both as row starts 1, 2, 3 and as columns 1, 2.
    const int no = 0, one = 1, two = 2, indices[] = {1, 2, 3};
    int error = 9, positive, negative;
    double a[] = {4, -2}, b[] = {2, 2}, x[2], determinant;
    diag_veldris_(&two, &one, indices, indices, a, b, x, &error, &no, &one, &positive, &negative, &determinant);
    // The determinant is 4 * -2 = -8, reported as the logarithm of its modulus.
    EXPECT_THAT((std::tuple(error, positive, negative, determinant)),
                testing::FieldsAre(0, 1, 1, DoubleEq(std::log(8))));
    EXPECT_THAT(x, ElementsAre(0.5, -1));
    diag_veldris_inv_(&two, &one, indices, indices, a, b, x, &error, &no, &no, &positive, &negative);
    EXPECT_THAT(a, ElementsAre(0.25, -0.5));

    double huge[] = {0, 2e200};  // its squared modulus overflows
    // Read as one complex value b is still 2 + 2i, so the call above left it alone, and divided by
    // 2e200i it is 1e-200 - 1e-200i. The squared modulus, 4e400, is beyond a double, so the
    // division has to scale first. Here the result lands in b.
    c_diag_veldris_(&one, &one, indices, indices, huge, b, x, &error, &one, &one);
    EXPECT_THAT(b, Pointwise(DoubleEq(), {1e-200, -1e-200}));
    c_diag_veldris_inv_(&one, &one, indices, indices, huge, b, x, &error, &no, &no);
    EXPECT_THAT(huge, Pointwise(DoubleEq(), {0., -5e-201}));
}

}  // namespace
