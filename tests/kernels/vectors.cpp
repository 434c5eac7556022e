// The loops over vectors, the scatters and the interchanges.

#include "dense.hpp"

using namespace std::complex_literals;
using testing::ElementsAre;

namespace {

// Being odd, it leaves a remainder when the loop is split evenly among two or more pairs of
// threads or lanes.
constexpr int long_enough_for_threads = 100003;

// Both vectors have one entry more than is copied, to catch a loop that runs too far. For n = 3, x
// is 1, 2, 3, 4 and y has to become 1, 2, 3, -1. A negative count copies nothing.
template <class V, class Count, class Given>
void expect_copies(void (*copy)(const Count*, const Given*, Given*), void (*clear)(const int*, Given*) = nullptr) {
    for (int n : {-1, 0, 3, long_enough_for_threads}) {
        const Count count = n;
        const int length = std::max(n, 0);
        std::vector<V> x(length + 1), y(length + 1, V(-1));
        for (int i = 0; i <= length; ++i) x[i] = V(i + 1);
        copy(&count, x.data(), y.data());
        // From here on x is the expected result: the entry behind the end of y must still be -1.
        x.back() = V(-1);
        EXPECT_EQ(y, x);
        if (!clear) continue;
        clear(&n, y.data());
        // None of the copied values is zero and neither is the -1 behind them, so the number of
        // zeros is the number of cleared entries.
        EXPECT_EQ(std::ranges::count(y, V(0)), length);
    }
}

TEST(Vectors, AreCopiedAndClearedToTheirEnd) {
    expect_copies<int>(pi4movxy_, pvclri_);
    expect_copies<double>(pvmovxy_, pvclrr_);
    expect_copies<float>(pvmovxy_32_, pvclrr_32_);
    expect_copies<Complex>(cmovxy_, cclrr_);
    expect_copies<int64_t>(pimovxy_);
    expect_copies<int64_t>(pjmovxy_);
    expect_copies<int64_t>(pimrvxy_);
    expect_copies<int>(pj4movxy_);
    expect_copies<int>(pi4mrvxy_);
}

// Each step starts from the values the last one left, and x, y and z differ enough to show which
// was written. In turn: y = 2 + 10 * 1 = 12, x = 12 + 10 * 1 = 22, z = 22 + 12 = 34, y = 12 - 22 =
// -10, y = -10 + 22 = 12.
TEST(Vectors, UpdatesWriteTheRightArgument) {
    const int n = 1;
    const double alpha = 10;
    double x = 1, y = 2, z = 0;
    auto expect = [&](std::array<double, 3> values) { EXPECT_EQ((std::array{x, y, z}), values); };
    pvrmxay_(&n, &alpha, &x, &y);
    expect({1, 12, 0});
    pvrxayx_(&n, &alpha, &x, &y);
    expect({22, 12, 0});
    pvaxyrz_(&n, &x, &y, &z);
    expect({22, 12, 34});
    pvsxyry_(&n, &x, &y);
    expect({22, -10, 34});
    pvaxyry_(&n, &x, &y);
    expect({22, 12, 34});
}

// The entries are small integers, so the sums are exact in whatever order threads add them and can
// be compared for equality. (3 + 4i) * i is -4 + 3i; conjugating either factor would turn the real
// part into 4.
TEST(Vectors, SumsTakeNoRootAndNoConjugate) {
    for (int n : {-1, 0, 1, long_enough_for_threads}) {
        const int count = std::max(n, 0);
        const std::vector<double> x(count, 3), y(count, 4);
        const std::vector<Complex> u(count, 3. + 4i), v(count, 1i);
        EXPECT_EQ(pdscap1_(&n, x.data(), y.data()), 12 * count);
        EXPECT_EQ(pvnorm2_(&n, x.data()), 9 * count);
        EXPECT_EQ(cnorm2_(&n, u.data()), 25 * count);
        const veldris_complex sum = zscap1_(&n, u.data(), v.data());
        EXPECT_EQ(Complex(sum.re, sum.im), Complex(-4 * count, 3 * count));
    }
}

// The target has the columns 2 and 3 and the rows 2, 3, 5 and 8, and is stored from lnz(3) on. The source reaches the
// rows 2, 3 and 8.
template <class V>
void expect_updates(char kind,
                    void (*scatter)(const int*, const int*, const V*, const int*, const int*, const int64_t*, V*,
                                    const int*),
                    void (*outer)(const int*, const int*, const int*, const int*, const V*, const V*, const int64_t*,
                                  V*, const int*)) {
    SCOPED_TRACE(kind);
    const int rows = 4, m = 3, q = 2, target[] = {2, 3, 5, 8}, source[] = {2, 3, 8}, place[] = {0, 1, 3};
    // Column 2 starts at 3 and column 3 at 7, stored here as -7: the sign must not count. The
    // outer kernels get no row count, so the start of the next column is what tells them where a
    // column ends.
    const int64_t xlnz[] = {1, 3, -7, 11};
    int indmap[8] = {9, 9, 9, 9, 9, 9, 9, 9}, relind[3];
    ldindx_veldris_(&rows, target, indmap);
    igtr_veldris_(&m, source, indmap, relind);
    // indmap holds the distance of a row from the end of its column: 3 for row 2, 0 for row 8.
    // Rows outside the target keep their 9.
    EXPECT_THAT(indmap, ElementsAre(9, 3, 2, 9, 1, 9, 9, 0));
    ASSERT_THAT(relind, ElementsAre(3, 2, 0));

    const Dense x = random_matrix(kind, m, 1), y = random_matrix(kind, q, 1), before = random_matrix(kind, 11, 1);
    Dense product(m, q, 0), lnz = before, expected = before;
    // `place` is the position of a source row within a target column. For k = 1 and row 8 the
    // index is 2 + 4 + 3 = 9, the last entry of column 3.
    for (int k = 0; k < q; ++k)
        for (int i = 0; i < m; ++i)
            expected(2 + rows * k + place[i], 0) -= product(i, k) = x(i, 0) * mirror(kind, y(k, 0));
    outer(&m, &q, source, source, Passed<V>(x), Passed<V>(y), xlnz, Passed<V>(lnz), indmap);
    EXPECT_LT(distance(lnz, expected), tolerance(kind));
    // The outer kernel has subtracted the product and this one adds it back, so lnz returns to its
    // start. The conjugation for h is already in the product, which is why the plain complex
    // scatter serves there as well.
    scatter(&m, &q, Passed<V>(product), relind, relind, xlnz + 1, Passed<V>(lnz), &rows);
    EXPECT_LT(distance(lnz, before), tolerance(kind));
}

TEST(Scatters, FindTheEntriesOfTheTarget) {
    expect_updates('d', scatt_veldris_, mmpyi_veldris_);
    expect_updates('s', scatt_32_veldris_, mmpyi_32_veldris_);
    expect_updates('z', c_scatt_veldris_, c_mmpyi_veldris_);
    expect_updates('h', c_scatt_veldris_, ch_mmpyi_veldris_);
}

// The map counts from 1. A negative entry gives the same place as a positive one, and only
// ch_scat_cmplx_ conjugates there: 2i arrives as -2i. With scaling, a value is multiplied by the
// factors of its column and its row: the 3 in row 2, column 2 becomes 3 * 3 * 10 = 90.
TEST(Scatters, ComplexOnesScaleOrConjugate) {
    const int n = 3, map[] = {3, -1, 2}, rows = 2, ia[] = {1, 3, 4}, ja[] = {1, 2, 2}, plain = 3, scaled = 13;
    const double by_column[] = {2, 3}, by_row[] = {1, 10};
    const Complex values[] = {1. + 1i, 2i, 3};
    Complex out[3];
    c_scat_cmplx_(&n, map, values, out, &plain, nullptr, nullptr, nullptr, nullptr, nullptr);
    EXPECT_THAT(out, ElementsAre(2i, 3., 1. + 1i));
    c_scat_cmplx_(&n, map, values, out, &scaled, &rows, ia, ja, by_column, by_row);
    EXPECT_THAT(out, ElementsAre(6i, 90., 2. + 2i));
    ch_scat_cmplx_(&n, map, values, out);
    EXPECT_THAT(out, ElementsAre(-2i, 3., 1. + 1i));
}

// The last entry of the record is not read, and signs do not count.
template <class V>
Dense interchanged(void (*kernel)(const int*, const int*, V*, const int*, const int*), Dense a, int n) {
    // Exchanging 1 with 3, 2 with 3 and 3 with 4 turns 1, 2, 3, 4 into 3, 2, 1, 4, then 3, 1, 2,
    // 4, then 3, 1, 4, 2.
    const int m = 4, ipiv[] = {3, -3, 4};
    kernel(&n, &m, Passed<V>(a), &a.ld, ipiv);
    return a;
}

// In the block the interchanges go over columns and n is the number of rows taking part. With n =
// 2 the third row has to stay.
TEST(Interchanges, GoForwardsOrBackwards) {
    const Dense block{{1, 2, 3, 4}, {5, 6, 7, 8}, {9, 10, 11, 12}}, moved{{3, 1, 4, 2}, {7, 5, 8, 6}, {9, 10, 11, 12}};
    const Dense vector{{1}, {2}, {3}, {4}}, moved_vector{{3}, {1}, {4}, {2}};
    auto expect = [](const Dense& from, const Dense& to, int n, auto... kernels) {
        for (int k = 0; const Dense& result : {interchanged(kernels, from, n)...})
            EXPECT_EQ(result.values, to.values) << "member " << k++;
    };
    expect(block, moved, 2, lusp_veldris_, lusp_32_veldris_, c_lusp_veldris_, luspym_veldris_, luspym_32_veldris_,
           c_luspym_veldris_);
    expect(moved, block, 2, lusp_inverse_veldris_, c_lusp_inverse_veldris_);
    expect(vector, moved_vector, 1, luspxmt_veldris_, luspxmt_32_veldris_, c_luspxmt_veldris_);
    expect(moved_vector, vector, 1, luspxm_veldris_, luspxm_32_veldris_, c_luspxm_veldris_);
    // Runs of two values overlap; they are exchanged value by value.
    expect({{1}, {2}, {3}, {4}, {5}}, {{3}, {1}, {4}, {5}, {2}}, 2, luspxmt_veldris_);
}

}  // namespace
