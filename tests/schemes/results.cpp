// The two-level and the out-of-core scheme give what the ordinary one gives, and say in the control record what they
// do.
#include <filesystem>
#include <thread>

#include "entry/caller.hpp"
#include "factor/problems.hpp"

namespace {

using namespace harness;

const Settings out_of_core{{OUT_OF_CORE, 3}}, two_levels{{TWO_LEVEL, 1}, {NODES, 3}};

// Word 73 is positive with the out-of-core scheme, and word 89 is 2 with the two-level one.
bool is_in_force(Solver& solver) { return record_word(solver.handle, 73) > 0 || record_word(solver.handle, 89) == 2; }

// A grid whose last unknown meets all the others.
Problem with_dense_row(const Problem& problem) {
    std::vector<Entry> entries = entries_of(problem);
    // The loop runs one past the old unknowns: i = n is the new unknown itself and gets the
    // diagonal 3, the others a coupling of 0.01.
    for (int i = 0; i <= problem.n; ++i) entries.push_back({i, problem.n, i < problem.n ? 0.01 : 3});
    return from_entries(problem.type, problem.n + 1, entries);
}

TEST(Schemes, GiveTheResultsOfAnOrdinaryFactorWithTheSameBitsOnAnyThreads) {
    const struct {
        const char* what;
        Problem problem;
        Settings entries;
    } cases[] = {
        {"tiled separators", grid(-2, 17, 17, 17), {}},
        {"complex", grid(6, 12, 12, 12), {}},
        {"complex, pivots of order 1", grid(6, 40, 40), {{PIVOTING, 0}, {ORDERING, 3}}},
        {"pairs and scaling", saddle_point(13, 13, 13, 700), {{SCALING, 1}, {MATCHING, 1}, {PIVOTING, 1}}},
        {"interchanges", random_problem({6, 1}, 250, 2), {{MATCHING, 1}, {PANEL_WIDTH, 10}}},
        {"dense row, METIS", with_dense_row(grid(-2, 45, 45)), {{DENSE_COLUMNS, 1}, {METIS_OPTIONS, 1}}},
    };
    for (const auto& [what, problem, entries] : cases)
        for (const Settings& scheme : {out_of_core, two_levels}) {
            // The two-level scheme is compared on the real problems alone.
            if (problem.type == 6 && scheme == two_levels) continue;
            SCOPED_TRACE(testing::Message() << what << ", " << testing::PrintToString(scheme));
            const Vector b = random_vector(problem, 19);
            // The scheme is set after the entries of the case, so it wins where both name the same
            // one. The pair holds the solution of the whole run and that of a separate phase 33,
            // so both ways of solving are compared.
            const auto solve = [&](Solver& solver, const Settings& more) {
                solver.set(entries);
                solver.set(more);
                solver.iparam(DETERMINANT) = 1;
                const auto solution = solver.solve(13, b);
                EXPECT_EQ(solution.error, 0);
                EXPECT_LT(solution.backward_error, accurate);
                return std::pair(solution.x, solver.solve(33).x);
            };
            Solver ordinary(problem);
            solve(ordinary, {});
            std::pair<Vector, Vector> first;
            for (int threads : {1, 3, 8}) {
                Solver solver(problem, threads);
                const auto solutions = solve(solver, scheme);
                // The run on one thread is the measure for 3 and 8 threads, without any tolerance.
                // The ordinary factor may differ in its last bits, so it is compared by counts and
                // determinant.
                if (threads == 1) first = solutions;
                EXPECT_TRUE(solutions == first) << threads << " threads";
                EXPECT_TRUE(is_in_force(solver));
                for (int count : {14, 22, 23}) EXPECT_EQ(solver.iparam(count), ordinary.iparam(count));
                EXPECT_NEAR(solver.dparam(LOG_DETERMINANT), ordinary.dparam(LOG_DETERMINANT), 1e-8);
                // Phases that differ by a full turn are equal: 3.1 and -3.1831853 are 6.2831853
                // apart, which leaves a remainder of about 0.
                EXPECT_NEAR(
                    std::remainder(solver.dparam(DETERMINANT_PHASE) - ordinary.dparam(DETERMINANT_PHASE), 2 * M_PI), 0,
                    1e-8);
            }
        }
}

TEST(Schemes, ServeStagesRefinementIterationChangedValuesAndSolvesAtOnce) {
    for (const Settings& scheme : {out_of_core, two_levels}) {
        SCOPED_TRACE(testing::PrintToString(scheme));
        Solver solver(grid(2, 12, 12, 12), 4);
        // A reference, so the changes of type and values below reach the solver.
        Problem& problem = solver.problem;
        problem.type = -2;  // with positive pivots, whose roots exist
        solver.set(scheme);
        solver.iparam(PERTURBATION) = 8;
        const Vector b = random_vector(problem, 2);
        const auto whole = solver.solve(13, b);
        ASSERT_TRUE(whole.error == 0 && is_in_force(solver));

        // Each list is one way to cut a solve into parts. The result of a stage is the right side
        // of the next, so x starts as b and ends as the solution.
        for (const std::vector<int>& stages : {std::vector{1, 2}, {-1, -2, -3}, {-12, -23}}) {
            Vector x = b;
            for (int stage : stages) {
                solver.iparam(STAGE) = stage;
                x = solver.solve(33, x).x;
            }
            EXPECT_LT(backward_error(problem, x, b), accurate) << "from stage " << stages[0];
        }
        // Otherwise the solves below would do a part of the work only.
        solver.iparam(STAGE) = 0;

        std::vector<std::jthread> callers;
        for (int k = 0; k < 3; ++k)
            callers.emplace_back([&] {
                Arguments arguments(solver, 33);
                // The callers share the handle, but a call also writes to its parameters, so each
                // has its own copy of these and its own vectors.
                std::vector<int> iparam(solver.integers, solver.integers + 64);
                arguments.iparam = iparam.data();
                arguments.dparam = nullptr;
                EXPECT_EQ(arguments.call(), 0);
                EXPECT_LT(backward_error(problem, arguments.solution, arguments.right_side), accurate);
            });
        // Destroying the threads joins them. This must come before the matrix changes, since they
        // read it.
        callers.clear();

        value_at(problem, 0, 0) *= 1 + 1e-5;  // the factor is now that of a nearby matrix
        // Phase 33 keeps the old factor, so the correction has to come from refinement in the
        // first case and from the iteration alone in the second, where refinement is off.
        for (const Settings& remedy : {Settings{{REFINEMENT, 3}}, {{REFINEMENT, 0}, {KRYLOV, -141}}}) {
            solver.set(remedy);
            EXPECT_TRUE(solves(solver, 33));
        }
        solver.set({{KRYLOV, 0}, {CHANGED_VALUES, 1}});
        // The second half of ja holds one mark for each entry, all 0 after the resize. The mark
        // set next belongs to entry 0, the diagonal value changed above, and the call must clear
        // it again.
        problem.ja.resize(2 * problem.entries());
        problem.ja[problem.entries()] = 1;
        EXPECT_TRUE(solves(solver, 23));
        EXPECT_EQ(problem.ja[problem.entries()], 0);
    }
}

TEST(OutOfCore, StartsAgainAfterARunawayAndTellsABadPivotFromABadFile) {
    Solver marching(marching_problem(40, 30), 4);
    keep_order(marching);
    marching.set(out_of_core);
    EXPECT_TRUE(solves(marching, 13));
    EXPECT_EQ(marching.iparam(PERTURBED_PIVOTS), 40 * 30);  // each constraint is shifted
    EXPECT_EQ(marching.iparam(NEGATIVE_EIGENVALUES), 40 * 30);

    // The pivots of the domain are usable, but its boundary rows overflow.
    Solver solver(from_rows(-2, {{1e-200, 0, 1e200}, {0, 1, 1}, {1e200, 1, 1}}));
    keep_order(solver);
    solver.set({{OUT_OF_CORE, 1}, {PERTURBATION, 0}});
    solver.message_level = 1;
    EXPECT_THAT(output_of([&] { EXPECT_EQ(solver.call(12), -4); }).err, testing::HasSubstr("zero pivot"));
}

// The subtrees of this order are no runs of supernodes. Threads that took them for such would wait for ever.
TEST(OutOfCore, FollowsAGivenOrderThatIsNoPostorder) {
    Solver solver(grid(-2, 41, 41), 4);
    solver.iparam(USER_PERM) = 1;
    // There are 41 * 41 = 1681 unknowns, and 7 has no factor in common with that, so each number
    // from 1 to 1681 occurs once: k = 240 gives 1681 and k = 241 gives 7.
    for (int k = 0; k < solver.problem.n; ++k) solver.perm[k] = 7 * k % solver.problem.n + 1;
    solver.set(out_of_core);
    EXPECT_TRUE(solves(solver, 13));
}

TEST(Schemes, AreInForceOnlyWhereTheyCanBe) {
    // The control words 59, 73, 85, 88 and 89; -1: any.
    const struct {
        int type;
        Settings entries;
        std::array<int, 5> words;
    } cases[] = {
        {-2, {{OUT_OF_CORE, 1}}, {2, 1, 0, 1, 0}},
        {6, {{OUT_OF_CORE, 1}, {THREADS, 3}}, {4, 1, 0, 1, 0}},
        {6, {{OUT_OF_CORE, 2}, {SINGLE_PRECISION, 1}}, {4, 2, 0, 1, 0}},
        {-2, {{OUT_OF_CORE, 99}}, {8, 99, 0, 1, 0}},
        {-2, {{OUT_OF_CORE, 2}, {ORDERING, 4}}, {1, 2, 0, 1, 0}},
        {-2, {{OUT_OF_CORE, 2}, {SCHUR_SIZE, 5}}, {-1, 0, 0, 1, 0}},
        {6, {{OUT_OF_CORE, 2}, {PARTIAL_SOLVE, 1}}, {-1, 0, 0, 1, 0}},
        {-2, {{OUT_OF_CORE, 2}, {SINGLE_PRECISION, 1}}, {-1, 0, 0, 1, 0}},
        {-4, {{OUT_OF_CORE, 2}}, {-1, 0, 0, 1, 0}},
        {-2, {{TWO_LEVEL, 2}, {NODES, 4}, {OUT_OF_CORE, 1}, {SINGLE_PRECISION, 1}}, {2, 1, 0, 1, 0}},
        {-2, {{TWO_LEVEL, 1}, {NODES, 5}}, {8, 0, 2, 8, 2}},
        {-2, {{TWO_LEVEL, 1}, {NODES, 1}, {THREADS, 3}}, {1, 0, 2, 1, 2}},
        {-2, {{TWO_LEVEL, 1}, {NODES, 16}}, {-1, 0, 0, 1, 0}},
        {-2, {{TWO_LEVEL, 1}, {NODES, INT_MAX}}, {-1, 0, 0, 1, 0}},
        {-2, {{TWO_LEVEL, 1}, {NODES, 2}, {SCHUR_SIZE, 5}}, {-1, 0, 0, 1, 0}},
        {-2, {{TWO_LEVEL, 1}, {NODES, 2}, {ORDERING, 3}}, {-1, 0, 0, 1, 0}},
        {-2, {{TWO_LEVEL, 1}, {NODES, 1}, {THREADS, 2}, {ORDERING, 0}}, {1, 0, 0, 1, 0}},
    };
    for (const auto& [type, entries, words] : cases) {
        SCOPED_TRACE(testing::Message() << "type " << type << ", " << testing::PrintToString(entries));
        // A file left by an earlier case would pass for one of this case in the last check.
        std::filesystem::remove("veldris-ooc-domain-1.mat");
        Solver solver(grid(type, 45, 45));
        solver.set(entries);
        ASSERT_EQ(solver.call(12), 0);
        for (int k = 0; int word : {59, 73, 85, 88, 89})
            if (const int expected = words[k++]; expected >= 0) {
                EXPECT_EQ(record_word(solver.handle, word), expected) << "word " << word;
            }
        // The expectation follows from the settings and not from the control words, so this entry
        // does not tell whether the scheme is in force.
        EXPECT_EQ(solver.iparam(TWO_LEVEL), entries.contains(51) ? 2 : 0);
        EXPECT_EQ(std::filesystem::exists("veldris-ooc-domain-1.mat"), words[1] > 0);
    }
}

// Four grids that meet in one last unknown. Each has an unknown of its own that meets nothing else.
TEST(TwoLevels, SumEachPartApartAndThenInPairs) {
    const Problem one = grid(-2, 16, 16);
    // Each part has the 256 unknowns of its grid and one more, so the parts start at 0, 257, 514
    // and 771, and the hub is unknown 1028.
    const int size = one.n + 1, hub = 4 * size;
    std::vector<Entry> entries{{hub, hub, 3}};
    for (int first = 0; first < hub; first += size) {
        for (const Entry& e : entries_of(one)) entries.push_back({first + e.row, first + e.column, e.value});
        entries.push_back({first + one.n, first + one.n, 1});
        // These zeros and those of the next line count in the pattern alone. They tie the parts to
        // the hub, and the extra unknown to its grid, without changing a value.
        for (int i = 0; i < size; ++i) entries.push_back({first + i, hub, 0});
        for (int i = 0; i < one.n; i += 5) entries.push_back({first + i, first + one.n, 0});
    }
    Solver solver(from_entries(-2, hub + 1, entries), 2);
    solver.set({{TWO_LEVEL, 2}, {NODES, 4}, {USER_PERM, -1}, {PERTURBATION, 0}});
    ASSERT_EQ(solver.call(11), 0);
    ASSERT_EQ(record_word(solver.handle, 88), 4);
    ASSERT_EQ(record_word(solver.handle, 55), 1);
    // The order lists unknowns from 1. Each run of 257 places must hold the unknowns of a single
    // part, or the sums below would not be formed part by part.
    for (int k = 0; k < hub; ++k) ASSERT_EQ((solver.perm[k] - 1) / size, (solver.perm[k / size * size] - 1) / size);

    // One after the other, 3 - 1 - 0 - 2^60 + 2^60 is 0.
    const std::pair<double, double> pivot_and_coupling[] = {{1, 1}, {1, 0}, {1, 0x1p30}, {-1, 0x1p30}};
    for (int part = 0; part < 4; ++part) {
        // Finds the part that stands at this place of the order, as the pairs follow the order and
        // not the numbering. A first unknown of 600 gives 599 / 257 = 2, hence 514 + 256 = 770.
        const int own = (solver.perm[part * size] - 1) / size * size + one.n;
        std::tie(value_at(solver.problem, own, own), value_at(solver.problem, own, hub)) = pivot_and_coupling[part];
    }
    Vector b(hub + 1);
    b[hub] = 1;
    // The values depend on the order, so phase 11 had to come first, and this call factors with
    // that order.
    const auto solution = solver.solve(23, b);
    EXPECT_EQ(solution.error, 0);
    // The right side is 1 at the hub and 0 elsewhere, so the hub gets 1 / 2, exactly.
    EXPECT_EQ(solution.x[hub], 0.5);
}

}  // namespace
