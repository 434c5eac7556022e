// MILDLT: its levels, its results, and what it keeps from one phase to the next.
#include "fixtures.hpp"

namespace zeph_test {
namespace {

using namespace harness;

// The last name indexes dpar and the others ipar; stored is 8 here, not 7 as for the single-level
// kinds.
enum { preordering = 4, most_levels = 5, stored = 8, positive = 10, negative = 11, log_determinant = 32 };

// As the iterative route makes it, but for small levels.
Own<precon> usual(int compensation = 0, const vec* target = nullptr) {
    // The target is passed on as a pointer, so it has to outlive the kind. Compensation 1 without
    // a target makes set_up fail.
    return precon_mildlt_create_param(1, 3, 10, 20, 1, compensation, target, 3, 2, 1, 0, nullptr, nullptr, 500, 10,
                                      0.01, 0.005, 1e-8, 0.616);
}

// The three zeros after kappa switch dropping off. A low kappa delays more rows and so makes more
// levels, but 0 lifts the bound, and then one level does it all.
Own<precon> exact(int order, double kappa = 5, int levels = 10) {
    return precon_mildlt_create_param(1, order, levels, 20, 1, 0, nullptr, 3, 2, 1, 0, nullptr, nullptr, kappa, 0, 0, 0,
                                      1e-8, 0.616);
}

// The reported memory is 1808 bytes plus 56 for a level. If either size changes, the level counts
// in these tests go wrong, though the kind may be fine.
int levels_of(const precon* p) { return (precon_mildlt_get_mem(p) - 1808) / 56; }

TEST(Multilevel, IsExactAndCountsEigenvaluesInEveryPreordering) {
    const ZephSystem real(shifted_laplacian(30, 30, 1, 0.5));
    const Own complex = symmetric(indefinite(150, 1, true), true);
    for (int order = 0; order < 5; ++order) {
        SCOPED_TRACE(zeph_preorder_style_names[order]);
        const Own p = exact(order);
        ASSERT_EQ(set_up(p, real.a()), 1);
        EXPECT_GT(levels_of(p), 2);
        EXPECT_LT(error_of(p, real.a()), 1e-9);
        // Reordering rows and columns alike changes neither the signs of the eigenvalues nor the
        // determinant, so the same numbers hold for all five preorderings.
        EXPECT_EQ(p->ipar[negative], 32);
        EXPECT_EQ(p->ipar[positive], 900 - 32);
        EXPECT_NEAR(p->dpar[log_determinant], 865.711543, 1e-6);

        // The same object moves from 900 real unknowns to 150 complex ones, so nothing of the
        // first size may linger.
        ASSERT_EQ(set_up(p, complex), 1);
        EXPECT_GT(levels_of(p), 1);
        EXPECT_LT(error_of(p, complex), 1e-9);
        const Values b = random_values(150, 1, true);
        EXPECT_EQ(values(Own(mildlt_solve_rec(0, nullptr, p, vector_of(b, true)))), applied(p, b, true));
    }
}

TEST(Multilevel, TakesTheExpectedStepsAndEntries) {
    const ZephSystem s(shifted_laplacian(80, 80)), d(renumbered(coupled_pairs(40, 40)));
    const Own p = usual();
    ASSERT_EQ(set_up(p, s.a()), 1);
    EXPECT_LE(s.solve("SQMR", p).steps, 70);
    EXPECT_LT(s.residual(), 2e-8);
    // The margin is a quarter of the expected count, so it catches gross changes in fill, not
    // small ones.
    EXPECT_NEAR(p->ipar[stored], 90000, 22500);
    ASSERT_EQ(set_up(p, d.a()), 1);
    EXPECT_LE(d.solve("SQMR", p).steps, 11);
    EXPECT_NEAR(p->ipar[stored], 65000, 16250);
}

TEST(Multilevel, EndsItsLevelsInEveryWay) {
    const ZephSystem shifted(shifted_laplacian(30, 30, 1, 0.5)), definite(laplacian(8, 8)), large(laplacian(24, 24));
    // All 30 entries are too weak to be pivots on the first level, so the second gets the whole
    // matrix. Seven are negative, and the logarithm is taken of absolute values, 30 times
    // log(1e-3).
    const Own weak = symmetric(tabulate(30, 30, [](size_t i, size_t j) { return i != j ? 0 : i < 7 ? -1e-3 : 1e-3; }));
    const Own empty = smat_new(0, 0, SMAT_SYMMETRIC);
    const struct {
        const char* how;
        Own<precon> p;
        smat* a;
        int levels, negative;
    } rows[] = {{"by name: the direct solver alone", named("MILDLT"), shifted.a(), 1, 32},
                {"by name, with levels", named("MILDLT", {{most_levels, 5}}, {{0, 0}, {2, 0}}), definite.a(), 1, 0},
                {"at the limit", exact(3, 5, 2), shifted.a(), 2, 32},
                {"at 32", exact(0, 1, 100), large.a(), 32, 0},
                {"nothing is delayed", exact(1, 0), definite.a(), 1, 0},
                {"everything is delayed", exact(0), weak, 2, 7},
                {"no rows", exact(3), empty, 0, 0}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.how);
        ASSERT_EQ(set_up(row.p, row.a), 1);
        EXPECT_EQ(levels_of(row.p), row.levels);
        EXPECT_EQ(row.p->ipar[negative], row.negative);
        EXPECT_LT(error_of(row.p, row.a), 1e-8);
    }
    EXPECT_NEAR(rows[0].p->dpar[log_determinant], 865.711543, 1e-6);
    EXPECT_NEAR(rows[5].p->dpar[log_determinant], 30 * std::log(1e-3), 1e-9);
}

TEST(Multilevel, CompensatesOnEveryLevel) {
    const ZephSystem system(shifted_laplacian(20, 20, 1, 0.5));
    const Values t = combined(1, random_values(400, 2), 2, Values(400, 1));
    const Own target = vector_of(t);
    const Own p = usual(1, target);
    p->dpar[0] = 0;  // what a level drops from its Schur complement is not made up for
    p->dpar[2] = 1;
    p->dpar[3] = 3;
    ASSERT_EQ(set_up(p, system.a()), 1);
    EXPECT_GT(levels_of(p), 2);
    EXPECT_LT(error_on(p, system.a(), t), 1e-8);
    // Shows that something was dropped; an exact factor would meet the target anyway.
    EXPECT_GT(error_of(p, system.a()), 1e-2);
}

// Phase 11 analyses, 22 factorizes, 23 factorizes and solves, and 12 does the first two at once.
// Split or not, the results must agree to the last bit.
TEST(Multilevel, PhasesGiveTheSameBitsAndScaleAfresh) {
    const ZephSystem system(shifted_laplacian(30, 30, 1, 0.5)), other(laplacian(12, 12));
    const Values b = random_values(900);
    const auto run = [](const Own<precon>& p, int phase, smat* a) {
        p->phase = phase;
        return log_of([&] { EXPECT_EQ(set_up(p, a), 1); });
    };
    for (int order : {1, 3}) {
        const Own once = usual(), phased = usual();
        once->ipar[preordering] = phased->ipar[preordering] = order;
        run(once, 12, system.a());
        EXPECT_THAT(run(phased, 11, system.a()), AllOf(HasSubstr("without incomplete"), Not(HasSubstr("STPIV"))));
        EXPECT_EQ(phased->ipar[stored], 0);
        for (int phase : {22, 23}) {
            run(phased, phase, system.a());
            EXPECT_EQ(applied(phased, b), applied(once, b));
            // Freeing with a factorization phase drops the direct solver's part but keeps the
            // analysis, as the next round factorizes without another phase 11.
            precon_free(phased, phase);
            EXPECT_FALSE(phased->direct);
        }

        const Own small = smat_copy(system.a());
        // A power of two changes no mantissa. With scaling left over from the analysis, the small
        // entries would fall below the thresholds and the count would drop.
        smat_scale_scalar(small, 1. / 1024);
        run(phased, 22, small);
        EXPECT_NEAR(phased->ipar[stored], once->ipar[stored], 0.05 * once->ipar[stored]);
        // This matrix has 144 rows instead of 900 and comes without a phase 11 of its own.
        run(phased, 22, other.a());
        EXPECT_LE(other.solve("SQMR", phased).steps, 10);
    }

    const Own direct = named("MILDLT");
    run(direct, 11, system.a());
    EXPECT_THAT(run(direct, 22, system.a()), Not(HasSubstr("Analyse with")));
    EXPECT_LT(error_of(direct, system.a()), 1e-10);
    run(direct, 23, other.a());
    EXPECT_LT(error_of(direct, other.a()), 1e-10);
}

TEST(Multilevel, RefusesAndCanBeSetUpAgain) {
    const ZephSystem system(laplacian(8, 8)), general(in_general_storage(laplacian(8, 8)));
    const Own broken = smat_copy(system.a());
    broken->a[5] = NAN;
    const Own diagonal = symmetric({{1, 0}, {0, HUGE_VAL}});
    for (const Own<precon>& p : {usual(), named("MILDLT")}) {
        for (smat* a : {general.a(), broken.get(), diagonal.get()}) {
            // A good setup goes before each refusal, so that the 0 below shows that the old count
            // was cleared.
            EXPECT_EQ(set_up(p, system.a()), 1);
            EXPECT_EQ(set_up(p, a), 0);
            EXPECT_EQ(p->ipar[stored], 0);
        }
    }
    EXPECT_EQ(set_up(usual(1), system.a()), 0);
}

TEST(Multilevel, TakesRoundingErrorsInTheZeroBlockOfASaddlePointForZeros) {
    const Own a = symmetric(tabulate(40, 40, [](size_t i, size_t j) -> Complex {
        // Rows 30 to 39 are constraints, each tied to two of the first 30 unknowns: row 39 to 27
        // and 28. Their diagonal of -1e-17 is noise, and dividing by it would ruin the solution.
        if (i > j) std::swap(i, j);
        if (j < 30) return i == j ? 4 : i + 1 == j ? -1 : 0;
        return i == j ? -1e-17 : i == 3 * (j - 30) ? 1 : i == 3 * (j - 30) + 1 ? -0.7 : 0;
    }));
    for (int order = 0; order < 5; ++order) {
        const Own p = exact(order);
        ASSERT_EQ(set_up(p, a), 1);
        EXPECT_LT(error_of(p, a), 1e-13) << zeph_preorder_style_names[order];
    }
}

TEST(Multilevel, TakesAMissingDiagonalEntryForAStoredZero) {
    const Own missing = named("MILDLT"), given = named("MILDLT");
    // One matrix stores its zero on the diagonal and the other has no entry there; both must lead
    // to identical results.
    ASSERT_EQ(set_up(given, symmetric({{2, 0}, {0, zero}})), 1);
    ASSERT_EQ(set_up(missing, symmetric({{2, 0}, {0, 0}})), 1);
    EXPECT_EQ(applied(missing, {1, 1}), applied(given, {1, 1}));
}

TEST(MultilevelDeathTest, UnavailableSettingsEndTheProcess) {
    const ZephSystem system(laplacian(8, 8));
    // Preorderings run from 0 to 4, so 5 is the first unknown one. Compensation 2 works in
    // ILDLT_CP but not here.
    EXPECT_EXIT(precon_setup(exact(5), system.a()), ExitedWithCode(1), "");
    EXPECT_EXIT(precon_setup(usual(2), system.a()), ExitedWithCode(1), "");
}

}  // namespace
}  // namespace zeph_test
