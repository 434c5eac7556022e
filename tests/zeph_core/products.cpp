// Products and sums of sparse and block matrices, against dense ones.
#include <omp.h>

#include "samples.hpp"

// Checks products, residuals, sums, scalings and a Jacobi sweep of sparse and block matrices
// against the same operation on a dense table, or against small numbers worked out by hand. Tests
// that go through for_each_sample receive a random matrix both as a table and in storage, draw
// further operands from the sample's generator and compare the two results. Own releases what the
// library hands out, so a call that returns its own output argument is read without wrapping it
// again. Rounded results are mostly compared with Near, exact ones with plain equality.
extern "C" int multiply_from_c(double y[2]);

namespace zeph_test {
namespace {

TEST(Product, OnTheArraysOfACProgram) {
    double y[2];
    EXPECT_TRUE(multiply_from_c(y));
    EXPECT_THAT(y, ElementsAre(3, 4));
}

TEST(Product, EveryFormWithAVectorAgreesWithTheDenseOne) {
    using Into = std::function<vec*(vec*, const smat*, const vec*)>;
    // Brings the argument order of the gemv functions into the common order y, a, x. The factors
    // are captured by value because the returned function outlives the parameters of this lambda.
    const auto scaled = [](auto gemv, double alpha, double beta) -> Into {
        return [=](vec* y, const smat* a, const vec* x) { return gemv(a, x, y, alpha, beta); };
    };
    // These functions take the operator header instead of the matrix, so the call has to find the
    // sparse product through a->op.
    const auto generic = [](auto call) -> Into {
        return [=](vec* y, const smat* a, const vec* x) { return call(y, &a->op, x); };
    };
    const struct {
        const char* name;
        Into call;
        // Each form computes alpha * A * x + beta * y, with A transposed if the first flag says
        // so. The second flag marks the forms that are also called with a null output and then
        // return a new vector.
        bool transposed, allocates;
        double alpha, beta;
    } forms[] = {{"vecmul", smat_vecmul, false, true, 1, 0},
                 {"vecmul_cpx", smat_vecmul_cpx, false, true, 1, 0},
                 {"vecmul_trans", smat_vecmul_trans, true, true, 1, 0},
                 {"vecaddmul", smat_vecaddmul, false, false, 1, 1},
                 {"vecaddmul_trans", smat_vecaddmul_trans, true, true, 1, 1},
                 {"gemv", scaled(smat_gemv, -2, 0.5), false, false, -2, 0.5},
                 {"gemv, beta 0", scaled(smat_gemv, 3, 0), false, false, 3, 0},
                 {"gemv_trans", scaled(smat_gemv_trans, -2, 0.5), true, false, -2, 0.5},
                 {"operator", generic(linop_vecmul), false, true, 1, 0},
                 {"operator, transposed", generic(linop_vecmul_trans), true, true, 1, 0},
                 {"operator, added", generic(linop_vecaddmul), false, true, 1, 1},
                 {"operator, transposed and added", generic(linop_vecaddmul_trans), true, true, 1, 1}};
    for_each_sample([&](Sample& s) {
        const bool complex = s.a->is_complex;
        for (const auto& form : forms) {
            SCOPED_TRACE(form.name);
            const Table table = form.transposed ? transposed(s.table) : s.table;
            // The table is already transposed where the form asks for it, so its columns give the
            // length of x and its rows that of y. A 6 by 18 sample takes 18 values to 6, and its
            // transposed forms take 6 to 18.
            const Values x = s.random.vector(table[0].size(), complex), y = s.random.vector(table.size(), complex);
            const Values product = times(table, x);
            // With beta 0 the old content of y must not be read: it is NaN here, and 0 * NaN would
            // still be NaN in the result.
            const Own in = vector_of(x, complex), out = vector_of(form.beta == 0 ? Values(y.size(), NAN) : y, complex);
            EXPECT_THAT(values(form.call(out, s.a, in)), Near(combined(form.alpha, product, form.beta, y)));
            if (form.allocates) {
                // A new vector has no old content to add, so even the adding forms give the plain
                // product. The forms marked this way have alpha 1, which is why no factor appears.
                EXPECT_THAT(values(Own(form.call(nullptr, s.a, in))), Near(product));
            }
            // One vector can serve as input and output only if both have the same length.
            if (x.size() != y.size()) continue;
            // The vector is x on entry and the result on return, so the beta term adds x itself.
            // This call overwrites the input and therefore has to come last for each form.
            EXPECT_THAT(values(form.call(in, s.a, in)), Near(combined(form.alpha, product, form.beta, x)))
                << "in place";
        }
    });
}

// It is not taken for a matrix that counts from 1.
TEST(Product, OfAWindowThatStartsAtEntryOne) {
    // Row 0 owns entries 1 and 2, row 1 none and row 2 entry 3, which gives 3 * 1 + 4 * 10 = 43,
    // then 0, then 5 * 10 = 50. Entry 0 belongs to no row, and its column 2 does not exist in a
    // matrix of two columns.
    const Own rows = from_arrays(2, {1, 3, 3, 4}, {2, 0, 1, 1}, {9, 3, 4, 5});
    EXPECT_EQ(times(rows, {1, 10}), (Values{43, 0, 50}));
}

TEST(Product, OperatorHeadersHoldTheExportedProducts) {
    const Own a = smat_ident(2);
    const Own b = bmat_new_from_smat(a, 2);
    // Sparse and block matrices start with the same kind of header. What tells them apart for the
    // linop functions is the product stored in it, so each must carry the one for its own layout.
    EXPECT_EQ(a->op.vecmul, linop_product(smat_gemv));
    EXPECT_EQ(a->op.vecmul_trans, linop_product(smat_gemv_trans));
    EXPECT_EQ(b->op.vecmul, linop_product(bmat_gemv));
    EXPECT_EQ(b->op.vecmul_trans, linop_product(bmat_gemv_trans));
}

TEST(Product, Residual) {
    for_each_sample([](Sample& s) {
        // The residual b - A * x is formed here with x and b of the same length, so rectangular
        // samples are left out.
        if (s.a->m != s.a->n) return;
        const bool complex = s.a->is_complex;
        const Own x = vector_of(s.random.vector(s.a->m, complex), complex);
        const Own b = vector_of(s.random.vector(s.a->m, complex), complex);
        const Values expected = combined(1, values(b), -1, times(s.table, values(x)));
        const Own r = smat_calc_residual(nullptr, s.a, x, b);
        EXPECT_THAT(values(r), Near(expected));
        EXPECT_THAT(values(Own(linop_calc_residual(nullptr, &s.a->op, x, b))), Near(expected));
        // The printed figure is also returned: the norm of the residual relative to the norm of b.
        EXPECT_DOUBLE_EQ(print_residual(s.a, x, b), vec_euclid_norm(r) / vec_euclid_norm(b));
        // The result replaces x, so this comes after the checks that still need x.
        EXPECT_THAT(values(smat_calc_residual(x, s.a, x, b)), Near(expected));
    });
}

// What is left of terms that cancel.
TEST(Product, AResidualIsSummedInTwiceThePrecision) {
    const double near = 1 + 0x1p-30;  // its square is 0x1p-60 above the next number
    // In the first case, row 0 is 1 - 1e40 + 1e40, which is 0 in plain doubles because the 1 is
    // lost, and must be 1. In the second, row 0 is (1 + 0x1p-29) - near * near. The square rounds
    // to the very same number, so only a product kept in full leaves -0x1p-60.
    const struct {
        const char* name;
        Table a;
        Values x, b, r;
    } cases[] = {{"huge x", {{1, -1}, {-1, 1}}, {1e40, 1e40}, {1, 0}, {1, 0}},
                 {"a rounded product", {{near, -1}, {-1, 0}}, {near, 1 + 0x1p-29}, {0, 0}, {-0x1p-60, near}}};
    for (const auto& c : cases)
        for (int type : {0, 1, 2, 3}) {
            SCOPED_TRACE(testing::Message() << c.name << ", type " << type);
            const bool complex = type & SMAT_COMPLEX_GENERAL;
            // Multiplying A and b by i while x stays real multiplies the residual by i, so the
            // same cancellation has to be survived in the imaginary parts.
            const Complex unit = complex ? 1i : 1;
            const Table a = tabulate(2, 2, [&](size_t i, size_t j) { return unit * c.a[i][j]; });
            const Own b = vector_of({unit * c.b[0], unit * c.b[1]}, complex);
            const Own r = smat_calc_residual(nullptr, matrix(a, type), vector_of(c.x, complex), b);
            // Exact comparison, since the tiny remainder is what is tested and a tolerance would
            // accept 0 in its place.
            EXPECT_EQ(values(r), (Values{unit * c.r[0], unit * c.r[1]}));
        }
}

TEST(Product, OfMatrices) {
    const auto check = [](Sample& s) {
        // The sizes chain as m by n, n by 7 and 7 by 5. ABCt transposes its last operand itself,
        // so it is given the transposed c and must arrive at the same product.
        const Table b = random_table(s.random, s.a->n, 7, s.type), c = random_table(s.random, 7, 5, s.type),
                    ab = times(s.table, b);
        EXPECT_THAT(dense(Own(smat_matmul(s.a, matrix(b, s.type)))), Near(ab));
        EXPECT_THAT(dense(Own(smat_matmul3(s.a, matrix(b, s.type), matrix(c, s.type)))), Near(times(ab, c)));
        EXPECT_THAT(dense(Own(smat_matmul3_ABCt(s.a, matrix(b, s.type), matrix(transposed(c), s.type)))),
                    Near(times(ab, c)));
    };
    for_each_sample(check, {SMAT_GENERAL, SMAT_COMPLEX_GENERAL});
    EXPECT_EQ(Own(smat_matmul(matrix({{1, 1}}), matrix({{1}, {-1}})))->nnz, 1u);  // what cancels stays stored

    const Own b = matrix({{1, 2, 3}, {0, 0, 0}, {0, 0, 4}});
    // Squares summed along each row: 1 + 4 + 9 = 14, an empty row, and 4 * 4 = 16.
    EXPECT_EQ(values(Own(smat_matmul_diag_BBt(b))), (Values{14, 0, 16}));
    // With 1 as the limit, row 0 counts just the columns from 1 on, 4 + 9 = 13, and row 2 gives 0
    // although it holds a 4.
    EXPECT_EQ(values(Own(smat_matmul_diag_BBt_kkt(b, 1))), (Values{13, 0, 0}));
}

TEST(Product, LargeOnesHaveTheSameBitsOnAnyNumberOfThreads) {
    const uint32_t n = 30000, width = 5;
    const Own a = smat_new_nnz(n, n, n * width, SMAT_GENERAL);
    const Own x = vec_rand(vec_new(n));
    // Row r gets the columns r % 6000 + 6000 * j for j from 0 to 4, in rising order: row 6001 has
    // 1, 6001, 12001, 18001 and 24001. Those rows share one pattern, so the square of the matrix
    // has five entries a row as well.
    for (uint32_t k = 0; k < n * width; ++k) {
        // Overwritten for each entry of the row, so the last one leaves the row's end. The start
        // of row 0 is not written and has to be 0 already.
        a->ia[k / width + 1] = k + 1;
        a->ja[k] = k / width % (n / width) + k % width * (n / width);
        a->a[k] = std::sin(k);
    }
    const Own blocks = bmat_new_from_smat(a, 3);
    const auto products = [&](int threads) {
        // The thread count is global to the program and is put back below, so that the tests that
        // follow are not affected.
        const int all = omp_get_max_threads();
        omp_set_num_threads(threads);
        const Own y = smat_vecmul(nullptr, a, x), by_blocks = linop_vecmul(nullptr, &blocks->op, x);
        const Own by_square = smat_vecmul(nullptr, Own(smat_matmul(a, a)), x);
        omp_set_num_threads(all);
        // Blocks add the terms in another order, so this comparison needs a tolerance.
        EXPECT_TRUE(vec_equal_up_to(by_blocks, y, 1e-13));
        // Compares (A * A) * x with A * (A * x). The block result has been checked by now, and its
        // vector is reused as the output.
        EXPECT_TRUE(vec_equal_up_to(by_square, smat_vecmul(by_blocks, a, y), 1e-13));
        return std::pair(values(y), values(by_square));
    };
    // Equality without tolerance: a sum split differently among threads would round differently
    // and show up here.
    EXPECT_TRUE(products(1) == products(4));
}

TEST(Sum, OfOperandsInAnyStorage) {
    for_each_sample([](Sample& s) {
        // Flipping the symmetric bit pairs each kind of storage with itself and with the other
        // one.
        for (int type : {s.type, s.type ^ SMAT_SYMMETRIC}) {
            // A rectangular sample is in general storage, and its flipped type would ask for a
            // symmetric matrix that is not square.
            if (type != s.type && s.a->m != s.a->n) continue;
            const Table other = random_table(s.random, s.a->m, s.a->n, type);
            const auto expected = [&](double sign) {
                return tabulate(s.a->m, s.a->n, [&](size_t i, size_t j) { return s.table[i][j] + sign * other[i][j]; });
            };
            const Own sum = smat_add(s.a, matrix(other, type)), difference = smat_sub(s.a, matrix(other, type));
            // Each entry comes from a single addition, rounded alike on both sides, so the tables
            // must agree exactly.
            EXPECT_EQ(dense(sum), expected(1));
            EXPECT_EQ(dense(difference), expected(-1));
            // The sum stays in symmetric storage only if both operands are in it.
            EXPECT_EQ(sum->sym, uint32_t(s.type & type & SMAT_SYMMETRIC));
            EXPECT_FALSE(difference->sym);
        }
        // Values that cancel to 0 keep their place in the pattern.
        EXPECT_TRUE(smat_equal_structure(Own(smat_sub(s.a, s.a)), s.a));
    });
    EXPECT_EQ(Own(smat_add(matrix({{0}}), matrix({{0}})))->nnz, 0u);
}

TEST(Scaling, ChangesTheStoredValuesOfEitherKind) {
    const Own u = vector_of({2, 3}), v = vector_of({5, 7, 11}), ones = vector_of({1, 1, 1});
    const double e = std::exp(1);
    const struct {
        // The functions work on stored entries only: position (1, 1) is not stored and remains 0
        // even where the diagonal is set or added to. Scaling from both sides gives 4 * 3 * 11 =
        // 132 for the last entry, whereas smat_add_r2 adds the sum of the two factors, 4 + 3 + 11
        // = 18.
        std::function<void(smat*)> change;
        Table expected;
    } cases[] = {
        {[&](smat* a) { smat_scale_scalar(a, -2); }, {{-2, -4, 0}, {-6, 0, -8}}},
        {[&](smat* a) { smat_scale(a, u, v); }, {{10, 28, 0}, {45, 0, 132}}},
        {[&](smat* a) {
             smat_scale_exp(a, vector_of({0, -1}), ones);
         },
         {{e, 2 * e, 0}, {3, 0, 4}}},
        {[&](smat* a) { smat_scale_left(a, u); }, {{2, 4, 0}, {9, 0, 12}}},
        {[&](smat* a) { smat_scale_diag_matrix(a, Own(vec_trans_matrix(u))); }, {{2, 4, 0}, {9, 0, 12}}},
        {[&](smat* a) { smat_add_r2(a, u, v); }, {{8, 11, 0}, {11, 0, 18}}},
        {[&](smat* a) { smat_scale_diag(a, 9); }, {{9, 2, 0}, {3, 0, 4}}},
        {[&](smat* a) { smat_add_diag(a, 9); }, {{10, 2, 0}, {3, 0, 4}}},
        {[&](smat* a) { smat_simplify(a); }, {{100, -1, 0}, {-1, 0, -1}}},
        {[&](smat* a) { smat_simplify_ident(a, 1, 7); }, {{7, 0, 0}, {3, 0, 4}}},
    };
    for (int type : {SMAT_GENERAL, SMAT_COMPLEX_GENERAL})
        for (const auto& c : cases) {
            // A fresh matrix for each case, because the change is made in place.
            const Own a = matrix({{1, 2, 0}, {3, 0, 4}}, type);
            c.change(a);
            EXPECT_THAT(dense(a), Near(c.expected));
        }

    const Own identity = smat_ident(3);
    // The vector of one value applies from row 1 on: 1 + 1.5 * 2 = 4, whose inverse is 0.25.
    smat_add_diag_vec(identity, vector_of({2}), 1, 1.5);
    EXPECT_EQ(dense(Own(smat_invert_diag(identity))), (Table{{1, 0, 0}, {0, 0.25, 0}, {0, 0, 1}}));
}

TEST(Jacobi, SweepsFromTheOldValuesInEitherStorage) {
    for (int type : {SMAT_GENERAL, SMAT_SYMMETRIC}) {
        const Own v = vector_of({1, 2, 3});
        // Row 0 has the residual 9 - (2 + 2 + 3) = 2, divided by the diagonal 2 and halved: 1 +
        // 0.5 = 1.5. Row 1 must still see the old 1: 5 - (1 + 8) = -4 gives 2 - 0.5 = 1.5, while
        // the new 1.5 would lead to 1.4375.
        smat_damped_jacobi(matrix({{2, 1, 1}, {1, 4, 0}, {1, 0, 8}}, type), v, vector_of({9, 5, 17}), 0.5);
        EXPECT_EQ(values(v), (Values{1.5, 1.5, 2.5}));
    }
}

TEST(BlockMatrix, HoldsAndMultipliesLikeItsSource) {
    const auto check = [](Sample& s) {
        for (uint32_t size : {1, 2, 3, 4, 5, 6, 10}) {
            // Blocks must tile the matrix exactly. Sizes 5 and 10 are thus reached only by the
            // samples of 150 rows.
            if (s.a->m % size != 0 || s.a->n % size != 0) continue;
            SCOPED_TRACE(size);
            const Own b = bmat_new_from_smat(s.a, size);
            EXPECT_TRUE(bmat_check_ja(b) && bmat_check_structural_symmetry(b) && bmat_equal_smat(b, s.a));
            EXPECT_EQ(dense(Own(bmat_to_smat(b, 0))), s.table);
            // Blocks are filled up with zeros. The threshold 0 keeps them, while any tiny positive
            // one removes them and brings back the pattern of the source.
            EXPECT_EQ(columns(Own(bmat_to_smat(b, 1e-300))), columns(s.a));
            const auto entry = [&](size_t i, size_t j) {
                double re, im;
                bmat_get_ij_elem(b, i, j, &re, &im);
                return Complex(re, im);
            };
            EXPECT_EQ(tabulate(s.a->m, s.a->n, entry), s.table);

            const Values x = s.random.vector(s.a->n, false), y = s.random.vector(s.a->m, false);
            const Values forward = times(s.table, x), backward = times(transposed(s.table), y);
            // The temporary output vector lives until the end of the statement, so the returned
            // pointer is still valid when its values are read.
            EXPECT_THAT(values(bmat_gemv(b, vector_of(x), vector_of(y), -2, 0.5)), Near(combined(-2, forward, 0.5, y)));
            EXPECT_THAT(values(bmat_gemv_trans(b, vector_of(y), vector_of(x), 3, 1)),
                        Near(combined(3, backward, 1, x)));
            EXPECT_THAT(values(linop_vecmul(vector_of(Values(y.size(), NAN)), &b->op, vector_of(x))), Near(forward));
            EXPECT_THAT(values(Own(linop_vecmul_trans(nullptr, &b->op, vector_of(y)))), Near(backward));
        }
    };
    for_each_sample(check, {SMAT_GENERAL, SMAT_SYMMETRIC});
}

TEST(BlockMatrix, BlocksScalingAndPatterns) {
    const Own a = matrix({{4, 2, 0, 8}, {0, 16, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 4}}, SMAT_SYMMETRIC);
    const Own b = bmat_new_from_smat(a, 2);
    // Blocks lie row by row. The diagonal block holds both of its halves, 2 twice, although the
    // source stores one; the 8 at (0, 3) is the second value of the next block.
    EXPECT_THAT(std::vector(b->a, b->a + 8), ElementsAre(4, 2, 2, 16, 0, 8, 0, 0));
    // Block (1, 0) is not stored. The answer is its mirror image (0, 1) as it lies in memory, not
    // transposed.
    EXPECT_EQ(bmat_get_ij_block(b, 1, 0), b->a + 4);
    EXPECT_EQ(Own(bmat_to_smat(b, 0))->nnz, 10u);  // with the zeros, without the diagonal blocks' lower halves
    // The values 4, 16, 8 and 4 exceed 2. The entry equal to 2 goes, and so does the diagonal 1.
    EXPECT_EQ(Own(bmat_to_smat(b, 2))->nnz, 4u);

    // The record borrows the index arrays of b and has no values, so just the record itself is
    // freed.
    smat* fake = bmat_fake_smat(b);
    EXPECT_TRUE(fake->sym && fake->ja == b->ja && fake->nnz == 3 && !fake->a);
    std::free(fake);
    uint32_t map[4];
    // The map names the source block of each block in the full pattern: (0, 1) and (1, 0) both
    // come from block 1.
    const Own full = bmat_copy_full_structure(b, 0, map);
    EXPECT_TRUE(!full->sym && full->nzb == 4 && !full->a && bmat_check_ia(full));
    EXPECT_THAT(map, ElementsAre(0, 1, 1, 2));
    // A matrix that is already full is returned itself, not copied, so the result must not be
    // released a second time.
    EXPECT_EQ(bmat_copy_full_structure(full, 0, nullptr), full.get());

    EXPECT_TRUE(bmat_equal(b, Own(bmat_new_from_smat(a, 2))));
    // The factors are one over the roots of the diagonal, 1/2, 1/4, 1 and 1/2, so that 8 becomes 8
    // / 4 = 2 and the diagonal 1.
    const Own scaling = bmat_get_diag_scaling(b);
    bmat_scale(b, scaling, scaling);
    EXPECT_EQ(dense(Own(bmat_to_smat(b, 0))), (Table{{1, 0.25, 0, 2}, {0.25, 1, 0, 0}, {0, 0, 1, 0}, {2, 0, 0, 1}}));
    EXPECT_FALSE(bmat_equal(b, Own(bmat_new_from_smat(a, 2))) || bmat_equal_smat(b, a));
}

TEST(BlockMatrix, FilledByTheCaller) {
    // Room for one block at first, enlarged to two before the arrays are filled with the diagonal
    // blocks 1 to 4 and 5 to 8.
    const Own b = bmat_new_nzb(2, 2, 2, 1, 0);
    bmat_realloc(b, 2);
    for (int k = 0; k < 8; ++k) {
        b->a[k] = k + 1;
        b->ja[k / 4] = k / 4;
        b->ia[k / 4 + 1] = k / 4 + 1;
    }
    const Own empty = bmat_new(2, 2, 2, 0);
    const Own wrapped = bmat_new_from(2, 2, 2, b->ia, b->ja, b->a, 0);
    // The arrays now belong to the wrapping matrix. Without this both owners would free them.
    b->ia = b->ja = nullptr;
    b->a = nullptr;
    EXPECT_EQ(values(Own(linop_vecmul(nullptr, &wrapped->op, vector_of({1, 0, 0, 1})))), (Values{1, 3, 6, 8}));
    EXPECT_EQ(bmat_get_ij_block(wrapped, 0, 1), nullptr);
    EXPECT_EQ(dense(Own(bmat_to_smat(empty, 0))), Table(4, Values(4)));
    // A request for no memory is reported and leaves the arrays as they were, so the last value
    // can still be read below.
    EXPECT_EQ(log_of([&] { bmat_realloc(wrapped, 0); }), "WARNING: Trying to realloc 0 memory.\n");
    EXPECT_EQ(wrapped->a[7], 8);
}

}  // namespace
}  // namespace zeph_test
