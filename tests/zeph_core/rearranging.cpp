// Copies of a sparse matrix in another storage or order, its blocks, and the way back.
#include "samples.hpp"
#include "zeph_system.hpp"

namespace zeph_test {
namespace {

// Takes sparse matrices apart, reorders or converts them and checks the outcome against dense
// tables. Most tests make the round trip: they change a sample, compare the intermediate form with
// a table, undo the change and call expect_same, which wants equal values, row starts and flags.
// The helpers part and pattern cut out or reduce the reference table in the same way as the
// library does the matrix. Where one record takes over the arrays of another, the first one's
// pointers are cleared so that they are freed once. Later tests cover clean-up, assembly, small
// blocks and dropping.
void expect_same(const smat* a, const Sample& s) {
    EXPECT_EQ(dense(a), s.table);
    EXPECT_EQ(starts(a), starts(s.a));
    EXPECT_TRUE(a->sym == s.a->sym && a->is_complex == s.a->is_complex);
}

// The bounds are half open, so an empty range gives an empty table.
Table part(const Table& t, size_t top, size_t bottom, size_t left, size_t right) {
    return tabulate(bottom - top, right - left, [&](size_t i, size_t j) { return t[top + i][left + j]; });
}

// A matrix without values reads as ones, so this is what a copied structure is compared with.
Table pattern(const Table& t) {
    return tabulate(t.size(), t[0].size(), [&](size_t i, size_t j) { return t[i][j] != 0.0; });
}

TEST(Room, WithoutEntriesThereIsStillOneValueOfEitherKind) {
    const Own a = smat_new(1, 1, SMAT_GENERAL);
    // A complex value takes two doubles. Even with no entries asked for there must be room for
    // one, which makes a[1] valid.
    smat_realloc(a, 0);
    ASSERT_TRUE(a->ja && a->a);
    a->a[1] = 0;  // for the address sanitizer to judge
}

TEST(Copy, IsDeepAndKeepsTheHeaderButNotTheInertia) {
    for_each_sample([](Sample& s) {
        s.a->op.name = "mine";
        s.a->negative_eigenvalues = 3;
        const Own copy = smat_copy(s.a), structure = smat_copy_structure(s.a);
        expect_same(copy, s);
        // A count of negative eigenvalues belongs to a factorization of the source, so the copy
        // starts again at 0.
        EXPECT_TRUE(copy->ja != s.a->ja && copy->negative_eigenvalues == 0);
        EXPECT_STREQ(copy->op.name, "mine");
        // Without values there is nothing complex left, whatever the source was.
        EXPECT_FALSE(structure->a || structure->is_complex);
        EXPECT_EQ(dense(Own(smat_copy(structure))), pattern(s.table));
        EXPECT_EQ(dense(Own(smat_complex_to_real(s.a))),
                  tabulate(s.a->m, s.a->n, [&](size_t i, size_t j) { return s.table[i][j].real(); }));
    });
    EXPECT_EQ(smat_copy(nullptr), nullptr);
}

TEST(Room, ForAFactorIsFourteenTimesTheEntries) {
    const Own factor = Lmat_new_nnz(3, 3, 10, SMAT_COMPLEX_GENERAL);
    // 14 * 10 = 140 entries, and as these are complex the last double has index 279.
    ASSERT_EQ(factor->nnz, 140u);
    factor->ja[139] = 0;
    factor->a[279] = 0;
}

TEST(ThereAndBack, Transposing) {
    for_each_sample([](Sample& s) {
        const Own t = smat_copy_trans(s.a);
        EXPECT_EQ(dense(t), transposed(s.table));
        // The second transposition is made in place and has to bring back the row starts too, also
        // where the row and column counts differ.
        smat_trans(t);
        expect_same(t, s);
        EXPECT_EQ(dense(Own(smat_copy_trans(Own(smat_copy_structure(s.a))))), pattern(transposed(s.table)));
    });
}

TEST(Transposing, OnSeveralThreadsKeepsTheRowsSorted) {
    const harness::ZephSystem system(harness::grid(13, 200, 200));
    const smat& a = *system.a();
    const Own t = smat_copy_trans(&a);
    // One cursor for each row of the transposed matrix, set to where that row begins.
    std::vector<uint32_t> next(t->ia, t->ia + t->m);
    for (uint32_t i = 0; i < a.m; ++i)
        for (uint32_t k = a.ia[i]; k < a.ia[i + 1]; ++k) {
            // The rows of the source are visited in rising order, so in a sorted result the next
            // entry of row ja[k] must be column i. The values are complex, two doubles per entry.
            const uint32_t to = next[a.ja[k]]++;
            ASSERT_TRUE(t->ja[to] == i && std::equal(a.a + 2 * k, a.a + 2 * k + 2, t->a + 2 * to)) << i;
        }
    // Each cursor must have reached the start of the following row, which shows that no row holds
    // more than was found.
    EXPECT_TRUE(std::equal(next.begin(), next.end(), t->ia + 1));
}

TEST(ThereAndBack, IndexBase) {
    for_each_sample([](Sample& s) {
        const Own a = smat_copy(s.a);
        smat_to_fortran_indexing(a);
        // The row starts shift along with the columns, so the last one is the number of entries
        // plus 1.
        EXPECT_EQ(a->ia[a->m], a->nnz + 1);
        for (uint32_t k = 0; k < a->nnz; ++k) ASSERT_EQ(a->ja[k], s.a->ja[k] + 1);
        smat_to_c_indexing(a);
        expect_same(a, s);

        smat_to_fortran_indexing(a);
        // The final 1 tells the constructor that these arrays count from 1. The wrapped matrix
        // must then count from 0 again, as the comparison below expects.
        const Own wrapped = a->is_complex ? smat_new_from_cpx(a->m, a->n, a->ia, a->ja, a->a, a->sym, 1)
                                          : smat_new_from(a->m, a->n, a->ia, a->ja, a->a, s.type, 1);
        // The wrapped matrix owns the arrays now, and a would otherwise free them as well.
        a->ia = a->ja = nullptr;
        a->a = nullptr;
        expect_same(wrapped, s);
    });
}

TEST(ThereAndBack, Permuting) {
    for_each_sample([](Sample& s) {
        const Integers rows = s.random.shuffle(s.a->m), cols = s.random.shuffle(s.a->n);
        // Entry (i, j) of the source is found at (p[i], q[j]) after the move: a permutation names
        // the destination of each row and column.
        const auto moved_back = [&](const smat* a, const Integers& p, const Integers& q) {
            const Table moved = dense(a);
            return tabulate(a->m, a->n, [&](size_t i, size_t j) { return moved[p[i]][q[j]]; });
        };
        // Moving rows and columns independently destroys symmetry, so half a matrix could not
        // describe the result.
        if (!s.a->sym) {
            const Own moved = smat_copy_permute_rows(s.a, perm_of(rows));
            smat_permute_columns(moved, perm_of(cols));
            EXPECT_EQ(moved_back(moved, rows, cols), s.table);
        }
        if (s.a->m != s.a->n) return;
        const Own p = perm_of(rows);
        const Own moved = smat_copy_permute(s.a, p), structure = smat_copy_permute(Own(smat_copy_structure(s.a)), p);
        EXPECT_EQ(moved_back(moved, rows, rows), s.table);
        EXPECT_TRUE(!structure->a && smat_equal_structure(structure, moved));
        // Inverts p itself, so the checks that rely on the original order have to come before.
        perm_invert(p);
        smat_permute(moved, p);
        expect_same(moved, s);
    });
}

TEST(ThereAndBack, FullStorageWithItsMap) {
    const auto check = [](Sample& s) {
        // A stored entry appears at most twice in the full matrix, so twice the count is always
        // enough for the map.
        Indices map(2 * s.a->nnz), map_in_place(map.size());
        const Own full = smat_copy_full_structure(s.a, 1, map.data()), a = smat_copy(s.a);
        EXPECT_EQ(dense(full), s.table);
        // The map leads from an entry of the full matrix to the stored one it was taken from. The
        // copy a must still be in symmetric storage here, and is expanded only afterwards.
        for (uint32_t k = 0; k < full->nnz; ++k)
            ASSERT_EQ(value_at(full->a, k, a->is_complex), value_at(a->a, map[k], a->is_complex));
        smat_to_full_structure(a, 1, map_in_place.data());
        EXPECT_TRUE(!full->sym && !a->sym && map == map_in_place);
        EXPECT_EQ(dense(a), s.table);
        smat_to_symmetric_structure(a);
        expect_same(a, s);

        smat_to_full_structure(a, 0, nullptr);
        EXPECT_EQ(columns(Own(smat_copy(a))), columns(full));  // the copy reads as many values as there are entries
        EXPECT_EQ(dense(Own(smat_copy_full_structure(s.a, 0, nullptr))), pattern(s.table));
    };
    for_each_sample(check, {SMAT_SYMMETRIC, SMAT_COMPLEX_SYMMETRIC});
}

TEST(ThereAndBack, SplittingAndJoining) {
    const auto check = [](Sample& s) {
        const uint32_t m = s.a->m, n = s.a->n;
        // With 0 and 3 thirds one of the two parts has no rows or no columns, and joining must
        // cope with that.
        for (uint32_t thirds : {0, 1, 3}) {
            smat *top, *bottom, *left, *right;
            smat_vert_split(s.a, m * thirds / 3, &top, &bottom);
            smat_horiz_split(s.a, n * thirds / 3, &left, &right);
            EXPECT_EQ(dense(bottom), part(s.table, m * thirds / 3, m, 0, n));
            EXPECT_EQ(dense(right), part(s.table, 0, m, n * thirds / 3, n));
            // The first operand grows in place, while the appended part is only read and is
            // released at the end of the statement.
            smat_append_row(top, Own(bottom));
            smat_append_col(left, Own(right));
            expect_same(Own(top), s);
            expect_same(Own(left), s);
        }
    };
    for_each_sample(check, {SMAT_GENERAL, SMAT_COMPLEX_GENERAL});
}

TEST(ThereAndBack, FourBlocks) {
    for_each_sample([](Sample& s) {
        const uint32_t n = s.a->n, cut = n / 3;
        if (s.a->m != n) return;
        smat *a11, *a12, *a21, *a22;
        smat_fc_split(s.a, cut, &a11, &a12, &a21, &a22);
        EXPECT_EQ(dense(a12), part(s.table, 0, cut, cut, n));
        EXPECT_EQ(dense(a22), part(s.table, cut, n, cut, n));
        // Each pair of neighbours is joined into a full-width half before the halves are stacked,
        // so the widths agree.
        smat_append_col(a11, Own(a12));
        smat_append_col(a21, Own(a22));
        smat_append_row(a11, Own(a21));
        expect_same(Own(a11), s);

        // Null in place of an output means that the block is not wanted.
        smat_fc_split(s.a, cut, &a11, &a12, nullptr, nullptr);
        EXPECT_EQ(dense(Own(a11)), part(s.table, 0, cut, 0, cut));
        smat_free(a12);
    });
}

TEST(ThereAndBack, GridOfBlocks) {
    for_each_sample([](Sample& s) {
        const uint32_t n = s.a->n;
        if (s.a->m != n || n == 1) return;
        // The sizes add up to n and include an empty block. With n = 1 the unsigned n - 5 would
        // wrap around, hence the return above.
        const Indices sizes{1, 1, 0, n - 5, 3};
        const Own grid = sbmat_new(s.a, 5, sizes.data());
        // Row 1 of a sample is empty, so this 1 by 1 block has no entries and is represented by a
        // null pointer.
        EXPECT_EQ(grid->blocks[1 * 5 + 1], nullptr);
        // Block row 4 covers the last three rows. Block column 3 begins after 1 + 1 + 0 = 2
        // columns.
        EXPECT_EQ(dense(grid->blocks[4 * 5 + 3]), part(s.table, n - 3, n, 2, n - 3));
        EXPECT_EQ(dense(Own(sbmat_to_smat(grid))), s.table);
        EXPECT_EQ(Own(sbmat_to_smat(Own(sbmat_new_blockdim(s.a, 7))))->nnz, grid->nnz);
    });

    smat* blocks[4];
    // The blocks are numbered row by row: 1 and 2 have no entries and come back null, and the 2 at
    // (2, 1) lands at (1, 0) of block 3.
    smat_split(matrix({{1, 0, 0}, {0, 0, 0}, {0, 2, 0}}), 2, Indices{1, 2}.data(), blocks);
    EXPECT_EQ(dense(Own(blocks[0])), (Table{{1}}));
    EXPECT_EQ(dense(Own(blocks[3])), (Table{{0, 0}, {2, 0}}));
    EXPECT_FALSE(blocks[1] || blocks[2]);

    uint32_t* sizes = nullptr;
    // Ten rows in three blocks: 10 / 3 = 3 for each, and the last one takes the remaining row. The
    // array of sizes is allocated by the call and freed here.
    EXPECT_EQ(log_of([&] { smat_find_blocks(Own(smat_ident(10)), 3, &sizes); }),
              "block 0: 3\nblock 1: 3\nblock 2: 4\n");
    EXPECT_THAT(Indices(sizes, sizes + 3), ElementsAre(3, 3, 4));
    std::free(sizes);
}

TEST(ThereAndBack, RealFormsOfAComplexMatrix) {
    const auto check = [](Sample& s) {
        const size_t m = s.a->m, n = s.a->n;
        const Own first = smat_cpx_to_2x2(s.a, 1), second = smat_cpx_to_2x2(s.a, 2);
        // With Re and Im as the parts, sign -1 gives the rows (Re, -Im) and (Im, Re), and sign 1
        // gives (Re, Im) and (Im, -Re). The second form is symmetric whenever the complex matrix
        // is, so it can keep the symmetric storage.
        const auto form = [&](double sign) {
            return tabulate(2 * m, 2 * n, [&](size_t i, size_t j) {
                const Complex v = s.table[i % m][j % n];
                return j < n ? (i < m ? v.real() : v.imag()) : sign * (i < m ? v.imag() : -v.real());
            });
        };
        EXPECT_EQ(dense(first), form(-1));
        EXPECT_EQ(dense(second), form(1));
        EXPECT_EQ(second->sym, s.a->sym);
        EXPECT_EQ(dense(Own(smat_2x2_to_cpx(first))), s.table);
    };
    for_each_sample(check, {SMAT_COMPLEX_GENERAL, SMAT_COMPLEX_SYMMETRIC});

    const auto without_real_part = [] {
        // Row 0 has an imaginary part but no stored real one. That is reported, yet the value 3i
        // still comes out right.
        EXPECT_EQ(dense(Own(smat_2x2_to_cpx(matrix({{0, -3}, {3, 0}})))), (Table{{3i}}));
    };
    EXPECT_EQ(log_of(without_real_part), "ERROR: c_cnt > r_cnt: 0\n");
}

TEST(Pattern, SymmetrizedAndTransposedStrictly) {
    // Entry (0, 1) lacks its mirror image, while (0, 2) and (2, 0) already have each other. So
    // only (1, 0) is added.
    const Own a = from_arrays(3, {0, 2, 2, 4}, {2, 1, 0, 2});
    smat_symmetrize_structure(a);
    EXPECT_EQ(dense(a), (Table{{0, 1, 1}, {1, 0, 0}, {1, 0, 1}}));

    const Own upper = matrix({{1, 2, 3}, {0, 4, 5}, {0, 0, 6}}, SMAT_SYMMETRIC);
    uint32_t map[3];
    EXPECT_EQ(dense(Own(smat_sym_trans_pta(upper, map))), (Table{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}}));
    // The diagonal is left out: the three entries come from the positions 1, 2 and 4 of the upper
    // triangle, where 0, 3 and 5 are the diagonal.
    EXPECT_THAT(map, ElementsAre(1, 2, 4));
    smat_symmetrize_structure(upper);
    EXPECT_TRUE(!upper->sym && upper->nnz == 9);
}

TEST(Pattern, ByColumns) {
    const Own a = matrix({{1, 0, 0, 1}, {0, 1, 0, 0}, {1, 0, 0, 1}});
    const Own index = smat_col_index_new(a);
    EXPECT_THAT(Indices(index->col_start, index->col_start + 5), ElementsAre(0, 2, 3, 3, 5));
    EXPECT_THAT(Indices(index->row_ind, index->row_ind + 5), ElementsAre(0, 2, 1, 0, 2));
    // csr_pos gives the place of each entry in the row storage: column 0 has the rows 0 and 2,
    // stored at 0 and 3.
    EXPECT_THAT(Indices(index->csr_pos, index->csr_pos + 5), ElementsAre(0, 3, 2, 1, 4));
    // Beyond its single column the start array goes on, filled with the total of 3.
    EXPECT_EQ(Own(smat_col_index_new(matrix({{1}, {1}, {1}})))->col_start[3], 3u);
}

TEST(CleanUp, SortsAndAddsRepeatedEntries) {
    const Own a = from_arrays(6, {0, 3, 3, 6}, {5, 2, 2, 5, 5, 5}, {4, 1, 3, 1, 1, 1});
    // Sorting puts equal columns side by side. Among themselves they keep their order, as the
    // message with 1 before 3 shows.
    smat_column_sort(a);
    EXPECT_EQ(log_of([&] { smat_eliminate_double_entries(a); }),
              "WARNING: Double entry: a(0,2) = 1.000000e+00, 3.000000e+00\n"
              "WARNING: Matrix had 3 inconsistent multiple entries.  Values were ADDED!\n");
    // Column 2 of row 0 becomes 1 + 3 = 4, and the three ones in row 2 become 3. The count in the
    // warning includes the repeats of equal value.
    EXPECT_EQ(dense(a), (Table{{0, 0, 4, 0, 0, 4}, Values(6), {0, 0, 0, 0, 0, 3}}));
}

TEST(CleanUp, CompletesTheDiagonal) {
    const Table table{{1, 0, 0}, {0, 0, 0}, {2, 0, 0}};
    const Own real = matrix(table), complex = matrix(table, SMAT_COMPLEX_GENERAL);
    const auto complete = [&] { smat_insert_zero_diags(real), smat_insert_zero_diags_cpx(complex); };
    EXPECT_EQ(log_of(complete),
              "Filled in 2 missing diagonal entries.\nWARNING: Filled in 2 missing COMPLEX diagonal entries.\n");
    // The second run finds the diagonal complete and stays silent.
    EXPECT_EQ(log_of(complete), "");
    for (const smat* a : {real.get(), complex.get()}) {
        EXPECT_EQ(dense(a), table);
        EXPECT_THAT(columns(a), ElementsAre(0, 1, 0, 2));
    }
}

TEST(Magnitudes, LeaveOutTheZeros) {
    const Own a = matrix({{1, 3. + 4i}, {0, zero}}, SMAT_COMPLEX_SYMMETRIC);
    // The stored zero gets no entry in the results, as it has no logarithm. The entry 1 does keep
    // its place although its logarithm is 0, which is why two entries are counted and not one.
    const Own sizes = smat_copy_abs(a), logs = smat_copy_log(a), full = smat_copy_log_to_full(a);
    EXPECT_EQ(dense(sizes), (Table{{1, 5}, {5, 0}}));
    EXPECT_EQ(dense(logs), (Table{{0, std::log(5)}, {std::log(5), 0}}));
    EXPECT_EQ(dense(full), dense(logs));
    EXPECT_TRUE(sizes->nnz == 2 && logs->nnz == 2 && full->nnz == 3 && !full->sym && !full->is_complex);
}

TEST(Assembly, FromCoordinatesChoosesTheStorage) {
    // The indices count from 1. If the entries lie in one triangle only, whichever it is, they are
    // taken for half of a symmetric matrix. The first case has entries on both sides and stays
    // general.
    const struct {
        Indices rows, columns;
        uint32_t sym;
        Table expected;
    } cases[] = {{{2, 1, 1}, {1, 2, 1}, 0, {{3, 2}, {1, 0}}},
                 {{2, 1, 1}, {2, 2, 1}, 1, {{3, 2}, {2, 1}}},
                 {{2, 2, 1}, {2, 1, 1}, 1, {{3, 2}, {2, 1}}}};
    const double parts[] = {1, 2, 3};
    for (const auto& c : cases) {
        const Own real = smat_new_from_coord(2, 3, c.rows.data(), c.columns.data(), parts, nullptr, 1);
        const Own complex = smat_new_from_coord(2, 3, c.rows.data(), c.columns.data(), parts, parts, 1);
        EXPECT_EQ(real->sym, c.sym);
        EXPECT_EQ(dense(real), c.expected);
        EXPECT_EQ(dense(complex), tabulate(2, 2, [&](size_t i, size_t j) { return c.expected[i][j] * (1. + 1i); }));
    }
}

TEST(Assembly, InsertionReplacesARectangleAndIsCutAtTheEdge) {
    const Own a = matrix(Table(3, Values(3, 1))), b = matrix({{7, 0}, {8, 9}});
    // The whole rectangle is replaced, so the zero of b removes the 1 at (1, 1).
    EXPECT_EQ(dense(Own(smat_insert_at(a, b, 1, 0))), (Table{{1, 1, 1}, {7, 0, 1}, {8, 9, 1}}));
    // Only the corner value 7 still lies inside; the rest of b is cut off.
    EXPECT_EQ(dense(Own(smat_insert_at(a, b, 2, 2))), (Table{{1, 1, 1}, {1, 1, 1}, {1, 1, 7}}));
}

TEST(Blocks, CondensedToTheirLargestValue) {
    const Own a = matrix({{0, -3, zero, 0, 1, 0}, {2, 0, 0, 0, 0, -1}, {0, 0, 0, 5, 0, 0}, Values(6)});
    const Own condensed = smat_block_condense_max(a, 2);
    // The value of largest size is kept with its sign, -3 rather than 2. The block holding just a
    // stored zero gets no entry.
    EXPECT_EQ(dense(condensed), (Table{{-3, 0, -1}, {0, 5, 0}}));
    EXPECT_EQ(condensed->nnz, 3u);
}

TEST(Blocks, SparseDiagonalOnesAreInvertedToo) {
    const auto band = [](size_t n, size_t width) {
        return tabulate(n, n, [=](size_t i, size_t j) {
            // The diagonal is tested first, so a width of 0 gives a purely diagonal matrix.
            return i == j ? 4 : i + width == j || j + width == i ? -1 : 0;
        });
    };
    const Own fives = smat_get_sym_block_diag(matrix(band(7, 1), SMAT_SYMMETRIC));
    Table cut = band(7, 1);
    // Blocks hold at most five rows, so of seven rows the link between 4 and 5 is lost.
    cut[4][5] = cut[5][4] = 0;
    EXPECT_EQ(dense(fives), cut);

    for (const Table& table : {cut, band(3, 2), band(20, 1), band(3, 0)}) {
        const Own a = matrix(table, SMAT_SYMMETRIC);
        const Table inverse = dense(Own(smat_inv_sym_block_diag(a))), root = dense(Own(smat_invroot_sym_block_diag(a)));
        EXPECT_THAT(times(table, inverse), Near(dense(Own(smat_ident(table.size())))));
        // The root is that of the inverse, so its square must give the inverse and not the matrix.
        EXPECT_THAT(times(root, root), Near(inverse));
    }
    // The inverse fills its blocks completely: the upper triangles of a block of five and one of
    // two hold 15 and 3 entries.
    EXPECT_EQ(Own(smat_inv_sym_block_diag(fives))->nnz, 15u + 3);
}

TEST(Dropping, SparesTheDiagonalAndNaN) {
    const Own a = matrix({{0.1, 0.5, -2}, {NAN, 0, 0.2}});
    // An entry must exceed the limit to stay, so 0.5 goes. The diagonal 0.1 is exempt, and NaN is
    // kept so that it does not vanish unnoticed.
    EXPECT_EQ(log_of([&] { smat_filter(a, 0.5); }), "Matrix has 3 from 5 non-zero values left ( 60.0%).\n");
    EXPECT_THAT(columns(a), ElementsAre(0, 2, 0));

    const Own full = matrix({{1, 2, 3}, {4, 5, 6}, {7, 8, 9}});
    // With 1, the couplings between rows 0 and 1 are removed. Those with row 2 remain.
    EXPECT_EQ(dense(Own(smat_diagonalize_11(full, 1))), (Table{{1, 0, 3}, {0, 5, 6}, {7, 8, 9}}));
}

TEST(Dropping, RelativeToTheDiagonal) {
    for (int compensate : {0, 1}) {
        const Own a = matrix({{4, -1, -4, 1}, {-1, 4, 0, 0}, {0, -3, 4, 0}, {1, 0, 0, 0}});
        // Entries are measured against the diagonals of their row and column, here 4: -1 and -3
        // go, while -4 reaches the limit and stays. Next to the missing diagonal of row 3 even a 1
        // is kept. With compensation the dropped value moves to the diagonal, 4 - 3 = 1 in row 2.
        smat_sparsify_thresh_diag(a, compensate, 1);
        const double c = compensate;
        EXPECT_EQ(dense(a), (Table{{4 - c, 0, -4, 1}, {0, 4 - c, 0, 0}, {0, 0, 4 - 3 * c, 0}, {1, 0, 0, 0}}));
    }
}

TEST(Dropping, KeepsTheProductWithATarget) {
    const auto check = [](Sample& s) {
        const bool complex = s.a->is_complex;
        Values target = combined(1, s.random.vector(s.a->m, complex), 2, Values(s.a->m, 1));
        // In real samples every fourth component is 0, and the product has to be kept there too.
        for (size_t i = 0; !complex && i < target.size(); i += 4) target[i] = 0;
        const uint32_t before = s.a->nnz;
        smat_sparsify_compens_sym(s.a, vector_of(target, complex), 2);
        EXPECT_THAT(times(dense(s.a), target), Near(times(s.table, target)));
        // Only the samples of 150 rows are required to lose entries; a small one may have none to
        // drop.
        EXPECT_TRUE(s.a->m < 100 || s.a->nnz < before);
    };
    for_each_sample(check, {SMAT_SYMMETRIC, SMAT_COMPLEX_SYMMETRIC});
}

}  // namespace
}  // namespace zeph_test
