// How fast the methods converge, and to what.
#include <omp.h>

#include "support/systems.hpp"

namespace zeph_test {
namespace {

TEST(Krylov, SolvesWithAndWithoutAPreconditionerFromAnyStart) {
    const struct {
        const char* name;
        Grid grid;
    } systems[] = {{"general storage", {12}},
                   {"upper triangle", {.side = 12, .type = SMAT_SYMMETRIC}},
                   {"unsymmetric", {.side = 12, .wind = 0.4}}};
    for (const auto& [system, grid] : systems)
        for (const Method& method : all_methods())
            for (const std::string kind : {"", "DUMMY", "DIAG", "SOR"}) {
                if (grid.wind != 0 && method.traits & Method::symmetric_only) continue;
                if (method.traits & Method::needs_transpose && (kind == "DIAG" || kind == "SOR")) continue;
                SCOPED_TRACE(method.name + " " + kind + " " + system);
                const Own a = grid.matrix();
                const auto p = kind.empty() ? nullptr : preconditioner(kind.c_str(), a);
                Values start = random_values(grid.n(), 2);
                for (Complex& value : start) value /= 100;
                const Outcome out = solve(method.name, a, random_values(grid.n()), {.p = p, .restart = 25}, start);
                EXPECT_LE(out.relres, 1e-8);
                EXPECT_LT(out.true_relres, 1e-7);
                EXPECT_LT(out.count, kind == "SOR" ? 20 : 80);
                if (method.traits & Method::has_best) {
                    EXPECT_EQ(out.best, out.x);
                }
            }
}

TEST(Krylov, TakesTheStepsOfTheTextbookMethods) {
    const struct {
        const char* method;
        uint32_t side;
        int restart, least, most;
    } cases[] = {{"PCG", 100, 0, 270, 330},    {"PCG", 200, 0, 530, 640},      {"SQMR", 100, 0, 265, 325},
                 {"MINRES", 100, 0, 265, 325}, {"GMRESDR", 100, 50, 265, 330}, {"GMRES", 100, 50, 450, 1050},
                 {"GMRES", 100, 100, 350, 650}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.method);
        const Own a = Grid{c.side}.matrix();
        const Own p = preconditioner("DIAG", a);
        const Outcome out = solve(c.method, a, random_values(a->m), {.p = p, .restart = c.restart});
        EXPECT_GE(out.count, c.least);
        EXPECT_LE(out.count, c.most);
        EXPECT_LT(out.true_relres, 2e-8);
    }
}

// Sends the last entry of each row to any later column, so that every thread has terms for the rows of all others.
Own<smat> with_far_entries(Own<smat> a) {
    std::mt19937 random(1);
    for (uint32_t i = 0; i < a->m; ++i)
        if (uint32_t& column = a->ja[a->ia[i + 1] - 1]; column > i) column += random() % (a->n - column);
    return a;
}

TEST(Krylov, GivesTheSameBitsOnAnyNumberOfThreads) {
    const int most = omp_get_max_threads();
    for (int type : {SMAT_GENERAL, SMAT_SYMMETRIC, SMAT_COMPLEX_SYMMETRIC}) {
        const Own a = with_far_entries(Grid{.side = 320, .imaginary = 0.3, .type = type}.matrix());
        const Own p = preconditioner("DUMMY", a);
        const Values b = random_values(a->m, 1, a->is_complex);
        for (const Method& method : all_methods()) {
            if (a->is_complex && method.name != "SQMR") continue;
            SCOPED_TRACE(testing::Message() << method.name << ", type " << type);
            const auto on = [&](int threads) {
                omp_set_num_threads(threads);
                return solve(method.name, a, b, {.p = p, .maxiter = 12, .restart = 10});
            };
            const Outcome one = on(1);
            for (int threads : {3, 8}) {
                const Outcome many = on(threads);
                EXPECT_TRUE(one.x == many.x) << threads;
                EXPECT_EQ(one.relres, many.relres) << threads;
            }
        }
    }
    omp_set_num_threads(most);
}

TEST(Krylov, SolvesIndefiniteAndComplexSymmetricSystems) {
    const Grid indefinite{.side = 15, .shift = 0.5, .type = SMAT_SYMMETRIC};
    for (const char* method : {"SQMR", "tarn", "right", "operator", "SYMMLQ", "MINRES", "QMR"})
        EXPECT_LT(solve(method, indefinite.matrix(), random_values(225)).true_relres, 1e-6) << method;

    const Own a = Grid{.side = 15, .shift = 0.5, .imaginary = 0.3, .type = SMAT_COMPLEX_SYMMETRIC}.matrix();
    const Own p = preconditioner("DIAG", a);
    const Values b = random_values(225, 1, true);
    for (const char* method : {"SQMR", "tarn"}) {
        const Outcome out = solve(method, a, b, {.p = p});
        EXPECT_LT(out.true_relres, 2e-8) << method;
        EXPECT_EQ(out.status, 0) << method;
    }
    EXPECT_THAT(log_of([&] { EXPECT_EQ(solve("operator", a, b).count, 1); }), HasSubstr("WARNING: SQMR err: 2"));
    EXPECT_DEATH(solve("BICGSTAB", a, b), "is_complex == 0");
}

// The Ritz values come in conjugate pairs here.
TEST(Krylov, DeflationBeatsPlainRestartsOnAnUnsymmetricMatrix) {
    const Own a = Grid{.side = 50, .wind = 0.1}.matrix();
    const Values b = random_values(a->m);
    for (int restart : {10, 30}) {
        const Outcome deflated = solve("GMRESDR", a, b, {.eps = 1e-12, .restart = restart});
        EXPECT_LT(deflated.true_relres, 2e-12);
        EXPECT_LT(deflated.count, solve("GMRES", a, b, {.eps = 1e-12, .restart = restart}).count);
    }
    for (const char* method : {"GMRES", "GMRESDR"})
        EXPECT_LT(solve(method, Grid{4}.matrix(), Values(16, 1), {.restart = 1}).true_relres, 1e-8) << method;
}

TEST(Krylov, EndsAfterAsManyStepsAsTheOrder) {
    const Own a = matrix({{4, 1, 0, 0}, {1, 3, 1, 0}, {0, 1, 2, 1}, {0, 0, 1, 5}});
    for (const Method& method : all_methods()) {
        const Outcome out = solve(method.name, a, {1, 2, 3, 4});
        EXPECT_EQ(out.count, method.name == "SYMMLQ" ? 3 : 4) << method.name;
        EXPECT_LT(out.true_relres, 1e-12) << method.name;
    }
}

TEST(Lanczos, DividesByTheSolutionButIsNotMisledByItsSize) {
    for (const char* method : {"SYMMLQ", "MINRES"})
        for (const auto& [scale, b_scale] : {std::pair{1e-6, 1.0}, {1e-20, 1}, {1, 1e18}}) {
            SCOPED_TRACE(testing::Message() << method << " " << scale << " " << b_scale);
            Values b = random_values(900);
            for (Complex& value : b) value *= b_scale;
            const Outcome out = solve(method, Grid{.side = 30, .scale = scale}.matrix(), b);
            EXPECT_LT(out.true_relres, 1e-7);
            EXPECT_LT(out.relres, 1e-7 * scale);
        }
}

TEST(Lanczos, SolvesAShiftedSystem) {
    const Own b = vector_of(random_values(100)), x = vector_of(Values(100, 7));
    solve_symmlq_shift(Grid{10}.matrix(), x, b, nullptr, 200, nullptr, 1e-10, 1.3);
    EXPECT_LT(relative_residual(Grid{.side = 10, .shift = 1.3}.matrix(), x, b), 1e-8);
}

TEST(GaussSeidel, SweepsInOrder) {
    const Own a = matrix({{2, 1, 0}, {1, 2, 1}, {0, 1, 2}});
    const Own b = vector_of({2, 3, 4}), x = vector_of({0, 0, 0});
    gs_iter_from_to(a, x, b, 1, 2);
    EXPECT_THAT(values(x), Near({0, 1.5, 0}));
    gs_iter(a, x, b);
    EXPECT_THAT(values(x), Near({0.25, 1.375, 1.3125}));

    const auto after_both_sweeps = [](int type) {
        const Own y = vector_of(random_values(25, 2));
        sgs_iter(Grid{.side = 5, .type = type}.matrix(), y, vector_of(random_values(25)));
        return values(y);
    };
    EXPECT_THAT(after_both_sweeps(SMAT_SYMMETRIC), Near(after_both_sweeps(SMAT_GENERAL)));

    Outcome out;
    EXPECT_THAT(output_of([&] {
                    EXPECT_EQ(solve("GS", a, {2, 3, 4}, {.maxiter = 0}).count, 1);
                    out = solve("GS", a, {2000, 3000, 4000});
                }).out,
                HasSubstr("[GS step   1, res.: 1.802776e+00, rate: 3.347"));
    EXPECT_LT(out.true_relres, 1e-8 / 5000);  // the tolerance is absolute
    EXPECT_DOUBLE_EQ(out.relres, out.true_relres);
}

}  // namespace
}  // namespace zeph_test
