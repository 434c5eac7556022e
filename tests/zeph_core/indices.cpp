// Permutations, their cycles, bit vectors, heaps and index lists.
#include <map>

#include "support/records.hpp"

namespace zeph_test {
namespace {

TEST(Permutation, InvertedComposedAndMirrored) {
    // An entry p[i] = v puts i at place v of the inverse: p[0] = 2 gives inverse[2] = 0, p[1] = 0
    // gives inverse[0] = 1.
    const Own p = perm_of({2, 0, 1, 3}), inverse = perm_copy_invert(nullptr, p), copy = perm_copy(nullptr, p);
    EXPECT_THAT(entries(inverse), ElementsAre(1, 2, 0, 3));
    perm_invert(copy);
    EXPECT_TRUE(perm_equal(copy, inverse) && !perm_equal(copy, p) && !perm_is_ident(copy));
    // The second permutation is applied to the values of the first, new[i] = q[old[i]]. The old
    // (1, 2, 0, 3) has 0 at place 2, and q[0] = 3, so place 2 becomes 3.
    perm_permute(copy, perm_of({3, 1, 2, 0}));
    EXPECT_THAT(entries(copy), ElementsAre(1, 2, 3, 0));
    // Both arguments are the same object, so the old entries must survive until all are read: (1,
    // 2, 3, 0) has to become (2, 3, 0, 1). Overwriting place by place would read the new 2 at
    // place 0 for the last entry.
    perm_permute(copy, copy);
    perm_mirror(copy);
    EXPECT_THAT(entries(copy), ElementsAre(1, 0, 3, 2));
    perm_ident(copy);
    EXPECT_TRUE(perm_is_ident(copy) && perm_is_consistent(p) && perm_is_consistent(perm_of({})));
}

TEST(Permutation, AsAnArrayOfLabels) {
    const Own labels = perm_of({1, 0, 1, 0});
    int32_t *first, low, high;
    // The labels are replaced by the indices sorted by label, ties in rising order: label 0 stands
    // at 1 and 3, label 1 at 0 and 2. The array first holds one start per label plus the end, so
    // the unused label 2 spans 4 to 4.
    build_permutation(3, labels, &first);
    EXPECT_THAT(entries(labels), ElementsAre(1, 3, 0, 2));
    EXPECT_THAT(entries(Own(perm_new_from(4, first))), ElementsAre(0, 2, 4, 4));
    // Each pair of entries must be one whole block in order: (2, 3) is block 1 and (0, 1) is block
    // 0, hence (1, 0).
    EXPECT_THAT(entries(Own(perm_copy_condense(perm_of({2, 3, 0, 1}), 2))), ElementsAre(1, 0));
    perm_range(perm_of({4, -1, 9}), &low, &high);
    EXPECT_TRUE(low == -1 && high == 9);
    // With no entries, low stays above high, so a caller can tell the empty range by low > high.
    perm_range(perm_of({}), &low, &high);
    EXPECT_TRUE(low == INT32_MAX && high == INT32_MIN);

    // Both 5 and -1 count as out of range for four entries, and the repeated 1 makes one pair.
    // Each message names the first offending place and its value.
    EXPECT_EQ(log_of([] {
                  EXPECT_FALSE(perm_is_consistent(perm_of({1, 1, 5, -1})));
              }),
              "ERROR: Permutation contains 2 out-of-range elements (first:  2 -> 5)\n"
              "ERROR: Permutation contains 1 multiple element pairs (first: 1 -> 1)\n"
              "ERROR: Permutation is inconsistent!\n");
}

TEST(Cycles, FoundAndSplitIntoPairs) {
    const Integers p{1, 2, 3, 4, 0, 5, 8, 9, 7, 6};
    // A cycle of odd length gives up its first element as a cycle of one, and the rest is paired
    // in walking order: (0 1 2 3 4) becomes (0) (1 2) (3 4). An even one splits into pairs only.
    const Own cycles = permcycle_new_from(perm_of(p)), pairs = permcycle_split_2(cycles);
    const Own copy = permcycle_new_copy_from(cycles->n, cycles->ncycles, cycles->elems, cycles->cycle_start);
    EXPECT_EQ(output_of([&] { permcycle_print(copy), permcycle_print(pairs); }).out,
              "(0 1 2 3 4) (5) (6 8 7 9) \n(0) (1 2) (3 4) (5) (6 8) (7 9) \n");
    EXPECT_EQ(entries(Own(permcycle_to_new_perm(cycles))), p);

    const Own partners = perm_new(10);
    const Own single = bitvec_new(10);
    // Elements without a partner are expected to read -1 afterwards, so the array is filled with
    // -1 first. Such elements, here 0 and 5, also appear as bits in single.
    perm_set(partners, -1);
    permcycle_map_2_cycles(pairs, partners, single);
    EXPECT_THAT(entries(partners), ElementsAre(-1, 2, 1, 4, 3, -1, 8, 9, 6, 7));
    EXPECT_EQ(single->words[0], 0b100001u);

    // From 0 the walk reaches 1, which maps to itself and never leads back to 0. Both elements
    // land in the first cycle, so its end is 2.
    EXPECT_EQ(Own(permcycle_new_from(perm_of({1, 1})))->cycle_start[1], 2u);  // no permutation, but the walk ends
}

TEST(Cycles, HistogramOfManyLengths) {
    Integers p;
    std::string expected = "Cycle lengths:  ";
    for (int length = 1; length <= 100; ++length) {
        // One cycle is appended per length. Each place points to the next, and k % length is 0 for
        // the last k, which closes the cycle at first. The initializer reads p.size() once, before
        // the row of push_back calls changes it.
        for (int first = p.size(), k = 1; k <= length; ++k) p.push_back(first + k % length);
        expected += "(len " + std::to_string(length) + ": 1) ";
    }
    EXPECT_EQ(log_of([&] { permcycle_print_hist(Own(permcycle_new_from(perm_of(p)))); }), expected + "\n");
}

TEST(Bits, RangesAcrossWords) {
    // Every pair satisfies from <= 32 <= to, so bit 32 lies in each range, and the ends fall on
    // and beside word borders.
    for (uint32_t from : {0, 1, 30, 31, 32})
        for (uint32_t to : {32, 33, 63, 64, 99}) {
            const Own added = bitvec_new(100), set = bitvec_new(100);
            bitvec_set(added, 32);
            // Both ends are inclusive, which makes to - from + 1 bits, but the result counts only
            // newly set ones, and bit 32 was set before.
            EXPECT_EQ(bitvec_add_range(added, from, to), to - from);
            bitvec_set_range(set, from, to);
            for (uint32_t i = 0; i < 100; ++i) {
                const bool inside = from <= i && i <= to;
                ASSERT_TRUE(bitvec_is_set(added, i) == inside && bitvec_is_set(set, i) == inside);
            }
            // For to = 99 no zero bit is left, and the answer is the size, 100.
            EXPECT_EQ(bitvec_first_zero(set, from), to + 1);
            // The sloppy form clears every word it touches. With to = 63 the arguments are 31 and
            // 32, yet bits 0 to 63 all go.
            bitvec_unset_range_sloppily(set, 31, to / 32 * 32);
            EXPECT_TRUE(bitvec_is_zero(set));
        }
}

TEST(Bits, WholeWordsAndSpareBits) {
    uint32_t words[] = {~0u, 1};
    const Own borrowed = bitvec_new_from(33, words), copy = bitvec_copy(borrowed);
    // Inversion works on whole words, so the 31 spare bits of the second word become ones. The
    // test for zero must ignore them, since only 33 bits belong to the vector.
    bitvec_invert(copy);
    EXPECT_TRUE(bitvec_is_zero(copy) && copy->words[1] == ~1u && bitvec_is_zero(Own(bitvec_new(0))));
    // The first argument is the target: copy gets its 33 ones back.
    bitvec_copy_to(copy, borrowed);
    bitvec_unset(copy, 5);
    // The borrowed vector works directly on the words array, so clearing the whole word shows up
    // there as 0.
    bitvec_unset_sloppily(borrowed, 5);
    EXPECT_EQ(bitvec_first_zero(copy, 0), 5u);
    EXPECT_THAT(words, ElementsAre(0, 1));
    bitvec_clear(copy);
    EXPECT_TRUE(bitvec_is_zero(copy) && !bitvec_is_zero(borrowed));
}

TEST(Heap, FollowsAPlainTableOfPriorities) {
    constexpr int n = 40;
    std::mt19937 random(1);
    std::vector<double> start(n);
    std::map<int, double> queued;
    // Priorities are small whole numbers, so ties are frequent and comparing doubles with == is
    // exact.
    for (int item = 0; item < n; ++item) queued[item] = start[item] = random() % 20;
    const Own heap = pq_new_from_array(start.data(), n);
    for (int step = 0; step < 3000; ++step) {
        const int item = random() % n, action = random() % 6;
        const double priority = random() % 20;
        if (action == 0 && !queued.empty()) {
            const double largest = std::ranges::max_element(queued, {}, [](auto e) { return e.second; })->second;
            // Among equal priorities any item may be on top, so the test asks that its priority is
            // the largest, not that it is a particular item.
            const int top = pq_get_max_index(heap);
            ASSERT_TRUE(queued[top] == largest && pq_get_max_priority(heap) == largest && pq_remove_max(heap) == top);
            queued.erase(top);
        } else if (action == 1) {
            // A queued item is changed only by a strictly larger priority; an equal or smaller one
            // leaves the heap alone and returns false.
            const bool changes = !queued.contains(item) || queued[item] < priority;
            ASSERT_EQ(prioq_insert_replace_larger(heap, item, priority), changes);
            if (changes) queued[item] = priority;
        } else if (!queued.contains(item)) {
            prioq_insert(heap, item, queued[item] = priority);
        } else if (action == 2) {
            // Writing the priority directly breaks the heap order until the item is shifted up
            // from its current position, which invperm supplies.
            heap->prio[item] = queued[item] += 3;
            pq_heap_shiftup(heap, heap->invperm->p[item]);
        } else if (action == 3 || queued[item] < 0) {
            pq_inc1(heap, item);
            ++queued[item];
        } else {
            pq_dec1(heap, item);
            --queued[item];
        }
        if (step % 1000 == 500) {
            prioq_clear(heap);
            queued.clear();
        }
        ASSERT_EQ(heap->size, queued.size());
        // A position of zero or more in invperm means the item is queued; removal and clearing
        // must therefore reset it to a negative value.
        ASSERT_EQ(heap->invperm->p[item] >= 0, queued.contains(item));
    }
}

TEST(Heap, EqualPrioritiesDoNotPassEachOther) {
    const Own heap = prioq_new(3);
    for (int item : {1, 0, 2}) prioq_insert(heap, item, 2);
    EXPECT_EQ(output_of([&] { pq_print(heap); }).out,
              "values:  (2.0, 2.0, 2.0)\ninvperm: ( 1,  0,  2)\norg.ind: ( 1,  0,  2)\n\n");
    // After item 1 leaves, the last item, 2, fills the root and is not swapped with the equal item
    // 0, so it comes out next.
    EXPECT_EQ(pq_remove_max(heap), 1);
    EXPECT_EQ(pq_remove_max(heap), 2);

    const Own v = vector_of({3, -1, 2, 2});
    pq_heap_sort(v);
    EXPECT_EQ(values(v), (Values{-1, 2, 2, 3}));
}

TEST(List, TheLastItemFillsAGap) {
    const Own list = jdxlist_new(3);
    for (int item : {4, 7, 9}) list->items[list->count++] = item;
    // Removal moves the last item into the gap, 4, 7, 9 becoming 9, 7, so the order is not kept. A
    // second removal finds nothing and returns false.
    EXPECT_TRUE(jdxlist_contains_remove(list, 4) && !jdxlist_contains_remove(list, 4));
    EXPECT_TRUE(jdxlist_contains(list, 9) && !jdxlist_contains(list, 4));
    EXPECT_EQ(output_of([&] { jdxlist_print_as_int(list), jdxlist_print_as_int(nullptr); }).out,
              "[> 9, 7 >]\n[>  >]\n");
}

}  // namespace
}  // namespace zeph_test
