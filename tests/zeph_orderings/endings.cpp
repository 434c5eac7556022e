// What ends the process, and how.
#include <unistd.h>

#include <csignal>

#include "matrices.hpp"
#include "support/failing_allocation.hpp"

namespace zeph_test {
namespace {

using testing::ExitedWithCode;

// A death test reads standard error only.
void run_without_memory(const std::function<void()>& call) {
    // Descriptor 1 becomes a copy of descriptor 2, so a message printed to standard output also
    // lands where EXPECT_EXIT looks for it. This happens in the child process of the death test,
    // so the output of the parent is not redirected.
    dup2(STDERR_FILENO, STDOUT_FILENO);
    // Set last, after the matrix, permutation and vectors exist. The child alone sees the new
    // value, so the parent can go on allocating and the next call starts from the same state.
    allocations_before_failure = 0;
    call();
}

TEST(Ending, ALackOfMemoryHasStatusSeven) {
    const Own a = matrix({{0, 1}, {1, 0}}, SMAT_SYMMETRIC);
    const Own p = perm_of({0, 1});
    const Own r = vec_new(2), c = vec_new(2);
    const std::function<void()> calls[] = {
        [&] { smat_reordering_metis(a, p); },
        [&] { smat_reordering_amd(a, p); },
        [&] { smat_reordering_rcm(a, p); },
        [&] { smat_unsym_reordering_mps(a, p, c, r); },
        [&] { smat_symmatch_mps(a, p, bits_of("00"), r); },
        [&] { condense_metis_perm(a, bits_of("00"), p); },
        [&] { gen_symbolic_fact(a); },
    };
    // Every call gets its own child process, so a and p are in the same state for each of them,
    // whatever an earlier call did before it ended.
    for (const auto& call : calls)
        EXPECT_EXIT(run_without_memory(call), ExitedWithCode(7), "ERROR during memory allocation!");
}

TEST(Ending, MissingMethodsSaySo) {
    const Own p = perm_of({1, 0});
    // Both calls return to their caller after the message, so one log can hold the two lines. They
    // accept a null matrix, as do the three methods below, which end the process instead.
    EXPECT_EQ(log_of([&] {
                  smat_reordering_mc13(nullptr, p);
                  smat_unsym_reordering_mc64(nullptr, p, nullptr, nullptr);
              }),
              "ERROR: MC13 reordering not available!\nERROR: MC64 reordering not available!\n");
    // The status is 1 here, as opposed to 7 for a lack of memory and the abort signal for a broken
    // contract.
    EXPECT_EXIT(smat_reordering_metis_partinf(nullptr, p), ExitedWithCode(1), "");
    EXPECT_EXIT(smat_reordering_metis_partinf2(nullptr, p), ExitedWithCode(1), "");
    EXPECT_EXIT(smat_reordering_indset_decreasing(nullptr, p), ExitedWithCode(1), "");
}

TEST(Ending, ABrokenContractNamesItsCondition) {
    const Own a = matrix({{0, 1}, {1, 0}}, SMAT_SYMMETRIC), wide = matrix({{1, 2, 3}, {4, 5, 6}});
    // Row 1 names column 2, while a matrix of order 2 has the columns 0 and 1.
    const Own outside = from_arrays(2, {0, 1, 2}, {0, 2});
    // The entries of twice name 1 two times and 0 not at all, so it has a fitting length but is no
    // permutation.
    const Own two = perm_of({0, 1}), three = perm_of({0, 1, 2}), twice = perm_of({1, 1});
    const Own v = vec_new(3);
    // The sizes add up to 3, one more than the order of a, which is what the block coupling case
    // needs.
    const uint32_t repeated[] = {1, 1}, sizes[] = {1, 2};
    uint32_t* counts;
    // Arrays for the entries that count from 1. In from_zero the first column is 0, below the
    // lowest legal index, and in falling the second row would start at 4 and end at 3.
    const int32_t n = 2, starts[] = {1, 3, 4}, from_zero[] = {0, 1, 1}, falling[] = {1, 4, 3}, columns[] = {1, 2, 2};
    double values[] = {1, 2, 3}, out[3], scale[2];
    int32_t ia[3], ja[3], p[2], blocks[2];
    const Written cases[] = {
        {[&] { smat_reordering_metis(a, nullptr); }, "perm != NULL"},
        {[&] { smat_reordering_amd(a, three); }, "perm->n == A->m"},
        {[&] { smat_reordering_rcm(wide, two); }, "A->m == A->n"},
        {[&] { smat_reordering_metis(outside, two); }, "out of range"},
        {[&] { smat_reordering_metis_ddist(a, two, three); }, "(ddist->n & 1) == 0"},
        {[&] { smat_unsym_reordering_mps(wide, three, v, v); }, "mat->m == mat->n"},
        {[&] { smat_maxmatching(a, two, v, v, 0); }, "! G->sym"},
        {[&] { smat_equilibrate_ts(a, nullptr); }, "A->ja[j] == i"},
        {[&] { smat_reordering_matching_sym2(a, two, two, nullptr); }, "sym_perm_1x1_pivots != NULL"},
        {[&] { compress_2x2_blocks(a, bits_of("10"), two); }, "i < A_struct->m - 1"},
        {[&] { expand_cond_perm(bits_of("11"), two, twice); }, "perm_is_consistent (expanded_perm)"},
        {[&] { build_diag22_reordering(twice, bits_of("01"), two, bits_of("00")); }, "cnt == sm->n"},
        {[&] { smat_reordering_equations(a, two, 0); }, "neq > 0"},
        {[&] { smat_reordering_equations_expl(a, two, 2, repeated); }, "perm_is_consistent (order)"},
        {[&] { smat_reordering_block_coupling(a, 2, sizes, &counts, two, 0); }, "out_ind == A->n"},
        {[&] { smat_symbolic_fact(a, twice); }, "perm_is_consistent (perm)"},
        {[&] { smat_reordering_scaling_(&n, starts, from_zero, values, p, scale); }, "out of range"},
        {[&] { smat_reordering_scaling_(&n, falling, columns, values, p, scale); }, "out of range"},
        {[&] { smat_reordering_veldris_wsmp_(&n, starts, from_zero, values, ia, ja, out, p, scale, blocks, 0); },
         "out of range"},
    };
    // The abort ends the child, so the loop reaches the remaining cases. A substring is enough,
    // because the message around the condition may differ between platforms.
    for (const Written& c : cases) EXPECT_EXIT(c.call(), testing::KilledBySignal(SIGABRT), HasSubstr(c.text));
}

}  // namespace
}  // namespace zeph_test
