// Random patterns under random combinations of the settings: the faults that hide between two features. The matrices
// are diagonally dominant, so that every combination must solve them and the inertia is that of the diagonal.
// More cases: VELDRIS_TEST_SEEDS=100000 test_random
#include <gtest/gtest.h>

#include "solver.hpp"
#include "support/dice.hpp"

namespace {

using namespace harness;

using Edges = std::vector<std::pair<int, int>>;

// Bands, scattered entries, cliques and long rows, in any mixture; often with several components.
Edges random_edges(Dice& dice, int n) {
    // With at least 2 rows this edge is no loop, so the list is never empty.
    Edges edges{{0, n - 1}};
    for (int bands = dice.below(4); bands--;)
        for (int i = 0, distance = 1 + dice.below(std::min(n, 30)); i + distance < n; ++i)
            if (!dice.one_in(20)) edges.push_back({i, i + distance});
    for (int k = dice.among({0, n / 10, n, 2 * n}); k--;) edges.push_back({dice.below(n), dice.below(n)});
    for (int cliques = dice.below(3); cliques--;) {
        // The size stays below n, so `n - size` is at least 1 and there is always a place to
        // begin.
        const int size = dice.below(std::min(n, 150)), first = dice.below(n - size);
        for (int i = 0; i < size; ++i)
            for (int j = 0; j < i; ++j) edges.push_back({first + j, first + i});
    }
    for (int rows = dice.among({0, 0, 1, 3}); rows--;)
        for (int row = dice.below(n), j = 0; j < n; j += 1 + dice.below(2)) edges.push_back({row, j});
    // Loops go because the diagonal is written separately, with a weight of its own.
    std::erase_if(edges, [](auto edge) { return edge.first == edge.second; });
    return edges;
}

// Values on these edges; `negative` receives the number of negative diagonal entries.
Problem dominant_matrix(Dice& dice, int type, int n, const Edges& edges, int& negative) {
    Problem shape;
    shape.type = type;
    const auto value = [&] { return Complex(dice.signed_unit(), shape.width() == 2 ? dice.signed_unit() : 0); };
    std::vector<Entry> entries;
    // For each index, 1 plus the sizes of the entries off the diagonal in its row and column. As
    // the diagonal gets this value, it exceeds their sum by 1: 0.3 and -0.5 give 1.8. A repeated
    // edge is counted each time, so dominance holds even if its values are added up.
    std::vector<double> weight(n, 1);
    const auto add = [&](int i, int j) {
        entries.push_back({i, j, value()});
        for (int k : {i, j}) weight[k] += std::abs(entries.back().value);
    };
    for (auto [i, j] : edges) {
        shape.triangular() ? add(std::min(i, j), std::max(i, j)) : add(i, j);
        // These types need a symmetric pattern but not symmetric values, so the mirror entry draws
        // its own.
        if (type == 1 || type == 3) add(j, i);
    }
    negative = 0;
    for (int i = 0; i < n; ++i) {
        // Types 2 and 4 are positive definite, so their diagonal is never flipped.
        const bool flipped = type != 2 && type != 4 && dice.one_in(3);
        negative += flipped;
        entries.push_back({i, i, flipped ? -weight[i] : weight[i]});
    }
    return from_entries(type, n, std::move(entries));
}

void choose_analysis_settings(Dice& dice, Solver& solver) {
    solver.iparam(ORDERING) = dice.below(5);
    solver.iparam(PARALLEL_ORDERING) = dice.below(2);
    solver.iparam(SCALING) = dice.below(2);
    solver.iparam(MATCHING) = dice.among({0, 0, 1, 1, 2, 3, 4});
    solver.iparam(PANEL_WIDTH) = dice.among({0, 0, 0, 1, 2, 7, 200});
    solver.iparam(BLOCK_SIZE) = dice.among({0, 0, 0, 2, 3});
    solver.iparam(DENSE_COLUMNS) = dice.among({0, 0, 0, 1, 4});
    solver.iparam(OUT_OF_CORE) = dice.among({0, 0, 0, 0, 1, 3});
    solver.iparam(TWO_LEVEL) = dice.among({0, 0, 1});
    solver.iparam(NODES) = dice.among({1, 2, 3});
    solver.iparam(USER_PERM) = dice.among({0, 0, 0, 0, -1, 1});
    // Drawn whatever USER_PERM says, and counted from 1 as the solver expects. It serves as the
    // caller's ordering when that setting is 1.
    solver.perm = dice.shuffle(solver.problem.n);
    for (int& index : solver.perm) ++index;
}

void choose_numerical_settings(Dice& dice, Solver& solver) {
    solver.iparam(THREADS) = dice.among({1, 2, 3, 8});
    solver.iparam(PIVOTING) = dice.below(solver.problem.type == -2 || solver.problem.type == 11 ? 4 : 2);
    solver.iparam(SINGLE_PRECISION) = dice.one_in(4);
    // Factors in single precision need refinement to reach the error bound of 1e-13, which is
    // asked of both precisions.
    solver.iparam(REFINEMENT) = solver.iparam(SINGLE_PRECISION) ? 6 : dice.among({0, 0, 2, -2});
    solver.iparam(TRANSPOSED) = dice.below(2);
    solver.iparam(SOLUTION_IN_B) = dice.one_in(4);
    solver.iparam(PARALLEL_FACTORIZATION) = dice.below(2);
    solver.iparam(DETERMINANT) = dice.below(2);
}

void try_seed(unsigned seed) {
    // The matrix, the settings and the right-hand sides all come from the seed, so a reported seed
    // leads back to its case. Adding or moving a draw changes what the seeds stand for.
    Dice dice(seed);
    const int type = all_types[dice.below(std::size(all_types))], n = 2 + dice.below(dice.among({8, 60, 400, 1500}));
    SCOPED_TRACE(testing::Message() << "seed " << seed << ", type " << type << ", " << n << " rows");
    const Edges edges = random_edges(dice, n);
    int negative;
    Solver solver(dominant_matrix(dice, type, n, edges, negative), dice.among({1, 3, 8}));
    choose_analysis_settings(dice, solver);
    ASSERT_EQ(solver.call(11), 0);

    // The analysis is not repeated: the second round puts new values on the same edges, so one
    // analysis has to serve both.
    for (int round = 0; round < 2; ++round) {
        choose_numerical_settings(dice, solver);
        const Vector b = random_vector(solver.problem, dice.among({1, 1, 2, 5, 17, 40}), seed);
        const auto solution = solver.solve(23, b);
        ASSERT_EQ(solution.error, 0);
        EXPECT_LT(solution.backward_error, 1e-13);
        EXPECT_EQ(solver.iparam(PERTURBED_PIVOTS), 0);
        if (type == -2) {
            EXPECT_EQ(solver.iparam(NEGATIVE_EIGENVALUES), negative);
            EXPECT_EQ(solver.iparam(POSITIVE_EIGENVALUES), n - negative);
        }
        // Another number of threads must give the same solution bit for bit, so `==` is meant here
        // rather than a tolerance.
        solver.iparam(THREADS) = dice.among({1, 4, 7});
        EXPECT_TRUE(solver.solve(23, b).x == solution.x) << "other bits on " << solver.iparam(THREADS) << " threads";
        solver.problem.a = dominant_matrix(dice, type, n, edges, negative).a;
    }
}

TEST(Combinations, EverySettingSolvesEveryPattern) {
    for (int seed = 0, seeds = seeds_or(400); seed < seeds && !HasFailure(); ++seed) try_seed(seed);
}

}  // namespace
