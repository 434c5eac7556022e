// Copies of an analysis, and of a triangle into the other.
#include "caller.hpp"

namespace {

using namespace harness;

void copy_analysis(Solver& source, Solver& target) {
    // The copy is made with the source's room for factors, so the target takes over the same
    // number first.
    target.max_fac_store = source.max_fac_store;
    EXPECT_EQ(
        veldris_copy_symbolic_factor_single(source.handle, target.handle, source.integers, target.integers,
                                            source.doubles, target.doubles, &source.problem.n, &source.max_fac_store),
        0);
}

// The solution from the copy is compared for equality and not within a tolerance, although the
// target factorizes as matrix 2 and with three threads.
TEST(CopyOfAnAnalysis, GivesTheBitsOfItsSourceAndOutlivesIt) {
    const std::pair<int, Settings> cases[] = {{2, {{THREADS, 1}}},
                                              {-2, {{SCALING, 1}, {MATCHING, 2}, {PIVOTING, 1}}},
                                              {6, {{PARALLEL_FACTORIZATION, 0}, {MATCHING, 1}}},
                                              {11, {}},
                                              {-2, {{SCHUR_SIZE, 4}}}};
    for (const auto& [type, entries] : cases) {
        SCOPED_TRACE(type);
        Solver source(grid(type, 9, 8), 4), target(source.problem);
        source.set(entries);
        source.max_fac_store = 2;
        source.dparam(64) = 7;
        const Vector expected = source.solve(13).x;
        copy_analysis(source, target);
        EXPECT_THAT(target.integers, testing::ElementsAreArray(source.integers));
        EXPECT_EQ(target.dparam(64), 7);
        EXPECT_EQ(target.handle[0], source.handle[0]);
        // The handles own separate records: the pointers differ while the 3760 bytes behind them
        // agree. Factors are not copied, so the target has to factorize in phase 23 below.
        EXPECT_NE(target.handle[1], source.handle[1]);
        EXPECT_EQ(std::memcmp(target.handle[1], source.handle[1], 3760), 0);
        EXPECT_EQ(factor_record(target.handle, 1), no_factor);

        // Phase 12 on a smaller matrix replaces what the source held, so a target that still
        // pointed into the source's arrays would be found out by the solve that follows.
        source.problem = grid(2, 3, 3);
        ASSERT_EQ(source.call(12), 0);
        target.matrix_number = 2;
        target.iparam(THREADS) = 3;
        EXPECT_EQ(target.solve(23).x, expected);
        veldris_delete_symbolic_factor_single(target.handle, target.integers);
        EXPECT_TRUE(is_empty(target.handle));
    }
}

TEST(CopyOfAnAnalysis, OfNoneIsNoneAndOntoItselfIsNothing) {
    Solver source(grid(2, 3, 3)), target(source.problem);
    // The handle starts full of non-null pointers that are no analysis. Copying from a source
    // without one has to clear them, or phase 22 would take them for a record instead of returning
    // -7.
    std::ranges::fill(target.handle, &source);
    copy_analysis(source, target);
    EXPECT_EQ(target.call(22), -7);

    ASSERT_EQ(source.call(11), 0);
    copy_analysis(source, source);
    Solver other(source.problem);
    // The parameter arrays and the number of rows may be null, since the handle alone carries what
    // phase 23 needs.
    veldris_copy_symbolic_factor_single(source.handle, other.handle, nullptr, nullptr, nullptr, nullptr, nullptr,
                                        &source.max_fac_store);
    EXPECT_TRUE(solves(other, 23));
    const int count = 1;
    veldris_copy_symbolic_factor(source.handle, nullptr, nullptr, nullptr, nullptr, &count);
    EXPECT_TRUE(solves(source, 23));
}

Output expand(Problem& p) {
    // An upper triangle with its full diagonal grows to twice its entries less the n diagonal
    // ones, which have no mirror image: 5 entries in 3 rows become 7. The routine works in place,
    // so the arrays must have that room beforehand.
    const int room = 2 * p.entries() - p.n;
    p.ja.resize(room);
    p.a.resize(room * p.width());
    return output_of([&] { symcsr_to_fullcsr_(&p.n, p.ia.data(), p.ja.data(), p.a.data(), &p.type); });
}

TEST(UpperToFull, MirrorsInPlaceWithoutConjugating) {
    for (Problem p : {grid(-2, 5, 4), grid(6, 5, 4), from_rows(-2, {{1, 0}, {0, 2}})}) {
        // The expected matrix is built before the call, because expand overwrites p. Symmetric
        // types become the general type of the same arithmetic, 6 to 13 and -2 to 11.
        const Problem full = from_entries(p.type == 6 ? 13 : 11, p.n, entries_of(p));
        expand(p);
        EXPECT_EQ(p.ia, full.ia);
        EXPECT_EQ(p.ja, full.ja);
        EXPECT_EQ(p.a, full.a);
    }
}

TEST(UpperToFull, LeavesOtherTypesAndFaultyPatternsAlone) {
    Problem definite = grid(2, 3, 3), faulty = grid(-2, 3, 3);
    const std::vector<int> starts = definite.ia;
    // Entry 6 is the diagonal one of row 3, which now begins with column 4. The row starts must
    // come back unchanged.
    faulty.ja[6] = 4;
    EXPECT_EQ(expand(definite).out, "Trying to free NULL matrix.\n");
    EXPECT_EQ(expand(faulty).err, "Missing diagonal element; first error in row 3\n");
    EXPECT_EQ(definite.ia, starts);
    EXPECT_EQ(faulty.ia, starts);
}

}  // namespace
