// The iterative route through the main entry. Every residual here is the caller's own.
#include <sys/mman.h>
#include <zeph/solver.h>

#include <filesystem>
#include <thread>

#include "iterative_solver.hpp"

namespace {

using namespace harness;

TEST(IterativeRoute, SolvesEachTypeByEachMethodAndWritesOnlyResults) {
    for (int type : {-2, 2, 6, 11, 1})
        for (int method : {0, 1, 2, 7}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", method " << method);
            IterativeSolver solver(mesh(type));
            solver.iparam(KRYLOV_METHOD) = method;
            // What the coarse level must not get to see.
            solver.set({{KRYLOV, 61},
                        {USER_PERM, 1},
                        {STAGE, 1},
                        {PARTIAL_SOLVE, 2},
                        {SCHUR_SIZE, 20},
                        {RETURN_ORDER, 1},
                        {CHANGED_VALUES, 1},
                        {BLOCK_SIZE, 3}});
            // The -9 marks two results that the solver has to overwrite. settings() zeroes the
            // result entries in its copy of the control arrays, so the comparison at the end fails
            // if a setting was changed, for instance by not being restored after it was hidden
            // from the coarse level.
            solver.iparam(PERTURBED_PIVOTS) = solver.iparam(POSITIVE_EIGENVALUES) = -9;
            const auto before = solver.settings();
            if (type == 6 && (method == 1 || method == 2)) {
                EXPECT_EQ(solver.solve(13).error, -7);
                continue;
            }
            EXPECT_TRUE(converges(solver, 13));
            EXPECT_THAT(solver.dparam(ITERATIONS), testing::AllOf(testing::Gt(0), testing::Lt(40)));
            EXPECT_GT(solver.iparam(FACTOR_ENTRIES), solver.problem.n);
            EXPECT_EQ(solver.iparam(PERTURBED_PIVOTS), 0);
            // The mesh of types 2 and -2 is a definite Laplacian, so all n eigenvalues are
            // positive. The other types must report 0 in place of the -9.
            EXPECT_EQ(solver.iparam(POSITIVE_EIGENVALUES), type == 2 || type == -2 ? solver.problem.n : 0);
            EXPECT_EQ(solver.settings(), before);
        }
}

// A copy in pages that cannot be written.
template <class T>
auto read_only(const std::vector<T>& values) {
    const size_t bytes = values.size() * sizeof(T);
    T* pages = static_cast<T*>(mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    std::ranges::copy(values, pages);
    // From here on a write to the copy ends the process, so the solver cannot even change its
    // input and restore it later. The pages come from mmap, so the deleter has to be munmap, with
    // the size it needs.
    mprotect(pages, bytes, PROT_READ);
    return std::shared_ptr<T>(pages, [bytes](T* first) { munmap(first, bytes); });
}

TEST(IterativeRoute, AllSequencesGiveTheSameBitsAndOnlyReadTheirInput) {
    const std::vector<int> sequences[] = {{13}, {12, 33}, {11, 22, 33}, {11, 23}, {11, 33}, {12, 22, 22, 33}, {23}};
    for (int type : {-2, 6, 11}) {
        const Problem problem = mesh(type, 24);  // large enough for teams
        const auto ia = read_only(problem.ia), ja = read_only(problem.ja);
        const auto a = read_only(problem.a), b = read_only(random_vector(problem));
        Vector first;
        for (const auto& sequence : sequences) {
            // The number of threads is the place of the sequence in the list, 1 to 7, so equal
            // bits are demanded across thread counts as well as across ways to split the phases. A
            // 23 with no analysis before it and a 33 right after 11 count as complete sequences
            // here.
            IterativeSolver solver(problem, 1 + &sequence - sequences);
            for (int phase : sequence) {
                std::vector<int> iparam(solver.integers, solver.integers + 64);  // gone after the call
                Vector dparam(solver.doubles, solver.doubles + 64);
                Arguments arguments(solver, phase);
                std::tie(arguments.ia, arguments.ja, arguments.a, arguments.b, arguments.iparam, arguments.dparam) =
                    std::tuple(ia.get(), ja.get(), a.get(), b.get(), iparam.data(), dparam.data());
                ASSERT_EQ(arguments.call(), 0);
                if (phase % 10 != 3) continue;
                if (first.empty()) first = arguments.solution;
                EXPECT_TRUE(arguments.solution == first) << "type " << type << ", sequence " << &sequence - sequences;
            }
        }
    }
}

TEST(IterativeRoute, ANewFactorizationFitsValuesOfAnotherSize) {
    IterativeSolver solver(mesh(-2));
    ASSERT_TRUE(converges(solver, 13));
    const double steps = solver.dparam(ITERATIONS);
    // Dividing by 1024 changes exponents but no digits, so a preconditioner with thresholds
    // relative to the matrix should need about the same number of steps.
    for (double& value : solver.problem.a) value /= 1024;
    EXPECT_TRUE(converges(solver, 23));
    EXPECT_NEAR(solver.dparam(ITERATIONS), steps, 2);

    solver.problem = mesh(-2, 9);
    // A preconditioner built for another size is refused, and so is one for another type of the
    // same size below. Phase 23 then builds a new one without a phase 11.
    EXPECT_EQ(solver.solve(33).error, -7);
    EXPECT_TRUE(converges(solver, 23));
    solver.problem = mesh(11, 9);
    EXPECT_EQ(solver.solve(33).error, -7);
    EXPECT_TRUE(converges(solver, 23));
}

TEST(IterativeRoute, TakesSeveralColumnsAndAnyStart) {
    for (int type : {-2, 6, 11}) {
        SCOPED_TRACE(type);
        IterativeSolver solver(mesh(type));
        Vector b = random_vector(solver.problem, 3);
        const size_t length = b.size() / 3;
        std::fill_n(&b[length], length, 0);
        // x starts as NaN, which must not serve as a start, and the zero column still has to come
        // out as exact zeros. SOLUTION_IN_B makes the solver overwrite given with the solution, so
        // b itself stays untouched for the checks.
        Vector given = b, x(b.size(), NAN), in_place = b;
        solver.iparam(SOLUTION_IN_B) = 1;
        ASSERT_EQ(solver.call(13, given.data(), x.data(), 3), 0);
        EXPECT_LE(relative_residual(solver.problem, x, b), solver.dparam(RELATIVE_RESIDUAL));
        EXPECT_EQ(Vector(&x[length], &x[2 * length]), Vector(length, 0));
        EXPECT_EQ(given, x);
        const double steps = solver.dparam(ITERATIONS);

        // b and x share their memory, so the solver must not need b again once it has written x.
        ASSERT_EQ(solver.call(33, in_place.data(), in_place.data(), 3), 0);
        EXPECT_LT(relative_residual(solver.problem, in_place, b), 1e-6);
        ASSERT_EQ(solver.call(33, b.data(), x.data()), 0);  // from the solution
        EXPECT_LT(solver.dparam(ITERATIONS), steps / 2);
    }
}

TEST(IterativeRoute, AFailureHasItsCodeAndLeavesTheBestIterate) {
    for (int type : {-2, 11})
        for (int method : {0, 1, 2}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", method " << method);
            IterativeSolver solver(mesh(type));
            solver.iparam(KRYLOV_METHOD) = method;
            solver.dparam(ITERATION_LIMIT) = 2;
            const Vector b = random_vector(solver.problem);
            const auto solution = solver.solve(13, b);
            EXPECT_EQ(solution.error, VELDRIS_ERROR_STEP_LIMIT);
            EXPECT_NEAR(solver.dparam(RELATIVE_RESIDUAL), relative_residual(solver.problem, solution.x, b), 1e-12);
            // x = 0 has a residual of 1, so this bound shows that the progress of the two steps is
            // left in x despite the error.
            EXPECT_LT(solver.dparam(RELATIVE_RESIDUAL), 0.5);

            // No integer type holds 1e300, so the limit cannot simply be converted to a count.
            solver.dparam(ITERATION_LIMIT) = 1e300;
            EXPECT_THAT(solver.solve(33, Vector(b.size(), NAN)).error, testing::Lt(-100));
            EXPECT_TRUE(converges(solver, 33));
        }
}

// The sums of A x round to b where x is large enough.
TEST(IterativeRoute, ASystemWithoutSolutionIsAFailure) {
    // Three times row 1 plus twice row 2 is row 3, but the same sum over b gives -2, not -1, so no
    // x solves the system. Columns 2 and 3 are opposite: x can grow along (0, 1, 1) without
    // changing A x, until rounding hides the misfit.
    IterativeSolver solver({11, 3, {1, 4, 7, 10}, {1, 2, 3, 1, 2, 3, 1, 2, 3}, {-1, 1, -1, 1, -2, 2, -1, -1, 1}});
    const Vector b{0, -1, -1};
    const auto solution = solver.solve(13, b);
    EXPECT_LT(solution.error, 0);
    // The smallest possible residual is 1 / sqrt(14) against a norm of b of sqrt(2), about 0.19,
    // so a true report lies above 0.1.
    EXPECT_GT(solver.dparam(RELATIVE_RESIDUAL), 0.1);
}

TEST(IterativeRoute, WhoAsksForAnEarlyEndGetsNoError) {
    IterativeSolver solver(mesh(-2));
    // A result other than 0 stops the solve, here at step 1. The callback is set without a handle,
    // so it has to be removed again before the next solve, or it would end that one too.
    SetIpoptCallbackFunction([](int, double*, double*, int step, double, double) { return int(step == 1); });
    EXPECT_EQ(solver.solve(13).error, 0);
    SetIpoptCallbackFunction(nullptr);
    EXPECT_EQ(solver.dparam(ITERATIONS), 1);
    solver.dparam(ITERATION_LIMIT) = 0;
    EXPECT_EQ(solver.solve(33).error, 0);
    EXPECT_GT(solver.dparam(RELATIVE_RESIDUAL), 1e-6);

    // x would be 1e150 / 1e-200 = 1e350, beyond the range of a double. The residual of 1 is that
    // of x = 0, and unlike the limit of 0 above, this ends in an error.
    IterativeSolver overflowing({-2, 1, {1, 2}, {1}, {1e-200}});
    overflowing.dparam(ITERATION_LIMIT) = 0;
    EXPECT_EQ(overflowing.solve(13, {1e150}).error, VELDRIS_ERROR_STEP_LIMIT);
    EXPECT_EQ(overflowing.dparam(RELATIVE_RESIDUAL), 1);
}

TEST(IterativeRoute, WrongInputIsAnErrorAndACorrectedCallWorks) {
    const struct {
        void (*spoil)(Solver&);
        int error;
        const char* told;
    } cases[] = {{[](Solver& s) { s.problem.ja[5] = 1 << 30; }, -1, "out-of-bounds"},
                 {[](Solver& s) { s.problem.ia[0] = 0; }, -1, "not ge 1"},
                 {[](Solver& s) { s.problem.type = 13; }, -1, "matrix_type 13"},
                 {[](Solver& s) { s.problem.type = -2; }, -1, "upper triangular"},
                 {[](Solver& s) { s.iparam(TRANSPOSED) = 1; }, -1, "iparam(12) 1"},
                 {[](Solver& s) { s.dparam(FILL) = NAN; }, -1, "dparam(7)"},
                 {[](Solver& s) { s.problem.a[7] = NAN; }, -4, "preconditioner failed"}};
    for (const auto& c : cases)
        for (int level : {0, 1}) {
            SCOPED_TRACE(c.told);
            IterativeSolver solver(mesh(11, 5));
            std::filesystem::remove("veldris-ml.out");
            Arguments arguments(solver, 13);
            solver.message_level = level;
            c.spoil(solver);
            const Output output = output_of([&] { arguments.call(); });
            // The message level decides the code for wrong input: -1 with messages, -7 without.
            // The NaN in a passes the input check and makes the preconditioner fail, which is -4
            // at both levels.
            EXPECT_EQ(arguments.error_value, c.error == -1 && level == 0 ? -7 : c.error);
            EXPECT_EQ(output.out, "");
            EXPECT_TRUE(level ? output.err.find(c.told) != std::string::npos : output.err.empty()) << output.err;

            solver.problem = mesh(11, 5);
            solver.iparam(TRANSPOSED) = 0;
            solver.dparam(FILL) = 1e300;
            EXPECT_TRUE(converges(solver, 23));
            EXPECT_EQ(std::filesystem::exists("veldris-ml.out"), level > 0);
        }
}

TEST(IterativeRoute, TheExpectedInertiaReplacesOneThatIsNearIt) {
    IterativeSolver solver(grid(-2, 100, 90));  // 3000 negative eigenvalues
    // The computed count is 3000. An expected count that is 3 above or 1 below replaces it; 4
    // above or 2 below is too far, and the computed one is reported.
    for (auto [expected, reported] : {std::pair{3003, 3003}, {3004, 3000}, {2999, 2999}, {2998, 3000}}) {
        solver.iparam(EXPECTED_NEGATIVE) = expected;
        ASSERT_EQ(solver.call(22), 0);
        EXPECT_EQ(solver.iparam(NEGATIVE_EIGENVALUES), reported);
    }
}

TEST(IterativeRoute, TheLogTellsOfTheSameSolveAsASilentCall) {
    IterativeSolver solver(grid(-2, 12, 10));  // 40 negative eigenvalues
    const Vector silent = solver.solve(13).x;
    solver.message_level = 1;
    // 7 is too far from the computed 40 to replace it, so the log must show both and return 40.
    solver.iparam(EXPECTED_NEGATIVE) = 7;
    EXPECT_EQ(solver.solve(13).x, silent);

    const std::string log = file_text("veldris-ml.out");
    char residual[64];
    std::snprintf(residual, sizeof residual, "Residual against original matrix:  %e\n",
                  solver.dparam(RELATIVE_RESIDUAL));
    for (const char* line : {"Eigenvalue distribution: Dimension 120 Neg. 7 Comp. 40 Returned 40\n",
                             "MaxItersNoImprovement is 25\n", "\n IterativeZephScalar: status 0.\n"})
        EXPECT_THAT(log, testing::HasSubstr(line));
    EXPECT_THAT(log, testing::HasSubstr(residual));
}

TEST(IterativeRoute, SharesAHandleWithTheDirectSolver) {
    IterativeSolver solver(mesh(-2));
    EXPECT_EQ(solver.call(0), 0);
    EXPECT_TRUE(converges(solver, 33));  // without a preconditioner
    EXPECT_TRUE(is_empty(solver.handle));
    const Vector first = solver.solve(13).x;

    solver.iparam(ITERATIVE) = 0;
    solver.max_fac_store = solver.matrix_number = 2;
    // The handle holds a preconditioner but no direct factor yet, and the one does not stand in
    // for the other. After the next call it holds both: either route still solves with its own
    // after the other has factorized, and the iterative one repeats its first solution bit for
    // bit.
    EXPECT_EQ(solver.solve(33).error, -7);
    EXPECT_TRUE(solves(solver, 13));
    solver.iparam(ITERATIVE) = 1;
    EXPECT_EQ(solver.solve(33).x, first);
    EXPECT_EQ(solver.call(12), 0);
    solver.iparam(ITERATIVE) = 0;
    EXPECT_TRUE(solves(solver, 33));
    solver.iparam(ITERATIVE) = 1;
    // Though the iterative route is selected, this has to free the direct factor too, or the
    // handle would not be empty.
    EXPECT_EQ(solver.call(-1), 0);
    EXPECT_TRUE(is_empty(solver.handle));
}

TEST(IterativeRoute, HandlesAndSolvesMayOverlap) {
    IterativeSolver shared(mesh(-2));
    const Vector of_shared = shared.solve(13).x;
    std::vector<std::jthread> threads;
    std::vector<std::function<void()>> jobs;
    for (int k = 0; k < 8; ++k) {
        const auto own = std::make_shared<IterativeSolver>(mesh(k % 2 ? 11 : -2, 8 + k), 2);
        // alone is computed while the job is built, before the threads start, so it is an
        // undisturbed reference. own is captured by value because the loop variable is gone when
        // the job runs.
        jobs.push_back([&, own, alone = own->solve(13).x] {
            EXPECT_EQ(own->call(12), 0);
            Arguments arguments(shared, 33);
            // Eight threads solve with the shared handle at once, and the solver writes results
            // into the control arrays, so a job passes those of its own solver.
            arguments.iparam = own->integers;
            arguments.dparam = own->doubles;
            EXPECT_EQ(arguments.call(), 0);
            EXPECT_TRUE(arguments.solution == of_shared && own->solve(33).x == alone);
        });
    }
    for (const auto& job : jobs) threads.emplace_back(job);
    // A jthread joins when it is destroyed, so the jobs are done before the shared handle goes
    // away.
    threads.clear();
}

TEST(IterativeRoute, OneThreadStartsNoOthers) {
    const auto threads_of_process = [] {
        return std::ranges::distance(std::filesystem::directory_iterator("/proc/self/task"));
    };
    const auto started_by_solves = [&] {
        const auto before = threads_of_process();
        for (int type : {-2, 11}) IterativeSolver(mesh(type, 30), 1).solve(13);
        return int(threads_of_process() - before);
    };
    // The exit code of the child process is the number of threads that the solves added, so 0
    // means none. A pool left by earlier tests would hide them, since its threads would already be
    // in the first count.
    EXPECT_EXIT(std::exit(started_by_solves()), testing::ExitedWithCode(0), "");  // in a process without a pool
}

}  // namespace
