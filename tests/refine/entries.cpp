// The residual entry, and the pieces of the refinement that are exported on their own.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <veldris/refinement.h>

#include <cmath>
#include <cstring>
#include <numeric>

#include "solver.hpp"

namespace {

using namespace harness;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;

double norm(const Vector& v) { return std::sqrt(std::inner_product(v.begin(), v.end(), v.begin(), 0.)); }

TEST(Residual, ProductAndNormsOfEveryType) {
    // Codes above 100 are a type with a 1 appended, which asks for the transposed product: 111 and
    // 131 are types 11 and 13 with A^T, and a division by 10 recovers the type for the grid.
    for (int code : {2, -2, 4, -4, 6, 1, 3, 11, 13, 111, 131}) {
        SCOPED_TRACE(code);
        const bool transposed = code > 100;
        Problem p = grid(transposed ? code / 10 : code, 4, 3, 2);
        if (p.hermitian()) p.a[1] = 0.5;  // the diagonal counts as it is stored
        Vector x = random_vector(p, 1, 1), b = random_vector(p, 1, 2), y(x.size(), NAN);
        double norm_b, norm_r;
        veldris_residual(&code, &p.n, p.a.data(), p.ia.data(), p.ja.data(), b.data(), x.data(), y.data(), &norm_b,
                         &norm_r);
        EXPECT_THAT(y, Pointwise(DoubleNear(1e-14), multiply(p, x, transposed)));
        EXPECT_NEAR(norm_b, norm(b), 1e-14);
        EXPECT_NEAR(norm_r / norm_b, relative_residual(p, x, b, transposed), 1e-13);

        double norms[2];
        const auto by = [&](auto kernel) {
            // These kernels take the two norms in the opposite order to veldris_residual, the
            // residual first and then b. The comparison below is for equal doubles, not for near
            // ones.
            kernel(&code, &p.n, p.a.data(), p.ia.data(), p.ja.data(), b.data(), x.data(), y.data(), norms, norms + 1);
        };
        p.width() == 1 ? by(veldris_residual_r_) : by(veldris_residual_c_);
        EXPECT_THAT(norms, ElementsAre(norm_r, norm_b));
    }
}

TEST(Residual, UnknownTypeOrNoRowsWriteOnlyTheNorms) {
    for (auto [code, n] : {std::pair(5, 1), std::pair(2, 0)}) {
        int ia[] = {1, 2}, ja[] = {1};
        double one = 1, y = 7, norm_b = 7, norm_r = 7;
        veldris_residual(&code, &n, &one, ia, ja, &one, &one, &y, &norm_b, &norm_r);
        EXPECT_THAT((Vector{y, norm_b, norm_r}), ElementsAre(7, 0, 0));
    }
}

TEST(Residual, SumsTheSquaresOfAllColumns) {
    const struct {
        int type;
        Vector r, copy;
    } cases[] = {{11, {0, 0, 3, 4}, {7, 7, 7, 7}}, {2, {-2, 0, 1, 4}, {-2, 0, 1, 4}}};
    for (const auto& c : cases) {
        const Problem p = from_rows(c.type, {{1, 2}, {0, 3}});
        // The flag transposes type 11 and leaves the symmetric type 2 alone. For type 11, b - A^T
        // x is (0, 0) and (3, 4), with squares that sum to 25 over both columns. For type 2, b - A
        // x is (-2, 0) and (1, 4), with sum 21; here copy receives the residual too, while type 11
        // leaves its 7s.
        const int transposed = 1, columns = 2, threads[] = {1, 0};
        const Vector x{1, 1, 0, 1}, b{1, 5, 3, 7};
        Vector r(4), work(2), copy(4, 7);
        double squares;
        amuxy_res_veldris_(&transposed, &p.n, &columns, &p.type, threads, p.ia.data(), p.ja.data(), p.a.data(),
                           x.data(), r.data(), work.data(), b.data(), copy.data(), &squares);
        EXPECT_EQ(r, c.r);
        EXPECT_EQ(copy, c.copy);
        EXPECT_DOUBLE_EQ(std::sqrt(squares), norm(c.r));
    }
}

TEST(Product, OfSeveralVectorsOfEveryType) {
    for (int type : {2, -2, 4, -4, 6, 1, 3, 11, 13})
        for (int transposed : {0, 1}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", transposed " << transposed);
            const Problem p = grid(type, 4, 3, 2);
            const int columns = 3, threads[] = {2, 0};
            // Even types must ignore the flag, also the Hermitian 4 and -4, whose transpose is the
            // conjugate and not A itself.
            const Vector x = random_vector(p, columns), expected = multiply(p, x, transposed && type % 2 != 0);
            Vector y(x.size(), NAN), r = y, copy = y;
            double squares = NAN;
            const auto by = [&](auto product, auto residual) {
                product(&transposed, &p.n, &columns, &type, threads, p.ia.data(), p.ja.data(), p.a.data(), x.data(),
                        y.data(), nullptr);
                // With the expected product as b, what remains is rounding error. squares starts
                // as NaN, so a kernel that does not set it fails the bound.
                residual(&transposed, &p.n, &columns, &type, threads, p.ia.data(), p.ja.data(), p.a.data(), x.data(),
                         r.data(), nullptr, expected.data(), copy.data(), &squares);
            };
            p.width() == 1 ? by(amuxy_veldris_, amuxy_res_veldris_) : by(c_amuxy_veldris_, c_amuxy_res_veldris_);
            EXPECT_THAT(y, Pointwise(DoubleNear(1e-14), expected));
            EXPECT_LT(std::sqrt(squares), 1e-13);
        }
}

// The pieces leave the products with A to the caller: v = A p after direct, and after advance r
// loses A v, where v now holds the step added to x. A is diagonal with two different entries, so
// CGS needs two steps. start has to set steps, since the loop reads it at once.
template <class V, class Piece>
void solve_two_equations_in_two_steps(V i, Piece start, Piece direct, Piece advance) {
    const int one = 1, n = 2;
    const V a[] = {2. + i, 3};
    V r[] = {i, 1. + i}, shadow[] = {i, 1. + i}, x[2] = {}, q[2], p[2], v[2], coefficients[7];
    int status, steps;
    auto call = [&](Piece piece) {
        piece(&one, &n, r, x, q, p, v, shadow, &status, &steps, coefficients);
        return status;
    };
    call(start);
    while (steps < 2) {
        ASSERT_EQ(call(direct), 0);
        for (int k : {0, 1}) v[k] = a[k] * p[k];
        ASSERT_EQ(call(advance), 0);
        for (int k : {0, 1}) r[k] -= a[k] * v[k];
    }
    for (int k : {0, 1}) EXPECT_LT(std::abs(a[k] * x[k] - shadow[k]), 1e-14);
    r[0] = r[1] = 0;
    // With r zero, its product with shadow is 0, and direct reports that as status 2.
    EXPECT_EQ(call(direct), 2);
}

TEST(RefinementPieces, CgsSolvesTwoEquationsInTwoSteps) {
    solve_two_equations_in_two_steps(3., cgs_i_, cgs_a_, cgs_b_);
    solve_two_equations_in_two_steps(Complex(0, 1), c_cgs_i_, c_cgs_a_, c_cgs_b_);
}

TEST(RefinementPieces, CgStepAdvancesOrClears) {
    const int one = 1;
    const double epsilon = 1e-16;
    int status = 0;
    double rho = 6, alpha, x = 1, r = 5, w = 1, p = 2;
    // alpha is rho / (p w) = 6 / 2 = 3, so x becomes 1 + 3 * 2 = 7 and r becomes 5 - 3 * 1 = 2.
    // With w = 0 below there is no alpha: x keeps its 7, while rho, r and p are cleared.
    c_cgstep2_(&one, &one, &status, &rho, &alpha, &x, &r, &w, &p, &epsilon);
    EXPECT_THAT((Vector{double(status), alpha, x, r}), ElementsAre(0, 3, 7, 2));
    w = 0;
    c_cgstep2_(&one, &one, &status, &rho, &alpha, &x, &r, &w, &p, &epsilon);
    EXPECT_THAT((Vector{double(status), rho, x, r, p}), ElementsAre(-1, 0, 7, 0, 0));
}

TEST(RefinementPieces, SizeOfACorrectionIsTheSumOfModuli) {
    const int n = 2;
    Complex d[] = {{3, 4}, {0, -1}}, y[] = {1, 1};
    double size;
    // The moduli 5 and 1 give 6, where a Euclidean norm would give about 5.1. The same call adds d
    // to y.
    c_sum16_32_(&n, d, y, &size);
    EXPECT_EQ(size, 6);
    EXPECT_THAT(y, ElementsAre(Complex(4, 4), Complex(1, -1)));
}

TEST(RefinementPieces, RecordFormats) {
    const struct {
        const char* format;
        Vector values;
        const char* line;
    } cases[] = {
        {"(' step:',f4.0,e12.3)", {3, 1.5e-7}, " step:  3.   0.150E-06\n"},
        {"(f4.0,2(e12.3))", {1000, 0, -9.996}, "****   0.000E+00  -0.100E+02\n"},
        {"(2e12.3)", {1e-120, NAN}, "   0.100-119         NaN\n"},
    };
    // With its point 1000 needs five characters and so fills f4.0 with stars; -9.996 rounds to
    // -10.0 and moves the exponent; an exponent of three digits drops the E.
    for (const auto& c : cases) {
        const int count = int(c.values.size()), level = 1;
        testing::internal::CaptureStdout();
        wr_test_cgs_(c.format, &count, c.values.data(), &level, int(std::strlen(c.format)));
        EXPECT_EQ(testing::internal::GetCapturedStdout(), c.line);
    }
}

}  // namespace
