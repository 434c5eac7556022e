// The eight symmetric kinds as preconditioners: exactness, what they drop, their pivots, their failures, their
// messages.
#include <span>
#include <utility>

#include "fixtures.hpp"

namespace zeph_test {
namespace {

using harness::coupled_pairs;
using harness::laplacian;
using harness::shifted_laplacian;

// The name drop indexes dpar, while the others index ipar, which is why drop and style can both be
// 0 without touching the same value. A slot means what its kind makes of it, so pass these names
// only to a kind for which a row below uses them.
constexpr int drop = 0, style = 0, small_mode = 2, pair_mode = 3, bk_pairs = 4, stored = 7;

// The copy is complex symmetric even for a real table, so one path serves both. A null order means
// the natural one and returns the table as it is. The permutation is only read here and stays with
// its owner.
Table with_order(const Table& a, const perm* p) { return p ? dense(Own(smat_copy_permute(symmetric(a, true), p))) : a; }

// L D L' from the accessors, whatever they put on the diagonal of L.
Table multiplied_back(Own<smat> l, Own<smat> d) {
    // The accessors hand out the upper triangle, so these rows are L' and L is their transpose.
    // The diagonal cannot be taken from them: BK stores ones there, while WS shows zeros when its
    // factor is empty. Writing 1 over it gives the unit triangle that the product needs. Both
    // matrices are taken over and freed on return.
    Table upper = dense(l);
    for (size_t k = 0; k < upper.size(); ++k) upper[k][k] = 1;
    return times(transposed(upper), times(dense(d), upper));
}

// With nothing dropped, the apply must be the inverse up to rounding, whatever the style or the
// pivoting. The bound is looser for the shifted matrix, 1e-9 against 1e-12.
TEST(SymmetricKinds, AreExactWhenNothingIsDropped) {
    const ZephSystem definite(laplacian(9, 8)), shifted(shifted_laplacian(9, 8, 1, 0.9));
    const struct {
        const char* name;
        std::vector<std::pair<int, int>> ints;
    } variants[] = {{"ICHOL", {}},
                    {"ICHOL", {{style, 2}}},
                    {"ILDLT", {}},
                    {"PM", {{1, 2}}},
                    {"ILDLT_BK", {}},
                    {"ILDLT_BK", {{bk_pairs, 1}, {2, 2}}},
                    {"ILDLT_SP", {{small_mode, 0}}},
                    {"ILDLT_SP", {{small_mode, 1}, {style, 1}}},
                    {"ILDLT_SP", {{pair_mode, 3}}},
                    {"ILDLT_CP", {{style, 1}}},
                    {"ILDLT_CP", {{pair_mode, 2}}},
                    {"ILDLT_WS", {}}};
    for (const auto& [name, ints] : variants) {
        SCOPED_TRACE(name + testing::PrintToString(ints));
        // Exactness needs two doubles at 0, the drop threshold and a second one, which ILDLT_BK
        // keeps in slot 2 and the other kinds in slot 1. Leaving the second at its default would
        // let entries go in some rows.
        const Own p = named(name, ints, {{drop, 0}, {name == std::string("ILDLT_BK") ? 2 : 1, 0}});
        ASSERT_TRUE(set_up(p, definite.a()));
        EXPECT_LT(error_of(p, definite.a()), 1e-12);
        // ICHOL refuses a negative pivot, so it is tried on the definite matrix alone.
        if (name == std::string("ICHOL")) continue;
        ASSERT_TRUE(set_up(p, shifted.a()));
        EXPECT_LT(error_of(p, shifted.a()), 1e-9);
    }
}

// Two independent views of one factorization are compared: the apply must invert A, and the
// factors handed out must multiply back to A in the final order. A wrong interchange in an
// accessor would pass the first and fail the second.
TEST(SymmetricKinds, AccessorsMultiplyBackAfterDelaysAndInterchanges) {
    // The three lambdas capture nothing, so they turn into the plain function pointers of the
    // table. They bring creators with different argument lists to one signature: stpiv takes one
    // more number after the order than colpiv and wspiv do.
    const auto colpiv = [](int mode, perm* start) {
        return precon_ildlt_colpiv_create_param(0, 2, mode, 1, 0, nullptr, start, 0, 1e-8, 0.5, 0);
    };
    const auto stpiv = [](int mode, perm* start) {
        return precon_ildlt_stpiv_create_param(0, 2, mode, 1, 0, nullptr, start, 0, 0, 1e-8, 0.5, 0);
    };
    const auto wspiv = [](int mode, perm* start) {
        return precon_ildlt_wspiv_create_param(0, 2, mode, 1, 0, nullptr, start, 0, 1e-8, 0.5, 0);
    };
    const struct {
        precon* (*create)(int, perm*);
        int mode;
        bool complex;
        smat* (*l)(const precon*);
        smat* (*d)(const precon*);
        perm* (*order)(const precon*);
    } variants[] = {
        {stpiv, 1, false, precon_ildlt_stpiv_get_L, precon_ildlt_stpiv_get_D, precon_ildlt_stpiv_get_perm},
        {stpiv, 3, false, precon_ildlt_stpiv_get_L, precon_ildlt_stpiv_get_D, precon_ildlt_stpiv_get_perm},
        {stpiv, 1, true, precon_ildlt_stpiv_get_L, precon_ildlt_stpiv_get_D, precon_ildlt_stpiv_get_perm},
        {colpiv, 1, false, precon_ildlt_colpiv_get_L, precon_ildlt_colpiv_get_D, precon_ildlt_colpiv_get_perm},
        {colpiv, 2, false, precon_ildlt_colpiv_get_L, precon_ildlt_colpiv_get_D, precon_ildlt_colpiv_get_perm},
        {wspiv, 1, false, precon_ildlt_wspiv_get_L, precon_ildlt_wspiv_get_D, precon_ildlt_wspiv_get_perm}};
    for (const auto& v : variants)
        for (unsigned seed = 1; seed <= 6; ++seed) {
            // The subtraction gives the row's index only because v is a reference into the array;
            // a copy would make it meaningless.
            SCOPED_TRACE(testing::Message() << "variant " << &v - variants << ", seed " << seed);
            // The size fits the pattern of indefinite: the last row without a diagonal entry is 35
            // and its large entry stands at 35 + 3 = 38, the last column. With fewer columns that
            // row would lose its partner.
            const Table table = indefinite(39, seed, v.complex);
            const Own a = symmetric(table, v.complex);
            // The order is declared before the kind, so it outlives it. That matters, since the
            // kind goes on using the caller's permutation.
            const Own start = perm_of(Random(seed).shuffle(39));
            const Own p = v.create(v.mode, seed % 2 ? start.get() : nullptr);
            const int result = set_up(p, a);
            EXPECT_EQ(result, p->ipar[stored]);
            // The stored count leaves out the diagonal, but the matrix from the accessor has it,
            // hence 39 entries more.
            EXPECT_EQ(Own(v.l(p))->nnz, result + 39u);
            // For odd seeds the accessor returns the very object that was passed in, by then
            // holding the final order with its interchanges. For even seeds the order is the
            // kind's own. Either way the pointer is borrowed, so it is not wrapped in Own, unlike
            // the matrices from v.l and v.d.
            EXPECT_EQ(v.order(p) == start, seed % 2 == 1);
            EXPECT_LT(error_of(p, a), 1e-8);
            EXPECT_LT(distance(multiplied_back(v.l(p), v.d(p)), with_order(table, v.order(p))), 1e-9);
        }
}

// Here the diagonal of the upper factor is used as it comes, so the test also fails if BK stops
// storing ones there.
TEST(SymmetricKinds, AccessorsOfBkShowItsPairs) {
    const ZephSystem system(coupled_pairs(4, 3));
    const Own p = precon_ildlt_bk_create_param(0, 1, 1, 2, 0, 0, 1e-4);
    ASSERT_EQ(set_up(p, system.a()), 1);
    const Table upper = dense(Own(precon_ildlt_bk_get_L(p)));
    const Own d = precon_ildlt_bk_get_D(p);
    // D is kept as one triangle: 24 diagonal entries, and one more for each of the 12 pairs.
    EXPECT_EQ(d->nnz, 24u + 12);
    EXPECT_THAT(times(transposed(upper), times(dense(d), upper)), Near(dense(system.a())));
}

// The counts pin down quality and fill together, so a change in a dropping or pivoting rule shows
// even when the solver still converges. After a deliberate change of such a rule, expect to renew
// these numbers.
TEST(SymmetricKinds, TakeTheExpectedStepsAndEntries) {
    const ZephSystem l(laplacian(80, 80)), d(coupled_pairs(40, 40)), weak(harness::sum_constraints(60));
    // Four numbers describe one node of the tree. The root splits the 6,400 rows into 0 to 3159,
    // 3160 to 6319 and a separator of 80, from 6320 to 6399. The eight values of -1 say that its
    // two children are not divided further.
    const Own natural = perm_new(6400), three_nodes = perm_of({0, 3160, 6320, 6399, -1, -1, -1, -1, -1, -1, -1, -1});
    perm_ident(natural);
    const struct {
        Own<precon> p;
        const ZephSystem& system;
        int steps, entries;
    } rows[] = {{named("ICHOL"), l, 12, 0},
                {named("ILDLT"), l, 12, 77267},
                {named("PM"), l, 12, 77267},
                {named("ILDLT_BK"), l, 6, 199365},
                {named("ILDLT_SP"), l, 11, 88522},
                {named("ILDLT_CP"), l, 11, 88522},
                {named("ILDLT_WS"), l, 11, 88522},
                {precon_parildlt_create_param(three_nodes, 0, 0, 2, 1, 0, 1, natural, 0.001, 1e-8, 0.1, 10), l, 11, 0},
                {named("ILDLT_SP", {{style, 1}}), l, 6, 190666},
                {named("ILDLT_CP", {{style, 1}}), l, 5, 231713},
                {named("ILDLT_BK", {{bk_pairs, 1}}, {{drop, 0.01}}), d, 9, 38108},
                {named("ILDLT_SP", {}, {{drop, 0.01}}), d, 21, 48740},
                // Weak pivots at the end need no partner, which would make this 3,839 entries.
                {named("ILDLT_SP", {}, {{drop, 0}, {1, 0}}), weak, 0, 1507}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "row " << &row - rows);
        ASSERT_TRUE(set_up(row.p, row.system.a()));
        // The address of the system picks the solver: PCG needs a definite matrix, so it gets the
        // Laplacian alone, and SQMR takes the symmetric systems that need not be definite.
        const auto [steps, residual] = row.system.solve(&row.system == &l ? "PCG" : "SQMR", row.p);
        // The margin is relative, so 12 steps allow 10 to 14, while an expected 0 allows nothing
        // but 0.
        EXPECT_NEAR(steps, row.steps, 0.2 * row.steps);
        EXPECT_LT(residual, 2e-8);
        // One percent is narrow enough to tell 1,507 from 3,839 in the last row. ICHOL and the
        // tree kind report no count, so their 0 must be met exactly.
        EXPECT_NEAR(row.p->ipar[stored], row.entries, 0.01 * row.entries);
    }
}

// Dividing the first row by its pivot 2 gives 0.5, 0.25, 0.125 and 2, the only sizeable entries of
// the factor. Fill is tiny, as in 1 * 0.5 / 2 / 1000 = 0.00025. Keeping it all makes 5 * 4 / 2 =
// 10 entries.
TEST(SymmetricKinds, DropAndClipByTheirOwnRules) {
    // Only the first column has entries; what they fill in is far below every threshold but 0.
    const Own a =
        symmetric({{2, 1, 0.5, 0.25, 4}, {0, 1e3, 0, 0, 0}, {0, 0, 1e3, 0, 0}, {0, 0, 0, 1e3, 0}, {0, 0, 0, 0, 1e3}});
    // A threshold of 0.25 leaves 0.5 and 2, and BK keeps 0.25 as well. Relative to the largest
    // entry it becomes 0.25 * 2 = 0.5, and only 2 stays. The fill limits round down: 13 / 5 = 2.6
    // gives 2, and 5 * 0.7 = 3.5 gives 3, with the largest entries staying.
    const struct {
        const char* rule;
        Own<precon> p;
        int entries;
    } rows[] = {{"the threshold itself goes", precon_ldlt_create_param(0, 0.25), 2},
                {"but stays in BK", precon_ildlt_bk_create_param(0, 0, 1, 2, 10, 0.25, 1e-4), 3},
                {"by the largest entry", precon_ldlt_create_param(2, 0.25), 1},
                {"an unknown style drops nothing", precon_ldlt_create_param(7, 0.25), 10},
                {"nor does style 1 in PM", precon_ildltpm_create_param(1, 1, nullptr, 0.25, 10), 10},
                {"13 / 5 entries in a mean row", precon_ildltpm_create_param(0, 1, nullptr, 0.1, 1), 2},
                {"5 in its own row", precon_ildltpm_create_param(0, 2, nullptr, 0.1, 0.7), 3},
                {"the same in BK", precon_ildlt_bk_create_param(0, 0, 2, 2, 0.7, 0.1, 1e-4), 3},
                {"nothing is left, which counts as 1", named("ILDLT_WS", {{style, 1}}), 1}};
    for (const auto& [rule, p, entries] : rows) {
        EXPECT_TRUE(set_up(p, a)) << rule;
        EXPECT_EQ(p->ipar[stored], entries) << rule;
    }
    // Of four candidates 0.125 is the smallest, so it falls to the limit of 3. Exact comparison is
    // possible because these quotients are powers of two. The indices here and below are positions
    // in rows, so a new row belongs after them or they must move.
    EXPECT_EQ(dense(Own(precon_ildlt_bk_get_L(rows[7].p)))[0], (Values{1, 0.5, 0.25, 0, 2}));
    // The count of 1 above is a floor and not an entry: the factor itself is all zeros.
    EXPECT_EQ(dense(Own(precon_ildlt_wspiv_get_L(rows[8].p))), Table(5, Values(5)));
}

// Compensation changes the pivots so that A and its factors agree on one vector, the target, in
// spite of what is dropped.
TEST(SymmetricKinds, CompensationKeepsTheTarget) {
    for (bool complex : {false, true}) {
        const Own a = symmetric(indefinite(39, 3, complex), complex);
        // The entries are moved by 2, away from 0, since a target with a zero in it is refused.
        const Values t = combined(1, random_values(39, 2, complex), 2, Values(39, 1));
        const Own target = vector_of(t, complex);
        const Own<precon> kinds[] = {
            precon_ildlt_stpiv_create_param(1, 2, 1, 1, 1, target, nullptr, 0, 0.1, 1e-8, 0.5, 0.5),
            precon_ildlt_colpiv_create_param(0, 2, 2, 1, 2, target, nullptr, 0.1, 1e-8, 0.5, 0.5),
            precon_ildlt_wspiv_create_param(0, 2, 1, 1, 1, target, nullptr, 0.1, 1e-8, 0.5, 0.5)};
        // Complex matrices are taken by the first kind alone, so the span is cut to one there. The
        // order of the array matters for this.
        for (const Own<precon>& p : std::span(kinds, complex ? 1 : 3)) {
            ASSERT_TRUE(set_up(p, a)) << p->name;
            EXPECT_LT(error_on(p, a, t), 1e-7) << p->name;
            // A large error on another vector proves that entries were really dropped. Without it,
            // an exact factor would pass the line above and show nothing about compensation.
            EXPECT_GT(error_of(p, a), 1e-2) << p->name;
        }
    }
}

TEST(SymmetricKinds, GetPastZeroAndSingularPivots) {
    // In the first table row 1 has no diagonal entry, but elimination makes one: 0 - 1 * 1 / 2 =
    // -0.5. In the second, 0.05 is weak beside its row and the pair of rows 0 and 1 is singular,
    // 0.05 * 20 - 1 * 1 = 0, whereas rows 0 and 2 give 0.05 * 1 - 1 = -0.95.
    const Table no_diagonal_entry{{2, 1, 0}, {1, 0, 3}, {0, 3, 1}}, singular_pair{{0.05, 1, 1}, {1, 20, 0}, {1, 0, 1}};
    // With nothing on the diagonal and no fill to come, the pivots can only be the pairs 0 with 2
    // and 1 with 3.
    const Table distant_partners{{0, 0, 1, 0}, {0, 0, 0, 1}, {1, 0, 0, 0}, {0, 1, 0, 0}};
    const Table tridiagonal{{2, -1, 0}, {-1, 2, -1}, {0, -1, 2}};
    const double fill = 0.3 * 0.1 / 0.7;  // row 2 cancels but for its last entry, and leaves 7e-18 beside its diagonal
    // Rows 0 and 1 form the first pair, with 0.7 between them. Eliminating it subtracts 0.3 * 0.1
    // / 0.7 from the entry of rows 2 and 3, which is fill itself, so only rounding is left. Row 2
    // must then be paired with row 4 through the 1, not through that remainder.
    const Table cancelled{{zero, 0.7, 0, 0.1, 0, 0},  {0.7, zero, 0.3, 0, 0, 0}, {0, 0.3, zero, fill, 1, 0},
                          {0.1, 0, fill, zero, 0, 1}, {0, 0, 1, 0, zero, 0},     {0, 0, 0, 1, 0, zero}};
    const struct {
        Own<precon> p;
        const Table& table;
        double error;
        bool complex = false;
    } rows[] = {{named("ILDLT"), no_diagonal_entry, 1e-14},
                {named("ILDLT_BK"), no_diagonal_entry, 1e-14},
                {named("ILDLT_SP"), no_diagonal_entry, 1e-14},
                {named("ILDLT_BK", {{bk_pairs, 1}}, {{drop, 0}}), singular_pair, 1e-12},
                {named("ILDLT_SP", {}, {{drop, 0}}), singular_pair, 1e-12},
                {named("ILDLT_SP", {{style, 1}}, {{drop, 0}}), singular_pair, 1e-12, true},
                {named("ILDLT_CP", {}, {{drop, 0}}), singular_pair, 1e-12},
                {named("ILDLT_SP"), distant_partners, 1e-15},
                {named("ILDLT_SP"), distant_partners, 1e-15, true},
                {named("ILDLT_CP"), distant_partners, 1e-15},
                {named("ILDLT_CP", {{pair_mode, 2}, {style, 1}}), distant_partners, 1e-15},
                {named("ILDLT_WS"), distant_partners, 1e-7},
                {named("ILDLT_WS"), tridiagonal, 1e-14},
                {named("ILDLT_BK", {{bk_pairs, 1}}, {{drop, 0}}), cancelled, 1e-3},
                {named("ILDLT_SP", {}, {{drop, 0}}), cancelled, 1e-7},
                {named("ILDLT_SP", {}, {{drop, 0}}), cancelled, 1e-7, true},
                {named("ILDLT_CP", {}, {{drop, 0}}), cancelled, 1e-7}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "row " << &row - rows);
        const Own a = symmetric(row.table, row.complex);
        ASSERT_TRUE(set_up(row.p, a));
        EXPECT_LT(error_of(row.p, a), row.error);
    }

    // The unknowns have very different units, so a pivot may be far below its row.
    const Own definite = named("ICHOL");
    // The pivot 4 is tiny beside 1e15, yet it is sound: the next one is 1e30 - 1e30 / 4 = 7.5e29.
    // Comparing a pivot with its row would wrongly replace it. The inverse takes (3, 0) to (1,
    // -1e-15).
    ASSERT_EQ(set_up(definite, symmetric({{4, 1e15}, {1e15, 1e30}})), 1);
    EXPECT_THAT(applied(definite, {3, 0}), Near({1, 0}));

    // A 1x1 zero matrix shows what a kind puts in place of a zero pivot: the apply divides by it,
    // so only the same number on the right gives 1. The sign counts as well, and it is negative
    // for all but ICHOL here.
    const std::pair<Own<precon>, double> stand_ins_for_zero[] = {
        {named("ICHOL"), 1},        {named("ILDLT"), -1e-15},   {named("PM"), -1e-8},
        {named("ILDLT_BK"), -1e-4}, {named("ILDLT_SP"), -1e-8}, {named("ILDLT_CP", {{small_mode, 1}}), -1e-8}};
    for (const auto& [p, pivot] : stand_ins_for_zero) {
        ASSERT_EQ(set_up(p, symmetric({{0}})), 1) << p->name;
        EXPECT_THAT(applied(p, {pivot}), Near({1})) << p->name;
    }
}

// Without a diagonal, every row needs its partner, which stands 20 rows on.
TEST(SymmetricKinds, FindPartnersFarAway) {
    for (unsigned seed = 0; seed < 30; ++seed) {
        std::mt19937 random(seed);
        Table table(40, std::vector<Complex>(40));
        // Positions may repeat, in which case the last value stands, and a third of the draws are
        // 0. The cast to int comes before the subtraction because the generator is unsigned, and 0
        // - 1 would wrap round. Hits on the diagonal are skipped, as it has to stay empty.
        for (int k = 0; k < 80; ++k) {
            const size_t i = random() % 40, j = random() % 40;
            if (i != j) table[i][j] = table[j][i] = 0.7 * (int(random() % 3) - 1);
        }
        // Written after the random entries, so that a draw at the same place cannot weaken a
        // partner.
        for (size_t i = 0; i < 20; ++i) table[i][i + 20] = table[i + 20][i] = 4;
        const Own a = symmetric(table);
        for (const auto& [name, mode] : {std::pair{"ILDLT_SP", 1}, {"ILDLT_SP", 3}, {"ILDLT_CP", 1}, {"ILDLT_CP", 2}}) {
            const Own p = named(name, {{pair_mode, mode}}, {{drop, 0}, {1, 0}});
            ASSERT_TRUE(set_up(p, a));
            EXPECT_LT(error_of(p, a), 1e-7) << name << ", mode " << mode << ", seed " << seed;
        }
    }
}

// One object goes through good, refused and good input again. A refusal must leave it fit for the
// next matrix, even one of another size, so the order of these calls is part of the test.
TEST(SymmetricKinds, RefuseAndCanBeSetUpAgain) {
    const Table good{{4, 1, 0}, {1, 4, 1}, {0, 1, 4}};
    const ZephSystem larger(laplacian(5, 5));
    const Own complex = symmetric(good, true), wide = matrix({{1, 2, 3}, {4, 5, 6}});
    const Own not_a_number = symmetric({{1, NAN}, {0, 1}}), empty = smat_new(0, 0, SMAT_SYMMETRIC);
    for (const char* name : {"ICHOL", "ILDLT", "PM", "ILDLT_BK", "ILDLT_SP", "ILDLT_CP", "ILDLT_WS"}) {
        SCOPED_TRACE(name);
        const Own p = named(name, {}, {{drop, 0}});
        EXPECT_TRUE(set_up(p, symmetric(good)));
        for (smat* a : {wide.get(), not_a_number.get()})
            EXPECT_THAT(log_of([&] { EXPECT_EQ(set_up(p, a), 0); }), HasSubstr("ERROR"));
        // Being complex is no reason for ILDLT_SP to refuse; for the other kinds in the list it
        // is.
        EXPECT_EQ(set_up(p, complex) != 0, name == std::string("ILDLT_SP"));
        EXPECT_EQ(set_up(p, empty), 1);
        // Symmetric values in general storage are accepted with a warning, and the result must
        // still be exact.
        EXPECT_THAT(log_of([&] { EXPECT_TRUE(set_up(p, matrix(good))); }), HasSubstr("only with really symmetric"));
        EXPECT_LT(error_of(p, matrix(good)), 1e-14);
        EXPECT_TRUE(set_up(p, larger.a()));
        EXPECT_LT(error_of(p, larger.a()), 1e-13);
    }

    const Own short_target = vector_of({1, 1}), zero_target = vector_of({1, 0, 1});
    const Own repeats = perm_of({0, 0, 1}), too_short = perm_of({1, 0});
    // Compensation is switched on just when no order is given. Two nulls therefore ask for a
    // target that is not there, while the order with repeats is tried without compensation, so
    // that nothing else can cause the refusal.
    const auto stpiv = [](vec* target, perm* order) {
        return precon_ildlt_stpiv_create_param(0, 2, 1, 1, !order, target, order, 0, 0, 1e-8, 0.1, 0);
    };
    const Own<precon> unfit[] = {named("ICHOL", {{style, 1}}),
                                 named("ILDLT", {{style, 1}}),
                                 named("ILDLT_CP", {{1, 2}}),
                                 named("ILDLT_WS", {{pair_mode, 3}}),
                                 named("PARILDLT"),
                                 stpiv(nullptr, nullptr),
                                 stpiv(short_target, nullptr),
                                 stpiv(zero_target, nullptr),
                                 stpiv(nullptr, repeats),
                                 precon_ildltpm_create_param(0, 1, too_short, 0, 0)};
    for (const Own<precon>& p : unfit) EXPECT_EQ(set_up(p, symmetric(good)), 0) << &p - unfit;
    // The refusal comes from pair mode 3 together with complex entries; in its default mode the
    // kind has just taken this matrix.
    EXPECT_EQ(set_up(named("ILDLT_SP", {{pair_mode, 3}}), complex), 0);
    // With mode 0 a zero pivot is an error, where mode 1 puts -1e-8 in its place.
    EXPECT_EQ(set_up(named("ILDLT_CP", {{small_mode, 0}}), symmetric({{0}})), 0);
    // The second pivot is 1 - 2 * 2 / 1 = -3, and the message counts rows from 0.
    EXPECT_THAT(log_of([] {
                    EXPECT_EQ(set_up(named("ICHOL"), symmetric({{1, 2}, {2, 1}})), 0);
                }),
                HasSubstr("Diagonal element negative:      1 -3.000000e+00"));
}

// Settings outside the known range end the process, unlike unfit input, which makes set_up return
// 0. Each call runs in a child process, so the objects here stay usable.
TEST(SymmetricKindsDeathTest, UnknownSettingsEndTheProcess) {
    const Own a = symmetric({{1}});
    const Own ddist = perm_of({0, 0, 0, 0});
    // The valid pair modes differ by kind: 2 ends the process in ILDLT_SP but works in ILDLT_CP,
    // and 3 is the other way round.
    const Own<precon> exiting[] = {named("ILDLT_BK", {{bk_pairs, 2}}),  named("ILDLT_SP", {{pair_mode, 0}}),
                                   named("ILDLT_SP", {{pair_mode, 2}}), named("ILDLT_CP", {{pair_mode, 3}}),
                                   named("ILDLT_WS", {{pair_mode, 4}}), named("ILDLT_CP", {{style, 2}})};
    for (const Own<precon>& p : exiting) EXPECT_EXIT(precon_setup(p, a), ExitedWithCode(1), "");
    const Own unordered = precon_parildlt_create_param(ddist, 0, 0, 2, 1, 0, 1, nullptr, 0, 1e-8, 0.1, 0);
    EXPECT_EXIT(precon_setup(unordered, a), ExitedWithCode(5), "");
    EXPECT_DEATH(precon_setup(named("PM", {{1, 3}}), a), "Max fill strategy 3 unknown");
    ildlt_info info{};
    // Called directly, the factorization asserts that the target has the length of the matrix.
    // Through a kind, a target of the wrong length is turned down before it gets this far.
    EXPECT_DEATH(precon_ildlt_colpiv_factorize(&info, 0, 1, 2, 1, 1, vector_of({1, 1}), 0, a, 0, 0, 0, 0, 0),
                 "compens_target->n == A->m");
}

TEST(SymmetricKinds, GivenOrderIsOnlyReadByPm) {
    // Row 0 is coupled to all others. The order gives the new position of each row, so row 0 goes
    // to 3 and is eliminated last, which causes no fill and leaves 3 entries. Taken the other way
    // round, as the old row at each position, it would give 4.
    const Own arrow = symmetric({{9, 1, 1, 1}, {0, 2, 0, 0}, {0, 0, 3, 0}, {0, 0, 0, 4}});
    const Own order = perm_of({3, 0, 1, 2});
    const Own p = precon_ildltpm_create_param(0, 1, order, 0, 0);
    ASSERT_EQ(set_up(p, arrow), 1);
    EXPECT_EQ(p->ipar[stored], 3);
    EXPECT_LT(error_of(p, arrow), 1e-15);
    EXPECT_THAT(entries(order), ElementsAre(3, 0, 1, 2));
}

TEST(SymmetricKinds, SolveWithACholeskyFactor) {
    const Own y = vec_new(2);
    // The matrix passed in holds G' by rows. Forward: 8 / 2 = 4 and (22 - 4) / 3 = 6; backward: 6
    // / 3 = 2 and (4 - 2) / 2 = 1.
    smat_fw_bw_solve_llt(matrix({{2, 1}, {0, 3}}), y, vector_of({8, 22}));  // G G' is (4 2; 2 10)
    EXPECT_THAT(values(y), Near({1, 2}));
}

TEST(SymmetricKinds, ReportWhatTheyDid) {
    // Row 0 is delayed, rows 1 and 2 pair up, and 1e-4 is dropped. Pivot -4 then turns row 0 into
    // 0 - 2 * 2 / -4 = 1. The pair has eigenvalues 1 and -1, so there are two of each sign, and
    // the logarithm is that of 4.
    const Own a = symmetric({{0, 0, 0, 2}, {0, 0, 1, 0}, {0, 0, 0, 1e-4}, {0, 0, 0, -4}});
    const auto report = [&](const Own<precon>& p) { return whole_log_of([&] { set_up(p, a); }); };
    EXPECT_THAT(report(named("ILDLT_SP")),
                AllOf(HasSubstr("STPIV (drop: 1.0e-03, 1.0e+01;  1x1: 1.0e-08;  2x2: 1.0e-01) ...\n"),
                      HasSubstr("precon_ildlt_stpiv:  - Determine max_fill on avg. row length (max: 25).\n"),
                      HasSubstr("[ILDLT_STPIV finished.  nnz(L): 1,  mat: 4  (  25.00%).]\n"),
                      HasSubstr("Number of 2x2 pivots:               1\n"),
                      HasSubstr("Delayed scalar pivots:              1    (first: 0)\n"),
                      HasSubstr("Dropped 2x1 entries:                1 /        1 (100.00%)\n"),
                      HasSubstr("positive eig.:            2\nNumber of negative eig.:            2\n"
                                "Log of determinate (ILDT_STPIV): 1.3862944e+00\n")));
    EXPECT_THAT(report(named("ILDLT_CP", {{pair_mode, 2}})),
                AllOf(HasSubstr("Perms for 2x2 pivoting:             1    ( 50.00%)\n"), Not(HasSubstr("Est. norm"))));
    EXPECT_THAT(report(named("ILDLT_WS")), HasSubstr("Skipped scalar pivots:              3    (first: 0)\n"));
    // The share is of dropped and kept together: 1e-9 goes and 0.5 stays, one of two.
    EXPECT_THAT(log_of([] {
                    set_up(named("ILDLT_BK"), symmetric({{1, 1e-9, 0.5}, {0, 1, 0}, {0, 0, 1}}));
                }),
                HasSubstr("Dropped 1x1 entries:                 1 /        1 ( 50.00%)\n"));
    // Rows 0 and 1 have zero pivots and are perturbed. Row 2 gets 0 - 1 / -1e-4 = 1e4 from row 1
    // and needs no help.
    EXPECT_THAT(report(named("ILDLT_BK")), HasSubstr("Perturbed scalar pivots:      2  (first: 0)\n"));
    EXPECT_THAT(report(named("ILDLT")), HasSubstr("Sign changes on diagonal:     1\n"));

    const std::string weak = log_of([] { set_up(named("ILDLT_SP"), symmetric({{1e-3, 0}, {0, 1e-3}})); });
    EXPECT_THAT(weak, AllOf(HasSubstr("Bad delayed scalar pivots:          2    (smallest: 1.00e-03)\n"),
                            HasSubstr("Factor is DIAGONAL!\n"), HasSubstr("SHOULD NOT HAPPEN")));
    // First and last place agree only if the text occurs once; the match above has ruled out that
    // both are npos.
    EXPECT_EQ(weak.find("SHOULD NOT HAPPEN"), weak.rfind("SHOULD NOT HAPPEN"));

    const Own empty = named("ILDLT_SP");
    set_up(empty, Own(smat_new(0, 0, SMAT_SYMMETRIC)));
    EXPECT_EQ(precon_ildlt_stpiv_get_mem(empty), 344);
}

TEST(SymmetricKinds, SkippingKindPrintsItsOrderAndItsFactor) {
    // Rows 0 and 2 are not coupled, so both can go before row 1, which explains the order 0 2 1.
    // Either one then contributes -1 / 2 = -0.50 in the last column.
    const Own a = symmetric({{2, -1, 0}, {0, 2, -1}, {0, 0, 2}});
    const std::string order = "[0 2 1 ]\n";
    const std::string factor = "  .      .     -0.50   0.00 \n  .      .     -0.50   0.00 \n  .      .      .    \n\n";
    EXPECT_THAT(output_of([&] { precon_setup(named("ILDLT_WS"), a); }).out,
                AllOf(testing::StartsWith(order + order + factor), testing::EndsWith(factor + factor + factor)));
}

// Positions of a path of 15 points in the order of its dissection, and the tuples of the first three levels.
const Integers dissection{0, 2, 1, 6, 3, 5, 4, 14, 7, 9, 8, 13, 10, 12, 11};
// In a tuple b, m, s, e the parts are b to m - 1 and m to s - 1, and the separator is s to e, ends
// included. The children of node k are nodes 2k + 1 and 2k + 2, so 0, 7, 14, 14 is followed by its
// halves 0 to 6 and 7 to 13.
const Integers tuples{0, 7, 14, 14, 0, 3, 6, 6, 7, 10, 13, 13, 0, 1, 2, 2, 3, 4, 5, 5, 7, 8, 9, 9, 10, 11, 12, 12};

// The order and the tree remain the caller's and must outlive the kind. A null tree is possible if
// the caller then factorizes with one of its own.
Own<precon> tree_kind(perm* ddist, perm* order, int drop_style = 0, double tolerance = 0) {
    return precon_parildlt_create_param(ddist, 0, drop_style, 2, 1, 0, 1, order, tolerance, 1e-8, 0.1, 10);
}

TEST(SeparatorTree, IsExactOnAnyTreeAndDelaysInsideTheNodes) {
    // Taking the smaller index from the larger avoids wrapping below zero in unsigned arithmetic.
    // Point 4 has no diagonal entry, and dissection puts it at position 3, the first delayed pivot
    // in the log.
    const Table table = tabulate(15, 15, [](size_t i, size_t j) {
        return i == j ? (i == 4 ? 0 : 2.5) : std::max(i, j) - std::min(i, j) == 1 ? -1 : 0;
    });
    const Own a = symmetric(table);
    const Own order = perm_of(dissection);
    Integers with_a_leaf = tuples;
    // The left half becomes a leaf while the right one is still divided, so the tree is uneven.
    std::fill_n(with_a_leaf.begin() + 4, 4, -1);
    const auto first = [](int nodes) { return Integers(tuples.begin(), tuples.begin() + 4 * nodes); };
    // Four and five nodes leave the third level incomplete, which must work as well.
    for (const Integers& tree : {first(1), first(3), first(4), first(5), tuples, with_a_leaf}) {
        SCOPED_TRACE(testing::PrintToString(tree));
        const Own ddist = perm_of(tree);
        // The tree of three nodes, 12 numbers long, also gets drop style 1; with a tolerance of 0
        // it must still drop nothing.
        const Own p = tree_kind(ddist, order, tree.size() == 12);
        EXPECT_THAT(log_of([&] { ASSERT_EQ(set_up(p, a), 1); }), HasSubstr("pivots:              1    (first: 3)"));
        EXPECT_LT(error_of(p, a), 1e-13);
        // The order comes back unchanged in spite of the delayed pivot.
        EXPECT_EQ(entries(precon_parildlt_get_perm(p)), dissection);
        EXPECT_THAT(multiplied_back(precon_parildlt_get_L(p), precon_parildlt_get_D(p)),
                    Near(with_order(table, order)));
        const Values b = random_values(15);
        const Own x = parildlt_fw_bw_solve_ldlt(static_cast<parildlt_info*>(p->M), nullptr, vector_of(b), order);
        EXPECT_THAT(values(x), Near(applied(p, b)));
    }

    const Own three = perm_of(first(3));
    const Own without_partition = tree_kind(nullptr, order);
    output_of([&] { precon_parildlt_factorize(without_partition, a, three); });
    EXPECT_LT(error_of(without_partition, a), 1e-13);
    // Swapping in a null pointer first keeps the kind from freeing the factor a second time when
    // it goes.
    precon_parildlt_fact_free(static_cast<parildlt_info*>(std::exchange(without_partition->M, nullptr)));

    EXPECT_EQ(output_of([&] { precon_setup(tree_kind(three, order), a); }).out,
              "     0     7    14    14 \n     0     3     6     6 \n     7    10    13    13 \n"
              "fact part  1 (    0 -     6)\nfact part  2 (    7 -    13)\n"
              "unit prts  1,  2 \nfact sepr  0 (   14 -    14) (6.67%)\n\n1 2 \n");
    // Every root here breaks one rule for 15 rows: it must end at 14, begin at 0, have its
    // separator after the split, and not stop short at 13.
    for (const Integers& root : {Integers{0, 7, 14, 15}, {1, 7, 14, 14}, {0, 14, 7, 14}, {0, 7, 13, 13}}) {
        std::ranges::copy(root, three->p);
        EXPECT_EQ(set_up(tree_kind(three, order), a), 0) << testing::PrintToString(root);
    }
}

// The exported functions on a caller's own record.
template <class Info>
struct RecordFunctions {
    // This member is a std::function because one caller captures its loop variable; the remaining
    // ones can be plain pointers.
    std::function<void(Info*, smat*)> factorize;
    Info* (*split)(Info*, uint32_t, smat**, smat**);
    vec* (*solve)(Info*, vec*, const vec*, const perm*);
    void (*solve_l)(Info*, vec*, const vec*, const perm*);
    vec* (*solve_lt)(Info*, vec*, const vec*, const perm*);
    void (*free)(Info*);
};

// With the delayed rows left uneliminated at the end, S must equal A22 - A21 inv(A11) A12. The
// test compares this with the matrix in the record's own order, column by column, and then takes
// the triangular solves apart.
template <class Info>
void expect_exact_split(const RecordFunctions<Info>& f, bool complex = false) {
    const Table table = indefinite(39, 4, complex);
    // The record starts as zeros, since the factorization gets it without any other preparation.
    Info* info = static_cast<Info*>(calloc(1, sizeof(Info)));
    output_of([&] { f.factorize(info, symmetric(table, complex)); });
    const size_t delayed = info->schur_size, leading = 39 - delayed;
    // If either part were empty, the comparisons below would hold without testing anything.
    EXPECT_TRUE(delayed > 0 && leading > 0) << delayed;
    smat *v, *s;
    EXPECT_EQ(f.split(info, leading, &v, &s), info);
    const Table coupling = dense(Own(v)), schur = dense(Own(s)), a = with_order(table, info->perm);
    const Table a21 = tabulate(delayed, leading, [&](size_t i, size_t j) { return a[leading + i][j]; });

    for (size_t j = 0; j < delayed; ++j) {
        // Row j of A21 serves as column j of A12. That holds for complex entries too, as the
        // matrices are symmetric and nothing is conjugated.
        const Own column = vector_of(a21[j], complex), y = vec_new_zero(leading, complex);
        const Values solved = values(Own(f.solve(info, nullptr, column, nullptr)));
        EXPECT_LT(distance(combined(1, schur[j], 1, times(a21, solved)),
                           Values(a[leading + j].begin() + leading, a[leading + j].end())),
                  1e-10);
        // inv(A11) A12 = inv(L') V, and A21 inv(A11) A12 = V' inv(L) A12
        f.solve_lt(info, y, vector_of(transposed(coupling)[j], complex), nullptr);
        EXPECT_LT(distance(values(y), solved), 1e-10);
        f.solve_l(info, y, column, nullptr);
        EXPECT_LT(distance(times(transposed(coupling), values(y)), times(a21, solved)), 1e-10);
    }
    f.free(info);
}

TEST(FactorRecords, SplitIntoTheExactSchurComplement) {
    // Strategies 0 to 5 are tried on real matrices; round 6 wraps back to strategy 0 and makes the
    // matrix complex.
    for (int strategy = 0; strategy < 7; ++strategy) {
        SCOPED_TRACE(strategy);
        const auto factorize = [&](ildlt_stpiv_info* info, smat* a) {
            precon_ildlt_stpiv_factorize(info, 1, 1, 2, 1, 0, 0, 0, 1e-8, 0.5, 3, nullptr, strategy % 6, 1, a);
        };
        expect_exact_split<ildlt_stpiv_info>(
            {factorize, precon_ildlt_stpiv_fc_split, ildlt_stpiv_fw_bw_solve_ldlt, ildlt_stpiv_fw_solve_l,
             ildlt_stpiv_bw_solve_lt, precon_ildlt_stpiv_fact_free},
            strategy == 6);
    }
    const auto colpiv = [](ildlt_info* info, smat* a) {
        precon_ildlt_colpiv_factorize(info, 0, 1, 2, 2, 0, nullptr, 1, a, 0, 0, 1, 0.5, 1.5);
    };
    expect_exact_split<ildlt_info>({colpiv, precon_ildlt_colpiv_fc_split, ildlt_colpiv_fw_bw_solve_ldlt,
                                    ildlt_colpiv_fw_solve_l, ildlt_colpiv_bw_solve_lt, precon_ildlt_colpiv_fact_free});
    const auto wspiv = [](ildlt_info* info, smat* a) {
        precon_ildlt_wspiv_factorize(info, 0, 1, 2, 1, 0, nullptr, 1, a, 0, 0, 1, 0.5, -1);
    };
    expect_exact_split<ildlt_info>({wspiv, precon_ildlt_wspiv_fc_split, ildlt_wspiv_fw_bw_solve_ldlt,
                                    ildlt_wspiv_fw_solve_l, ildlt_wspiv_bw_solve_lt, precon_ildlt_wspiv_fact_free});
}

}  // namespace
}  // namespace zeph_test
