// Orders by the structure, and the patterns of factors and inverses.
#include "matrices.hpp"

namespace zeph_test {
namespace {

TEST(Structure, IndependentSetsComeFirst) {
    const Own path = as_pattern(graphs::mesh(4, 1)), mesh = as_pattern(graphs::mesh(3, 3));
    const Own four = perm_new(4), nine = perm_new(9);
    EXPECT_EQ(smat_reordering_indset_greedy(path, four), 2u);
    // On the path 0, 1, 2, 3 the set is {0, 2}, and these two take the first places.
    EXPECT_THAT(entries(four), ElementsAre(0, 2, 1, 3));
    EXPECT_EQ(smat_reordering_indset_greedy(mesh, nine), 4u);
    EXPECT_EQ(smat_reordering_block_indset(mesh, nine, 4), 5u);  // the blocks {0, 1, 3, 4} and {8}
    // The entries are new places: the block takes 0 to 3 and vertex 8 takes 4. The vertices 2, 5,
    // 6 and 7, which touch the block, come after.
    EXPECT_THAT(entries(nine), ElementsAre(0, 1, 5, 2, 3, 6, 7, 8, 4));

    const Own large = perm_new(600);
    // No block may exceed 250, so each clique of 300 gives one block of that size. The other 50
    // touch it and cannot start a second one.
    EXPECT_EQ(smat_reordering_block_indset(as_pattern(graphs::cliques(2, 300)), large, 250), 500u);
    EXPECT_TRUE(perm_is_consistent(large));
}

TEST(Structure, EquationsOfOneKindComeTogether) {
    const Own a = smat_ident(7);
    const Own p = perm_new(7);
    const uint32_t order[] = {2, 0, 1};
    EXPECT_EQ(smat_reordering_equations(a, p, 2), 7u);
    // With two kinds, 0, 2 and 4 come first, then 1, 3 and 5. The seventh unknown completes no
    // group and stays last.
    EXPECT_THAT(entries(p), ElementsAre(0, 3, 1, 4, 2, 5, 6));
    smat_reordering_equations_expl(a, p, 3, order);
    // The list puts kind 2 first, so 2 and 5 lead, then 0 and 3 of kind 0, then 1 and 4 of kind 1,
    // and again 6 at the end.
    EXPECT_THAT(entries(p), ElementsAre(2, 4, 0, 3, 5, 1, 6));
}

TEST(Structure, CoupledVariablesMoveToEarlierBlocks) {
    const Own a = matrix({{1, 0, 0.1, 0, -5}, {0, 0.1, 0, 0, 0}, {0, 0, 2, 0, 5}, {9, 0, 0, 1, 0}, {0, 0, 0, 0, 30}});
    const uint32_t sizes[] = {1, 2, 2};
    const Own p = perm_new(5);
    uint32_t* counts = nullptr;
    EXPECT_EQ(log_of([&] { smat_reordering_block_coupling(a, 3, sizes, &counts, p, 1); }),
              "block 0: 2\nblock 1: 2\nblock 2: 1\n");
    // The blocks are {0}, {1, 2} and {3, 4}. Row 0 has -5 in column 4, whose modulus exceeds the
    // limit 1, so 4 joins block 0. The 0.1 in column 2 is too small to move 2.
    EXPECT_THAT(entries(p), ElementsAre(0, 2, 3, 4, 1));
    // Each call hands over a new array, so this one is freed before the pointer is used again.
    std::free(counts);

    smat_reordering_blocknorm_coupling(a, 3, sizes, &counts, p, 1, 3, 1);  // 2 has the excess 3.9, and 4 has 53
    EXPECT_THAT(Indices(counts, counts + 3), ElementsAre(2, 2, 1));
    // Here 2 joins block 0 and 4 joins block 1, which again leaves 3 alone in the last block.
    EXPECT_THAT(entries(p), ElementsAre(0, 2, 1, 4, 3));
    std::free(counts);
}

TEST(Structure, RemovedColumnsOfTheFirstRowsAreHandedOut) {
    const Own a = matrix({{1, 2, 3, 0, 4}, {0, 5, 6, 7, 8}, {9, 9, 9, 9, 9}, {1, 0, 2, 3, 4}, {9, 0, 0, 0, 9}});
    const Own b = vector_of({1, 2, 3, 4, 5});
    int32_t items[] = {2, 4};
    const jdxlist removed{2, 2, items};
    smat* r = a;
    // The printed list gives the new column numbers. Removed columns appear as -1 and -2, their
    // position in the list plus one and negated, because 0 is a valid number.
    EXPECT_EQ(output_of([&] { smat_remove_vars(a, b, 2, &removed, &r); }).out, "[0 1 -1 2 -2 ]\n");
    // r receives columns 2 and 4 of the first two rows. The caller owns it, and Own frees it here.
    EXPECT_EQ(dense(Own(r)), (Table{{3, 4}, {6, 8}}));
    // Rows and columns 2 and 4 have left a, and b has lost the same two elements.
    EXPECT_EQ(dense(a), (Table{{1, 2, 0}, {0, 5, 7}, {1, 0, 3}}));
    EXPECT_EQ(values(b), (Values{1, 2, 4}));
}

// Ones where something is stored.
Table stored(const smat* a) {
    const Own pattern = smat_copy_structure(a);
    // Without the flag, dense shows the stored triangle alone and does not mirror it.
    pattern->sym = 0;
    return dense(pattern);
}

Table ones_of(const Table& t) {
    return tabulate(t.size(), t.size(), [&](size_t i, size_t j) { return t[i][j] != 0.0; });
}

// Elimination on a dense table gives the reference pattern. It starts from the upper triangle with
// a full diagonal, and two entries i and j in row k create the entry (i, j). The rows must go in
// ascending order, since fill in a row creates more fill once that row is used.
Table eliminated(const Table& a) {
    const size_t n = a.size();
    Table u = tabulate(n, n, [&](size_t i, size_t j) { return i == j || (i < j && a[i][j] != 0.0); });
    for (size_t k = 0; k < n; ++k)
        for (size_t i = k + 1; i < n; ++i)
            for (size_t j = i; j < n; ++j)
                if (u[k][i] * u[k][j] != 0.0) u[i][j] = 1;
    return u;
}

Own<smat> sparse_matrix(int type, unsigned seed) {
    std::mt19937 random(seed);
    return matrix(tabulate(40, 40, [&](size_t, size_t) { return random() % 16 == 0; }), type);
}

TEST(Symbolic, FactorsAreThoseOfADenseElimination) {
    for (int type : {0, 1, 2, 3}) {
        const Own a = sparse_matrix(type, type);
        const Own p = perm_of(Random(type).shuffle(40));
        const Own natural = gen_symbolic_fact(a), compressed = smat_symbolic_fact_rc(a, p);
        EXPECT_EQ(stored(natural), eliminated(dense(a)));
        // The factors are patterns without values. The natural one keeps the type of a, while the
        // compressed one is flagged symmetric for all types.
        EXPECT_TRUE(natural->sym == a->sym && natural->is_complex == a->is_complex && !natural->a && compressed->sym);

        Table u = eliminated(dense(Own(smat_copy_permute(a, p))));
        EXPECT_EQ(stored(Own(smat_symbolic_fact(a, p))), u);
        EXPECT_EQ(stored(compressed), u);
        // This pattern keeps just the last entry of the run that starts at the diagonal: columns
        // 5, 6, 7, 9 in row 5 become 7 and 9. Looking at j + 1 before j is cleared keeps the run
        // intact.
        for (size_t i = 0; i < u.size(); ++i)
            for (size_t j = i; j + 1 < u.size() && u[i][j + 1] != 0.0; ++j) u[i][j] = 0;
        EXPECT_EQ(stored(Own(smat_symbolic_fact_dbc(a, p))), u);
    }
    EXPECT_EQ(Own(gen_symbolic_fact(Own(smat_new(0, 0, 0))))->nnz, 0u);
}

TEST(Symbolic, InversesJoinTheRowsThatARowNames) {
    const Own general = sparse_matrix(SMAT_GENERAL, 5), factor = gen_symbolic_fact(general);
    // Transposed, the factor is lower triangular, so its rows name earlier rows, the kind the
    // inverse joins.
    smat_trans(factor);
    for (const smat* a : {general.get(), factor.get()}) {
        const Table given = stored(a);
        Table inverse = given, approximate = times(given, given);
        for (size_t i = 0; i < given.size(); ++i) {
            // Row i collects the finished rows k < i that it names, so the rows must be handled in
            // ascending order. The approximation needs no such order: it is the pattern of the
            // square plus the matrix itself.
            for (size_t k = 0; k < i; ++k) inverse[i] = combined(1, inverse[i], given[i][k], inverse[k]);
            approximate[i] = combined(1, approximate[i], 1, given[i]);
        }
        // The tables hold sums of ones that may exceed 1, so they are reduced to ones before the
        // comparison.
        EXPECT_EQ(stored(Own(gen_symbolic_inv(a))), ones_of(inverse));
        EXPECT_EQ(stored(Own(gen_symbolic_inv_approx(a))), ones_of(approximate));
    }
}

}  // namespace
}  // namespace zeph_test
