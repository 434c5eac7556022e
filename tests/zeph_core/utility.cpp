// The direct solver's utility types. They run on the code that the other tests cover: here is what they do otherwise.
#include "veldris/utility.h"

#include <sys/resource.h>

#include "samples.hpp"

namespace zeph_test {
namespace {

using Matrix = std::unique_ptr<ZEPHVELD_smat, decltype([](ZEPHVELD_smat* a) { ZEPHVELD_smat_free(a); })>;

// The same arrays in the other record, which they reach counting from 1.
Matrix utility(Own<smat> a) {
    smat_to_fortran_indexing(a);
    // Hands an array over and leaves null behind, so that a releases just its record when this
    // function ends.
    const auto take = [](uint32_t*& array) { return reinterpret_cast<pint*>(std::exchange(array, nullptr)); };
    return Matrix(ZEPHVELD_smat_new_from_cpx(a->m, a->n, take(a->ia), take(a->ja), std::exchange(a->a, nullptr), a->sym,
                                             a->is_complex, 1));
}

Table table(const Matrix& a) {
    // A second record over the same arrays, read as counting from 0, so a must not be in the other
    // indexing when this is called.
    smat* borrowed = smat_new_from(a->m, a->n, reinterpret_cast<uint32_t*>(a->ia), reinterpret_cast<uint32_t*>(a->ja),
                                   a->a, a->sym + 2 * a->is_complex, 0);
    EXPECT_EQ(borrowed->nnz, a->nnz);
    const Table result = dense(borrowed);
    // Frees the record alone, because the arrays still belong to a.
    std::free(borrowed);
    return result;
}

TEST(Utility, RearrangesLikeTheIterativeLibrary) {
    for_each_sample([](Sample& s) {
        const Matrix a = utility(smat_copy(s.a));
        EXPECT_EQ(table(Matrix(smat_copy_cpx(a.get()))), s.table);
        const Matrix t(ZEPHVELD_smat_copy_trans(a.get()));
        EXPECT_EQ(table(t), transposed(s.table));
        // The in-place form reports success by its return value, and the second operand runs only
        // after it.
        EXPECT_TRUE(ZEPHVELD_smat_trans(t.get()) && table(t) == s.table);
        EXPECT_EQ(table(Matrix(ZEPHVELD_smat_copy_log_to_full(a.get()))), dense(Own(smat_copy_log_to_full(s.a))));
        if (a->m != a->n) return;
        const Own p = perm_of(s.random.shuffle(a->m));
        EXPECT_EQ(table(Matrix(ZEPHVELD_smat_copy_permute(a.get(), p, 1))), dense(Own(smat_copy_permute(s.a, p))));
        // With 0 in place of 1 the pattern is permuted without its values.
        EXPECT_FALSE(Matrix(ZEPHVELD_smat_copy_permute(a.get(), p, 0))->a);

        const Matrix structure(ZEPHVELD_smat_copy_structure(a.get()));
        EXPECT_TRUE(ZEPHVELD_smat_symmetrize_structure(structure.get()));
        // An entry is present if it or its mirror image was.
        EXPECT_EQ(table(structure), tabulate(a->m, a->n, [&](size_t i, size_t j) {
                      return s.table[i][j] != 0.0 || s.table[j][i] != 0.0;
                  }));
    });
}

TEST(Utility, ExpansionRefusesAMissingDiagonal) {
    for (int type : {SMAT_SYMMETRIC, SMAT_COMPLEX_SYMMETRIC}) {
        const auto expand = type == SMAT_SYMMETRIC ? ZEPHVELD_smat_to_full_structure : smat_to_full_structure_cpx;
        // The zero at (1, 1) is not stored, so the diagonal is incomplete.
        const Table entries{{4, 1}, {1, 0}};
        const Matrix a = utility(matrix(entries, type));
        pint map[4];
        // Both calls must fail, and the second works in place, so the flag is read last to see
        // that a is still symmetric.
        EXPECT_FALSE(ZEPHVELD_smat_copy_full_structure(a.get(), 1, map) || expand(a.get(), 1, map) || !a->sym);
        ASSERT_TRUE(ZEPHVELD_smat_insert_zero_diags(a.get()));
        EXPECT_EQ(table(Matrix(ZEPHVELD_smat_copy_full_structure(a.get(), 1, nullptr))), entries);
        EXPECT_TRUE(expand(a.get(), 1, map) && !a->sym && table(a) == entries);
        // The lower 1 comes from the same stored entry as the upper one, and the inserted zero is
        // entry 2.
        EXPECT_THAT(map, ElementsAre(0, 1, 1, 2));
    }
}

TEST(Utility, CompletingTheDiagonalAddsRepeatedEntries) {
    const Matrix a = utility(from_arrays(2, {0, 3, 3}, {1, 0, 1}, {1, 2, 3}));
    ASSERT_TRUE(ZEPHVELD_smat_insert_zero_diags(a.get()));
    // The two entries at (0, 1) merge into 1 + 3 = 4 and (1, 1) is added as a zero, so the count
    // is 3 as before.
    EXPECT_EQ(a->nnz, 3u);
    const double u[] = {2, 1}, v[] = {1, 3}, nothing[] = {0, 0}, doubling[] = {std::log(2), 0};
    ZEPHVELD_smat_scale(a.get(), u, v);
    ZEPHVELD_smat_scale_exp(a.get(), nothing, doubling);
    // Entry (0, 0) is 2 * 2 * 1 = 4, doubled by exp(log 2) to 8. Entry (0, 1) is 4 * 2 * 3 = 24
    // and its column is not doubled.
    EXPECT_THAT(table(a), Near(Table{{8, 24}, {0, 0}}));

    double diagonal[] = {9, 9};
    ZEPHVELD_smat_get_diag(utility(matrix({{0, 1}, {0, 2}})).get(), diagonal);
    // A missing diagonal entry leaves the caller's value alone: 9 stays.
    EXPECT_THAT(diagonal, ElementsAre(9, 2));
}

TEST(Utility, AComplexMatrixFilledByTheCaller) {
    const Matrix a(smat_new_nnz_cpx(1, 50, 1, 0));
    // The constructor gave room for one entry and left the flag at 0. The caller sets the flag
    // itself once there is room for complex values.
    ASSERT_TRUE(!a->is_complex && smat_realloc_cpx(a.get(), 50));
    a->is_complex = 1;
    a->ia[1] = 50;
    for (int k = 0; k < 50; ++k) {
        // The columns run backwards, and each value carries its column as imaginary part, so a
        // sort that leaves values behind would be seen.
        a->ja[k] = 49 - k;
        set_value(a->a, k, true, Complex(1, 49 - k));
    }
    ZEPHVELD_smat_col_index* index = ZEPHVELD_smat_col_index_new(a.get());
    // Column 0 was written last, at position 49. The index describes this order, so it is used and
    // freed before the row is sorted.
    EXPECT_TRUE(index->col_start[50] == 50 && index->csr_pos[0] == 49);
    ZEPHVELD_smat_col_index_free(index);
    ZEPHVELD_sort_row_qs(a.get(), 0, 1);
    ZEPHVELD_smat_to_fortran_indexing(a.get());
    EXPECT_TRUE(a->ia[1] == 51 && a->ja[0] == 1);
    ZEPHVELD_smat_to_c_indexing(a.get());
    EXPECT_EQ(table(a), tabulate(1, 50, [](size_t, size_t j) { return Complex(1, j); }));
}

TEST(Utility, ChecksAnswerByTheirResult) {
    const struct {
        Matrix a;
        // The results are for row starts, columns, diagonal, symmetry and the matrix as a whole,
        // which passes only if the other four do. The columns fail if they are unsorted or out of
        // range. General storage passes the symmetry check whatever its values; the last case
        // fails it because symmetric storage holds an entry below the diagonal.
        std::array<int, 5> expected;
    } cases[] = {{utility(matrix({{1, 1}, {1, 1}})), {1, 1, 1, 1, 1}},
                 {utility(matrix({{1, 1}, {0, 0}})), {1, 1, 0, 1, 0}},  // the last row may be empty
                 {utility(matrix({{0, 0}, {0, 1}})), {0, 1, 0, 1, 0}},
                 {utility(from_arrays(2, {0, 2, 3}, {1, 0, 1})), {1, 0, 1, 1, 0}},
                 {utility(from_arrays(2, {0, 2, 3}, {0, 2, 1})), {1, 0, 1, 1, 0}},
                 {utility(from_arrays(2, {0, 1, 3}, {0, 0, 1}, {}, SMAT_SYMMETRIC)), {1, 1, 1, 0, 0}}};
    for (const auto& [a, expected] : cases)
        EXPECT_EQ((std::array{ZEPHVELD_smat_check_ia(a.get()), ZEPHVELD_smat_check_ja(a.get()),
                              ZEPHVELD_smat_check_diagonal(a.get()), ZEPHVELD_smat_check_symmetry(a.get()),
                              ZEPHVELD_smat_is_consistent(a.get())}),
                  expected);
}

TEST(Utility, WritesToStandardOutputAndFiles) {
    const Written cases[] = {
        {[] { ZEPHVELD_smat_free(nullptr); }, "Trying to free NULL matrix."},
        {[] {
             // Both faults are in one permutation: 5 is out of range for three elements, and 1
             // occurs twice.
             EXPECT_FALSE(ZEPHVELD_perm_is_consistent(perm_of({1, 1, 5})));
         },
         "Permutation contains 1 out-of-range elements (first:  2 -> 5)"
         "Permutation contains 1 multiple element pairs (first: 1 -> 1)Permutation is inconsistent!"},
        {[] {
             ZEPHVELD_permcycle_print_hist(Own(ZEPHVELD_permcycle_new_from(perm_of({1, 2, 0}))));
         },
         "Cycle lengths:  (len 3: 1) \n"}};
    for (const Written& c : cases) EXPECT_EQ(output_of(c.call).out, c.text);

    const pint ia[] = {0, 1}, ja[] = {0};
    const double a[] = {-2.5};
    ZEPHVELD_smat_save_iajaa("dump.iajaa", 1, ia, ja, a);
    // The size, the number of entries, the row starts and the columns come first, then the values.
    // The arrays count from 0 but are written counting from 1.
    EXPECT_EQ(file_text("dump.iajaa"), "1\n1\n1\n2\n1\n -2.5000000000000000e+00\n");
    // This variant writes the indices as they are and puts 1 for each value if there are none.
    smat_save_iajaa_zero_index("dump.iajaa", 1, ia, ja, nullptr);
    EXPECT_EQ(file_text("dump.iajaa"), "1\n1\n0\n1\n0\n  1.0000000000000000e+00\n");
    std::remove("dump.iajaa");
    // A file that cannot be opened must not bring the program down.
    ZEPHVELD_smat_save_iajaa("no such folder/dump.iajaa", 1, ia, ja, a);
}

TEST(Utility, PermutesBitsAndValues) {
    const Own p = perm_of({2, 0, 1});
    const Own bits = ZEPHVELD_bitvec_new(3);
    ZEPHVELD_bitvec_set(bits, 0);
    // Element i moves to p[i]: bit 0 goes to place 2, and in the copy on to p[2] = 1.
    EXPECT_TRUE(ZEPHVELD_bitvec_permute(bits, p) && bits->words[0] == 0b100);
    EXPECT_EQ(Own(ZEPHVELD_bitvec_copy_permute(bits, p))->words[0], 0b010u);
    double moved[3];
    ZEPHVELD_vec_copy_permute_dstsrc(moved, std::array{1., 2., 3.}.data(), p);
    EXPECT_THAT(moved, ElementsAre(2, 3, 1));
    EXPECT_THAT(entries(Own(ZEPHVELD_perm_copy_invert(nullptr, p))), ElementsAre(1, 2, 0));

    const Own heap = ZEPHVELD_pq_new_from_array(moved, 3);
    // Raising a priority directly breaks the heap's order until the element is moved up from its
    // current position, which invperm supplies.
    heap->prio[2] = 7;
    EXPECT_EQ(ZEPHVELD_pq_heap_shiftup(heap, heap->invperm->p[2]), 7);
    EXPECT_EQ(ZEPHVELD_pq_remove_max(heap), 2);
    EXPECT_EQ(ZEPHVELD_prioq_insert(heap, 2, 0.5), 0.5);
}

TEST(Utility, PermutationsGoThroughTheirCyclesAndBack) {
    const Own p = ZEPHVELD_perm_new_copy_from(5, std::array{1, 2, 3, 4, 0}.data());
    // The one cycle 0, 1, 2, 3, 4 is split into a single element and two pairs, so that the result
    // swaps 1 with 2 and 3 with 4.
    const Own cycles = ZEPHVELD_permcycle_new_from(p), pairs = ZEPHVELD_permcycle_split_2(cycles);
    EXPECT_EQ(output_of([&] { ZEPHVELD_permcycle_print(pairs); }).out, "(0) (1 2) (3 4) \n");
    const Own q = ZEPHVELD_permcycle_to_new_perm(pairs), inverse = ZEPHVELD_perm_copy(nullptr, p);
    ASSERT_TRUE(ZEPHVELD_perm_invert(inverse) && !ZEPHVELD_perm_equal(inverse, p));
    ZEPHVELD_perm_permute(q, inverse);
    ZEPHVELD_perm_mirror(q);
    EXPECT_EQ(output_of([&] { ZEPHVELD_perm_print(q); }).out, "[2 3 0 1 4 ]\n");
    // The copy is written into q and returned as the same pointer, which q already owns.
    EXPECT_TRUE(ZEPHVELD_perm_equal(ZEPHVELD_perm_copy(q, p), Own(ZEPHVELD_permcycle_to_new_perm(cycles))));
}

TEST(Utility, ALackOfMemoryIsAResult) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "a sanitizer needs the whole address space";
#endif
    const Matrix a = utility(matrix({{1, 2}, {3, 4}}));
    rlimit before, tight;
    getrlimit(RLIMIT_AS, &before);
    // Twelve GiB of address space. A permutation of ~0u four-byte entries alone would take about
    // 16, so the requests below cannot be met.
    tight = {rlim_t(12) << 30, before.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_AS, &tight), 0);
    EXPECT_FALSE(ZEPHVELD_smat_new_nnz(2, 2, ~0u, 0) || ZEPHVELD_perm_new(~0u) || ZEPHVELD_prioq_new(~0u));
    // The failed request must leave the old arrays in place; the last line of the test reads them.
    EXPECT_FALSE(ZEPHVELD_smat_realloc(a.get(), ~0u));
    // The iterative library's factor takes what it can get. Fourteen times this count is 10 in 32 bits.
    const uint32_t entries = 306'783'379;
    // If the product wrapped around, the factor would get room for 10 entries only. It has to fall
    // back to a smaller multiple of the count instead.
    const Own factor = Lmat_new_nnz(2, 2, entries, SMAT_GENERAL);
    // Lifted before the checks, which allocate memory themselves.
    setrlimit(RLIMIT_AS, &before);
    EXPECT_THAT(factor->nnz, testing::AnyOf(entries, 2 * entries));
    EXPECT_EQ(table(a), (Table{{1, 2}, {3, 4}}));
}

}  // namespace
}  // namespace zeph_test
