// The library inside a program that uses some of its names for other things (names.c).
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <array>

#include "zeph.h"

extern "C" int host_calls;

namespace {

TEST(Host, ItsFunctionsAreNeverCalledInTheLibrarysPlace) {
    const uint32_t rows[] = {1, 0, 1, 0}, columns[] = {1, 1, 0, 0};
    const double entries[] = {2, 1, 1, 4}, right[] = {5, 3};
    zeph_debug_set_level(2);  // with the timers
    smat* a = smat_new_from_coord(2, 4, rows, columns, entries, nullptr, 0);
    perm* exchange = perm_new_copy_from(2, std::array{1, 0}.data());
    smat_permute(a, exchange);  // [2 1; 1 4]
    vec *b = vec_new_zero(2, 0), *x = vec_new_zero(2, 0);
    vec_copy_from(b, right);

    solver* cg = solver_new("PCG");
    precon* diagonal = precon_new_by_name("DIAG");
    ASSERT_TRUE(precon_setup(diagonal, a));
    solver_set_precon(cg, diagonal);
    solver_solve(cg, a, x, b);
    EXPECT_NEAR(x->v[0], 17. / 7, 1e-12);
    EXPECT_NEAR(x->v[1], 1. / 7, 1e-12);
    EXPECT_LT(vec_inf_norm(linop_calc_residual(b, &a->op, x, b)), 1e-12);
    EXPECT_EQ(host_calls, 0);

    precon_free(diagonal, -1);
    solver_free(cg);
    vec_free(x);
    vec_free(b);
    perm_free(exchange);
    smat_free(a);
}

TEST(Host, TheBacktraceIsTheLibrarysOwn) {
    const auto run_out_of_memory = [] {
        dup2(STDERR_FILENO, STDOUT_FILENO);
        _zeph_malloc(size_t(1) << 62, 8);
    };
    EXPECT_EXIT(run_out_of_memory(), testing::ExitedWithCode(7), testing::HasSubstr("stack frames"));
}

}  // namespace
