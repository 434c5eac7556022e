// ILU0, ILUT and ILUC. The rules of dropping are checked against a dense elimination of the matrix that the options of
// the record describe.
#include "models.hpp"
#include "support/systems.hpp"

namespace zeph_test {
namespace {

using namespace harness;
using testing::AllOf;
using testing::Not;

// An eighth of the entries and a hidden permutation, in rows of very different sizes.
Table random_rows(size_t n, unsigned seed) {
    // The second draw decides which entries exist, and its own seed keeps that choice apart from
    // their values.
    const Values values = random_values(n * n, seed), chances = random_values(n * n, seed + 100);
    Table rows(n, Values(n));
    for (size_t i = 0; i < n; ++i) {
        const double size = 1 + i;
        for (size_t j = 0; j < n; ++j) rows[i][j] = chances[i * n + j].real() > 0.75 ? size * values[i * n + j] : 0;
        // As long as n is no multiple of 7, 7 * i + 3 takes each column once modulo n, so these
        // entries form a permutation. With n = 60, row 0 gets column 3, row 1 column 10 and row 9
        // column 6. The assignment comes after the loop, so a zero drawn there cannot remove the
        // entry.
        rows[i][(7 * i + 3) % n] = size * (2. + values[i]);
    }
    return rows;
}

// inv(U) inv(L) t
Values substituted(const Table& lu, Values t) {
    // L has ones on its diagonal, which are not stored, so nothing is divided here. Row i uses the
    // finished t[j] of the rows above it.
    for (size_t i = 0; i < t.size(); ++i)
        for (size_t j = 0; j < i; ++j) t[i] -= lu[i][j] * t[j];
    // The condition lowers i before the body runs, and the increment then divides that same row by
    // its pivot. Tested this way, the unsigned i also ends at row 0 and with an empty t.
    for (size_t i = t.size(); i-- > 0; t[i] /= lu[i][i])
        for (size_t j = i + 1; j < t.size(); ++j) t[i] -= lu[i][j] * t[j];
    return t;
}

// The matrix that ILUT and ILUC factorize, which becomes L and U in place.
struct DenseModel {
    // The permutations, and with use_mps the scales, are read from the options, so these must be
    // filled in already. The tests construct the model after precon_setup for that reason.
    DenseModel(const Table& a, const precon_options& options) : options(options), n(a.size()), lu(n, Values(n)) {
        for (size_t i = 0; i < n; ++i)
            for (size_t j = 0; j < n; ++j) lu[row(i)][column(j)] = row_scale(i) * a[i][j] * column_scale(j);
    }

    size_t column(size_t j) const { return options.col_perm->p[j]; }
    // A row goes through row_perm and then through the column permutation. An entry a[i][j] with
    // row_perm->p[i] == j thus lands at (column(j), column(j)): what the row permutation brings to
    // the diagonal stays there.
    size_t row(size_t i) const { return column(options.row_perm->p[i]); }
    double row_scale(size_t i) const { return options.use_mps ? options.row_scale->v[i] : 1; }
    double column_scale(size_t j) const { return options.use_mps ? options.col_scale->v[j] : 1; }

    // The table holds the scaled and permuted matrix. So b is scaled and moved like the rows, and
    // the solution is read back through the columns and multiplied by their scales, not divided.
    Values apply(const Values& b) const {
        Values t(n), x(n);
        for (size_t i = 0; i < n; ++i) t[row(i)] = row_scale(i) * b[i];
        t = substituted(lu, t);
        for (size_t j = 0; j < n; ++j) x[j] = column_scale(j) * t[column(j)];
        return x;
    }

    // The diagonal counts once, as that of U, because the ones of L are not in the table.
    int entries() const {
        int count = 0;
        for (const Values& line : lu) count += n - std::ranges::count(line, 0.0);
        return count;
    }

    // This is a reference into the record, which must outlive the model.
    const precon_options& options;
    size_t n;
    Table lu;
};

// The entry points into the table, so setting it to zero changes the matrix itself. The table must
// not be resized while such a line is in use.
struct Weighted {
    Complex* entry;
    double weight = 1;
};

// The weight decides only the order in which entries compete for the limit; the threshold looks at
// the bare entry. With limit 1, an entry 3 of weight 2 beats an entry 5 of weight 1. A threshold
// of 0 removes nothing that is not zero already.
void thin_out(std::vector<Weighted> line, double threshold, size_t limit) {
    std::ranges::sort(line, std::greater(), [](Weighted w) { return std::abs(*w.entry * w.weight); });
    for (size_t k = 0; k < line.size(); ++k)
        if (k >= limit || std::abs(*line[k].entry) <= threshold) *line[k].entry = 0;
}

// Row i is reduced by the finished rows above it and only then thinned out. The fill must be at
// least 1: the pivot uses up one place of U, and fill - 1 would wrap around at 0.
void eliminate_by_rows(Table& a, double drop, size_t fill) {
    std::vector<double> weights;
    for (size_t i = 0; i < a.size(); ++i) {
        std::vector<Weighted> lower, upper;
        for (size_t j = 0; j < i; ++j) {
            a[i][j] /= a[j][j];
            lower.push_back({&a[i][j], weights[j]});
            // A multiplier dropped here takes no part in the update below. One that the fill limit
            // removes after the loop has already acted on the rest of the row.
            if (std::abs(a[i][j]) <= drop) a[i][j] = 0;
            for (size_t c = j + 1; c < a.size(); ++c) a[i][c] -= a[i][j] * a[j][c];
        }
        for (size_t j = i + 1; j < a.size(); ++j) upper.push_back({&a[i][j]});
        thin_out(lower, 0, fill);
        // The threshold for U is relative to the pivot, while the one for L above is absolute, as
        // the multipliers are already divided by theirs.
        thin_out(upper, drop * std::abs(a[i][i]), fill - 1);
        double sum = 0, count = 0;
        for (size_t j = i; j < a.size(); ++j) {
            sum += std::abs(a[i][j]);
            count += a[i][j] != 0.0;
        }
        // The weight of row j ranks the multipliers that belong to it in later rows. A row of U
        // with 4, 1 and -1 has sum 6 and count 3, which gives 6 / 4 + drop = 1.5 + drop.
        weights.push_back(sum / (count + 1) + drop);
    }
}

// Step k thins out row k of U and column k of L, then updates all that remains to the right and
// below. Each of the two lines may keep limit entries besides the pivot.
void eliminate_by_steps(Table& a, int style, double drop, size_t limit) {
    for (size_t k = 0; k < a.size(); ++k) {
        for (bool is_row : {true, false}) {
            std::vector<Weighted> line;
            double largest = std::abs(a[k][k]);
            for (size_t j = k + 1; j < a.size(); ++j) {
                line.push_back({is_row ? &a[k][j] : &a[j][k]});
                largest = std::max(largest, std::abs(*line.back().entry));
            }
            // Style 0 measures against the pivot and style 2 against the largest entry of the
            // line, pivot included. Other styles get threshold 0, so that only the limit cuts.
            thin_out(line, drop * (style == 0 ? std::abs(a[k][k]) : style == 2 ? largest : 0), limit);
        }
        for (size_t i = k + 1; i < a.size(); ++i) {
            // The division waits until the column is thinned out. Under style 0, comparing the
            // undivided entry with drop times the pivot is the same as comparing the multiplier
            // with drop.
            a[i][k] /= a[k][k];
            for (size_t j = k + 1; j < a.size(); ++j) a[i][j] -= a[i][k] * a[k][j];
        }
    }
}

TEST(Ilu, WithNothingDroppedOneApplyIsASolveAlsoAfterAnotherSetup) {
    for (int use_mps : {1, 0})
        for (precon* made : {precon_ilut_create_param(INT32_MAX, 0), precon_iluc_create_param(0, 1, 0, 0, 1e-8),
                             precon_iluc_create_param(2, 1, 0, 1e300, 1e-8)}) {
            // Each record goes through all four problems, of which the first has a single row, so
            // nothing sized by an earlier setup may linger.
            const Own p = made;
            p->options->use_mps = use_mps;
            for (const Problem& problem :
                 {laplacian(1, 1), shifted_laplacian(12, 12, 1, 0.5), convection(6, 7, 8), coupled_pairs(9, 9)}) {
                SCOPED_TRACE(testing::Message() << p->name << ", " << problem.n << " rows, use_mps " << use_mps);
                const ZephSystem system(with_shuffled_rows(problem));
                ASSERT_EQ(precon_setup(p, system.a()), 1);
                // The system dies at the end of this pass while the record lives on, so it may not
                // keep the matrix.
                EXPECT_EQ(p->A, nullptr);
                p->apply(vec_copy(system.x(), system.b()), p, system.x());
                EXPECT_LT(system.residual(), 1e-10);
            }
        }
}

TEST(Ilu, TheModelProblemTakesFewSteps) {
    const Problem problem = convection(80, 80);
    const ZephSystem plain(problem), shuffled(with_shuffled_rows(problem));
    // The figures are upper bounds, so fewer steps pass too. ILUC has the same bound for shuffled
    // rows as for plain ones.
    const std::tuple<const char*, const ZephSystem&, int> cases[] = {
        {"ILU0", plain, 106}, {"ILUT", plain, 12}, {"ILUC", plain, 11}, {"ILUC", shuffled, 11}};
    for (const auto& [name, system, most_steps] : cases) {
        const auto outcome = system.solve("BICGSTAB", preconditioner(name, system.a()));
        EXPECT_LE(outcome.steps, most_steps) << name;
        EXPECT_LT(outcome.residual, 1e-8) << name;
    }
}

TEST(Ilut, DropsByThresholdAndByWeight) {
    const Table rows = random_rows(60, 1);
    const Values b = random_values(60);
    // The pairs separate the two rules. Fill 1 leaves nothing of U but its diagonal, drop 0 leaves
    // only the fill limit at work, and fill 60 equals the number of rows, so only the thresholds
    // act.
    for (auto [fill, drop] : {std::pair(1, 0.01), {4, 0.0}, {5, 0.02}, {18, 1e-4}, {60, 0.05}}) {
        const Own p = precon_ilut_create_param(fill, drop);
        ASSERT_TRUE(precon_setup(p, matrix(rows)));
        DenseModel model(rows, *p->options);
        eliminate_by_rows(model.lu, drop, fill);
        EXPECT_THAT(applied(p, b), Near(model.apply(b), 1e-10)) << "fill " << fill << ", drop " << drop;
    }
}

TEST(Ilu, PivotsThatCancelAreReplacedWithoutHarmToTheOthers) {
    const Table once{{2, 2, 0, 0}, {1, 3, 1, 3}, {1, 0, 3, 1}, {3, 2, 3, 0}};
    const Table twice{{-2, -2, 0, 0}, {1, 0, 1, 1}, {3, 2, 3, 3}, {3, -2, -1, 3}};
    const Table after_growth{
        {-1, 1, 0, -1, 1}, {-3, -3, -3, 0, 2}, {2, 0, 1, 0, -3}, {1, 0, -1, 0, 0}, {0, 1, -1, 2, 1}};
    for (const Table& a : {once, twice, after_growth})
        for (const Own p : {precon_ilut_create_param(30, 0), precon_iluc_create_param(0, 1, 0, 0, 1e-8),
                            precon_iluc_create_param(0, 1, 0, 0, 1e-16)}) {
            const Values x = random_values(a.size());
            ASSERT_TRUE(precon_setup(p, matrix(a)));
            // The factors belong to a matrix with a changed pivot, so x comes back only roughly.
            // The first entry, 2, -2 or -1, tells the cases apart.
            EXPECT_THAT(applied(p, times(a, x)), Near(x, 1e-2)) << p->name << ", case " << a[0][0];
        }
}

TEST(Iluc, DropsByItsStyleAndClipsToTheFill) {
    const Table rows = random_rows(60, 2);
    const Own a = matrix(rows);
    const Values b = random_values(60);
    for (int style : {0, 2, 5})
        for (auto [fill, drop] : {std::pair(0.01, 0.0), {0.5, 0.02}, {2.0, 1e-4}, {10.0, 0.05}}) {
            SCOPED_TRACE(testing::Message() << "style " << style << ", fill " << fill << ", drop " << drop);
            const Own p = precon_iluc_create_param(style, 1, drop, fill, 1e-8);
            p->options->use_mps = style != 2;  // scaled, the pivot is nearly always the largest entry
            ASSERT_TRUE(precon_setup(p, a));
            DenseModel model(rows, *p->options);
            // The limit is the average row length times the fill, cut down to an integer. Fill
            // 0.01 always gives 0 here, as a row has at most 60 entries, and leaves the pivots
            // alone.
            eliminate_by_steps(model.lu, style, drop, a->nnz * fill / a->n);
            EXPECT_THAT(applied(p, b), Near(model.apply(b), 1e-10));
            EXPECT_EQ(p->ipar[7], model.entries());
        }
}

TEST(Ilu0, KeepsThePatternReplacesZeroPivotsAndPrintsSmallMatrices) {
    // The product L U differs from a where fill is discarded or a pivot replaced. In the second
    // case row 1 has multiplier 4 / 2 = 2, and the discarded -2 * 3 reappears in the product as 6.
    // In the fourth the pivot 1 - 1 = 0 becomes 1, so the product has 1 + 1 = 2 there.
    struct Case {
        Table a, product_of_factors;
    };
    const Case cases[] = {
        {{{2, 1, 0}, {4, 3, 1}, {0, 5, 9}}, {{2, 1, 0}, {4, 3, 1}, {0, 5, 9}}},
        {{{2, 1, 3}, {4, 3, 0}, {2, 0, 9}}, {{2, 1, 3}, {4, 3, 6}, {2, 1, 9}}},
        {{{2, 1, 0}, {1, 0, 3}, {0, 3, 1}}, {{2, 1, 0}, {1, 1, 3}, {0, 3, 1}}},  // 0 at the start
        {{{1, 1}, {1, 1}}, {{1, 1}, {1, 2}}},                                    // 0 after the update
        {{{0.1, 0.3}, {0.7, 2.1}}, {{0.1, 0.3}, {0.7, 3.1}}},                    // 0 but for rounding
    };
    const Own p = precon_ilu0_create();
    for (const Case& c : cases) {
        const Values x = random_values(c.a.size());
        ASSERT_EQ(set_up(p, matrix(c.a)), 1);
        EXPECT_THAT(applied(p, times(c.product_of_factors, x)), Near(x));
    }
    ASSERT_EQ(set_up(p, matrix({{4, 0}, {1e16, 4}})), 1);  // a pivot may be far smaller than its row
    // The second pivot 4 must survive beside 1e16. If it were replaced by 1, the second result
    // would be 4.
    EXPECT_EQ(applied(p, {0, 4}), (Values{0, 1}));
    EXPECT_THAT(output_of([&] {
                    precon_setup(p, matrix({{2, 1}, {6, 7}}));
                }).out,
                AllOf(HasSubstr("  6.00   0.00   7.00"), HasSubstr(" 2.00e+00] 1.00e+00 \n 3.00e+00  4.00e+00]")));
}

TEST(Ilu0, AFullFirstRowUpdatesThePatternAndThePivotsOfShortRows) {
    constexpr size_t n = 80;
    Table a(n, Values(n));
    a[0] = random_values(n);
    for (size_t i = 0; i < n; ++i) {
        a[i][(i + 5) % n] = a[i][0] = 0.5;
        // The diagonal is written last, since the line above has put 0.5 at a[0][0].
        a[i][i] = i % 3 == 1 ? 0 : 4;
    }
    Table lu = a;
    for (size_t i = 0; i < n; ++i) {
        if (a[i][i] == 0.0) lu[i][i] = 1;
        for (size_t j = 0; j < i; ++j) {
            lu[i][j] /= lu[j][j];
            // The pattern is that of a, not of lu, and the diagonal belongs to it even where a has
            // a zero there.
            for (size_t c = j + 1; c < n; ++c)
                if (a[i][c] != 0.0 || c == i) lu[i][c] -= lu[i][j] * lu[j][c];
        }
    }
    const Values b = random_values(n, 2);
    EXPECT_THAT(applied(preconditioner("ILU0", matrix(a)), b), Near(substituted(lu, b)));
}

TEST(Ilu, ZeroPivotsAreReplacedAndTheLogTellsTheFigures) {
    const Own ones = matrix({{1, 1}, {1, 1}}), no_diagonal = matrix({{1, 0}, {1, 0}});
    const Own iluc = precon_iluc_create(), ilut = precon_ilut_create_param(5, 0.01);
    const auto log_of_setup = [](precon* p, smat* a) {
        return whole_log_of([&] { EXPECT_EQ(precon_setup(p, a), 1); });
    };
    // If the second pivot of the matrix of ones becomes d, both off-diagonal entries of the
    // inverse are -1 / d. Their mean size therefore reveals d: 1e-8 gives 1e8.
    const auto growth = [](precon* p) { return std::abs(applied(p, {1, 0})[1] + applied(p, {0, 1})[0]) / 2; };

    EXPECT_THAT(log_of_setup(iluc, ones),
                AllOf(HasSubstr("Setting up ILUC (diag-based dropping, 5.00e-03, 10.0, 1.0e-08) ..."),
                      HasSubstr("precon_iluc:  - Determine max_fill on avg. row length (max: 20)."),
                      HasSubstr("USING MPS scaling."), Not(HasSubstr("consistency failed")),
                      HasSubstr("[ILUC finished.  L: 1,  U: 1,  mat: 4  (100.00%).]"),
                      HasSubstr("Perturbed entries:                  1  (first: 1)"),
                      HasSubstr("Number of dropped entries:          0 /        1 (  0.00%)")));
    EXPECT_NEAR(growth(iluc), 1e8, 2);
    EXPECT_THAT(log_of_setup(iluc, no_diagonal),
                AllOf(HasSubstr("mat: 3 "), HasSubstr("Perturbed entries:                  1")));

    EXPECT_THAT(log_of_setup(ilut, ones),
                AllOf(HasSubstr("[ILUT init (1.000000e-02, 5).]"), HasSubstr("[ILUT finished.  nnz: 4  (mat: 4).]")));
    EXPECT_NEAR(growth(ilut), 1 / 0.0101, 1.01);

    // Percentages of a matrix without entries would be 0 / 0, hence the look for nan in the log.
    const Own empty = smat_new_nnz(0, 0, 0, SMAT_GENERAL);
    for (precon* p : {iluc.get(), ilut.get()}) {
        EXPECT_THAT(log_of_setup(p, empty), AllOf(HasSubstr("mat: 0"), Not(HasSubstr("nan"))));
        EXPECT_EQ(applied(p, {}), Values());
    }
}

TEST(Ilu, AFailedSetupSaysWhyAndTheRecordCanBeSetUpAgain) {
    const Own good = Grid{3}.matrix(), triangle = Grid{.side = 3, .type = SMAT_SYMMETRIC}.matrix();
    const Own complex = Grid{.side = 3, .type = SMAT_COMPLEX_GENERAL}.matrix(), wide = matrix({{1, 2}});
    // In the overflowing matrix the multiplier is 1e200 / 1e-10 = 1e210, and its product with
    // 1e200 exceeds the range of a double.
    const Own with_nan = matrix({{1, NAN}, {1, 1}}), overflowing = matrix({{1e-10, 1e200}, {1e200, 1}});
    const Own zero_row = matrix({{1, 1}, {0, 0}}), ones = matrix({{1, 1}, {1, 1}});
    const Own rounded = matrix({{0.1, 0.3}, {0.7, 2.1}});  // its second pivot is 0 but for rounding
    struct Case {
        precon* p;
        smat* a;
        const char* text;
    };
    const Case cases[] = {
        {precon_ilu0_create(), triangle, "general storage"},
        {precon_ilu0_create(), complex, "real matrix"},
        {precon_ilu0_create(), wide, "square matrix"},
        {precon_ilu0_create(), overflowing, "factors are not finite"},
        {precon_ilut_create(), complex, "real matrix"},
        {precon_ilut_create(), wide, "square matrix"},
        {precon_ilut_create(), zero_row, "row 1 is zero"},
        {precon_iluc_create(), triangle, "WARNING: ILUC needs full matrix structure!"},
        {precon_iluc_create(), with_nan, "not finite"},
        {precon_iluc_create_param(0, 1, 0, 0, 0), ones, "factors are not finite"},
        {precon_iluc_create_param(0, 1, 0, 0, 0), rounded, "factors are not finite"},
    };
    // The good setup comes first so that the failing one has old factors to clear away.
    for (const Case& c : cases) {
        const Own p = c.p;
        EXPECT_EQ(set_up(c.p, good), 1);
        EXPECT_THAT(log_of([&] { EXPECT_EQ(set_up(c.p, c.a), 0); }), AllOf(HasSubstr("ERROR"), HasSubstr(c.text)));
        // A failed setup leaves neither factors nor a count of entries from the setup before.
        EXPECT_TRUE(!p->M && p->ipar[7] == 0) << c.text;
        EXPECT_EQ(set_up(c.p, good), 1);
    }
    // Here the parameters are refused, not the matrix: a fill of 0 for ILUT and style 1 for ILUC.
    EXPECT_EQ(precon_setup(Own(precon_ilut_create_param(0, 0)), good), 0);
    EXPECT_EQ(precon_setup(Own(precon_iluc_create_param(1, 1, 0, 0, 0)), good), 0);

    // The two kinds differ in what they refuse mildly. Symmetric storage ends the process in ILUT
    // but returns 0 in ILUC, and for a complex matrix it is the other way round.
    EXPECT_DEATH(precon_setup(precon_ilut_create(), triangle), "!A->sym");
    EXPECT_DEATH(precon_setup(precon_iluc_create(), complex), "is_complex == 0");
    EXPECT_DEATH(precon_setup(precon_iluc_create_param(0, 2, 0, 0, 0), good), "Max fill strategy 2 unknown.");
    EXPECT_DEATH(applied(preconditioner("ILUC", good), {1}), "ilu->L->m == x->n");
}

}  // namespace
}  // namespace zeph_test
