// The direct solver behind the iterative library's records.
#include "fixtures.hpp"

namespace {

using namespace zeph_test;
using testing::ExitedWithCode;

TEST(SubSolver, SolvesEveryKindOfMatrixByEveryEntry) {
    for (int type : {0, 1, 2, 3}) {
        SCOPED_TRACE(type);
        const bool complex = type & SMAT_COMPLEX_GENERAL;
        const Table table = saddle_point(20, 6, complex ? 1. + 2i : 1);
        const Own a = matrix(table, type);
        const Own b = vector_of(random_values(26, type, complex), complex);
        const Own f = direct_factorize_using(a, "veldris");
        EXPECT_EQ(f->state->mtype, (std::array{11, -2, 13, 6}[type]));
        EXPECT_EQ(a->negative_eigenvalues, type == SMAT_SYMMETRIC ? 6 : 0);

        const Own lu = precon_new_by_name("LU");
        ASSERT_TRUE(precon_setup(lu, a) && precon_setup(lu, a));
        const std::function<int(vec*)> ways[] = {
            // x holds b
            [&](vec* x) { return direct_solve(f, x, x); },
            [&](vec* x) { return direct_solve_multiple_rhs(f, 1, x->v, b->v); },
            [&](vec* x) { return zeph_veldris_solve_iterative(f, x, b); },
            [&](vec* x) { return direct_fact_solve_using(a, x, b, "VELDRIS"); },
            [&](vec* x) { return zeph_veldris_fact_solve(a, x, nullptr, nullptr); },
            [&](vec* x) { return precon_solve(x, lu, b) != x; }};
        for (const auto& way : ways) {
            const Own x = vec_copy(nullptr, b);
            EXPECT_EQ(way(x), 0);
            EXPECT_LT(defect(table, x, b), 1e-13) << &way - ways;
        }
        EXPECT_EQ(dense(a), table);
    }
}

TEST(SubSolver, AnalysesAgainForAnotherPattern) {
    const Own p = precon_dummy_create();
    p->phase = 11;
    direct_factorize_veldris(p, matrix({{1}}), nullptr, nullptr);
    EXPECT_EQ(p->direct, nullptr);

    p->phase = 22;
    const Table tables[] = {saddle_point(9, 2), saddle_point(8, 3), {{2, 0}, {0, 4}}, {}, saddle_point(30, 1)};
    for (const Table& table : tables) {
        const Own a = matrix(table, SMAT_SYMMETRIC);
        const Own b = vector_of(Values(a->m, 1)), x = vector_of(Values(a->m));
        direct_analyze_veldris(p, a, nullptr, nullptr);
        direct_factorize_veldris(p, a, nullptr, nullptr);
        EXPECT_EQ(p->direct_state, p->direct->state);
        EXPECT_EQ(direct_solve(p->direct, x, b), 0);
        EXPECT_LT(defect(table, x, b), 1e-13);
    }
    direct_free(p->direct);
}

TEST(SubSolver, FollowsAGivenOrder) {
    const Table arrow = tabulate(30, 30, [](size_t i, size_t j) { return i == j ? 40 : i == 0 || j == 0; });
    const Own a = matrix(arrow, SMAT_SYMMETRIC);
    const auto factor_entries = [&](int shift) {
        Integers place(30);
        for (int i = 0; i < 30; ++i) place[i] = (i + shift) % 30;
        const Own f = zeph_veldris_setup(a, perm_of(place));
        EXPECT_EQ(f->perm->p[shift], 1);
        f->state->iparam[12] = 0;
        EXPECT_EQ(zeph_veldris_analyse_fct(f, a), 1);
        return f->state->iparam[17];
    };
    EXPECT_GT(factor_entries(1), 400);   // the full row comes second
    EXPECT_LT(factor_entries(29), 200);  // and last
}

TEST(SubSolver, KeepsOptionsAndReturnsOnlyResults) {
    const Own a = matrix(saddle_point(20, 6), SMAT_SYMMETRIC);
    std::array<int32_t, 64> iparam;
    std::array<double, 64> dparam;
    int32_t mtype;
    veldris_set_default(a, iparam.data(), dparam.data(), &mtype);
    iparam[5] = iparam[31] = iparam[40] = 1;
    iparam[17] = 0;
    auto expected = iparam;

    const Own f = zeph_veldris_analyse_iparam(a, "9:11", 0, iparam.data(), dparam.data());
    EXPECT_EQ(zeph_veldris_factorize(f, a, iparam.data(), dparam.data()), 0);
    EXPECT_EQ(f->state->iparam[9], 11);
    EXPECT_GT(iparam[17], 26);
    std::copy(&iparam[14], &iparam[19], &expected[14]);
    expected[21] = 20;
    expected[22] = 6;
    EXPECT_EQ(iparam, expected);
}

TEST(SubSolver, ReadsOptionsFromText) {
    const struct {
        const char* text;
        int first, second;
        const char* logged;
    } cases[] = {{"0:2, 1:-3,", 2, -3, "Setting  iparam[ 1] = -3"},
                 {"0:2;1:1", 0, 0, "Expected `,', found `;'."},
                 {"0:2,1=1", 2, 0, "Expected `:', found `='."},
                 {"1:", 0, 0, "Expected value"},
                 {"64:1,-1:1,1:5", 0, 5, "WARNING"}};
    for (const auto& c : cases) {
        Integers iparam(64);
        EXPECT_THAT(log_of([&] { veldris_set_custom_iparam(iparam.data(), c.text); }), HasSubstr(c.logged));
        EXPECT_THAT(Integers(&iparam[0], &iparam[2]), ElementsAre(c.first, c.second)) << c.text;
    }
}

TEST(SubSolver, ReplacesTheZerosOfADiagonalMatrixButOnlyTwoFunctionsStoreThat) {
    const struct {
        const char* name;
        std::function<void(smat*)> factorize;
        double stored;
    } cases[] = {
        {"direct_factorize", [](smat* a) { Own(direct_factorize(a)); }, 0},
        {"LU", [](smat* a) { precon_setup(Own(precon_lu_create()), a); }, 0},
        {"first form",
         [](smat* a) { zeph_veldris_factorize(Own(zeph_veldris_setup(a, nullptr)), a, nullptr, nullptr); }, 1e-8},
        {"second form",
         [](smat* a) { zeph_veldris_factorize_2(Own(zeph_veldris_setup(a, nullptr)), nullptr, a, nullptr, nullptr); },
         1e-8}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Own a = matrix({{1, 0, 0}, {0, -2, 0}, {0, 0, zero}}, SMAT_SYMMETRIC);
        EXPECT_THAT(log_of([&] { c.factorize(a); }), HasSubstr("singularin row 2 apply perturbation with 1.0"));
        EXPECT_DOUBLE_EQ(a->a[2], c.stored);
    }
}

TEST(SubSolver, AFailureEndsTheProcessButNotASetup) {
    const Own bad = matrix({{1, NAN}, {1, 1}}), good = matrix({{1, 2}, {1, 1}});
    EXPECT_EXIT(direct_factorize(bad), ExitedWithCode(9), "");
    const Own unanalysed = zeph_veldris_setup(good, nullptr);
    double sides[2] = {};
    EXPECT_EXIT(direct_solve_multiple_rhs(unanalysed, 1, sides, sides), ExitedWithCode(9), "");
    const Own lu = precon_lu_create();
    EXPECT_THAT(log_of([&] { EXPECT_EQ(precon_setup(lu, bad), 0); }), HasSubstr("ERROR: VELDRIS error in"));
    EXPECT_EQ(precon_setup(lu, good), 1);
    precon_lu_free(precon_lu_create());

    EXPECT_THAT(log_of([&] { EXPECT_EQ(direct_factorize_using(good, "x"), nullptr); }), HasSubstr("solver x not av"));
    EXPECT_EQ(direct_fact_solve_using(good, nullptr, nullptr, "x"), -1);
    EXPECT_EQ(direct_solve(nullptr, nullptr, nullptr), -1);
    const Own f = direct_factorize(good);
    EXPECT_DEATH(direct_solve(f, vector_of({1}), vector_of({1, 2})), "sol->n == rhs->n");
}

}  // namespace
