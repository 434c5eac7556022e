// The two small dense matrices, whose danger is the transpose that LAPACK sees, and the wrappers of its routines.
#include "support/records.hpp"

namespace zeph_test {
namespace {

Own<dmat> by_rows(const Table& t) {
    Own a = dmat_new(t.size(), t[0].size());
    for (size_t k = 0; k < size_t(a->m) * a->n; ++k) a->a[k] = t[k / a->n][k % a->n].real();
    return a;
}

// Entry k is row k % m, column k / m: `wide` is stored as 1, 4, 2, 5, 3, 6, which is the order
// that LAPACK expects.
Own<dm> by_columns(const Table& t) {
    Own a = dm_new(t.size(), t[0].size());
    for (int k = 0; k < a->mn; ++k) a->a[k] = t[k % a->m][k / a->m].real();
    return a;
}

Table table(const dmat* a) {
    return tabulate(a->m, a->n, [&](size_t i, size_t j) { return a->a[i * a->n + j]; });
}
Table table(const dm* a) {
    return tabulate(a->m, a->n, [&](size_t i, size_t j) { return a->a[i + j * a->ld]; });
}

const Table wide{{1, 2, 3}, {4, 5, 6}}, square{{2, 1, 0}, {4, -1, 3}, {0, 5, 1}};
const Table identity{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};

TEST(Dense, ProductsWithEveryTranspose) {
    // The product is {7, -4, 5, 14}, {19, -7, 14, 26}; with alpha 2, beta -1 and ones to start
    // from, its first entry becomes 2 * 7 - 1 = 13.
    const Table right{{1, 0, 2, -1}, {3, 1, 0, 0}, {0, -2, 1, 5}}, product = times(wide, right);
    const Table ones(2, Values(4, 1)),
        expected = tabulate(2, 4, [&](size_t i, size_t j) { return 2. * product[i][j] - 1.; });
    for (char first : {'N', 'T'})
        for (char second : {'N', 'T'}) {
            // An operand that the routine is told to transpose is passed transposed already, so
            // all four combinations must give the same result.
            const Table a = first == 'T' ? transposed(wide) : wide, b = second == 'T' ? transposed(right) : right;
            const Own c = by_columns(ones), direct = by_columns(ones);
            const Own d = by_rows(ones);
            dm_gemm(first, second, 2, by_columns(a), by_columns(b), -1, c);
            // The dimensions 2, 4, 3 are those of the product, while the leading dimensions are
            // the row counts of a and b as stored.
            c_dgemm(first, second, 2, 4, 3, 2, by_columns(a)->a, a.size(), by_columns(b)->a, b.size(), -1, direct->a,
                    2);
            dmat_dgemm(&first, &second, by_rows(a), by_rows(b), d, 2, -1);
            EXPECT_THAT((std::array{table(c), table(direct), table(d)}), testing::Each(expected));

            const Own x = vector_of({1, 0, -1});
            const Own<vec> y[] = {vector_of({1, 1}), vector_of({1, 1}), vector_of({1, 1})};
            dm_gemv(first, 2, by_columns(a), x, -1, y[0]);
            c_dgemv(first, a.size(), a[0].size(), 2, by_columns(a)->a, a.size(), x->v, 1, -1, y[1]->v, 1);
            dmat_gemv_blas(first == 'T', by_rows(a), x, y[2], 2, -1);
            for (const auto& result : y) EXPECT_EQ(values(result), (Values{-5, -5}));
        }
    for (auto multiply : {dmat_matmul, dmat_matmul_blas, dmat_matmul_ABt}) {
        // The NaN show that the old content of c is overwritten and not added to.
        const Own c = by_rows(Table(2, Values(4, NAN)));
        multiply(by_rows(wide), by_rows(multiply == dmat_matmul_ABt ? transposed(right) : right), c);
        EXPECT_EQ(table(c), product);
    }
    for (int trans : {0, 1}) {
        // With beta 0 the NaN in y must not reach the result. Alpha 2 is moved into x for the
        // comparison: 2 A (1, 2, 3) = A (2, 4, 6).
        const Own y = vector_of({NAN, NAN, NAN});
        dmat_gemv(trans, by_rows(square), vector_of({1, 2, 3}), y, 2, 0);
        EXPECT_EQ(values(y), times(trans ? transposed(square) : square, Values{2, 4, 6}));
    }
    const Table five = tabulate(5, 5, [](size_t i, size_t j) { return double(i * i) - double(j); });
    const Own c = dmat_new(5, 5), expected_five = by_rows(times(five, transposed(five)));
    dmat_matmul_5x5(by_rows(five), by_rows(transposed(five)), c);
    dmat_add_5x5(c, by_rows(five));
    dmat_add(expected_five, by_rows(five));
    EXPECT_TRUE(dmat_equal(c, expected_five) && !dmat_equal(c, by_rows(five)));
}

TEST(Dense, CopiesAndScalingsByRows) {
    const Own d = vector_of({1, 2, 3});
    const Own sparse = matrix({{1, 0, 7}, {0, 2, 0}, {8, 0, 0}}), diagonal = vec_trans_matrix(d);
    // Column j times d[j]. The cases below expect it from dmat_scale_left as well as from
    // dmat_smat_scale_right, so the two names do not mean the same side.
    const Table columns_scaled{{2, 2, 0}, {4, -2, 9}, {0, 10, 3}};
    const std::pair<std::function<void(dmat*)>, Table> cases[] = {
        {dmat_trans, transposed(square)},
        {dmat_ident, identity},
        {[&](dmat* a) { dmat_init_value(a, 2), dmat_scale_scalar(a, 3); }, Table(3, Values(3, 6))},
        {[&](dmat* a) { dmat_copy_trans_to(a, Own(dmat_copy(a))); }, transposed(square)},
        {[&](dmat* a) {
             dmat_scale(a, vector_of({1, 1, 1}), d);
         },
         columns_scaled},
        {[&](dmat* a) { dmat_scale_left(a, d); }, columns_scaled},
        {[&](dmat* a) { dmat_smat_scale_right(a, diagonal); }, columns_scaled},
        {[&](dmat* a) { dmat_smat_scale_left(a, diagonal); }, {{2, 1, 0}, {8, -2, 6}, {0, 15, 3}}},
        {[&](dmat* a) { dmat_from_smat(a, sparse, 0); }, dense(sparse)},
        {[&](dmat* a) { dmat_from_smat(a, sparse, 1); }, transposed(dense(sparse))},
        {[&](dmat* a) {
             smat_into_dmat(matrix(Table(3, {1, 2, 3})), a);
         },
         Table(3, {1, 2, 3})},
        {[&](dmat* a) { dmat_copy_to(a, Own(dmat_get_diag_block_from_smat(sparse, 3, 1))); },
         {{2, 0, 0}, {0, 0, 0}, {0, 0, 0}}},
        {[&](dmat* a) {
             // Room for the 3 * 4 / 2 = 6 entries of one triangle. The way there and back loses
             // what lies below the diagonal: 4 and 5 are replaced by their mirror images 1 and 3.
             double upper[6];
             dmat packed;
             dmat_init_from(&packed, 3, 3, upper);
             dmat_copy_to_sym_from_full(&packed, a);
             dmat_copy_to_full_from_sym(a, &packed);
         },
         {{2, 1, 0}, {1, -1, 3}, {0, 3, 1}}}};
    for (const auto& [change, expected] : cases) {
        const Own a = by_rows(square);
        change(a);
        EXPECT_EQ(table(a), expected);
    }
    EXPECT_EQ(dmat_inf_norm(by_rows(square)), 8);
}

TEST(Dense, CopiesByColumns) {
    const Own a = by_columns(square), b = dm_new(3, 3);
    dm_set(9, b);
    // Two rows and one column, from row 1, column 2 of a: the 3 and the 1 go to the top left
    // corner of b.
    dm_copy_sub_matrix(a, b, 2, 1, 1, 2);
    dm_set_sub_matrix(7, b, 1, 2, 2, 1);
    EXPECT_EQ(table(b), (Table{{3, 9, 9}, {1, 9, 9}, {9, 7, 7}}));
    // Columns 2 and 0 of a become columns 0 and 1 of b, and the last column stays. The 2 by 1 copy
    // after it overwrites just the top of column 0.
    dm_copy_from_columns(b, a, std::array{2, 0}.data(), 2);
    dm_copy(by_columns({{6}, {8}}), b);
    EXPECT_EQ(table(b), (Table{{6, 2, 9}, {8, 4, 9}, {1, 0, 7}}));
    vec column;
    dm_assign_vector(b, &column, 1);
    EXPECT_EQ(values(&column), (Values{2, 4, 0}));
}

TEST(Dense, SolvesAndInverses) {
    const Values x{1, -2, 3};
    const Own columns = by_columns(square);
    for (char op : {'N', 'T'}) {
        // b goes in as the right-hand side and comes back as the solution. The same `columns`
        // serves both directions, the second time already factored.
        const Own b = vector_of(times(op == 'T' ? transposed(square) : square, x));
        EXPECT_EQ(dm_solve_vec(columns, b, op), 0);
        EXPECT_THAT(values(b), Near(x));
    }
    EXPECT_EQ(dm_solve_vec(columns, vector_of({1, 2}), 'N'), 1);

    const Own rows = by_rows(square), inverse = by_rows(square);
    // dmat_lu_solve solves with the transpose of the matrix given by rows, so the right-hand side
    // is built with the transpose too.
    const Own b = vector_of(times(transposed(square), x));
    dmat_lu(rows);
    dmat_lu_solve(Own(dmat_copy(rows)), b);
    EXPECT_THAT(values(b), Near(x));
    EXPECT_EQ(dmat_invert(inverse), 0);
    EXPECT_THAT(times(table(inverse), square), Near(identity));

    // The NaN below the diagonal must not be read, and the zeros on it mean that elimination
    // cannot simply take the first entry as its pivot.
    dmat_copy_to(inverse, by_rows({{0, 1, 2}, {NAN, 0, 3}, {NAN, NAN, -1}}));  // which drops the pivots
    EXPECT_EQ(dmat_invert_sym(inverse), 0);
    EXPECT_THAT(times(table(inverse), Table{{0, 1, 2}, {1, 0, 3}, {2, 3, -1}}), Near(identity));
}

TEST(Dense, ASingularMatrixFailsUntilItIsWrittenAgain) {
    const Own a = by_columns({{1, 2}, {2, 4}});
    const auto solve_twice = [&] {
        EXPECT_TRUE(dm_solve_vec(a, vector_of({1, 1}), 'N') && dm_solve_vec(a, vector_of({1, 1}), 'N'));
    };
    // The 2 names the second pivot, 2 - 0.5 * 4 = 0. Both solves fail but the warning comes once,
    // because the second one finds the matrix marked as factored.
    EXPECT_EQ(output_of(solve_twice).out, "WARNING: dgetrf not successful: 2\n");
    EXPECT_TRUE(a->factored && dm_check_is_factored(a));
    dm_set_sub_matrix(3, a, 1, 1, 1, 1);
    EXPECT_EQ(dm_check_is_factored(a), 0);
}

TEST(Dense, LeastSquares) {
    for (int lwork : {0, 64}) {
        double work[64];
        // The normal equations {{2, 1}, {1, 2}} x = (5, 6) give (4/3, 7/3). `shortest` belongs to
        // the single equation x + y = 2 but has two entries, because the solution of least norm,
        // (1, 1), replaces it.
        const Own b = vector_of({1, 2, 4}), shortest = vector_of({2, 0});
        EXPECT_EQ(dmat_solve_least_squares(by_rows({{1, 0}, {0, 1}, {1, 1}}), b, work, lwork), 0);
        EXPECT_THAT((Values{b->v[0], b->v[1]}), Near({4. / 3, 7. / 3}));
        EXPECT_EQ(dmat_solve_least_squares(by_rows({{1, 1}}), shortest, work, lwork), 0);
        EXPECT_THAT(values(shortest), Near({1, 1}));
        EXPECT_GT(dmat_solve_least_squares(by_rows({{1, 0}, {1, 0}, {1, 0}}), b, work, lwork), 0);
    }
}

TEST(Dense, AskingForTheWorkspaceOfLeastSquaresSolvesNothing) {
    const Own a = by_rows({{1, 0}, {0, 1}, {1, 1}});
    const Own b = vector_of({1, 2, 4});
    double size = 0;
    // A length of -1 is LAPACK's workspace query: the size comes back in the first entry of the
    // workspace, and b stays as it was.
    EXPECT_EQ(dmat_solve_least_squares(a, b, &size, -1), 0);
    EXPECT_GE(size, 4);
    EXPECT_EQ(values(b), (Values{1, 2, 4}));
}

TEST(Dense, Eigenvalues) {
    const Own w = vec_new(3), re = vec_new(2), im = vec_new(2);
    const Own z = dmat_new(3, 3);
    // The 9s above the diagonal must be ignored: the matrix meant is {{2, 1, 0}, {1, 2, 0}, {0, 0,
    // -5}}, with the eigenvalues -5, 1 and 3.
    ASSERT_EQ(dmat_sym_eigenvalues(by_rows({{2, 9, 9}, {1, 2, 9}, {0, 0, -5}}), w, z), 0);
    EXPECT_THAT(values(w), Near({-5, 1, 3}));
    // Row k of z holds the eigenvector of w[k]. Its sign is free, hence the absolute value here
    // and the comparison of two entries with each other below.
    EXPECT_EQ(std::abs(z->a[2]), 1);
    EXPECT_NEAR(z->a[3], -z->a[4], 1e-15);
    EXPECT_EQ(dmat_sym_eigenvalues(Own(dmat_new(0, 0)), w, Own(dmat_new(0, 0))), 0);

    dmat_generalized_eigenvalues(by_rows({{2, -4}, {4, 2}}), by_rows({{2, 0}, {0, 2}}), re, im);
    EXPECT_THAT(combined(1, values(re), 1i, values(im)), Near({1. + 2i, 1. - 2i}));

    double real[4], imaginary[4], moduli[4], work[64];
    int order[4];
    const Own a = by_columns({{3, 0, 0, 0}, {0, 1, -1, 0}, {0, 1, 1, 0}, {0, 0, 0, -0.5}});
    ASSERT_EQ(c_dgeev('N', 'N', 4, a->a, 4, real, imaginary, nullptr, 1, nullptr, 1, work, 64), 0);
    // Sorts by modulus through `order` and leaves real and imaginary in place. A conjugate pair
    // takes two places in `order` but one in moduli, which is why three moduli are compared.
    ils_sort_eigenvalues(real, imaginary, moduli, order, 4);
    EXPECT_THAT(tabulate(1, 4, [&](size_t, size_t k) { return Complex(real[order[k]], imaginary[order[k]]); }),
                Near(Table{{-0.5, 1. + 1i, 1. - 1i, 3}}));
    EXPECT_THAT(Values(moduli, moduli + 3), Near({0.5, c_dlapy2(1, 1), 3}));

    double keys[] = {9, 3, 1, 2, 0};
    int partners[] = {0, 1, 2, 3, 4};
    // Both bounds are inclusive: 3, 1, 2 are sorted together with their partners, and the 9 and
    // the 0 outside stay.
    quicksort_double_int(keys, partners, 1, 3);
    EXPECT_THAT(partners, ElementsAre(0, 2, 3, 1, 4));
}

TEST(Dense, GramSchmidt) {
    const Own q = by_columns(square);
    dm_orthonormalise(q);
    EXPECT_THAT(times(transposed(table(q)), table(q)), Near(identity));

    const Own v = by_columns({{1, 0, 3}, {0, 1, 4}, {0, 0, 5}});
    const Own x = vector_of({1, 2, 3});
    double h[2] = {10, 10};
    // The column (3, 4, 5) loses its parts along the two unit vectors. The coefficients are added
    // to h, which makes 10 + 3 + 1 = 14 and 10 + 4 + 2 = 16 after both calls.
    dm_orthogonalise_column(v, 2, h, 2);
    v->n = 2;
    dm_orthogonalise_vector(v, x, h, 1);
    EXPECT_THAT(h, ElementsAre(14, 16));
    EXPECT_EQ(values(x), (Values{0, 0, 3}));
    EXPECT_THAT(std::vector(v->a + 6, v->a + 9), ElementsAre(0, 0, 5));
}

TEST(Dense, WrappersHandOnTheirArgumentsInOrder) {
    const Values x{1, -2, 3};
    const Own qr = by_columns(square), lu = by_columns(square);
    const Own b = vector_of(times(square, x)), c = vec_copy(nullptr, b);
    double tau[3], work[256];
    ASSERT_EQ(c_dgeqrf(3, 3, qr->a, 3, tau, work, 256), 0);
    // Turns b into Q^T b, so that the triangular solve with R gives x; c_dtrmm then multiplies by
    // R again and must lead back to Q^T b.
    ASSERT_EQ(c_dormqr('L', 'T', 3, 1, 3, qr->a, 3, tau, b->v, 3, work, 256), 0);
    const Values rotated = values(b);
    c_dtrsv('U', 'N', 'N', 3, qr->a, 3, b->v, 1);
    EXPECT_THAT(values(b), Near(x));
    c_dtrmm('L', 'U', 'N', 'N', 3, 1, 1, qr->a, 3, b->v, 3);
    EXPECT_THAT(values(b), Near(rotated));

    int info;
    c_dgetrf(3, 3, lu->a, 3, lu->ipiv, &info);
    c_dgetrs('N', 3, 1, lu->a, 3, lu->ipiv, c->v, 3, &info);
    EXPECT_THAT(values(c), Near(x));

    double f = 3, g = 4, cosine, sine, r;
    c_dlartg(f, g, &cosine, &sine, &r);
    // The rotation has the cosine 3/5 and the sine 4/5 and turns (3, 4) into (5, 0).
    c_dlartv(1, &f, 1, &g, 1, &cosine, &sine, 1);
    EXPECT_THAT((Values{f, g, r}), Near({5, 0, 5}));
}

}  // namespace
}  // namespace zeph_test
