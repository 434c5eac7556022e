// Matchings and equilibrations, judged by the scaled matrix.
#include <cfloat>

#include "matrices.hpp"

namespace zeph_test {
namespace {

using RowsFirst = void (*)(const smat*, perm*, vec*, vec*);

// One signature with the row factors before the column factors. smat_unsym_reordering_mps takes
// them the other way round, hence the swap in its wrapper.
constexpr RowsFirst product_matchings[] = {
    smat_unsym_reordering_mps_sr,
    [](const smat* a, perm* p, vec* r, vec* c) { smat_unsym_reordering_mps(a, p, c, r); },
    [](const smat* a, perm* p, vec* r, vec* c) { smat_unsym_reordering_mps_ps(a, p, r, c, 0); },
    [](const smat* a, perm* p, vec* r, vec* c) {
        // With a last argument of 1 the method starts from the values in c, so they are filled
        // with 0 to 4 in turn. The start should not show in the result.
        for (uint32_t j = 0; j < c->n; ++j) c->v[j] = j % 5;
        smat_unsym_reordering_mps_ps(a, p, r, c, 1);
    },
};

// Not singular, with few diagonal entries and moduli over eight decades.
Own<smat> wild_matrix(int type, int n = 40) {
    // The type is the seed, so each type gets its own matrix and the same one in every run.
    std::mt19937 random(type);
    // The exponent runs from -4 to 3.99. Both factors, 0.6 + 0.8i and -1, have modulus 1, so the
    // power alone decides the size of an entry.
    const auto draw = [&] { return std::pow(10, random() % 800 / 100.0 - 4) * (type & 2 ? 0.6 + 0.8i : -1.0); };
    // The antidiagonal is always filled, which guarantees a complete matching. For an even n it
    // misses the diagonal altogether; for n = 41 it meets it at row 20.
    return matrix(tabulate(n, n, [&](int i, int j) { return i + j == n - 1 || random() % 8 == 0 ? draw() : 0; }), type);
}

struct Matched {
    Own<perm> match;
    Own<bitvec> members;
    Own<vec> r, c;

    // The match has one place per column and r one per row, so rectangular matrices fit too. The
    // vectors start at zero, since some methods read them as a start.
    explicit Matched(const smat* a)
        : match(perm_new(a->n)), members(bitvec_new(a->m)), r(vec_new_zero(a->m, 0)), c(vec_new_zero(a->n, 0)) {}
};

TEST(Matchings, MatchedEntriesBecomeOneAndNoneIsLarger) {
    for (int type : {0, 1, 2, 3})
        for (RowsFirst method : product_matchings) {
            // The full copy is taken before the method runs. Rows and columns get different
            // factors, so one stored triangle of a symmetric matrix would not do.
            const Own a = wild_matrix(type), full = smat_copy_full_structure(a, 1, nullptr);
            const Matched m(a);
            method(a, m.match, m.r, m.c);
            ASSERT_TRUE(perm_is_consistent(m.match));
            // r and c are logarithms: an entry is multiplied by the exponentials of its row and
            // column values.
            smat_scale_exp(full, m.r, m.c);
            EXPECT_LT(smat_maxval(full), 1 + 1e-10);
            // match->p[j] is the row matched to column j.
            for (uint32_t j = 0; j < a->n; ++j) EXPECT_NEAR(size_at(full, m.match->p[j], j), 1, 1e-10);
        }
}

TEST(Matchings, SingularAndExtremeMatricesGetUsableResults) {
    // Row 1 of singular holds no usable entry, so at most two of the three columns find a partner.
    const Own singular = matrix({{1, 2, 3}, {0, zero, 0}, {4, 0, 0}}), chain = steep_chain();
    for (RowsFirst method : product_matchings) {
        const Matched m(singular), steep(chain);
        method(singular, m.match, m.r, m.c);
        EXPECT_TRUE(perm_is_consistent(m.match));
        // A row without a partner must not leave a huge value such as the -DBL_MAX of
        // smat_maxmatching in the factors.
        EXPECT_LT(vec_inf_norm(m.r) + vec_inf_norm(m.c), 10);
        EXPECT_THAT(log_of([&] { method(chain, steep.match, steep.r, steep.c); }), HasSubstr("Don't scale."));
        // Factors of 10^500 exceed the range of a double, so the method gives up the scaling and
        // returns zeros, which stand for factors of one. The matching is kept: column 0 can pair
        // with row 1 alone.
        EXPECT_EQ(vec_inf_norm(steep.r) + vec_inf_norm(steep.c), 0);
        EXPECT_EQ(steep.match->p[0], 1);
    }
    const Matched m(singular);
    EXPECT_THAT(log_of([&] { smat_unsym_reordering_mps_ps(singular, m.match, m.r, m.c, 0); }),
                testing::StartsWith("WARNING: Structurally singular matrix (row 1).\nMaximum matching took"));
}

TEST(Matchings, TheLargestSumOfARectangleHasItsDuals) {
    const Own g = matrix({{1, 4, 0, -1}, {0, 0, 0, 0}, {2, 6, 1, 0}});
    const Matched m(g);
    EXPECT_EQ(log_of([&] { smat_maxmatching(g, m.match, m.r, m.c, 0); }),
              "WARNING: Structurally singular matrix (row 1).\n");
    // Column 0 with row 0 and column 1 with row 2 give 1 + 6 = 7, against 2 + 4 = 6 the other way
    // round. Columns without a row get -1.
    EXPECT_THAT(entries(m.match), ElementsAre(0, 2, -1, -1));
    EXPECT_EQ(m.r->v[1], -DBL_MAX);
    smat_scale_scalar(g, -1);
    // After the change of sign, each stored entry becomes r[i] + c[j] - g(i, j). It may not be
    // negative, and it is zero on the matched pairs, which proves that the sum is the largest.
    smat_add_r2(g, m.r, m.c);
    EXPECT_GE(*std::min_element(g->a, g->a + g->nnz), 0);
    EXPECT_EQ(size_at(g, 0, 0) + size_at(g, 2, 1), 0);
}

TEST(Matchings, TheLargestSumDoesNotDependOnItsStart) {
    // In the second table rows 1 and 2 have an entry in column 1 alone. Taking 9 there would block
    // the 5 of row 0, so 5 + 7 = 12 wins and column 1 goes to row 1.
    for (const Table& table : {Table{{1, 3, 2}}, Table{{5, 9, 0}, {0, 7, 0}, {0, 6, 0}}}) {
        const Own g = matrix(table);
        const Matched m(g);
        for (const double first : {0., 8., -8.}) {
            // Column 1 starts with the opposite sign of the others, so the first guess favours or
            // punishes the column that is checked.
            std::fill_n(m.c->v, m.c->n, first);
            m.c->v[1] = -first;
            smat_maxmatching(g, m.match, m.r, m.c, 1);
            EXPECT_EQ(m.match->p[1], table.size() == 1 ? 0 : 1) << first;
        }
    }
}

TEST(SymmetricMatchings, GiveInvolutionsAndBoundedEntries) {
    const Own<smat> cases[] = {wild_matrix(1), wild_matrix(3, 41), steep_chain(),
                               matrix({{zero, 2, 3}, {2, zero, 5}, {3, 5, zero}}, 1),
                               matrix({{zero, 2, 3, 0}, {2, zero, 0, 0}, {3, 0, zero, 0}, {0, 0, 0, zero}}, 1)};
    for (const Own<smat>& a : cases) {
        SCOPED_TRACE(a->m);
        const Matched m(a);
        for (auto method : {smat_symmatch_greedy, smat_symmatch_greedy2, smat_symmatch_mps}) {
            EXPECT_EQ(method(a, m.match, m.members, m.r), 1);
            EXPECT_TRUE(is_involution(entries(m.match)));
            // largest_scaled returns infinity when a factor is not finite and positive, so for the
            // greedy methods DBL_MAX just demands usable factors. The product matching must also
            // keep all entries at one or below.
            EXPECT_LT(largest_scaled(a, m.r), method == smat_symmatch_mps ? 1 + 1e-10 : DBL_MAX);
            for (int i = 0; i < int(a->m); ++i) EXPECT_EQ(bitvec_is_set(m.members, i), m.match->p[i] != i);
        }
        EXPECT_LT(largest_scaled(a, Own(smat_equilibrate(a))), 1 + 1e-10);
        // smat_equilibrate_ts expects the diagonal entry in every row and aborts without it, so
        // missing ones are stored as zeros first.
        smat_insert_zero_diags(a);
        EXPECT_LT(largest_scaled(a, Own(smat_equilibrate_ts(a, m.match))), 1 + 1e-10);
        EXPECT_TRUE(is_involution(entries(m.match)));
    }
}

TEST(SymmetricMatchings, DualsAreTightOnThePairs) {
    const Own a = wild_matrix(1), logs = smat_copy_log_to_full(a);
    const Matched m(a);
    smat_symmatch_msd(logs, m.match, m.members, m.r, m.c);
    EXPECT_EQ(values(m.r), values(m.c));
    // More than half of the 40 rows must be in pairs, or the loop below would have little to
    // check.
    EXPECT_GT(std::ranges::count(text_of(m.members), '1'), 20);
    for (int i = 0; i < 40; ++i)
        if (const int j = m.match->p[i]; j != i) {
            // On a pair the two values add up to the logarithm of the entry itself, so here they
            // are not yet negated for use as scaling.
            EXPECT_NEAR(std::log(size_at(a, i, j)), m.r->v[i] + m.r->v[j], 1e-10);
        }
}

TEST(SymmetricMatchings, TheGreedyOnesFollowTheirRules) {
    // In three, the first method pairs 0 with 2 through the 8 and scales both by 1/8, while row 1
    // gets 1/2 from its diagonal 4. The second pairs 0 with 1 and leaves row 2 alone, with 1/3
    // from its 9.
    const Table bare = {{zero, 4}, {4, zero}}, three = {{0, 0.5, 8}, {0.5, 4, 0}, {8, 0, 9}};
    const struct {
        decltype(&smat_symmatch_greedy) method;
        Table a;
        Integers match;
        Values scale;
        std::string logged;
    } cases[] = {
        {smat_symmatch_greedy, bare, {1, 0}, {0.25, 0.25}, "(len 1: 0) (len 2: 1)"},
        {smat_symmatch_greedy2, bare, {1, 0}, {0.25, 0.25}, "(len 1: 1) (len 2: 0)"},
        {smat_symmatch_greedy, {{4, zero}, {zero, 1e-20}}, {0, 1}, {0.5, 1}, "Bad diagonal matched in 1."},
        {smat_symmatch_greedy, three, {2, 1, 0}, {0.125, 0.5, 0.125}, "(len 1: 1) (len 2: 1)"},
        {smat_symmatch_greedy2, three, {1, 0, 2}, {1, 1, 1 / 3.0}, "(len 1: 2) (len 2: 0)"},
    };
    for (const auto& c : cases) {
        const Own a = matrix(c.a, SMAT_SYMMETRIC);
        const Matched m(a);
        EXPECT_THAT(log_of([&] { c.method(a, m.match, m.members, m.r); }), HasSubstr(c.logged));
        EXPECT_EQ(entries(m.match), c.match);
        EXPECT_THAT(values(m.r), Near(c.scale));
    }
}

TEST(Equilibration, EntriesThatAreNotFiniteTakeNoPart) {
    const Own a = matrix({{0.25, INFINITY, 0}, {INFINITY, 16, 0}, {0, 0, INFINITY}}, SMAT_SYMMETRIC);
    // The finite diagonals give 1 / sqrt(0.25) = 2 and 1 / sqrt(16) = 0.25. Row 2 has nothing
    // finite and keeps the factor 1.
    EXPECT_THAT(values(Own(smat_equilibrate(a))), Near({2, 0.25, 1}));
    EXPECT_THAT(values(Own(smat_equilibrate_ts(a, nullptr))), Near({2, 0.25, 1}));
}

TEST(Equilibration, SmallCasesHaveTheirFactors) {
    const Own distant_units = matrix({{1e-30, 5e-16}, {5e-16, 1}}, SMAT_SYMMETRIC);  // definite
    // The factor for 1e-30 is 1e15, so the comparison uses its exponent, where an absolute
    // tolerance makes sense.
    EXPECT_NEAR(std::log10(std::abs(values(Own(smat_equilibrate(distant_units)))[0])), 15, 1e-10);
    const Own a = matrix({{4, 12, 0}, {12, 9, 0}, {0, 0, zero}}, SMAT_SYMMETRIC);
    const Own match = perm_new(3);
    EXPECT_THAT(log_of([&] {
                    // With 1/4 and 1/3 the entries 12 and 9 become 1, and the 4 becomes 0.25.
                    EXPECT_THAT(values(Own(smat_equilibrate(a))), Near({0.25, 1 / 3.0, 1}));
                }),
                HasSubstr("WARNING: 1 zero rows."));
    EXPECT_THAT(log_of([&] {
                    // This method goes row by row: 4 gives 1/2 first, then 12 * 1/2 = 6 forces 1/6
                    // on row 1, and the 9 ends as 0.25.
                    EXPECT_THAT(values(Own(smat_equilibrate_ts(a, match))), Near({0.5, 1 / 6.0, 1}));
                }),
                HasSubstr("ERROR: matrix has null row (2).\nCycles (len 1: 1) (len 2: 1)."));
    EXPECT_THAT(entries(match), ElementsAre(1, 0, 2));

    const Own zeros = matrix({{zero, 4}, {4, zero}}, SMAT_SYMMETRIC);
    // Row 0 has no size of its own when it is reached and gets 1, so row 1 must take the whole 4.
    EXPECT_THAT(values(Own(smat_equilibrate_ts(zeros, nullptr))), Near({1, 0.25}));

    // The rows hold the lower triangle and count from 1, with element 0 unused. The 4 passed below
    // is one more than the number of rows.
    double one[] = {0, 4}, two[] = {0, 12, 9}, three[] = {0, 0, 0, 0}, *rows[] = {nullptr, one, two, three}, d[4] = {};
    EXPECT_EQ(log_of([&] { symequil(rows, 4, d); }), "WARNING: matrix has a null row\n");
    // d holds divisors, not factors: sqrt(4) = 2 and 12 / 2 = 6, with 1 for the null row. The
    // entries are divided in place, so 9 becomes 9 / 36 = 0.25.
    EXPECT_THAT(d, ElementsAre(0, 2, 6, 1));
    EXPECT_THAT((std::array{one[1], two[1], two[2]}), ElementsAre(1, 1, 0.25));
}

}  // namespace
}  // namespace zeph_test
