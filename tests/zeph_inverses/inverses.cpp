// The sparse approximate inverses, plain and factorized.
#include <omp.h>

#include <thread>

#include "models.hpp"
#include "support/systems.hpp"

namespace zeph_test {
namespace {

using harness::ZephSystem;

// A call creates a fresh record, so a value of this type serves as a Create. Tests name only the
// fields they change, or give the first three by position, so the order of the fields matters. The
// two pointers are not owned here, and their owners must outlive the use.
struct Fsai {
    int exponent = 2, pattern = XFSAI_MATRIX_EXPONENT, solution = XFSAI_LSQR;
    double drop = 0, fill = 1;
    bitvec* blocks = nullptr;
    perm* first = nullptr;

    precon* operator()() const {
        return precon_xfsai_create_param(blocks, first, exponent, pattern, solution, drop, fill, 0.5, 1e-4);
    }
};

// Only the setup is exchanged; everything else in the record stays that of the plain kind.
precon* dense_spaione() {
    precon* p = precon_spaione_create();
    p->setup = precon_spaione_setup_dense;
    return p;
}

using Create = std::function<precon*()>;
const std::pair<const char*, Create> each_kind[] = {{"SPAIONE", precon_spaione_create},
                                                    {"SPAIONE, dense", dense_spaione},
                                                    {"SPAINDIAG", precon_spaindiag_create},
                                                    {"XFSAI", precon_xfsai_create},
                                                    {"MFSAI", precon_mfsai_create}};

// ASSERT_EQ cannot stand in a function that returns a value, so a failed setup is recorded and the
// record is returned all the same.
Own<precon> preconditioner(const Create& create, smat* a) {
    Own p = create();
    EXPECT_EQ(precon_setup(p, a), 1);
    return p;
}

ZephSystem general(const harness::Problem& problem) { return ZephSystem(harness::in_general_storage(problem)); }

// Of row i of L, with the diagonal.
Indices columns_of(const precon* p, uint32_t i) {
    // This relies on M pointing to a structure whose first member is the pointer to L. It is used
    // for XFSAI records only.
    const smat* l = *static_cast<smat**>(p->M);
    // The indices are copied out, because callers pass records that are freed before the result is
    // compared.
    return {l->ja + l->ia[i], l->ja + l->ia[i + 1]};
}

TEST(Inverses, SmallMatricesAreInverted) {
    const Own diagonal = matrix({{-2, 0, 0}, {0, 3, 0}, {0, 0, -5}});
    for (const auto& [name, create] : each_kind)
        EXPECT_THAT(applied(preconditioner(create, diagonal), {-2, 6, 5}), Near({1, 2, -1})) << name;

    const Own full = matrix({{4, 1, -2}, {3, 5, 1}, {1, -1, 6}});
    const Own p = preconditioner(dense_spaione, full);
    // The right-hand side is the first column of the matrix, and in the transposed solve below its
    // first row, so both must give the first unit vector. The matrix is not symmetric, so an apply
    // that confused the two would fail.
    EXPECT_THAT(applied(p, {4, 3, 1}), Near({1, 0, 0}));
    EXPECT_THAT(values(Own(precon_solve_trans(nullptr, p, vector_of({4, 1, -2})))), Near({1, 0, 0}));
}

TEST(Inverses, AFullPatternGivesTheExactFactor) {
    const ZephSystem grid = general(harness::renumbered(harness::laplacian(7, 7)));
    const ZephSystem pairs = general(harness::coupled_pairs(4, 4));
    // Exponent 0 admits the whole lower triangle, which makes the factor exact and one apply a
    // solve. What residual is left then depends on how the rows are solved for, so the tolerance
    // is 1e-10 for some solutions and 1e-3 for others.
    const struct {
        const ZephSystem& system;
        Create create;
        double tolerance;
    } cases[] = {{grid, Fsai{0, 0, XFSAI_QR}, 1e-10},
                 {grid, Fsai{0, 0, XFSAI_RESTRICTED_LSQR}, 1e-3},
                 {grid, Fsai{0, 0, XFSAI_LSQR}, 1e-3},
                 {grid, Fsai{0, 0, XFSAI_SUB_ITERATIVE}, 1e-3},
                 {grid, Fsai{0, 0, XFSAI_SUB_DIRECT}, 1e-10},
                 {grid, [] { return precon_mfsai_create_param(0, nullptr, nullptr, 4, 0, 0, 0, 1, 0.5, 1e-4); }, 1e-3},
                 {grid, Fsai{2, XFSAI_SYMBOLIC_INVERSE, XFSAI_QR}, 1e-10},
                 {pairs, Fsai{0, 0, XFSAI_QR}, 1e-10}};
    for (const auto& c : cases) {
        precon_solve(c.system.x(), preconditioner(c.create, c.system.a()), c.system.b());
        // The difference of addresses is the index of the case, which works only because c is a
        // reference into the array.
        EXPECT_LT(c.system.residual(), c.tolerance) << "case " << &c - cases;
    }
}

TEST(Inverses, PatternsFollowTheirParameters) {
    const Own a = Grid{5}.matrix();
    const auto row_18 = [&](Fsai kind) { return columns_of(preconditioner(kind, a), 18); };
    // Node 18 lies in row 3 and column 3 of the 5 by 5 grid. Exponent 1 reaches its neighbours 13
    // and 17, and exponent 2 the nodes two steps away, such as 8 and 16. Later nodes are left out,
    // as L is lower triangular.
    EXPECT_THAT(row_18({.exponent = 1}), ElementsAre(13, 17, 18));
    EXPECT_THAT(row_18({.fill = 9}), ElementsAre(8, 12, 13, 14, 16, 17, 18));
    // Nodes 12 and 14 are reached by two paths of two steps, 8 and 16 by only one, so the latter
    // have the smaller entries in the square and give way.
    EXPECT_THAT(row_18({}), ElementsAre(12, 13, 14, 17, 18));  // the four largest
    EXPECT_THAT(row_18({.drop = 1}), ElementsAre(13, 17, 18));
    EXPECT_THAT(row_18({.exponent = 3, .fill = 9}), ElementsAre(3, 7, 8, 9, 11, 12, 13, 14, 15, 16, 17, 18));
    EXPECT_THAT(row_18({.pattern = XFSAI_APPROXIMATE_SYMBOLIC_INVERSE}),
                ElementsAre(8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18));

    const Own first = perm_new(25);
    // This names the first column that each row may use: row 18 starts at 18 - 3 = 15, whatever
    // else the pattern would admit.
    for (int i = 0; i < 25; ++i) first->p[i] = std::max(i - 3, 0);
    EXPECT_THAT(row_18({.exponent = 0, .first = first}), ElementsAre(15, 16, 17, 18));
    EXPECT_THAT(row_18({.fill = 9, .first = first}), ElementsAre(16, 17, 18));

    // A 1 marks a single row and zeros are taken two by two. Here 7 pairs with 8, 15 with 16 and
    // 17 with 18, while 19 is left over. Both rows of a pair get the same columns before it, and
    // columns 7 and 8 or 15 and 16 come together.
    const Own marks = bits_of("1111111001111110000011111");
    const Own paired = preconditioner(Fsai{.fill = 9, .blocks = marks}, a);
    EXPECT_THAT(columns_of(paired, 17), ElementsAre(7, 8, 11, 12, 13, 15, 16, 17));
    EXPECT_THAT(columns_of(paired, 18), ElementsAre(7, 8, 11, 12, 13, 15, 16, 18));
    EXPECT_THAT(columns_of(paired, 19), ElementsAre(9, 13, 14, 17, 18, 19));  // what the odd run leaves is single
}

TEST(Inverses, SmallPivotsArePairedOrPerturbed) {
    // Only neighbouring rows can pair. In the fourth matrix rows 0 and 1 are coupled to 2 and 3
    // but not to each other, so both pairs are bad. The last matrix is the product of (0.7, 0.3,
    // 0.9) with itself: after the first pivot nothing but rounding remains for the pair of rows 1
    // and 2.
    const struct {
        Table a;
        const char *marks, *marks_after;
        int pairs, bad, perturbed;
    } cases[] = {{{{2, 0, 0}, {0, 0, 1}, {0, 1, 0}}, "111", "100", 1, 0, 0},
                 {{{2, 0}, {0, 1e-9}}, "11", "11", 0, 0, 1},
                 {{{1e-9, 0, 0}, {0, 0, 1}, {0, 1, 0}}, "100", "100", 1, 0, 1},
                 {{{0, 0, 1, 0}, {0, 0, 0, 1}, {1, 0, 0, 0}, {0, 1, 0, 0}}, "1111", "0000", 2, 2, 0},
                 {{{0.49, 0.7 * 0.3, 0.7 * 0.9}, {0.3 * 0.7, 0.09, 0.3 * 0.9}, {0.9 * 0.7, 0.9 * 0.3, 0.81}},
                  "111",
                  "100",
                  1,
                  1,
                  0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const Own a = matrix(c.a);
        const Own marks = bits_of(c.marks);
        Own<precon> p;
        EXPECT_THAT(log_of([&] { p = preconditioner(Fsai{.blocks = marks}, a); }),
                    testing::AllOf(HasSubstr("of 2x2 pivots:         " + std::to_string(c.pairs)),
                                   HasSubstr("of bad 2x2 pivots:     " + std::to_string(c.bad)),
                                   HasSubstr("of perturbed 1x1:      " + std::to_string(c.perturbed))));
        // The setup writes the pairs it has chosen into the caller's marks. The first word holds
        // them all, as no case has more than four rows.
        EXPECT_EQ(marks->words[0], bits_of(c.marks_after)->words[0]);
        // Left as it is, a pivot of 1e-9 would turn a 1 into 1e9.
        for (Complex entry : applied(p, Values(a->m, 1))) EXPECT_LT(std::abs(entry), 2e4);
    }
}

TEST(Inverses, AColumnThatFailsIsThatOfDiag) {
    const Own exchange = matrix({{0, 1}, {1, 0}}), singular = matrix({{4, 0, 0}, {0, 0, 0}, {0, 0, 2}});
    // The zero column gives 0 in the second place here, but the 1 passes through unchanged in the
    // next check.
    EXPECT_EQ(applied(preconditioner(dense_spaione, singular), {4, 1, 2}), (Values{1, 0, 1}));
    EXPECT_EQ(applied(preconditioner(precon_spaindiag_create, singular), {4, 1, 2}), (Values{1, 1, 1}));
    EXPECT_THAT(applied(preconditioner(precon_spaione_create, exchange), {1, 2}), Near({2, 1}));
    // With 0 the pattern is the diagonal alone, on which this matrix has nothing, so every column
    // falls back and the vector comes out as it went in.
    EXPECT_EQ(applied(preconditioner([] { return precon_spaindiag_create_param(0); }, exchange), {1, 2}),
              (Values{1, 2}));

    const Own stored_zeros = matrix({{1, 1, 1}, {0.3, 0.7, 0.1}, {0.2, 0.1, 0.9}});
    // The first row is built from ones and zeroed afterwards, so its three entries are stored
    // although their values are 0.
    std::fill_n(stored_zeros->a, 3, 0);
    for (const auto create : {dense_spaione, precon_spaindiag_create})
        EXPECT_EQ(applied(preconditioner(create, stored_zeros), {1, 0, 0}), (Values{1, 0, 0}));
}

TEST(Inverses, StepsOnTheModelProblems) {
    const ZephSystem l = general(harness::laplacian(80, 80)), c(harness::convection(80, 80));
    const ZephSystem d = general(harness::coupled_pairs(40, 40)), triangle(harness::laplacian(80, 80));
    harness::Problem negated = harness::laplacian(80, 80);
    for (double& value : negated.a) value = -value;
    const ZephSystem minus_l = general(negated);
    const struct {
        Create create;
        const ZephSystem& system;
        const char* method;
        int steps;
    } cases[] = {{precon_spaione_create, l, "BICGSTAB", 87},
                 {precon_spaione_create, triangle, "BICGSTAB", 87},
                 {precon_spaione_create, c, "BICGSTAB", 377},
                 {precon_spaione_create, c, "QMR", 467},
                 {[] { return precon_spaindiag_create_param(2); }, minus_l, "BICGSTAB", 121},
                 {precon_mfsai_create, l, "PCG", 85},
                 {Fsai{.solution = XFSAI_QR}, l, "PCG", 85},
                 {Fsai{.solution = XFSAI_RESTRICTED_LSQR}, l, "PCG", 85},
                 {Fsai{.solution = XFSAI_SUB_ITERATIVE}, l, "PCG", 80},
                 {Fsai{.exponent = 1}, l, "PCG", 117},
                 {Fsai{.exponent = 4}, l, "PCG", 55},
                 {precon_xfsai_create, d, "SQMR", 75}};
    for (const auto& c : cases) {
        const auto [steps, residual] = c.system.solve(c.method, preconditioner(c.create, c.system.a()));
        // The band is two-sided, so a marked gain fails as well as a loss: for 85 steps, 68 to 102
        // pass.
        EXPECT_NEAR(steps, c.steps, 0.2 * c.steps) << "case " << &c - cases;
        EXPECT_LT(residual, 1e-7) << "case " << &c - cases;
    }
}

TEST(Inverses, TheUnitsOfTheRowsDoNotMatter) {
    // Factors that are powers of two change only the exponents of the numbers and cause no
    // rounding, which is what allows the exact comparison at the end.
    const auto unit = [](uint32_t i) { return std::exp2(-10.0 * (i % 5)); };
    const auto plain = Grid{6}.matrix(), scaled = Grid{6}.matrix();
    const Values b = random_values(36);
    Values scaled_b = b;
    for (uint32_t i = 0; i < 36; ++i) {
        scaled_b[i] *= unit(i);
        for (uint32_t k = scaled->ia[i]; k < scaled->ia[i + 1]; ++k) scaled->a[k] *= unit(i) * unit(scaled->ja[k]);
    }
    for (const Create& create : {Create(precon_xfsai_create), Create(precon_mfsai_create)}) {
        Values x = applied(preconditioner(create, scaled), scaled_b);
        // The scaled system is S A S y = S b, so the solution of the plain one is x = S y.
        for (uint32_t i = 0; i < 36; ++i) x[i] *= unit(i);
        EXPECT_EQ(x, applied(preconditioner(create, plain), b));
    }
}

TEST(Inverses, TheBitsDoNotDependOnTheThreads) {
    const Own a = Grid{150}.matrix();
    const uint32_t n = a->m;
    for (uint32_t i : {9000, 9003, 12000})  // small pivots, far from the start
        for (uint32_t k = a->ia[i]; k < a->ia[i + 1]; ++k) a->a[k] = 0;
    std::string rows(n, '1');
    // The 3000 zeros make 1500 pairs, beginning with 255 and 256. Since they start at an odd row,
    // a cut before any even row from 256 to 3254 splits a pair.
    rows.replace(255, 3000, 3000, '0');  // pairs that lie across the threads' pieces
    const Values b = random_values(n);
    const auto results = [&](int threads) {
        omp_set_num_threads(threads);
        // Each call needs marks of its own: the setup may change them, and two calls run at the
        // same time.
        const Own marks = bits_of(rows);
        std::vector<Values> all{applied(preconditioner(Fsai{.solution = XFSAI_QR, .blocks = marks}, a), b)};
        for (const auto& [name, create] : each_kind) all.push_back(applied(preconditioner(create, a), b));
        return all;
    };
    std::vector<Values> on_three;
    // The number of threads is set for the calling thread, so each call keeps its own. Running
    // both at once on the same matrix also shows whether setups disturb each other through shared
    // state.
    std::thread other([&] { on_three = results(3); });
    const auto on_one = results(1);
    // The join must come before on_three is read.
    other.join();
    EXPECT_TRUE(on_one == on_three);
    EXPECT_TRUE(on_one == results(8));
}

TEST(Inverses, ARefusedSetupLeavesARecordThatServesAgain) {
    const Own good = Grid{3}.matrix(), complex = Grid{.side = 3, .type = SMAT_COMPLEX_GENERAL}.matrix();
    const Own wide = matrix({{1, 2, 3, 4}, {5, 6, 7, 8}}), not_finite = Grid{.side = 3, .shift = NAN}.matrix();
    for (const auto& [name, create] : each_kind) {
        SCOPED_TRACE(name);
        const Own p = preconditioner(create, good);
        const Values first = applied(p, Values(9, 1));
        for (smat* bad : {complex.get(), wide.get(), not_finite.get()})
            EXPECT_THAT(log_of([&] { EXPECT_EQ(precon_setup(p, bad), 0); }), HasSubstr("ERROR"));
        EXPECT_EQ(precon_setup(p, good), 1);
        // The comparison is exact: a refused setup may leave no trace in the next one.
        EXPECT_EQ(applied(p, Values(9, 1)), first);
    }

    const Own few = bits_of("11");
    const Own short_one = perm_new(2), beyond = perm_new(9);
    // A first column of 1 lies beyond the diagonal of row 0, so that row would have no entries at
    // all.
    std::fill_n(beyond->p, 9, 1);
    const Create wrong[] = {[] { return precon_spaindiag_create_param(-1); },
                            Fsai{.exponent = -1},
                            Fsai{.pattern = 3},
                            Fsai{.solution = -1},
                            Fsai{.blocks = few},
                            Fsai{.first = short_one},
                            Fsai{.first = beyond},
                            [] { return precon_mfsai_create_param(2, nullptr, nullptr, 5, 0, 0, 0, 1, 0.5, 1e-4); },
                            [] { return precon_mfsai_create_param(2, nullptr, nullptr, 0, 0, 2, 0, 1, 0.5, 1e-4); }};
    for (const Create& create : wrong) EXPECT_EQ(precon_setup(Own(create()), good), 0) << "case " << &create - wrong;
}

TEST(Inverses, WhatEndsTheProcess) {
    const Own a = Grid{2}.matrix(), triangle = Grid{.side = 2, .type = SMAT_SYMMETRIC}.matrix();
    // The empty pattern matches whatever is printed; only the exit code counts.
    EXPECT_EXIT(preconditioner(Fsai{.solution = XFSAI_NE}, a), testing::ExitedWithCode(1), "");
    EXPECT_DEATH(preconditioner(precon_mfsai_create, triangle), "A->sym == 0");
    // The grid has 2 * 2 = 4 rows, one fewer than the 2 * 2 + 1 = 5 asked for. The dots in the
    // pattern stand for the operators, which a regular expression would read as repetitions.
    EXPECT_DEATH(preconditioner([] { return precon_spaindiag_create_param(2); }, a), "n >= 2.n_diag . 1");
}

}  // namespace
}  // namespace zeph_test
