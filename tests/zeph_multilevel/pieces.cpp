// Splittings, aggregates and interpolations, on matrices small enough to follow by hand.
#include "fixtures.hpp"

namespace zeph_test {
namespace {

constexpr int F = ZEPH_POINT_FINE, C = ZEPH_POINT_COARSE;

Own<smat> chain(size_t n) {
    Table rows(n, Values(n));
    for (size_t i = 0; i < n; ++i) {
        rows[i][i] = 2;
        if (i > 0) rows[i][i - 1] = rows[i - 1][i] = -1;
    }
    return matrix(rows);
}

TEST(Splitting, MarksEveryPoint) {
    EXPECT_THAT(entries(Own(aml_coarsen_rs(chain(5), 0.25))), ElementsAre(F, C, F, C, F));
    EXPECT_THAT(entries(Own(aml_coarsen_rs(matrix({{1, 0}, {0, 1}}), 0.25))), ElementsAre(C, C));
    // An empty row starts below zero, and is lowered further.
    EXPECT_THAT(entries(Own(aml_coarsen_rs(matrix({{1, 1, 1}, {0, 0, 0}, {1, 0, 1}}), 0.25))), ElementsAre(C, C, F));
}

TEST(Splitting, GivesTheOrderAndTheCoarseSet) {
    int32_t coarse_size = 0;
    EXPECT_THAT(entries(Own(aml_get_coarsening_permutation(perm_of({F, C, F, C}), &coarse_size))),
                ElementsAre(0, 2, 1, 3));
    EXPECT_EQ(coarse_size, 2);
    EXPECT_THAT(entries(Own(aml_get_block_coarsening_permutation(perm_of({C, F, C}), &coarse_size, 2))),
                ElementsAre(2, 3, 0, 1, 4, 5));
    EXPECT_EQ(coarse_size, 4);
    EXPECT_THAT(entries(Own(aml_get_coarse_set(perm_of({F, C, F, C})))), ElementsAre(1, 3));
    EXPECT_THAT(log_of([&] {
                    entries(Own(aml_get_coarsening_permutation(perm_of({F, -1}), &coarse_size)));
                }),
                HasSubstr("neither a C- nor a F-point!"));
}

TEST(Interpolation, NormsAreThoseOfTheNegativeEntries) {
    const Own a = matrix({{-3, 9, -1}, {2, 0, -2}, {1, 1, 1}});
    EXPECT_EQ(values(Own(neg_row_inf_norms(a))), (Values{3, 2, 0}));
    EXPECT_EQ(values(Own(neg_col_inf_norms(a))), (Values{3, 0, 2}));
}

TEST(Interpolation, WeighsTheStrongCouplings) {
    // The rows: a weak coupling and a positive one for the diagonal; a strong positive one; none strong; d = 0; d =
    // 6e-17.
    const Own ff =
        matrix({{7, -1.5, 1, 0, 0}, {0, 4, 0, 0, 0}, {0, -8, 9, 0, 0}, {0, 0, 0, 0, 0}, {0.1, 0.2, 0, 0, -0.3}});
    const Own fc = matrix({{-4, -2, -0.5}, {-2, 3, 0}, {-1, 0, 0}, {-1, 0, 0}, {-1, 0, 0}});
    const Own norms = vector_of({4, 2, 8, 1, 1});
    const Own w = rs_standard_interpolation(ff, fc, norms, 0.25, 0.5);
    EXPECT_THAT(Integers(w->ia, w->ia + 6), ElementsAre(0, 2, 4, 4, 4, 4));
    EXPECT_THAT(Values(w->a, w->a + w->nnz), Near({2.0 / 3, 1.0 / 3, 0.5, 0}));
    EXPECT_EQ(dense(Own(exact_constant_interpolation(ff, fc, norms, 0.25))),
              (Table{{2.0 / 3, 1.0 / 3, 0}, {1, 0, 0}, {0, 0, 0}, {1, 0, 0}, {1, 0, 0}}));
}

TEST(Interpolation, StrongBlocksShareTheRestOfTheRow) {
    const Own ff = matrix({{2, 2, -1, 0}, {0, 4, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}});
    const Own fc = matrix({{-3, 0, -1, 0, 0, 0}, {0, -3, 0, -1, -0.5, 0}, Values(6), Values(6)});
    Table w;
    EXPECT_THAT(log_of([&] {
                    w = dense(Own(amg_block_interpolation(ff, fc, vector_of({3, 0}), 2, 0.25)));
                }),
                HasSubstr("No interpolation block in row   1."));
    // -inv(D) N = ((2.375, -1), (0.125, 1)), shared 3 : 1.
    EXPECT_EQ(
        w, (Table{{1.78125, -0.75, 0.59375, -0.25, 0, 0}, {0.09375, 0.75, 0.03125, 0.25, 0, 0}, Values(6), Values(6)}));
}

TEST(Aggregation, OpensJoinsAndGathersTheRest) {
    const struct {
        Own<smat> a;
        double eps;
        Integers expected;
    } cases[] = {
        {chain(6), 0.25, {0, 0, 1, 1, 1, 1}},
        {chain(5), 0.26, {0, 0, 1, 1, 2}},  // nothing is strong
        {matrix({{1, 0}, {0, 1}}), 0, {0, 1}},
        {matrix({{0, 0}, {0, 1}}), 0, {0, 1}},  // a row without its diagonal
    };
    for (const auto& c : cases) {
        int32_t count = 0;
        EXPECT_EQ(entries(Own(aml_aggregate_vmb(c.a, &count, c.eps))), c.expected);
        EXPECT_EQ(count, c.expected.back() + 1);
    }
}

TEST(Aggregation, Prolongations) {
    EXPECT_EQ(dense(Own(aml_build_tentative_block_prolong(2, 2, perm_of({1, 0}), 2))),
              (Table{{0, 0, 1, 0}, {0, 0, 0, 1}, {1, 0, 0, 0}, {0, 1, 0, 0}}));
    const Own tentative = aml_build_tentative_prolong(3, 2, perm_of({0, 0, 1}));
    const Own a = matrix({{2, -1, -0.1}, {-1, 2, -1}, {-0.1, -1, 2}});
    EXPECT_EQ(dense(Own(aml_build_aggregate_vmb_prolong(a, tentative, 0.1, 0.5))),
              (Table{{0.75, 0}, {0.75, 0.25}, {0.25, 0.5}}));
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const Own no_diagonal = matrix({{2, -1, 0}, {-1, 0, -1}, {0, -1, 2}});
    EXPECT_DEATH(aml_build_aggregate_vmb_prolong(no_diagonal, tentative, 0.1, 0.5), "j < A->ia\\[i\\+1\\]");
}

}  // namespace
}  // namespace zeph_test
