// Whole solves: every kind of factor, shape of tree, number of right-hand sides and of threads.
#include <omp.h>

#include <numeric>
#include <thread>

#include "factors.hpp"

using namespace solve_tests;

namespace {

// `cliques` dense blocks; the last `hubs` rows are joined to all others.
Problem clusters(int cliques, int size, int hubs) {
    // Lists the upper triangle with its diagonal, each entry once. For clusters(2, 3, 1), n is 7
    // and row 4 gets columns 4 and 5 of its clique, then the hub column 6. Hub rows get nothing
    // from the first inner loop. Without cliques all is one dense block, but size must still not
    // be zero, since it divides i.
    const int n = cliques * size + hubs;
    std::vector<Entry> entries;
    for (int i = 0; i < n; ++i) {
        for (int j = i; j < std::min(n - hubs, (i / size + 1) * size); ++j) entries.push_back({i, j, 1});
        for (int j = std::max(i, n - hubs); j < n; ++j) entries.push_back({i, j, 1});
    }
    return from_entries(2, n, entries);
}

Vector column(const Problem& problem, const Vector& columns, int number) {
    const int length = problem.n * problem.width();
    return {columns.begin() + number * length, columns.begin() + (number + 1) * length};
}

class Sweeps : public testing::TestWithParam<FactorKind> {};
INSTANTIATE_TEST_SUITE_P(Solve, Sweeps, testing::ValuesIn(factor_kinds), name_of);

}  // namespace

// The right-hand side is made from a known solution. The result on one thread is checked against
// that solution and then serves as the exact reference for the other thread counts, all with the
// same factor.
TEST_P(Sweeps, SolveEveryShapeWithTheSameBitsOnAnyNumberOfThreads) {
    struct Shape {
        const char* name;
        Problem graph;
        int pivot_width = 0;
        bool natural_order = false;
    };
    // Static, so that the graphs are built once and shared by all kinds of factor.
    static const Shape shapes[] = {
        {"one pair", grid(2, 1, 1)},
        {"small cube", grid(2, 5, 4, 3)},
        {"small cube, pivot blocks of 3", grid(2, 5, 4, 3), 3},
        {"cube", grid(2, 11, 11, 10)},
        {"cube, pivot blocks of 5", grid(2, 11, 10, 10), 5},
        {"dense, pivot blocks of 200", clusters(0, 1, 290), 200},
        {"thin plate", grid(2, 500, 4)},
        {"band", grid(2, 12, 200), 0, true},
        {"forest", clusters(900, 3, 0)},
        {"arrow", clusters(600, 1, 45), 0, true},
    };
    const FactorKind& kind = GetParam();
    for (const Shape& shape : shapes) {
        Solver solver(kind.problem(shape.graph), 4);
        kind.set(solver);
        solver.iparam(PANEL_WIDTH) = shape.pivot_width;
        solver.iparam(USER_PERM) = shape.natural_order;
        // The identity order, counted from 1. It is filled in for every shape, but USER_PERM is
        // set only for those with natural_order.
        std::iota(solver.perm.begin(), solver.perm.end(), 1);
        ASSERT_EQ(solver.call(12), 0) << shape.name;
        for (int transposed = 0; transposed <= kind.is_lu(); ++transposed)
            for (int columns : {1, 3, 17, 60}) {
                SCOPED_TRACE(testing::Message()
                             << shape.name << ", " << columns << " columns, transposed " << transposed);
                solver.iparam(TRANSPOSED) = transposed;
                solver.iparam(THREADS) = 1;
                const Vector expected = random_vector(solver.problem, columns);
                const Vector b = multiply(solver.problem, expected, transposed), x = solved(solver, b);
                EXPECT_LT(distance(x, expected), kind.tolerance());
                for (int threads : {2, 8}) {
                    // Where OpenMP offers only four threads, the request for 8 becomes 4.
                    solver.iparam(THREADS) = std::min(threads, omp_get_max_threads());
                    // The comparison is exact, and a NaN left in the result would fail it too,
                    // since NaN is unequal to itself.
                    EXPECT_TRUE(solved(solver, b) == x) << threads << " threads";
                }
            }
    }
}

// Also passes over the supernodes that hold only zeros, among which NaN does not count.
TEST_P(Sweeps, KeepColumnsAndCallsApart) {
    const FactorKind& kind = GetParam();
    Solver solver(kind.problem(grid(2, 11, 10, 10)), 4);
    kind.set(solver);
    ASSERT_EQ(solver.call(12), 0);
    const Problem& problem = solver.problem;
    const int length = problem.n * problem.width();
    const Vector dense = random_vector(problem), before = solved(solver, dense);

    Vector b(5 * length);  // the first column stays zero
    b[1 * length + 700] = NAN;
    b[2 * length + 5] = 1;
    b[3 * length + 900] = INFINITY;
    b[5 * length - 1] = 1e200;
    // All five columns go through one call, so the finite ones are solved beside NaN and infinity.
    // The zero column must come out exactly zero, and columns 2 and 4 must agree with solves of
    // their own.
    const Vector x = solved(solver, b);
    EXPECT_TRUE(column(problem, x, 0) == Vector(length));
    for (int k : {2, 4}) {
        EXPECT_LT(backward_error(problem, column(problem, x, k), column(problem, b, k)), kind.tolerance());
        EXPECT_LT(distance(solved(solver, column(problem, b, k)), column(problem, x, k)), 1e-12);
    }
    const auto is_nan = [](double v) { return std::isnan(v); };
    EXPECT_TRUE(std::ranges::any_of(column(problem, x, 1), is_nan));

    Vector poison = column(problem, b, 1), result(length);
    // Called directly because solved() would also demand a return value of 0. The NaN has to
    // spread over more than half of the result, and the next solve must show no trace of it.
    solver.call(33, poison.data(), result.data());
    EXPECT_GT(std::ranges::count_if(result, is_nan), length / 2);
    EXPECT_TRUE(solved(solver, dense) == before);
}

TEST(Solve, UndoesTheMatchingAndScalingOfWildRows) {
    for (int type : {11, 13}) {
        // The rows are multiplied by factors between 1e-6 and 1e6, and refinement is off, so the
        // accuracy must come from the factor and the sweeps.
        Solver solver(shuffled(paired(type, grid(2, 20, 20)), 1e6));
        solver.iparam(REFINEMENT) = -99;
        ASSERT_EQ(solver.call(12), 0);
        const Vector expected = random_vector(solver.problem, 2);
        EXPECT_LT(distance(solved(solver, multiply(solver.problem, expected)), expected), 1e-10);
    }
}

// Every other caller gets a team of one whatever it asks for, as it would inside a region of its own.
TEST(Solve, ServesManyCallersWithOneFactor) {
    Solver solver(paired(11, grid(2, 11, 11, 10)), 4);
    ASSERT_EQ(solver.call(12), 0);
    const Problem& problem = solver.problem;
    constexpr int callers = 4;
    std::vector<Vector> b, expected;
    for (int k = 0; k < callers; ++k) {
        // The callers have 1, 1, 23 and 34 columns, so narrow and wide solves run at the same
        // time.
        b.push_back(random_vector(problem, 1 + 11 * (k / 2) * k, k));
        expected.push_back(solved(solver, b[k]));
    }
    const auto call = [&](int k) {
        int iparam[64], error = -1, phase = 33, columns = int(b[k].size()) / problem.n;
        double dparam[64] = {};
        // Each caller has its own parameters, error code and solution; the handle, the matrix and
        // perm are shared. Five rounds make it likelier that the calls overlap.
        std::copy_n(solver.integers, 64, iparam);
        Vector x(b[k].size());
        for (int round = 0; round < 5; ++round) {
            veldris(solver.handle, &solver.max_fac_store, &solver.matrix_number, &problem.type, &phase, &problem.n,
                    solver.problem.a.data(), solver.problem.ia.data(), solver.problem.ja.data(), solver.perm.data(),
                    &columns, iparam, &solver.message_level, b[k].data(), x.data(), &error, dparam);
            EXPECT_EQ(error, 0);
            EXPECT_TRUE(x == expected[k]) << "caller " << k;
        }
    };
    // Declared last and so destroyed first: the jthreads join before b, expected and call, which
    // they use by reference, go away.
    std::vector<std::jthread> threads;
    for (int k = 0; k < callers; ++k)
        threads.emplace_back([&, k] {
            if (k % 2) omp_set_max_active_levels(0);
            call(k);
        });
}
