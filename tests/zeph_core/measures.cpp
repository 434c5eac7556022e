// What is read off a sparse matrix: entries, norms, counts, and the findings of the checks.
#include <cfloat>

#include "samples.hpp"

namespace zeph_test {
namespace {

// For each row, its entries folded into one number.
template <class Fold>
Values by_rows(const Table& table, Fold fold) {
    // Every row starts from 0, so an empty row folds to 0. The fold receives the modulus of an
    // entry, not its sign or phase.
    Values folded(table.size());
    for (size_t i = 0; i < table.size(); ++i)
        for (size_t j = 0; j < table[i].size(); ++j) folded[i] = fold(folded[i].real(), i, j, std::abs(table[i][j]));
    return folded;
}

Values sums(const Table& t) {
    return by_rows(t, [](double sum, auto, auto, double size) { return sum + size; });
}
Values maxima(const Table& t) {
    return by_rows(t, [](double top, auto, auto, double size) { return std::max(top, size); });
}

TEST(Entries, OfBothTriangles) {
    for_each_sample([](Sample& s) {
        const auto read = [&](auto get) {
            return tabulate(s.a->m, s.a->n, [&](size_t i, size_t j) {
                double re, im;
                get(s.a, i, j, &re, &im);
                return Complex(re, im);
            });
        };
        Table marked = s.table;
        // The extended getter is expected to give DBL_MIN in both parts wherever the table holds
        // 0, where the plain getter gives 0.
        for (Values& row : marked) std::ranges::replace(row, 0.0, Complex(DBL_MIN, DBL_MIN));
        EXPECT_EQ(read(smat_get_ij_elem), s.table);
        EXPECT_EQ(read(smat_get_ij_elem_ex), marked);
        // The diagonal has one entry per row, so rows beyond the last column of a tall matrix keep
        // 0.
        Values diagonal(s.a->m);
        for (size_t i = 0; i < std::min(s.a->m, s.a->n); ++i) diagonal[i] = s.table[i][i];
        EXPECT_EQ(values(Own(smat_get_diag(s.a))), diagonal);

        const auto expect_counts = [&](auto count, auto counted) {
            const Integers found = entries(Own(count(s.a)));
            const auto add = [&](double sum, size_t i, size_t j, double size) {
                // A table zero is not counted. The boolean is added as 0 or 1, and counted(i, j)
                // picks the triangle.
                return sum + (size > 0 && counted(i, j));
            };
            EXPECT_EQ(Values(found.begin(), found.end()), by_rows(s.table, add));
        };
        expect_counts(smat_get_row_nnzs, [](size_t, size_t) { return true; });
        // With row i first, i >= j selects the lower triangle and i <= j the upper one. Both
        // include the diagonal, so the two counts overlap there.
        expect_counts(smat_get_row_nnzs_L, std::greater_equal());
        expect_counts(smat_get_row_nnzs_U, std::less_equal());
    });
}

TEST(Norms, AgreeWithTheDenseOnes) {
    for_each_sample([](Sample& s) {
        // The norms of a symmetric matrix rely on a stored diagonal entry in each row; smat_1_norm
        // aborts on "A->ja[j] == i" without it. Inserted zeros change none of the norms compared
        // below.
        smat_insert_zero_diags(s.a);
        const Table by_columns = transposed(s.table);
        // The vector is wrapped as a table of one row, so the row fold returns the largest modulus
        // of the whole vector.
        const auto largest = [](const Values& v) { return maxima({v})[0].real(); };
        const auto squares = [](double sum, auto, auto, double size) { return sum + size * size; };
        EXPECT_THAT(values(Own(smat_col_1_norms(s.a))), Near(sums(by_columns)));
        EXPECT_THAT(values(Own(smat_col_inf_norms(s.a))), Near(maxima(by_columns)));
        EXPECT_THAT(values(Own(smat_row_inf_norms(s.a))), Near(maxima(s.table)));
        EXPECT_NEAR(smat_1_norm(s.a), largest(sums(by_columns)), 1e-13);
        EXPECT_NEAR(smat_inf_norm(s.a), largest(sums(s.table)), 1e-13);
        EXPECT_NEAR(smat_maxval(s.a), largest(maxima(s.table)), 1e-13);
        // The squares are summed within each row first, then over the rows, and the root is taken
        // once at the end.
        EXPECT_NEAR(smat_frobenius_norm(s.a), std::sqrt(sums({by_rows(s.table, squares)})[0].real()), 1e-12);
        // The two remaining functions are compared for samples without symmetry only.
        if (s.a->sym) return;
        EXPECT_THAT(values(Own(smat_row_1_norms(s.a))), Near(sums(s.table)));
        // Entries are added with their signs within a row, and the moduli of these row sums are
        // then added: a row 4, -16 would contribute 12, not 20.
        EXPECT_NEAR(smat_row_sum_norm(s.a), sums({times(s.table, Values(s.a->n, 1))})[0].real(), 1e-12);
    });
    // A comparison with NaN is false, so a plain search for the maximum could lose it. The norm
    // and the largest value must both report NaN.
    const Own broken = matrix({{NAN, 0}, {0, 1}});
    EXPECT_TRUE(std::isnan(smat_1_norm(broken)) && std::isnan(smat_maxval(broken)));
}

TEST(Analysis, ScalingsAndDominance) {
    const Own a = matrix({{4, -16, 0}, {0, 1, 1}, {0, 0, 0.25}});
    // Each factor is one over the root of the largest modulus in the row: 16 gives 0.25, 1 gives
    // 1, 0.25 gives 2. The next call uses the diagonal instead, so the 4 in row 0 gives 0.5.
    EXPECT_EQ(values(Own(smat_get_inf_norm_scaling(a))), (Values{0.25, 1, 2}));
    EXPECT_EQ(values(Own(smat_get_diag_scaling(a))), (Values{0.5, 1, 2}));
    // A tie counts as dominant: row 1 has 1 against 1 and passes, as does row 2 with 0.25 against
    // nothing, while row 0 fails with 4 against 16. By columns only column 0 passes, since 1 meets
    // 16 and 0.25 meets 1.
    EXPECT_EQ(smat_get_num_diag_dominant_rows(a), 2u);
    EXPECT_EQ(smat_get_num_diag_dominant_cols(a), 1u);
}

TEST(Analysis, ConstraintsAndPreciousRows) {
    // The last row always has a zero diagonal, and second decides whether the row before it has
    // one too.
    const auto saddle = [](double second, int type) { return matrix({{4, 1, 1}, {1, second, 0}, {1, 0, zero}}, type); };
    for (int type : {SMAT_GENERAL, SMAT_SYMMETRIC}) {
        EXPECT_EQ(smat_guess_constraint_size(saddle(zero, type)), 2u);
        // A diagonal of 1e-7 is not taken for zero, and the guess then falls to 0, not to 1,
        // although the last diagonal is still zero.
        EXPECT_EQ(smat_guess_constraint_size(saddle(1e-7, type)), 0u);
        // Bit 2 stands for the last row, the one with the zero diagonal. Lowering the second
        // argument from 2 to 1 leaves no row selected.
        EXPECT_EQ(Own(smat_get_precious_rows(saddle(1, type), 2, 0.5))->words[0], 0b100u);
        EXPECT_EQ(Own(smat_get_precious_rows(saddle(1, type), 1, 0.5))->words[0], 0u);
    }
    EXPECT_EQ(smat_guess_constraint_size(matrix({})), 0u);
}

TEST(Analysis, Profile) {
    const std::string frame = "\tsrc/ZEPH/corelib/smat_utils: ";
    // Diagonal extremes are moduli, so -2 supplies the minimum of 2.
    EXPECT_EQ(whole_log_of([] {
                  smat_profile_matrix(matrix({{8, 1, 100}, {98, -2, 1}}));
              }),
              "max_diag: 8.000000e+00,  min_diag: 2.000000e+00\nmax_mat:  1.000000e+02,  min_mat:  1.000000e+00\n" +
                  frame + "Need 101 buckets\n" + frame + "Dropping threshold might be: 7.495000e+00\n");
    // The bucket count depends on the values and not just on how many are stored: this matrix and
    // the next both store four entries, but need 4 and 2 buckets. The space after the number keeps
    // "Need 4 " from matching 40.
    EXPECT_THAT(whole_log_of([] { smat_profile_matrix(matrix({{8, 1, 100}, {98, 0, 0}})); }), HasSubstr("Need 4 "));
    EXPECT_THAT(whole_log_of([] { smat_profile_matrix(matrix({{8, 1}, {1, 8}})); }), HasSubstr("Need 2 "));
}

// The return value and the log are separate findings. A stored zero on the diagonal is only warned
// about and passes, while a row without entries is also a warning but fails smat_check_ia.
TEST(Checks, NameEachFault) {
    const struct {
        int (*check)(const smat*);
        // Broken cases come from raw arrays. With row starts 0, 1, 3 and columns 4, 3, 1, the 4 is
        // out of bounds and 3 before 1 is out of order; 4 before 3 is no fault, because they
        // belong to different rows. A start of 1000000 makes row 1 run from 1000000 to 2, so it
        // counts as empty and lacks its diagonal.
        Own<smat> a;
        // For the MPS check a diagonal of 0.999 or 1i passes and 0.5 does not; off the diagonal,
        // -1 passes while -1.01 and NaN do not.
        int passes;
        const char* log;
    } cases[] = {
        {smat_is_consistent, matrix({{0, 1}, {1, 0}}), 1, ""},
        {smat_check_ia, from_arrays(2, {1, 2}, {0}), 0, "ERROR: ia[0] != 0\nERROR: Matrix nnz not consistent!\n"},
        {smat_check_ia, matrix({{1}, {0}}), 0,
         "WARNING: ia[2] (1) <= ia[1] (1)\nWARNING: Matrix has 1 non-increasing rows.\n"},
        {smat_check_ja, from_arrays(4, {0, 1, 3}, {4, 3, 1}), 0,
         "ERROR: ja[0] out of bounds: 4 (>= 4)\nERROR: ja[1] (3) >= ja[2] (1) in row 1\n"
         "ERROR: Matrix has 1 out-of-bounds elements.\nERROR: Matrix has 1 elements in wrong order.\n"},
        {smat_check_ja, from_arrays(2, {1, 2, 3}, {2, 2}), 0,
         "ERROR: ja[1] out of bounds: 2 (>= 2)\nERROR: Matrix has 1 out-of-bounds elements.\n"},
        {smat_is_consistent, from_arrays(2, {0, 1000000, 2}, {0, 1}, {1, 1}, SMAT_SYMMETRIC), 0,
         "WARNING: ia[2] (2) <= ia[1] (1000000)\nWARNING: Matrix has 1 non-increasing rows.\n"
         "ERROR: Matrix has 1 missing diagonal elements (first: 1).\n"},
        {smat_check_diagonal, matrix({{1, 0}, {0, zero}}), 1,
         "WARNING: Matrix has 1 zero diagonal elements (first: 1).\n"},
        {smat_check_structural_symmetry, from_arrays(2, {0, 1, 3}, {0, 0, 1}, {}, SMAT_SYMMETRIC), 0,
         "ERROR: Symmetric matrix has element (1, 0) in lower part.\n"
         "ERROR: Symmetric matrix has 1 elements in lower part.\n"},
        {smat_is_mps_consistent, matrix({{0.999, -1}, {0.1, 1i}}, SMAT_COMPLEX_GENERAL), 1, ""},
        {smat_is_mps_consistent, matrix({{0.5, -1.01}, {NAN, 1}}), 0,
         "MPS consistency failed for index (0, 0, 5.000000e-01) of matrix...\n"
         "MPS consistency failed for index (0, 1, -1.010000e+00) of matrix...\n"
         "MPS consistency failed for index (1, 0, nan) of matrix...\n"}};
    for (const auto& c : cases) EXPECT_EQ(log_of([&] { EXPECT_EQ(c.check(c.a), c.passes) << c.log; }), c.log);
}

TEST(Checks, OfABlockMatrix) {
    const Own b = bmat_new_from_smat(matrix({{1, 1}, {0, 0}}), 1);
    // Column 2 is both out of bounds and larger than its successor 1, so one change yields two
    // findings. The count of 3 disagrees with the last row start, 2.
    b->ja[0] = 2;
    b->nzb = 3;
    // The second check runs only because the first returns false; its messages in the expected log
    // prove that both ran.
    EXPECT_EQ(log_of([&] { EXPECT_FALSE(bmat_check_ia(b) || bmat_check_ja(b)); }),
              "ERROR: ia[    2] (      2) <= ia[    1] (      2)\nERROR: Matrix has 1 non-increasing rows.\n"
              "ERROR: Matrix nzb not consistent! ia[2]=2, nzb=3.\n"
              "ERROR: ja[0] >= ja[1] in row 0\nERROR: ja[0] out of bounds: 2 (>= 2)\n"
              "ERROR: Matrix has 1 out-of-bounds elements.\nERROR: Matrix has 1 elements in wrong order.\n");
}

TEST(Comparison, OfValuesAndOfPatterns) {
    // Only the values decide equality: the same matrix in general storage equals this one, and so
    // does one with a stored zero, whose pattern differs. There is no absolute tolerance, as 1e-19
    // and 1.1e-19 count as different.
    const Own a = matrix({{1e-19, 2}, {2, 0}}, SMAT_SYMMETRIC);
    const struct {
        Own<smat> other;
        int values, structure;
    } cases[] = {
        {matrix({{1e-19, 2}, {2, 0}}), 1, 1},      {matrix({{1e-19, 2}, {2, zero}}, SMAT_SYMMETRIC), 1, 0},
        {matrix({{1.1e-19, 2}, {2, 0}}), 0, 1},    {matrix({{1e-19, 2}, {0, 0}}), 0, 0},
        {matrix({{1e-19, 2}, {NAN, 0}}), 0, 1},    {matrix({{1e-19, 2}, {2. + 1i, 0}}, SMAT_COMPLEX_GENERAL), 0, 1},
        {matrix({{1e-19, 2, 0}, {2, 0, 0}}), 0, 0}};
    for (const auto& c : cases) {
        // The difference of the pointers is the index of the case, which names it in a failure.
        SCOPED_TRACE(&c - cases);
        EXPECT_EQ(smat_equal(a, c.other), c.values);
        // Swapping the arguments must not change the answer, even when the storage types differ or
        // one side holds a NaN.
        EXPECT_EQ(smat_equal(c.other, a), c.values);
        EXPECT_EQ(smat_equal_structure(a, c.other), c.structure);
    }
}

}  // namespace
}  // namespace zeph_test
