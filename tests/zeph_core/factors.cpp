// The triple of factors, the sorts, and the estimates of a factor's inverse.
#include <numeric>

#include "samples.hpp"

namespace zeph_test {
namespace {

using Doubles = std::vector<double>;

// The entries below, on and above the diagonal times these factors, and `shift` added to the diagonal.
Table triangles(const Table& t, double below, double on, double above, double shift = 0) {
    return tabulate(t.size(), t[0].size(), [&](size_t i, size_t j) {
        return i == j ? on * t[i][j] + shift : (j < i ? below : above) * t[i][j];
    });
}

TEST(Triple, SplitsAndJoins) {
    const auto check = [](Sample& s) {
        const Own t = smat_to_ldu(s.a, 0), only_lower = smat_to_ldu(s.a, 1);
        // L is stored by columns, so its record reads like the transposed lower triangle.
        EXPECT_EQ(dense(t->L), transposed(triangles(s.table, 1, 0, 0)));
        EXPECT_EQ(dense(t->U), triangles(s.table, 0, 0, 1));
        EXPECT_TRUE(smat_equal(only_lower->L, t->L) && !only_lower->U && !only_lower->D);
        for (int parts = 1; s.a->m == s.a->n && parts <= 7; ++parts)
            EXPECT_EQ(dense(Own(ldu_to_smat(t, parts))),
                      triangles(s.table, parts & LDU_LOWER, !!(parts & LDU_DIAGONAL), !!(parts & LDU_UPPER)));
    };
    for_each_sample(check, {SMAT_GENERAL});
    const Own room = ldu_new_dim(2, 3, 4), nothing = ldu_new();
    EXPECT_TRUE(room->L->m == 3 && room->U->m == 2 && room->U->nnz == 4 && room->D->n == 2 && !nothing->L);
}

TEST(Triple, SolvesWithEachProductOfItsMembers) {
    Random random(1);
    const size_t n = 9;
    const Table a = triangles(random_table(random, n, n, SMAT_GENERAL), 1, 1, 1, 3);
    const Table unit = triangles(a, 1, 0, 0, 1), lower = triangles(a, 1, 1, 0), d = triangles(a, 0, 1, 0);
    const Table inverse_d = tabulate(n, n, [&](size_t i, size_t j) { return i == j ? 1.0 / a[i][i] : 0; });
    // The four differ in where D goes: ldu takes U with D on its diagonal, udut has the inverse of
    // D between two factors that contain D, and both ldlt kinds have D between unit factors. The
    // last three must take their second factor from L, since the U in t is unrelated to it.
    const std::pair<decltype(&ldu_fw_bw_solve_ldu), Table> cases[] = {
        {ldu_fw_bw_solve_ldu, times(unit, triangles(a, 0, 1, 1))},
        {ldu_fw_bw_solve_udut, times(times(lower, inverse_d), transposed(lower))},
        {ldu_fw_bw_solve_ldlt, times(times(unit, d), transposed(unit))},
        {ldu_fw_bw_solve_ldlt_V1, times(times(unit, d), transposed(unit))}};
    const Own t = smat_to_ldu(matrix(a), 0);
    for (const auto& [solve, product] : cases) {
        const Values expected = random.vector(n, false);
        const Own b = vector_of(times(product, expected)), x = vector_of(Values(n, NAN));
        solve(t, x, b);
        // In place, with b as both right-hand side and result, this must give the same numbers as
        // the call above, where x started as NaN.
        solve(t, b, b);
        EXPECT_THAT(values(x), Near(expected));
        EXPECT_EQ(values(b), values(x));
    }
}

TEST(Sorting, RowsKeepTheOrderOfRepeatedColumns) {
    for (uint32_t n : {0, 1, 39, 40, 300})
        for (auto sort : {sort_row_qs, sort_row_insert, sort_row_bubble}) {
            Integers keys = Random(n).shuffle(n);
            const Own a = smat_new_nnz(1, n, n, SMAT_COMPLEX_GENERAL);
            a->ia[1] = n;
            for (uint32_t k = 0; k < n; ++k) {
                // The division by 3 makes columns repeat up to three times. The imaginary part
                // records the place before the sort, which later tells whether equal columns kept
                // their order.
                a->ja[k] = keys[k] / 3;
                set_value(a->a, k, true, Complex(keys[k] / 3, k));
            }
            const Own unmoved = smat_copy(a);
            sort(a, 0, 1);
            // The last argument decides whether the values move with the columns; with 0 only the
            // columns are sorted.
            sort(unmoved, 0, 0);
            qsort_int(keys.data(), n);
            for (uint32_t k = 0; k < n; ++k) {
                ASSERT_TRUE(a->ja[k] == k / 3 && a->a[2 * k] == k / 3 && keys[k] == int32_t(k));
                ASSERT_TRUE(k % 3 == 0 || a->a[2 * k + 1] > a->a[2 * k - 1]);
                ASSERT_TRUE(unmoved->ja[k] == k / 3 && unmoved->a[2 * k + 1] == k);
            }
        }
    double reals[] = {2, NAN, -1, 0};
    qsort_real(reals, 4);
    EXPECT_THAT(reals, ElementsAre(-1, 0, 2, testing::IsNan()));
}

TEST(Sorting, TheLargestOfAFactorsRowComeFirst) {
    for (uint32_t n = 1; n <= 70; ++n)
        for (bool complex : {false, true}) {
            SCOPED_TRACE(testing::Message() << "length and seed " << n << ", complex " << complex);
            Values row = random_values(n, n, complex);
            for (size_t k = 5; k < n; k += 20) row[k] = NAN;
            // A NaN counts as infinitely large here, so the entries 5, 25, 45 and 65 have to come
            // first.
            const auto size = [&](uint32_t k) { return std::isnan(row[k].real()) ? INFINITY : std::abs(row[k]); };
            Indices unsorted(n);
            std::iota(unsorted.begin(), unsorted.end(), 0);

            Indices indices = unsorted;
            sort_factor_row_by_abs_value(indices.data(), vector_of(row, complex)->v, n, 0, complex);
            ASSERT_TRUE(std::ranges::is_sorted(indices, std::greater(), size));
            for (uint32_t wanted = 1; wanted <= n; wanted += 3) {
                Indices split = unsorted;
                const Own moved = vector_of(row, complex);
                split_factor_row_by_abs_value(split.data(), moved->v, n, wanted, complex);
                // Up to length 15 a split yields the complete order. Beyond that the first
                // `wanted` indices must have sizes no smaller than the wanted-th largest, in
                // whatever order.
                ASSERT_TRUE(n > 15 ? std::ranges::is_permutation(split, unsorted) : split == indices);
                for (uint32_t k = 0; k < n; ++k) {
                    ASSERT_TRUE(k >= wanted || size(split[k]) >= size(indices[wanted - 1]));
                    ASSERT_TRUE(std::isinf(size(split[k])) || value_at(moved->v, k, complex) == row[split[k]]);
                }
            }
        }
}

// The state of an estimate with room for an offset, and all rows as the list.
struct Estimator {
    static constexpr uint32_t n = 6, offset = 2;
    // Step 0 has to overwrite the 99s, or they would get into the estimates.
    Own<vec> z = vector_of(Values(n + offset, 99));
    Own<perm> counts = perm_of(Integers(n + offset, 99));
    Indices rows{0, 1, 2, 3, 4, 5};
};

// With -1 everywhere below the diagonal, row k of the inverse has the 1-norm 2^k, and every estimate finds it.
TEST(Estimate, FindsTheRowNormsOfTheInverse) {
    constexpr uint32_t n = Estimator::n;
    const Own stored = matrix(tabulate(n, n, [](size_t i, size_t j) { return j > i ? -1 : 0; }));
    const Own magnitudes = smat_copy_abs(stored);
    const Own estimates = vec_new(n);
    Estimator by_rows, indexed, upper, delayed, tentative;
    const uint32_t* rows = indexed.rows.data();
    for (uint32_t k = 0; k < n; ++k) {
        // Pivots of changing sign and size must cancel: `scaled` is the column of -1 times the
        // pivot, so dividing by the pivot leads back to the estimates 1, 2, 4, 8, 16, 32.
        const double pivot = k % 2 ? 4 : -0.5, expected = 1 << k;
        Doubles column(n, -1), scaled(n, -pivot);
        scaled[k] = pivot;
        EXPECT_EQ(condest_L_k(magnitudes, estimates, by_rows.z, k), expected);
        EXPECT_EQ(estimates->v[k], k > 0 ? expected : 0);
        EXPECT_EQ(condest_L_k_indexed(rows, column.data(), n, indexed.z, indexed.counts, k, nullptr), expected);
        EXPECT_EQ(condest_U_k_indexed(rows, scaled.data(), n, estimates, upper.z, k, -1 / pivot), expected);
        EXPECT_EQ(condest_L_k_delayed(rows, scaled.data(), n, delayed.z, delayed.counts, k, nullptr, 2), expected);
        double x, growth;
        // The tentative form first computes x and growth; the commit with the same x then updates
        // z and counts, on which the next k builds. growth still contains the division by the
        // pivot.
        cond_Lk11_delayed_est(rows, scaled.data(), n, 0, tentative.z, tentative.counts, k, &x, 2, &growth, 0, 0);
        cond_Lk11_delayed_commit(rows, scaled.data(), n, tentative.z, tentative.counts, k, &x, 2, 0);
        EXPECT_EQ(growth * std::abs(pivot), expected);
    }
    EXPECT_THAT(entries(delayed.counts), ElementsAre(0, 0, 0, 0, 1, 2, 3, 4));
    // 32 is the norm of the last row of the inverse, and 5 that of the longest row of the stored
    // matrix, which has no diagonal.
    EXPECT_EQ(condest_L_simple(stored), 5 * 32);
    EXPECT_EQ(output_of([] {
                  // The first row has the norm 1 + 2 = 3 both in the matrix and in its inverse
                  // {{1, -2}, {0, 1}}; the printed numbers are the estimates of the two steps.
                  EXPECT_EQ(condest_L(matrix({{1, 2}, {0, 1}})), 3 * 3);
              }).out,
              "1.000000e+00\n3.000000e+00\n");
}

TEST(Estimate, AnUndoRestoresTheState) {
    const Doubles column{2, -4, 1, 3, -2, 0.5};
    Estimator e;
    const uint32_t* rows = e.rows.data();
    condest_L_k_delayed(rows, column.data(), e.n, e.z, e.counts, 0, nullptr, e.offset);
    const auto state = [&] { return std::pair(values(e.z), entries(e.counts)); };
    const auto before = state();
    double x;
    // Step 0 left 4 / 2 = 2 as the modulus of z in row 1, so the estimate is 1 + 2 = 3.
    EXPECT_EQ(condest_L_k_delayed(rows, column.data(), e.n, e.z, e.counts, 1, &x, e.offset), 3);
    EXPECT_NE(state(), before);
    // The undo works from the x of that very step. The pivots 2 and -4 are powers of two, so
    // nothing is lost to rounding and the states can be compared exactly.
    condest_L_k_delayed_undo(rows, column.data(), e.n, e.z, e.counts, 1, e.offset, x);
    EXPECT_EQ(state(), before);
    condest_L_k_indexed(rows, column.data(), e.n, e.z, e.counts, 3, &x);
    condest_L_k_indexed_undo(rows, column.data(), e.n, e.z, e.counts, 3, x);
    EXPECT_EQ(state(), before);
}

// The pivot is 2 and z is 0.5 there: x = 0.25 makes z = (2, 1) below it, and x = -0.75 makes it (-6, -3).
TEST(Estimate, StrategiesForASinglePivot) {
    const struct {
        int strategy;
        // x solves 2 x + 0.5 = 1 or -1, which gives 0.25 or -0.75. Strategy 0 takes the larger
        // modulus; strategy 3 with kappa 6 takes 0.25 and returns 2, the larger entry of the new
        // z. With kappa 5, less than the 6 that -0.75 would cause, x is 0 and growth keeps its 99.
        double kappa, estimate, x, growth;
    } cases[] = {{0, 0, 0.75, -0.75, 0.75}, {1, 0, 1.5, -1.5, 1.5},    {2, 0, 0.75, 3.75, 0.75},  {3, 6, 2, 0.25, 0.5},
                 {3, 5, 6, 0, 99},          {4, 0, 0.75, -0.75, 0.75}, {5, 0, 0.75, -0.75, 0.75}, {6, 0, 0, 0, 99}};
    const Indices rows{3, 1, 2};
    for (const auto& c : cases)
        for (int complex = 0; complex <= (c.strategy == 3); ++complex) {
            SCOPED_TRACE(c.strategy);
            // A column times i has to give x divided by i, so that their products, and with them
            // z, stay the same.
            const Complex phase = complex ? 1i : 1;
            const Own column = vector_of({0, 2. * phase, 8. * phase, 4. * phase}, complex);
            const Own z = vector_of({0, 0.5, 0, 0}, complex), x = vector_of({99}, complex);
            double growth = 99;
            EXPECT_EQ(cond_Lk11_delayed_est(rows.data(), column->v, 3, c.strategy, z, perm_of({0, 0, 0, 0}), 1, x->v, 0,
                                            &growth, complex, c.kappa),
                      c.estimate);
            EXPECT_EQ(values(x)[0], c.x / phase);
            EXPECT_EQ(growth, c.growth);
            cond_Lk11_delayed_commit(rows.data(), column->v, 3, z, nullptr, 1, x->v, 0, complex);
            EXPECT_EQ(values(z), (Values{0, 0.5, 8 * c.x, 4 * c.x}));
        }
    EXPECT_STREQ(zeph_condest_strat_names[3], "Tarnweiss 1");
}

// The pivot is [0 e; e 0], and one row (1, -2) lies below it. Unequal signs make its z grow to 24, equal ones to 8.
TEST(Estimate, StrategiesForADoublePivot) {
    const struct {
        int strategy;
        // The block swaps the entries of the right-hand side and divides by e, so both x have the
        // modulus 8 for e = 0.125. Then x = (-8, 8) gives -8 - 2 * 8 = -24 in the row below.
        // Strategy 3 accepts this with kappa 24; with 23 it still returns 24 but sets x to 0.
        double e, kappa, estimate, x1, x2;
    } cases[] = {{0, 0.125, 0, 8, -8, 8},      {0, -0.125, 0, 8, 8, -8},  {1, -0.125, 0, 1, 8, -8},
                 {2, -0.125, 0, 8, 8, -8},     {3, 0.125, 24, 24, -8, 8}, {3, 0.125, 23, 24, 0, 0},
                 {4, -0.125, 0, 8, 8, -8},     {5, 0.125, 0, 8, -8, 8},   {6, 1, 0, 0, 0, 0},
                 {3, 0, 1e300, INFINITY, 0, 0}};
    const Indices rows{0, 1, 2};
    for (auto c : cases)
        for (int complex = 0; complex <= (c.strategy == 3 && c.e != 0); ++complex) {
            SCOPED_TRACE(testing::Message() << "strategy " << c.strategy << ", e " << c.e);
            const Own first = vector_of({0, c.e, 1}, complex), second = vector_of({c.e, 0, -2}, complex);
            // With the offset 1 row r has its place at r + 1, so three rows need four entries. The
            // 9s vanish because the step k = 0 starts the state anew.
            const Own z = vector_of({9, 9, 9, 9}, complex), x1 = vector_of({99}, complex),
                      x2 = vector_of({99}, complex);
            double growth[2] = {};
            EXPECT_EQ(cond_Lk22_delayed_est(rows.data(), first->v, second->v, 3, c.strategy, z, perm_of({9}), 0, x1->v,
                                            x2->v, 1, growth, growth + 1, complex, c.kappa),
                      c.estimate);
            EXPECT_EQ(values(Own(vec_concat(nullptr, x1, x2))), (Values{c.x1, c.x2}));
            EXPECT_THAT(growth, testing::Each(c.x1 == 0 ? 0 : c.strategy == 3 ? 1 : 8));
            cond_Lk22_delayed_commit(rows.data(), first->v, second->v, 3, z, nullptr, 0, x1->v, x2->v, 1, complex);
            EXPECT_EQ(values(z), (Values{0, 0, 0, c.x1 - 2 * c.x2}));
        }
}

TEST(Estimate, ADoublePivotIsSolvedWithAndASingularOneRefused) {
    const Indices rows{0, 1};
    const Own z = vec_new(2);
    double x[2], growth[2];
    const auto estimate = [&](Doubles first, Doubles second, int strategy) {
        return cond_Lk22_delayed_est(rows.data(), first.data(), second.data(), 2, strategy, z, perm_of({0, 0}), 0, x,
                                     x + 1, 0, growth, growth + 1, 0, 1e30);
    };
    // The inverse of the block is {{-3, 2}, {2, -1}}, so this b gives (-5, 3), and the estimate is
    // the larger modulus. With b = (1, 1) it would be just (-1, 1).
    EXPECT_EQ(estimate({1, 2}, {2, 3}, 0), 5);  // b = (1, -1)
    EXPECT_THAT(x, ElementsAre(-5, 3));
    for (int strategy : {0, 1, 2, 3, 4, 5}) EXPECT_EQ(estimate({1, 2}, {2, 4}, strategy), INFINITY) << strategy;
}

}  // namespace
}  // namespace zeph_test
