// The stand-alone entries of AML, AMG and SMAGGR, and what their levels hold.
#include "fixtures.hpp"

namespace zeph_test {
namespace {

using HeldHierarchy = std::unique_ptr<aml, void (*)(aml*)>;

// A cycle of two levels from the exported pieces. smooth(x, b) works in the order of the level's matrix.
Values two_level_cycle(const aml& m, const Values& start, const Values& right_side,
                       const std::function<void(vec*, vec*)>& smooth) {
    const aml_level& level = *m.levels[0];
    const Own x = vector_of(start), b = vector_of(right_side);
    smooth(x, b);
    const Own r = smat_calc_residual(nullptr, level.A, x, b);
    if (level.perm) vec_permute(r, level.perm);
    const Own coarse_b = smat_vecmul(nullptr, level.R, r), coarse_x = vec_new(level.R->m);
    direct_solve(m.levels[1]->direct, coarse_x, coarse_b);
    const Own change = smat_vecmul(nullptr, level.P, coarse_x);
    if (level.perm) vec_permute_inverse(change, level.perm);
    vec_add(x, x, change);
    smooth(x, b);
    return values(x);
}

TEST(Cycle, IsSmoothingAroundACoarseCorrection) {
    const Own a = Grid{.side = 20, .wind = 0.3}.matrix();
    const Own diagonal = preconditioner("DIAG", a);
    const auto gmres = [&](vec* x, vec* b) { solve_gmres(a, x, b, diagonal, 5, nullptr, 1e-8); };
    const auto sweeps = [&](vec* x, vec* b) {
        for (int sweep = 0; sweep < 2; ++sweep) sgs_iter(a, x, b);
    };
    const std::pair<Own<precon>, std::function<void(vec*, vec*)>> cases[] = {{deep_amg(), gmres},
                                                                             {deep_smaggr(), sweeps}};
    for (const auto& [p, smooth] : cases) {
        aml& m = hierarchy_of(p);
        m.max_levels = 2;
        ASSERT_EQ(set_up(p, a), 1);
        EXPECT_EQ(m.levels[0]->A, a);
        const Values b = random_values(a->m);
        for (const Values& start : {Values(a->m), random_values(a->m, 2)})
            EXPECT_THAT(applied(p, b, start), Near(two_level_cycle(m, start, b, smooth), 1e-11)) << p->name;
    }
}

TEST(StandAlone, AmgAndSmaggrIterateToAnAbsoluteResidual) {
    const struct {
        aml* (*create)();
        void (*free)(aml*);
        decltype(amg_setup_matrix)* setup;
        decltype(amg_solve)* solve;
        const char *summary, *step;
    } methods[] = {
        {amg_new, amg_free, amg_setup_matrix, amg_solve, " Level 1:    1250 x   1250 ( 50%)",
         "[AMG step   1, rel. res.:"},
        {smaggr_new, smaggr_free, smaggr_setup_matrix, smaggr_solve,
         " Level 0:   2500 x  2500 (100%),  nnz:   12300 (  0.20%).", "[SMAGGR step   1, rel. res.:"},
    };
    const Own a = Grid{.side = 50, .type = SMAT_SYMMETRIC}.matrix();
    for (const auto& method : methods) {
        const HeldHierarchy m(method.create(), method.free);
        m->min_level_size = 100;
        EXPECT_THAT(log_of([&] { EXPECT_EQ(method.setup(m.get(), a, 1), 1); }), HasSubstr(method.summary));
        const Own x = vector_of(Values(a->m)), b = vector_of(random_values(a->m));
        const auto iterate = [&](int maxiter) { return method.solve(m.get(), x, b, nullptr, maxiter, nullptr, 1e-7); };
        EXPECT_THAT(whole_log_of([&] { EXPECT_EQ(iterate(0), 1); }), HasSubstr(method.step));
        EXPECT_LT(iterate(100), 30);
        EXPECT_LT(relative_residual(a, x, b) * vec_euclid_norm(b), 1e-7);
        b->v[5] = NAN;
        EXPECT_THAT(log_of([&] { EXPECT_EQ(iterate(100), 1); }), HasSubstr("ERROR"));
    }
}

TEST(StandAlone, SmaggrHalvesItsThresholdAndKeepsItsBlocks) {
    const Own a = as_smat(in_pairs(laplacian(40, 40)));
    const Own p = deep_smaggr(2);
    ASSERT_EQ(set_up(p, a), 1);
    aml& m = hierarchy_of(p);
    EXPECT_EQ(m.levels[0]->agg_threshold, 0.08);
    EXPECT_EQ(m.levels[1]->agg_threshold, 0.04);
    const smat* last = m.levels[m.nlevels - 1]->A;
    EXPECT_EQ(last->m % 2, 0u);
    const Values x = random_values(last->m);
    const Own found = vector_of(Values(last->m));
    EXPECT_EQ(smaggr_solve_rec(&m, m.nlevels - 1, found, vector_of(times(last, x))), 0);
    EXPECT_THAT(values(found), Near(x));
}

TEST(Aml, ConvergesWithEachOfItsMethods) {
    const Own a = Grid{.side = 16, .wind = 0.2, .shift = -0.5}.matrix();
    const Values solution = random_values(a->m);
    const Own b = vector_of(times(a, solution));
    for (const int coarsening : {COARSENING_IS_GREEDY, COARSENING_BLOCK_IS})
        for (const int projection : {PROJECTION_GALERKIN, PROJECTION_LEFT_SCHUR})
            for (const int smoother : {SMOOTHING_ILUT, SMOOTHING_GS})
                for (const int correction : {CORRECTION_AMG, CORRECTION_ML_LU}) {
                    SCOPED_TRACE(testing::Message()
                                 << coarsening_str[coarsening] << ", " << projection_str[projection] << ", "
                                 << smoothing_str[smoother] << ", " << correction_str[correction]);
                    const HeldHierarchy m(aml_new(), aml_free);
                    m->min_level_size = 30;
                    m->param->coarsening_method = coarsening;
                    m->param->projection_method = projection;
                    m->param->smoothing_method = smoother;
                    m->param->correction_method = correction;
                    m->param->pre_smooth = m->param->pst_smooth = 1;
                    ASSERT_EQ(aml_setup(m.get(), a), 1);
                    EXPECT_GE(m->nlevels, 3);
                    const Own x = vector_of(Values(a->m));
                    for (int cycle = 0; cycle < 25; ++cycle) aml_solve(m.get(), x, b);
                    EXPECT_THAT(values(x), Near(solution, 1e-8));
                }
}

TEST(Aml, LevelsHoldTheBlocksAndBothProjections) {
    const Own a = matrix({{2, -1, 0}, {-2, 4, -1}, {0, -1, 4}});
    for (const int projection : {PROJECTION_GALERKIN, PROJECTION_LEFT_SCHUR}) {
        const HeldHierarchy m(aml_new(), aml_free);
        m->min_level_size = 1;
        m->param->projection_method = projection;
        ASSERT_EQ(aml_setup(m.get(), a), 1);
        aml_level& level = *m->levels[0];
        EXPECT_EQ(level.coarse_size, 1);
        EXPECT_EQ(dense(level.A), (Table{{2, 0, -1}, {0, 4, -1}, {-2, -1, 4}}));
        EXPECT_EQ(dense(level.inv), (Table{{0.5, 0}, {0, 0.25}}));
        EXPECT_EQ(dense(level.R), (Table{{1, 0.25, 1}}));
        EXPECT_EQ(dense(level.P), (Table{{0.5}, {0.25}, {1}}));
        EXPECT_EQ(dense(m->levels[1]->A), (Table{{2.75}}));

        const Own x = vector_of({0, 0, 0});
        smoothing(&level, x, vector_of({2, 4, 1}), SMOOTHING_GS, 1);
        EXPECT_EQ(values(x), (Values{1, 1, 1}));
    }
}

TEST(Aml, ReportsUnknownMethods) {
    const Own a = Grid{12}.matrix();
    const std::tuple<int32_t aml_param::*, const char*, int> cases[] = {
        {&aml_param::coarsening_method, "Coarsening method unknown: 7", 0},
        {&aml_param::aff_inversion_method, "Inversion method unknown: 7", 0},
        {&aml_param::projection_method, "Projection method unknown: 7", 0},
        {&aml_param::smoothing_method, "Smoothing method unknown: 7", 1},
    };
    for (const auto& [field, text, result] : cases) {
        const Own p = deep_aml();
        hierarchy_of(p).param->*field = 7;
        int returned = -1;
        EXPECT_THAT(log_of([&] { returned = set_up(p, a); }), AllOf(HasSubstr(text), HasSubstr("\tUNKNOWN")));
        EXPECT_EQ(returned, result);
    }
}

TEST(Aml, OneCallIsOneCycle) {
    const Own a = Grid{20}.matrix();
    const Values solution = random_values(a->m);
    const Own b = vector_of(times(a, solution)), exact = vector_of(solution), x = vector_of(Values(a->m));
    EXPECT_EQ(solve_aml(a, exact, b), 1);
    EXPECT_THAT(values(exact), Near(solution));
    EXPECT_EQ(solve_aml(a, x, b), 1);
    EXPECT_LT(relative_residual(a, x, b), 0.1);
    a->a[3] = NAN;
    EXPECT_EQ(solve_aml(a, x, b), 0);
}

}  // namespace
}  // namespace zeph_test
