// The table of preconditioners, and its simple kinds.
#include "support/systems.hpp"

namespace zeph_test {
namespace {

TEST(Preconditioner, EveryNameGivesARecordThatCanBeFreedUnused) {
    for (const precon_entry& entry : preconditioners) {
        const Own p = precon_new_by_name(entry.name);
        ASSERT_TRUE(p) << entry.name;
        EXPECT_EQ(p->create, entry.create) << entry.name;
        const std::string name = entry.name;
        EXPECT_EQ(p->options && p->options->use_mps == 1, name == "ILUT" || name == "ILUC" || name == "MPS_DIAG");
    }
    EXPECT_STREQ(Own(precon_new_by_name("ichol"))->name, "CHOLESKY");
    EXPECT_FALSE(precon_new_by_name("ILDLT_PM"));
    precon_free(nullptr, -1);
}

TEST(Preconditioner, FourteenKindsHaveNoTransposedApply) {
    const auto has_none = [](const precon_entry& entry) { return !Own(entry.create())->apply_trans; };
    EXPECT_EQ(std::ranges::count_if(preconditioners, has_none), 14);
}

TEST(Preconditioner, DiagonalInvertsWhatIsThereAndFollowsASecondSetup) {
    const Own first = Grid{2}.matrix(), second = matrix({{2, 1, 0}, {1, 0, 1}, {0, 1, -4}});
    const Own p = preconditioner("DIAG", first);
    ASSERT_TRUE(precon_setup(p, second));
    EXPECT_EQ(applied(p, {1, 3, 1}), (Values{0.5, 3, -0.25}));
    EXPECT_EQ(values(static_cast<vec*>(p->M)), (Values{0.5, 1, -0.25}));

    const Own imaginary = Grid{.side = 1, .shift = 4, .imaginary = 2, .type = SMAT_COMPLEX_GENERAL}.matrix();
    ASSERT_TRUE(precon_setup(p, imaginary));
    EXPECT_THAT(applied(p, {1. + 4i}, true), Near({2. - 0.5i}));
}

TEST(Preconditioner, TheInverseDiagonalIsAVectorLikeAnyOther) {
    const Own a = matrix({{2}});
    const Own p = preconditioner("DIAG", a);
    vec_free(static_cast<vec*>(p->M));
    p->M = vec_set(vec_new(1), 3);
    EXPECT_EQ(applied(p, {2}), (Values{6}));
}

TEST(Preconditioner, RelaxationStartsFromItsOutputUnlessThatIsTheInput) {
    const Own a = matrix({{2, 1}, {1, 0}});
    const Own p = precon_sor_create_param(1, 0.5);
    precon_setup(p, a);
    const Own b = vector_of({4, 2}), out = vector_of({0, 8});
    EXPECT_EQ(applied(p, {4, 2}), (Values{1.5, 0}));
    precon_solve(out, p, b);
    EXPECT_EQ(values(out), (Values{0, 2}));
    EXPECT_EQ(precon_solve(b, p, b), b);
    EXPECT_EQ(values(b), (Values{1.5, 0}));
}

TEST(Preconditioner, RelaxationIsTheSameForBothStorages) {
    const auto relaxed = [](int type) {
        const Own a = Grid{.side = 5, .type = type}.matrix();
        const Own p = precon_sor_create_param(3, 1.4);
        precon_setup(p, a);
        return applied(p, random_values(25));
    };
    EXPECT_THAT(relaxed(SMAT_SYMMETRIC), Near(relaxed(SMAT_GENERAL), 1e-14));
}

TEST(Preconditioner, TheIdentityCopiesEitherKindBothWays) {
    const Own b = vector_of({1. + 2i}, true);
    const Own dummy = precon_dummy_create();
    EXPECT_EQ(precon_setup(dummy, nullptr), 1);
    for (precon* p : {dummy.get(), (precon*)nullptr})
        for (auto apply : {precon_solve, precon_solve_trans})
            EXPECT_EQ(values(Own(apply(nullptr, p, b))), (Values{1. + 2i}));
}

TEST(Preconditioner, WhatIsNotAvailableSaysSo) {
    const Own a = Grid{2}.matrix();
    const Own b = vector_of(Values(4, 1));
    const Own diagonal = precon_diag_create();
    EXPECT_THAT(log_of([&] { preconditioner("BAINV", a); }), HasSubstr("ERROR: BAINV is not available!"));
    EXPECT_DEATH(precon_solve_trans(nullptr, diagonal, b), "doesn't support transposed solution");
    EXPECT_DEATH(precon_solve(nullptr, diagonal, b), "precon->M != NULL");
}

}  // namespace
}  // namespace zeph_test
