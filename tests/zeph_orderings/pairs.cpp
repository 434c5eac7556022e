// Orders that keep pivots of order 2 together, and the entries for arrays that count from 1.
#include <sys/mman.h>

#include "matrices.hpp"

namespace zeph_test {
namespace {

TEST(Pairs, ASaddlePointGetsItsLargeEntriesBesideTheDiagonal) {
    // The renumbering scatters the rows, so that partners do not start out side by side.
    const Own a = renumbered(as_smat(harness::saddle_point(20, 20, 1, 150)));
    for (auto order : {smat_reordering_metis, smat_reordering_amd, smat_reordering_rcm}) {
        const Own p = perm_new(a->m);
        const Own scale = vec_new(a->m);
        const Own singles = bitvec_new(a->m);
        ASSERT_EQ(smat_symmetrize_combine_2x2_frr(a, p, scale, smat_unsym_reordering_mps, order, singles), 1);
        ASSERT_TRUE(perm_is_consistent(p));
        EXPECT_LT(largest_scaled(a, scale), 1 + 1e-10);
        const Own b = smat_copy(a);
        // Scaling comes before the permutation because the factors are indexed by the old numbers.
        smat_scale(b, scale, scale);
        smat_permute(b, p);
        // Each row must have an entry of modulus 1 on the diagonal or right next to it, which
        // holds if partners are adjacent. Beyond the first and last row the neighbour counts as 0.
        for (uint32_t i = 0; i < b->m; ++i) {
            const double before = i > 0 ? size_at(b, i - 1, i) : 0, after = i + 1 < b->m ? size_at(b, i, i + 1) : 0;
            EXPECT_NEAR(std::max({before, size_at(b, i, i), after}), 1, 1e-10) << i;
        }
    }
}

TEST(Pairs, TheStepsOneByOneGiveTheSameOrder) {
    const Own a = renumbered(as_smat(harness::saddle_point(20, 20, 1, 150)));
    const Own whole = perm_new(a->m), paired = perm_new(a->m), firsts = perm_new(a->m);
    const Own scale = vec_new(a->m);
    const Own singles = bitvec_new(a->m);
    smat_symmetrize_combine_2x2_frr(a, whole, scale, smat_unsym_reordering_mps, smat_reordering_metis, singles);
    // This call does the matching and scaling alone: paired puts partners side by side, and
    // singles marks the pivots of order 1 in that new numbering.
    smat_symmetrize_scaling_frr(a, paired, scale, smat_unsym_reordering_mps, nullptr, singles);

    // compress_2x2_blocks merges adjacent rows, so it needs the matrix in the paired order. It
    // shrinks small in place.
    const Own small = smat_copy_permute(a, paired);
    compress_2x2_blocks(small, singles, firsts);
    // Merging a pair removes one row, so this bound demands at least 150 pairs.
    EXPECT_TRUE(small->m <= a->m - 150 && smat_check_ja(small) && smat_check_structural_symmetry(small));
    const Own of_pivots = perm_new(small->m);
    smat_reordering_metis(small, of_pivots);
    // Taken before expand_cond_perm, which inverts its last argument in place, as the comparison
    // below shows.
    const Integers inverse = graphs::inverse(entries(of_pivots));
    const Own expanded = expand_cond_perm(singles, firsts, of_pivots);
    EXPECT_EQ(entries(of_pivots), inverse);
    EXPECT_EQ(entries(Own(condense_metis_perm(a, singles, paired))), entries(expanded));
    // The pairing and the order of the pivots combine into one permutation, which must equal what
    // the single call returned.
    perm_permute(paired, expanded);
    EXPECT_EQ(entries(paired), entries(whole));
}

TEST(Pairs, CyclesAreCutByTheirRule) {
    const Own a = smat_ident(8);
    const Own p = perm_new(8);
    const Own singles = bitvec_new(8);
    EXPECT_THAT(log_of([&] {
                    smat_reordering_matching_sym2(a, perm_of({1, 2, 0, 3, 6, 7, 5, 4}), p, singles);
                }),
                HasSubstr("Cycle lengths:  (len 1: 1) (len 3: 1) (len 4: 1) \n"));
    // The cycle 0, 1, 2 gives the pair 1, 2 and leaves 0 alone, at the very end. The cycle 4, 6,
    // 5, 7 splits into the pairs 4, 6 and 5, 7. The entries are new places, so old 0 goes to 7.
    EXPECT_THAT(entries(p), ElementsAre(7, 0, 1, 2, 3, 5, 4, 6));
    // The bits follow the new places: 2 holds the old fixed point 3, and 7 holds the leftover 0.
    EXPECT_EQ(text_of(singles), "00100001");

    // The bits given here mark the rows in pairs, 1 with 4 and 3 with 7. The bits returned have
    // the opposite sense and mark the single pivots by their new places.
    build_diag22_reordering(perm_of({0, 4, 2, 7, 1, 5, 6, 3}), bits_of("01011001"), p, singles);
    EXPECT_THAT(entries(p), ElementsAre(0, 1, 3, 4, 2, 6, 7, 5));
    EXPECT_EQ(text_of(singles), "10010011");
}

TEST(Pairs, SmallAndMissingDiagonalsComeLate) {
    const Own a = matrix({{0, 5, 0, 0, 0}, {5, 1e-5, 0, 0, 0}, {0, 0, zero, 0, 0}, {0, 0, 0, 2, 0}, {0, 0, 0, 0, zero}},
                         SMAT_SYMMETRIC);
    const Own p = perm_of({0, 1, 2, 3, 4});
    // The cycles pair 0 with 3 and 1 with 4, and leave 2 by itself.
    const Own cycles = permcycle_new_from(perm_of({3, 4, 2, 0, 1}));
    EXPECT_EQ(log_of([&] { enforce_2x2_blocking_order(a, p, cycles); }),
              "1x1 elements:            1\n2x2 couples:             1\nUntouched 2-c elements:  2\n");
    EXPECT_THAT(entries(p), ElementsAre(3, 0, 1, 2, 4));

    // The call above rewrote p, so it is reset before the next method.
    perm_ident(p);
    EXPECT_THAT(log_of([&] { put_zero_1x1s_to_end(a, p, bits_of("11100")); }), HasSubstr("put to end:  2"));
    // The bits name 0, 1 and 2 as single pivots. Of these, 0 and 2 lack a usable diagonal and go
    // last, while 1 with its 1e-5 stays. Row 4 also has a zero diagonal, but as half of the pair
    // 3, 4 it is not moved to the end.
    EXPECT_THAT(entries(p), ElementsAre(4, 0, 3, 1, 2));
}

TEST(Pairs, PaddingMakesBothRowsAlike) {
    const Own a = matrix({{1, 2, 0, 0}, {2, 3, 0, 0}, {0, 0, 4, 0}, {0, 0, 0, 5}}, SMAT_SYMMETRIC);
    const Own singles = bits_of("0011");
    const Own map = perm_new(a->nnz);
    const Own padded = build_padded_2x2_mat(a, perm_of({2, 0, 3, 1}), singles, map);  // pairs 1 with 3
    // Row 0 is coupled to 1, so it also receives an entry for 3, the partner of 1. The pair itself
    // gets the entry (1, 3). That makes 7 entries out of 5.
    EXPECT_THAT(starts(padded), ElementsAre(0, 3, 5, 6, 7));
    EXPECT_THAT(columns(padded), ElementsAre(0, 1, 3, 1, 3, 2, 3));
    // The map gives the new position of each old entry. Positions 2 and 4 are missing, since they
    // belong to the padding.
    EXPECT_THAT(entries(map), ElementsAre(0, 1, 3, 5, 6));
    // The bits are an output too: all of them are set afterwards, so a caller who still needs the
    // pairs must keep a copy.
    EXPECT_EQ(text_of(singles), "1111");
}

// A copy that faults when it is written to.
class ReadOnly {
public:
    // The length is kept because munmap needs it again in the destructor.
    explicit ReadOnly(const Integers& given) : bytes_(given.size() * sizeof(int32_t)) {
        // Protection works on whole pages, so the copy gets a mapping of its own. It starts
        // writable for the copy and loses that right afterwards.
        memory_ = mmap(nullptr, bytes_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        std::ranges::copy(given, static_cast<int32_t*>(memory_));
        mprotect(memory_, bytes_, PROT_READ);
    }
    ~ReadOnly() { munmap(memory_, bytes_); }
    // Lets an object stand directly for an index argument in the calls below.
    operator const int32_t*() const { return static_cast<int32_t*>(memory_); }

private:
    size_t bytes_;
    void* memory_;
};

TEST(ArrayEntries, ReadTheirIndicesOnly) {
    const int32_t n = 3;
    // Counting from 1, the rows hold (1, 1) and (1, 3), then (2, 2), then (3, 3), with the values
    // 0, 4, 9 and 0.
    const Integers given_ia = {1, 3, 4, 5}, given_ja = {1, 3, 2, 3};
    const ReadOnly ia(given_ia), ja(given_ja);
    std::vector<double> a = {0, 4, 9, 0}, a_out(4), scale(3);
    Integers ia_out(4), ja_out(4), p(3), blocks(3);
    const auto run_wsmp = [&](int skip) {
        return smat_reordering_veldris_wsmp_(&n, ia, ja, a.data(), ia_out.data(), ja_out.data(), a_out.data(), p.data(),
                                             scale.data(), blocks.data(), skip);
    };

    EXPECT_EQ(run_wsmp(0), 1);
    // Rows 1 and 3 have zero diagonals and are joined by the 4, so they form a pair and must be
    // adjacent.
    EXPECT_EQ(p[2], p[0] + 1);
    EXPECT_THAT(blocks, ElementsAre(0, 0, 1));
    // After scaling, the 4 and the 9 are both 1 and the two zeros remain, hence a sum of 2.
    EXPECT_NEAR(std::accumulate(a_out.begin(), a_out.end(), 0.0), 2, 1e-14);
    // With skip set, the method applies the permutation and factors it is given. p counts from 0
    // although the index arrays count from 1.
    p = {1, 0, 2};
    scale = {1, 2, 3};
    run_wsmp(1);
    EXPECT_THAT(ia_out, ElementsAre(1, 2, 4, 5));
    EXPECT_THAT(ja_out, ElementsAre(1, 2, 3, 3));
    // The 9 moves to the front as 9 * 2 * 2 = 36, and the 4 becomes 4 * 1 * 3 = 12.
    EXPECT_THAT(a_out, ElementsAre(36, 0, 12, 0));

    EXPECT_THAT(output_of([&] {
                    smat_reordering_match_rcm_(&n, ia, ja, a.data(), ia_out.data(), ja_out.data(), a_out.data(),
                                               p.data(), scale.data(), blocks.data());
                }).out,
                testing::EndsWith("Scaling reordering ... 0.000000e+00\nSet scaling to one e\n"));
    // The p and scale left from the run before have no influence: p is overwritten with the
    // identity and the matrix comes out as it went in.
    EXPECT_TRUE(p == graphs::identity(3) && ia_out == given_ia && ja_out == given_ja && a_out == a);

    smat_reordering_scaling_(&n, ia, ja, a.data(), p.data(), scale.data());
    EXPECT_THAT(p, ElementsAre(0, 2, 1));
    // The values are scaled in place but stay in the given order; just p tells where the rows go.
    // The next call therefore works on the scaled values.
    EXPECT_THAT(Values(a.begin(), a.end()), Near({0, 1, 1, 0}));
    smat_reordering_spikercm_(&n, ia, ja, a.data(), p.data());
    EXPECT_THAT(p, ElementsAre(1, 2, 0));
}

}  // namespace
}  // namespace zeph_test
