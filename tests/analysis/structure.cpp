// The structure of the factor, as far as a caller sees it: the order, the counts, the hints.
#include <malloc.h>
#include <sys/mman.h>

#include <cstring>
#include <set>

#include "matrices.hpp"

namespace {

using namespace harness;

// Entries of L with its diagonal, by eliminating on sets.
int64_t true_fill(const Problem& problem, const Orders& orders) {
    // The matching names the row that is moved onto the diagonal of each column, so its inverse
    // tells which column's place a row takes.
    const Indices position = inverse(orders.order), column_of = inverse(orders.matching);
    std::vector<std::set<int>> below(problem.n);
    for (const Entry& e : entries_of(problem)) {
        // Taking the smaller position as the column folds both triangles into one, so an
        // unsymmetric matrix is counted by the joint pattern of its two halves.
        const int i = position[problem.triangular() ? e.row : column_of[e.row]], j = position[e.column];
        if (i != j) below[std::min(i, j)].insert(std::max(i, j));
    }
    int64_t entries = problem.n;
    for (const std::set<int>& rows : below) {
        entries += int64_t(rows.size());
        // A finished column hands its rows only to the column of its first row, which passes them
        // on in turn. With rows {1, 3, 4} in column 0, column 1 gains 3 and 4, and column 3 gains
        // 4 when column 1 is done. The receiver lies further right, so the loop has yet to reach
        // it.
        if (!rows.empty()) below[*rows.begin()].insert(std::next(rows.begin()), rows.end());
    }
    return entries;
}

// Each unknown of the problem becomes `size` coupled ones, and `dense` more are coupled with all.
Problem with_blocks(const Problem& problem, int size, int dense) {
    // Unknown v takes the places v * size to v * size + size - 1; the dense ones come last.
    const int sparse = problem.n * size, n = sparse + dense;
    std::vector<Entry> entries;
    for (const Entry& e : entries_of(problem))
        for (int r = 0; r < size; ++r)
            for (int c = 0; c < size; ++c)
                entries.push_back({e.row * size + r, e.column * size + c, e.value * (r == c ? 1 : 0.1)});
    // 0.6 + 0.8i has modulus 1, so the n - 1 couplings of a dense unknown add up to less than 1 in
    // modulus, against its diagonal of 10.
    const Complex coupling = Complex(0.6, 0.8) / double(n);
    for (int j = sparse; j < n; ++j) {
        entries.push_back({j, j, 10});
        for (int i = 0; i < j; ++i) entries.insert(entries.end(), {{i, j, coupling}, {j, i, -coupling}});
    }
    return from_entries(problem.type, n, std::move(entries));
}

// One unknown, blown up to n coupled ones, gives a matrix without zeros.
Problem full(int type, int n) { return with_blocks(grid(type, 1, 1), n, 0); }

// 48 columns in panels of 16 have 48, 32 and 16 rows, hence 16 * 96 = 1536 entries; width 1 leaves
// the bare triangle, 30 * 31 / 2 = 465. A complex L U of order 1000 takes about 8/3 * 10^9 real
// operations and 2 is expected, so the fraction is dropped, not rounded.
TEST(Counts, AreExactWhereNothingIsMerged) {
    const struct {
        const char* what;
        Problem problem;
        int width, entries, gigaflops;
    } cases[] = {
        // The square of a pivot block is stored whole.
        {"one pivot block", full(2, 80), 0, 80 * 80, 0},
        {"three pivot blocks", full(2, 48), 16, 16 * (48 + 32 + 16), 0},
        {"no squares", full(-2, 30), 1, 30 * 31 / 2, 0},
        {"L U", full(11, 300), 0, 300 * 300, 0},
        {"complex L U", full(13, 1000), 0, 1000 * 1000, 2},
        {"Hermitian", full(4, 1000), 8, 1000 * 1008 / 2, 1},
    };
    for (const auto& [what, problem, width, entries, gigaflops] : cases) {
        SCOPED_TRACE(what);
        Solver solver(problem);
        solver.iparam(ORDERING) = 0;
        solver.iparam(PANEL_WIDTH) = width;
        ASSERT_EQ(solver.call(11), 0);
        EXPECT_EQ(solver.iparam(FACTOR_ENTRIES), entries);
        EXPECT_EQ(solver.iparam(GIGAFLOPS), gigaflops);
    }
}

TEST(Counts, CoverTheFillWithFewZeros) {
    for (int type : {2, 11})
        for (int method : {0, 2, 4}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", ordering " << method);
            Solver solver(grid(type, 15, 14, 13));
            solver.iparam(ORDERING) = method;
            // Panels of one column store no squares, so what exceeds the true fill comes from
            // merging columns.
            solver.iparam(PANEL_WIDTH) = 1;
            ASSERT_EQ(solver.call(11), 0);
            const int64_t lower = true_fill(solver.problem, orders_of(solver));
            // L and U both have the pattern counted in `lower`, but their diagonal is stored once.
            const int64_t fill = type == 2 ? lower : 2 * lower - solver.problem.n;
            const int stored = solver.iparam(FACTOR_ENTRIES);
            EXPECT_GE(stored, fill);
            EXPECT_LT(stored, 1.35 * fill);
            // Overwritten so that the equal count below must come from the factorization and
            // cannot be left over from the analysis.
            solver.iparam(FACTOR_ENTRIES) = -1;
            ASSERT_EQ(solver.call(22), 0);
            EXPECT_EQ(solver.iparam(FACTOR_ENTRIES), stored);
        }
}

// A first row that is dense fills everything, and takes no memory before the factorization.
TEST(Counts, GoBeyond32Bits) {
    constexpr int n = 70'000;
    std::vector<Entry> entries;
    for (int j = 0; j < n; ++j) entries.push_back({0, j, 1});
    Solver solver(from_entries(2, n, entries));
    solver.iparam(USER_PERM) = 1;
    solver.iparam(PANEL_WIDTH) = 8;
    // The order is forced to keep the dense row first: eliminating it couples all the others.
    // Placed last, it would cause no fill at all.
    std::iota(solver.perm.begin(), solver.perm.end(), 1);
    ASSERT_EQ(solver.call(11), 0);
    // A count too large for an int is reported as negative thousands, rounded up past the exact
    // value: 70000 * 70008 / 2 = 2,450,280,000 entries give -2450281.
    EXPECT_EQ(solver.iparam(FACTOR_ENTRIES), -(int64_t(n) * (n + 8) / 2 + 1000) / 1000);
    EXPECT_NEAR(solver.iparam(GIGAFLOPS), 1e-9 * n * n * n / 3, 10);
    EXPECT_GT(solver.iparam(FACTOR_MEMORY), int64_t(n) * n / 2 * 8 / 1024);
}

TEST(Counts, ForetellTheMemory) {
    // Adds the heap blocks in use to those that malloc has mapped separately, since large arrays
    // appear only in the second number.
    auto kilobytes_in_use = [] { return double(mallinfo2().uordblks + mallinfo2().hblkhd) / 1024; };
    if (kilobytes_in_use() == 0) GTEST_SKIP() << "a sanitizer has taken over the heap";
    for (int type : {2, -4, 11})
        for (int threads : {1, 4}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", " << threads << " threads");
            Solver solver(grid(type, 22, 22, 22), threads);
            ASSERT_EQ(solver.call(11), 0);
            // The baseline is taken after the analysis, so that only what the factorization and
            // the solution leave allocated is held against the estimate.
            const double estimate = solver.iparam(FACTOR_MEMORY), before = kilobytes_in_use();
            ASSERT_EQ(solver.solve(23).error, 0);
            EXPECT_NEAR(kilobytes_in_use() - before, estimate, 0.2 * estimate);
        }
}

TEST(Counts, ForetellTheMemoryOfAMatrixThatIsKeptForReplacedPivots) {
    Solver solver(saddle_point(100, 100, 1, 3000));
    ASSERT_EQ(solver.call(11), 0);
    const int estimate = solver.iparam(FACTOR_MEMORY);
    ASSERT_EQ(solver.call(22), 0);
    // Without a replaced pivot the run would not reach the case that this test is about.
    ASSERT_GT(solver.iparam(PERTURBED_PIVOTS), 0);
    EXPECT_LE(solver.iparam(FACTOR_MEMORY), estimate);
}

TEST(Order, IsTheSameForEveryNumberOfThreads) {
    for (const Problem& problem : {grid(11, 190, 180), grid(2, 26, 26, 26), constrained_grid(-2, 170, 5000, 1)})
        for (int method : {2, 3}) {
            auto run = [&](int threads) {
                Solver solver(problem, threads);
                solver.iparam(SCALING) = solver.iparam(MATCHING) = solver.iparam(PIVOTING) = 1;
                solver.iparam(ORDERING) = method;
                const auto solution = solver.solve(13);
                // Runs that agree could still agree on a wrong result, so the solution is checked
                // on its own as well.
                EXPECT_LT(solution.backward_error, 1e-13);
                return std::tuple(orders_of(solver).order, solver.iparam(FACTOR_ENTRIES), solution.x);
            };
            // The tuples are compared exactly: the solution must be equal to the last bit, not
            // just close.
            const auto serial = run(1);
            for (int threads : {3, 8})
                EXPECT_TRUE(run(threads) == serial) << "type " << problem.type << ", " << threads << " threads";
        }
}

TEST(Order, OfTheCallerStaysAsItIs) {
    for (int type : {2, -2, 11}) {
        SCOPED_TRACE(type);
        Solver solver(type == -2 ? constrained_grid(-2, 12, 30, 1) : with_blocks(grid(type, 8, 8), 2, 3), 4);
        const Indices given = Dice(5).shuffle(solver.problem.n);
        std::ranges::transform(given, solver.perm.begin(), [](int v) { return v + 1; });
        // Matching, pivoting and both hints could each suggest another order; they are switched on
        // to show that the given one wins. The hints fit the matrices made by with_blocks, but not
        // the constrained grid.
        solver.iparam(USER_PERM) = solver.iparam(MATCHING) = solver.iparam(PIVOTING) = 1;
        solver.iparam(BLOCK_SIZE) = 2;
        solver.iparam(DENSE_COLUMNS) = 3;
        EXPECT_LT(solver.solve(13).backward_error, 1e-13);
        EXPECT_EQ(orders_of(solver).order, given);
    }
}

TEST(Order, IsExportedOnlyFromAnAnalysis) {
    Solver solver(grid(2, 5, 4));
    // orders_of fills its arrays with -1 beforehand, so -1 throughout shows that there was no
    // order to export, here before the analysis and below after the release.
    EXPECT_THAT(orders_of(solver).order, testing::Each(-1));
    solver.iparam(USER_PERM) = -1;
    ASSERT_EQ(solver.call(11), 0);
    Orders orders = orders_of(solver);
    EXPECT_EQ(orders.matching, identity(20));
    for (int& v : orders.order) ++v;
    EXPECT_EQ(orders.order, solver.perm);
    ASSERT_EQ(solver.call(-1), 0);
    EXPECT_THAT(orders_of(solver).order, testing::Each(-1));
}

// A copy that ends the program when it is written to.
class ReadOnly {
public:
    explicit ReadOnly(const Indices& indices)
        : bytes_(indices.size() * sizeof(int)),
          memory_(mmap(nullptr, bytes_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0)) {
        std::memcpy(memory_, indices.data(), bytes_);
        // Only after the copy is made can the pages be closed to writing.
        mprotect(memory_, bytes_, PROT_READ);
    }
    ~ReadOnly() { munmap(memory_, bytes_); }
    int* data() const { return static_cast<int*>(memory_); }

private:
    // Must stay ahead of memory_, whose initializer uses it: members are initialized in the order
    // of declaration.
    size_t bytes_;
    void* memory_;
};

Vector solve_with_hints(const Problem& problem, int block_size, int dense) {
    Solver s(problem, 2);
    s.iparam(BLOCK_SIZE) = block_size;
    s.iparam(DENSE_COLUMNS) = dense;
    s.iparam(MATCHING) = 1;
    // The library is called directly, and not through Solver, so that it gets these protected
    // copies: a hint must not lead it to alter the caller's structure, even for a while.
    const ReadOnly ia(problem.ia), ja(problem.ja);
    Vector b = random_vector(problem), x(b.size());
    const int one = 1, phase = 13;
    int error;
    veldris(s.handle, &one, &one, &problem.type, &phase, &problem.n, s.problem.a.data(), ia.data(), ja.data(), nullptr,
            &one, s.integers, &s.message_level, b.data(), x.data(), &error, s.doubles);
    EXPECT_EQ(error, 0);
    return x;
}

TEST(Hints, RightOrWrongNeverChangeTheSolution) {
    const std::pair<int, int> hints[] = {{3, 0}, {0, 2},   {3, 2},   {2, 0},     {4, 1},  {7, 5},
                                         {0, 9}, {0, 127}, {0, 128}, {500, 500}, {-3, -2}};
    for (int type : all_types) {
        // 42 grid points in blocks of 3 and 2 dense unknowns make 128. The hints {3, 2} are thus
        // right, 127 and 128 dense cover all but one or all unknowns, and 500 goes beyond the
        // matrix.
        const Problem problem = with_blocks(grid(type, 7, 6), 3, 2);
        const Vector plain = solve_with_hints(problem, 0, 0);
        // This solution is the yardstick for the hinted ones, so it has to be accurate itself.
        ASSERT_LT(backward_error(problem, plain, random_vector(problem)), 1e-15);
        for (const auto& [block_size, dense] : hints)
            EXPECT_THAT(solve_with_hints(problem, block_size, dense),
                        testing::Pointwise(testing::DoubleNear(1e-13), plain))
                << "type " << type << ", blocks of " << block_size << ", " << dense << " dense";
    }
}

TEST(Hints, CostNoFill) {
    auto entries = [](int block_size, int dense) {
        Solver solver(with_blocks(grid(2, 30, 30), 3, 4));
        solver.iparam(BLOCK_SIZE) = block_size;
        solver.iparam(DENSE_COLUMNS) = dense;
        EXPECT_EQ(solver.call(11), 0);
        return solver.iparam(FACTOR_ENTRIES);
    };
    const int plain = entries(0, 0);
    // {3, 4} describes the matrix truly, the others only in part or wrongly; 1000 dense columns
    // would be over a third of its 2704 unknowns.
    for (const auto& [block_size, dense] : {std::pair{3, 4}, {3, 0}, {2, 0}, {0, 1000}})
        EXPECT_LT(entries(block_size, dense), 1.15 * plain) << block_size << ", " << dense;
}

}  // namespace
