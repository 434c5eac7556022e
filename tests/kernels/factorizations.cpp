// The dense factorizations, and the solves with them.
#include <dlfcn.h>

#include <functional>
#include <map>

#include "dense.hpp"

using testing::ElementsAre;

namespace {

// Holds the last report made to xerbla_. The tests read it with std::exchange and leave it empty,
// so that a report from one case cannot pass for one from the next.
std::string complaint;

}  // namespace

// Takes the place of LAPACK's own routine, which may stop the program. It stands outside the
// unnamed namespace because the library has to find the symbol. The name arrives in Fortran style
// without a closing zero, so its length is needed. A bad second argument of DSYTF2 is kept as
// "DSYTF2 2".
extern "C" void xerbla_(const char* routine, const int* argument, size_t length) {
    complaint = std::string(routine, length) + " " + std::to_string(*argument);
}

namespace {

// A matrix together with what a kernel returns for it. info starts at 7, a value no test expects,
// so a kernel that fails to set it is noticed. Tests give the counters and logdet other start
// values to tell adding from setting.
struct Factored {
    Dense a;
    // A size may be -1 in the tests of invalid arguments, hence the lower bound of 0. jpiv copies
    // ipiv once that is initialized, so a test that gives ipiv another length gets it for both.
    std::vector<int> ipiv = std::vector<int>(std::max(0, std::min(a.m, a.n))), jpiv = ipiv;
    int npert = 0, npos = 0, nneg = 0, info = 7;
    double logdet = 0;
};

using Kernel = std::function<void(Factored&, double eps)>;

const char* first_argument(const Factored&, const char*) { return "L"; }
const int* first_argument(const Factored& f, const int*) { return &f.a.m; }

// One overload for each list of arguments.
template <class First, class V>
Kernel kernel(void (*run)(First, const int*, V*, const int*, int*, int*, int*, int*, double*, const double*, int*)) {
    // First() is a null pointer that only selects the overload of first_argument: the letter for
    // symmetric kernels, the row count for LU. The Passed temporary dies at the end of the call
    // statement and then writes the converted values back, so f.a holds the result when the lambda
    // returns.
    return [=](Factored& f, double eps) {
        run(first_argument(f, First()), &f.a.n, Passed<V>(f.a), &f.a.ld, f.ipiv.data(), &f.npert, &f.npos, &f.nneg,
            &f.logdet, &eps, &f.info);
    };
}
template <class First>
Kernel kernel(void (*run)(First, const int*, void*, const int*, int*, int*, const double*, int*)) {
    // This list has no inertia and no determinant, so npos, nneg and logdet keep their start
    // values.
    return [=](Factored& f, double eps) {
        run(first_argument(f, First()), &f.a.n, Passed<void>(f.a), &f.a.ld, f.ipiv.data(), &f.npert, &eps, &f.info);
    };
}
template <class V>
Kernel kernel(void (*run)(const int*, V*, const int*, int*, int*, int*, const double*, int*)) {
    // One size is enough because these matrices are square. Rows and columns are interchanged
    // independently, which takes two records.
    return [=](Factored& f, double eps) {
        run(&f.a.n, Passed<V>(f.a), &f.a.ld, f.ipiv.data(), f.jpiv.data(), &f.npert, &eps, &f.info);
    };
}
// The block has as many columns as f.ipiv has entries. The corner behind it stays as it is.
template <class V, class Real>
Kernel kernel(void (*run)(const int*, const int*, V*, V*, int*, int*, int*, int*, const Real*)) {
    return [=](Factored& f, double given) {
        const int m = f.a.m, n = int(f.ipiv.size());
        const Real eps = Real(given);
        // The kernel takes the first n columns whole and the rest of the first n rows transposed.
        // With m 5 and n 1, a(0, 3) goes to row(2, 0). When m equals n, `row` is empty. Neither
        // has padding, as m and n are the only sizes passed.
        Dense column(m, n, 0), row(m - n, n, 0);
        // Swapping lets one function serve both ways: the first call moves the block out and
        // leaves zeros in f.a, the second brings the factors back.
        auto exchange = [&] {
            for (int j = 0; j < n; ++j)
                for (int i = 0; i < m; ++i) {
                    std::swap(column(i, j), f.a(i, j));
                    if (i >= n) std::swap(row(i - n, j), f.a(j, i));
                }
        };
        exchange();
        // The Passed temporaries write to column and row when this statement ends, so the exchange
        // after it already finds the factors there.
        run(&n, &m, Passed<V>(column), Passed<V>(row), &f.info, f.ipiv.data(), f.jpiv.data(), &f.npert, &eps);
        exchange();
    };
}

// The bare name becomes the key and the suffix completes the symbol. The type of that symbol then
// selects the overload of kernel().
#define KERNEL(name, suffix) \
    { #name, kernel(name##suffix) }
const std::map<std::string, Kernel> kernels{
    KERNEL(dsytf2, _veldris_), KERNEL(dsytf2det, _veldris_), KERNEL(ssytf2, _veldris_), KERNEL(ssytf2det, _veldris_),
    KERNEL(zsytf2, _veldris_), KERNEL(zhetf2, _veldris_),    KERNEL(dgetf2, _veldris_), KERNEL(dgetf2det, _veldris_),
    KERNEL(sgetf2, _veldris_), KERNEL(sgetf2det, _veldris_), KERNEL(zgetf2, _veldris_), KERNEL(sgetrf_p, _veldris_),
    KERNEL(dgetc2, _veldris_), KERNEL(sgetc2, _veldris_),    KERNEL(zgetc2, _veldris_), KERNEL(dblocklu, _),
    KERNEL(sblocklu, _),       KERNEL(zblocklu, _)};

// Only a second letter h marks a Hermitian kernel, as in zhetf2. Otherwise the first letter is the
// kind, so dgetf2 gives d.
char kind_of(const std::string& name) { return name[1] == 'h' ? 'h' : name[0]; }

Factored factor(const std::string& name, const Dense& a, double eps = 0) {
    Factored f{a};
    kernels.at(name)(f, eps);
    return f;
}

// The library has loaded LAPACK.
template <class Function>
Function* lapack(const std::string& name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_DEFAULT, (name + "_").c_str()));
}

template <class V>
Factored factor_with_lapack(const std::string& name, const Dense& a) {
    Factored f{a};
    // The final 1 is the length of "L", which Fortran expects behind the regular arguments.
    lapack<void(const char*, const int*, V*, const int*, int*, int*, size_t)>(name)("L", &a.n, Passed<V>(f.a), &a.ld,
                                                                                    f.ipiv.data(), &f.info, 1);
    return f;
}

// L U with the interchanges undone. Beyond the pivots in both directions the entries are taken as they are.
Dense multiplied(const Factored& f, const std::vector<int>& column_record) {
    const int pivots = int(f.ipiv.size());
    // The sums read the factors from f.a while the results go to this copy, so no factor is
    // overwritten before its last use.
    Dense product = f.a;
    for (int j = 0; j < f.a.n; ++j)
        for (int i = 0; i < f.a.m; ++i) {
            const int last = std::min(i, j);
            if (last >= pivots) continue;
            // L has a unit diagonal that is not stored. Below the diagonal the last term is
            // therefore L(i, j) times the pivot, while on and above it the last term is U(i, j)
            // itself, which the copy already holds.
            if (i > j) product(i, j) *= f.a(j, j);
            for (int k = 0; k < last; ++k) product(i, j) += f.a(i, k) * f.a(k, j);
        }
    // The kernel made its interchanges from first to last, so they are undone from last to first.
    // The records count from 1.
    for (int k = pivots - 1; k >= 0; --k) {
        for (int j = 0; j < f.a.n; ++j) std::swap(product(k, j), product(f.ipiv[k] - 1, j));
        for (int i = 0; i < f.a.m; ++i) std::swap(product(i, k), product(i, column_record[k] - 1));
    }
    return product;
}

TEST(BunchKaufman, LeavesWhatLapackLeaves) {
    for (const std::string name : {"dsytf2", "dsytf2det", "ssytf2", "ssytf2det", "zsytf2", "zhetf2"})
        for (int n : {1, 2, 7, 37}) {
            SCOPED_TRACE(name + ", n " + std::to_string(n));
            const char kind = kind_of(name);
            const Dense a = random_symmetric(kind, n);
            const auto reference = kind == 's'   ? factor_with_lapack<float>
                                   : kind == 'd' ? factor_with_lapack<double>
                                                 : factor_with_lapack<void>;
            // The first six letters drop the ending "det", because LAPACK has no such variant:
            // dsytf2det is compared with dsytf2.
            const Factored f = factor(name, a), expected = reference(name.substr(0, 6), a);
            EXPECT_EQ(f.info, 0);
            EXPECT_EQ(f.npert, 0);
            EXPECT_EQ(f.ipiv, expected.ipiv);
            EXPECT_LT(distance(f.a, expected.a), tolerance(kind));
            // A negative entry marks a pivot block of two rows. The largest matrix has to produce
            // one, or the comparison would say nothing about such blocks.
            EXPECT_TRUE(n < 37 || *std::ranges::min_element(f.ipiv) < 0);
        }
}

template <class V>
using Piece = void(const char*, const int*, const int*, const V*, const int*, const int*, V*, const int*, int*);

// Solves with known solutions x along two routes: `both` then `upper`, or `lower`, `diagonal` and
// `upper`. The order matters, since each piece works on what the one before left in b.
template <class V>
void expect_pieces_solve(const std::string& name, Piece<V>* both, Piece<V>* lower, Piece<V>* diagonal,
                         Piece<V>* upper) {
    SCOPED_TRACE(name);
    const char kind = kind_of(name);
    const std::string routine = name == "zhetf2" ? "ZHETRS" : char(std::toupper(kind)) + std::string("SYTRS");
    const int n = 37, columns = 6;
    const Dense a = random_symmetric(kind, n), x = random_matrix(kind, n, columns, 1);
    const Factored f = factor(name, a);
    auto call = [&](Piece<V>* piece, Dense& b, int lda) {
        int info = 7;
        // f is const, so its Passed writes nothing back, while b receives the result. The lower
        // case letter must be accepted too.
        piece("l", &b.m, &b.n, Passed<V>(f.a), &lda, f.ipiv.data(), Passed<V>(b), &b.ld, &info);
        return info;
    };
    for (const std::vector<Piece<V>*>& pieces : {std::vector{both, upper}, {lower, diagonal, upper}}) {
        // Starting from x gives b the same shape and padding. The loop then replaces the entries
        // by the product of a and x.
        Dense b = x;
        for (int j = 0; j < columns; ++j)
            for (int i = 0; i < n; ++i) {
                b(i, j) = 0;
                for (int k = 0; k < n; ++k) b(i, j) += a(i, k) * x(k, j);
            }
        for (Piece<V>* piece : pieces) EXPECT_EQ(call(piece, b, a.ld), 0);
        EXPECT_LT(distance(b, x), tolerance(kind));
    }
    // Where several arguments are wrong, the first one counts: with n -1 and -1 columns, argument
    // 2 is reported. The last case is an empty system, which is valid and has to set info to 0
    // without touching b.
    for (auto [rows, cols, lda, ldb, argument] :
         {std::array{-1, -1, n, n, 2}, {n, -1, 0, n, 3}, {n, 1, n - 1, 0, 5}, {n, 1, n, n - 1, 8}, {0, 1, 1, 1, 0}}) {
        Dense b = x;
        b.m = rows;
        b.n = cols;
        b.ld = ldb;
        EXPECT_EQ(call(both, b, lda), -argument);
        EXPECT_EQ(std::exchange(complaint, ""), argument ? routine + " " + std::to_string(argument) : "");
        EXPECT_EQ(b.values, x.values);
    }
}

TEST(BunchKaufman, ThePiecesTogetherSolveTheSystem) {
// The pieces come in the order of the parameters of expect_pieces_solve: both, lower, diagonal,
// upper.
#define PIECES(prefix) \
    prefix##_bklfw_veldris_, prefix##_bklfw_noscal_veldris_, prefix##_bkl_scal_veldris_, prefix##_bklbw_veldris_
    expect_pieces_solve<double>("dsytf2", PIECES(dsytrs));
    expect_pieces_solve<float>("ssytf2", PIECES(ssytrs));
    expect_pieces_solve<void>("zsytf2", PIECES(zsytrs));
    expect_pieces_solve<void>("zhetf2", PIECES(zhetrs));
}

// The first pivot, 0.5e-8, is below eps and becomes 1e-8, which counts once. The second diagonal
// entry is then 2e-8 - 0.81e-16 / 1e-8 = 1.19e-8, tiny beside the 1 next to it, so rows 2 and 3
// form a pair, recorded as -3 twice.
TEST(BunchKaufman, ATinyHermitianColumnGivesNoSingularPair) {
    const Factored f = factor("zhetf2", {{0.5e-8, 0.9e-8, 0}, {0.9e-8, 2e-8, 1}, {0, 1, 0}}, 1e-8);
    EXPECT_EQ(f.info, 0);
    EXPECT_EQ(f.npert, 1);
    EXPECT_EQ(f.a(0, 0), 1e-8);
    EXPECT_THAT(f.ipiv, ElementsAre(1, -3, -3));
}

TEST(Lu, FactorsMultiplyToTheMatrix) {
    const struct {
        std::vector<std::string> names;
        std::vector<std::array<int, 3>> shapes;  // rows, columns, pivots
        bool on_diagonal;
    } families[] = {{{"dgetf2", "dgetf2det", "sgetf2", "sgetf2det", "zgetf2"},
                     {{1, 1, 1}, {21, 21, 21}, {30, 9, 9}, {9, 30, 9}},
                     true},
                    {{"sgetrf_p"}, {{80, 80, 80}, {81, 81, 81}, {200, 170, 170}, {100, 190, 100}, {9, 30, 9}}, true},
                    {{"dgetc2", "sgetc2", "zgetc2"}, {{1, 1, 1}, {2, 2, 2}, {37, 37, 37}}, false},
                    {{"dblocklu", "sblocklu", "zblocklu"}, {{5, 5, 1}, {11, 11, 11}, {30, 30, 11}}, false}};
    for (const auto& [names, shapes, on_diagonal] : families)
        for (const std::string& name : names)
            for (auto [m, n, pivots] : shapes) {
                SCOPED_TRACE(testing::Message() << name << ", " << m << " by " << n);
                Dense a = random_matrix(name[0], m, n);
                // The other entries stay within 1, so a diagonal of about 32 in size keeps pivots
                // taken from the diagonal large. The sign varies: k = 0 and 3 get -32, k = 1 and 2
                // get 32.
                for (int k = 0; on_diagonal && k < pivots; ++k) a(k, k) += k % 3 ? 32 : -32;
                // The length of ipiv tells the block kernels how many pivots to take, for instance
                // 11 of 30 columns. jpiv gets the same length.
                Factored f{a, std::vector<int>(pivots)};
                kernels.at(name)(f, 0);
                ASSERT_EQ(f.info, 0);
                EXPECT_EQ(f.npert, 0);
                // Kernels that pivot on the diagonal interchange rows and columns alike, so ipiv
                // serves as the column record too.
                EXPECT_LT(distance(multiplied(f, on_diagonal ? f.ipiv : f.jpiv), a), tolerance(name[0]));
            }
}

// The two large entries lie on either side of the block's edge. The blocked kernel sees only the
// first 80 diagonal entries and picks the 50 in row 80. The unblocked one sees the 100 in row 81.
TEST(Lu, BlocksHaveEightyColumns) {
    Dense a = random_matrix('s', 81, 81);
    a(79, 79) = 50;
    a(80, 80) = 100;
    EXPECT_EQ(factor("sgetrf_p", a).ipiv[0], 80);
    EXPECT_EQ(factor("sgetf2", a).ipiv[0], 81);
}

// Eliminating with diagonal pivots leaves a Hermitian remainder, whose diagonal is real. The test
// wants an imaginary part of exactly 0, not just one within rounding.
TEST(Lu, HermitianPivotsAreReal) {
    const Dense a = random_symmetric('h', 20);
    const Factored f = factor("zgetf2", a);
    for (int k = 0; k < a.n; ++k) EXPECT_EQ(f.a(k, k).imag(), 0);
    EXPECT_LT(distance(multiplied(f, f.ipiv), a), 1e-11);
}

// Among equal candidates dsytf2 takes the first and the LU kernels the last: for 2, -2, 1 dgetf2
// starts with row 2. Complete pivoting searches row by row, so of the three entries of size 4 in
// `ties` the one at row 2, column 2 wins. zgetf2 compares moduli: 1.5 beats 1 + i with 1.41,
// although its parts add up to 2.
TEST(Pivots, AreChosenAsDocumented) {
    const Dense zeros{{0, 0, 0}, {0, 0, 0}, {0, 0, 0}}, ties{{1, 0, 4}, {4, -4, 0}, {0, 1, 0}};
    // The first step leaves 1.5 - 2 * 2 / 4 = 0.5 in the middle. dgetc2 then moves on to the
    // larger 1.2, while dblocklu keeps the 0.5 in place.
    const Dense shrinking{{4, 2, 0}, {2, 1.5, 0}, {0, 0, 1.2}};
    const struct {
        const char* name;
        Dense a;
        std::vector<int> ipiv, jpiv = {0, 0, 0};
    } cases[] = {{"dsytf2", {{0, 1, -1}, {1, 5, 0}, {-1, 0, 5}}, {2, 3, 3}},
                 {"dsytf2", zeros, {1, 2, 3}},
                 {"dgetf2", {{2, 0, 0}, {0, -2, 0}, {0, 0, 1}}, {2, 2, 3}},
                 {"dgetf2", zeros, {3, 3, 3}},
                 {"zgetf2", {{1.5, 0, 0}, {0, {1, 1}, 0}, {0, 0, 1}}, {1, 2, 3}},
                 {"dgetc2", zeros, {3, 3, 3}, {3, 3, 3}},
                 {"dgetc2", ties, {2, 2, 3}, {2, 3, 3}},
                 {"dblocklu", ties, {2, 2, 3}, {2, 3, 3}},
                 {"dgetc2", shrinking, {1, 3, 3}, {1, 3, 3}},
                 {"dblocklu", shrinking, {1, 2, 3}, {1, 2, 3}}};
    for (int k = 0; const auto& [name, a, ipiv, jpiv] : cases) {
        const Factored f = factor(name, a);
        EXPECT_EQ(std::pair(f.ipiv, f.jpiv), std::pair(ipiv, jpiv)) << "case " << k++;
    }
}

TEST(Pivots, SmallOnesAreReplacedAndCounted) {
    // A pivot no larger than eps is replaced by eps with the sign of its real part, equality
    // included. With eps 0 only a zero is replaced, by a default; -0.0 keeps its sign except in
    // zhetf2. For 0.7 + 0.7i and eps 1, the modulus 0.99 counts as small, but zsytf2 leaves the
    // pivot alone. Most single precision kernels treat an eps of 5e-8 like 0, so 1e-9 stays, while
    // sblocklu uses the 2e-8 it is given. A negative eps lets dgetc2 keep a zero.
    const struct {
        std::vector<std::string> names;
        double eps;
        Complex pivot, result;
        int count;
    } cases[] = {
        {{"dsytf2", "dgetf2", "zsytf2", "zgetf2", "dblocklu", "zblocklu"}, 0, -0.0, -1e-8, 1},
        {{"zhetf2"}, 0, -0.0, 1e-8, 1},
        {{"dgetc2", "zgetc2"}, 0, -0.0, -1e-13, 1},
        {{"dsytf2", "dgetf2", "dgetc2", "dblocklu"}, 0, 1e-300, 1e-300, 0},
        {{"dsytf2", "zhetf2", "dgetf2", "dgetc2", "dblocklu"}, 1e-10, -1e-10, -1e-10, 1},
        {{"zsytf2", "zgetf2", "zgetc2", "zblocklu"}, 1e-10, {-2e-11, 3e-11}, -1e-10, 1},
        {{"zgetf2", "zgetc2", "zblocklu"}, 1, {0.7, 0.7}, 1, 1},
        {{"zsytf2"}, 1, {0.7, 0.7}, {0.7, 0.7}, 0},
        {{"ssytf2", "sgetf2", "sgetrf_p", "sgetc2"}, 5e-8, 0, 1e-8f, 1},
        {{"ssytf2", "sgetf2", "sgetrf_p", "sgetc2"}, 5e-8, 1e-9f, 1e-9f, 0},
        {{"ssytf2", "sgetf2", "sgetrf_p", "sgetc2"}, 0.1, 0.1f, 0.1f, 1},
        {{"sblocklu"}, 2e-8, 1e-9f, 2e-8f, 1},
        {{"dgetc2"}, -1, 0, 0, 0},
    };
    for (const auto& [names, eps, pivot, result, count] : cases)
        for (const std::string& name : names) {
            SCOPED_TRACE(testing::Message() << name << ", eps " << eps << ", pivot " << pivot);
            Factored f{.a = {{pivot}}, .npert = 10};
            kernels.at(name)(f, eps);
            EXPECT_EQ(f.a(0, 0), result);
            // The block kernels set npert afresh, the others add to it. Starting from 10 tells the
            // two apart.
            EXPECT_EQ(f.npert, (name.ends_with("blocklu") ? 0 : 10) + count);
            EXPECT_EQ(f.info, 0);
        }
}

TEST(Pivots, GiveInertiaAndDeterminant) {
    // The eigenvalues are 8 and -2, -5, 4 and -1, times the scale. A scale of 1e200 has no square.
    const Dense unscaled{{3, 0, 5, 0, 0}, {0, 1.5, 0, 0, 2.5}, {5, 0, 3, 0, 0}, {0, 0, 0, -5, 0}, {0, 2.5, 0, 0, 1.5}};
    for (const std::string name :
         {"dsytf2", "dsytf2det", "ssytf2", "ssytf2det", "dgetf2", "dgetf2det", "sgetf2", "sgetf2det", "sgetrf_p"}) {
        SCOPED_TRACE(name);
        // Products of two entries overflow in either precision: 1e400 in double, 1e50 in single. A
        // determinant or a pair of pivots computed without scaling would become infinite.
        const double scale = name[0] == 'd' ? 1e200 : 1e25;
        Factored f{.a = unscaled, .npos = 10, .nneg = 20, .logdet = 1};
        for (Complex& v : f.a.values) v *= scale;
        kernels.at(name)(f, 1e-6);
        // Two positive and three negative eigenvalues are added to the starting 10 and 20.
        EXPECT_THAT((std::array{f.info, f.npert, f.npos, f.nneg}), ElementsAre(0, 0, 12, 23));
        // The product of the eigenvalues has size 320, and each of the five brings one factor of
        // scale. Kernels without "det" leave the starting 1.
        EXPECT_NEAR(f.logdet, name.ends_with("det") ? 1 + std::log(320) + 5 * std::log(scale) : 1, tolerance(name[0]));
    }
}

// The 77s mark the triangle that has to stay as it is. In the third case the second pivot is -1 -
// 1 * 1 = -2: info is 2, the -2 stays in place and logdet has gained only log 4 from the first
// pivot. An unknown letter changes nothing but info.
TEST(Cholesky, FactorsOneTriangleUntilAPivotIsNotPositive) {
    const struct {
        const char* uplo;
        Dense a, factor;
        int info;
        double determinant;
    } cases[] = {
        {"Lower", {{4, 77, 77}, {2, 10, 77}, {4, 5, 6}}, {{2, 77, 77}, {1, 3, 77}, {2, 1, 1}}, 0, 36},
        {"u", {{4, 2, 4}, {77, 10, 5}, {77, 77, 6}}, {{2, 1, 2}, {77, 3, 1}, {77, 77, 1}}, 0, 36},
        {"U", {{4, 2}, {77, -1}}, {{2, 1}, {77, -2}}, 2, 4},
        {"X", {{4, 2}, {2, 4}}, {{4, 2}, {2, 4}}, -1, 1},
    };
    // The cases are copied here because the kernel overwrites a.
    for (auto [uplo, a, factor, expected_info, determinant] : cases) {
        SCOPED_TRACE(uplo);
        double logdet = 1;
        int info = 7;
        dpotf2_veldris_(uplo, &a.n, Passed<double>(a), &a.ld, &logdet, &info);
        EXPECT_EQ(info, expected_info);
        EXPECT_EQ(std::exchange(complaint, ""), info < 0 ? "DPOTF2 1" : "");
        EXPECT_LT(distance(a, factor), 1e-15);
        EXPECT_NEAR(logdet, 1 + std::log(determinant), 1e-15);
    }
}

TEST(Failures, APivotThatIsNotFiniteIsReported) {
    for (const std::string name : {"dsytf2", "ssytf2", "zsytf2", "zhetf2", "dgetf2", "sgetrf_p", "zgetf2"}) {
        SCOPED_TRACE(name);
        // Both values are so small that their reciprocals overflow in the precision of the kernel.
        // With eps 0 they are not replaced, so the second pivot has to be reported.
        const double tiny = name[0] == 's' ? 1e-44 : 1e-310;
        EXPECT_EQ(factor(name, {{2, 0}, {0, tiny}}).info, 2);
        EXPECT_EQ(factor(name, {{INFINITY, 0}, {0, 1}}).info, 1);
        const int n = 6;
        for (int j = 0; j < n; ++j)
            for (int i = j; i < n; ++i) {
                Dense a = random_symmetric(kind_of(name), n);
                a(i, j) = a(j, i) = NAN;
                const Factored f = factor(name, a, 1e-6);
                EXPECT_GT(f.info, 0) << i << ", " << j;
                // ipiv starts as zeros, so a zero would be an entry left unset. The record must be
                // complete and within the matrix even after a failure.
                for (int p : f.ipiv) EXPECT_TRUE(p != 0 && std::abs(p) <= n);
            }
    }
}

// info is minus the position of the first wrong argument, and xerbla_ hears the same position. The
// "det" variants report under the plain name. dgetc2 and zgetc2 check nothing here: a size of 0 or
// less returns with info 0.
TEST(Failures, InvalidSizesGoToXerbla) {
    const struct {
        const char* name;
        int m, n, lda, info;
        const char* told;
    } cases[] = {{"dsytf2det", -1, -1, 0, -2, "DSYTF2 2"},
                 {"ssytf2", 2, 2, 1, -4, "SSYTF2 4"},
                 {"zsytf2", 0, 0, 0, -4, "ZSYTF2 4"},
                 {"zhetf2", -1, -1, 2, -2, "ZHETF2 2"},
                 {"dgetf2", -1, -1, 0, -1, "DGETF2 1"},
                 {"sgetf2det", 2, -1, 0, -2, "SGETF2 2"},
                 {"zgetf2", 2, 1, 1, -4, "ZGETF2 4"},
                 {"sgetrf_p", 2, 2, 1, -4, "SGETRF_P 4"},
                 {"dsytf2", 0, 0, 1, 0, ""},
                 {"dgetf2", 2, 0, 2, 0, ""},
                 {"dgetc2", 0, 0, 0, 0, ""},
                 {"zgetc2", -1, -1, 0, 0, ""}};
    for (const auto& [name, m, n, lda, info, told] : cases) {
        Dense a{{0, 1}, {1, 0}};
        // Only the sizes are changed after construction. The values remain those of the 2 by 2
        // matrix, so the last check can show that nothing was written.
        a.m = m;
        a.n = n;
        a.ld = lda;
        const Factored f = factor(name, a);
        EXPECT_EQ(f.info, info) << name;
        EXPECT_EQ(std::exchange(complaint, ""), told);
        EXPECT_EQ(f.a.values, a.values);
    }
}

}  // namespace
