// Callers that have threads of their own.
#include <omp.h>
#include <sys/mman.h>

#include <atomic>
#include <functional>
#include <latch>
#include <thread>

#include "caller.hpp"

namespace {

using namespace harness;
using Work = std::function<void(int caller)>;

void on_plain_threads(int callers, const Work& work) {
    std::latch start(callers);
    std::vector<std::jthread> threads;
    for (int k = 0; k < callers; ++k) threads.emplace_back([&, k] { start.arrive_and_wait(), work(k); });
}

// The thread sanitizer does not see that a region begins after and ends before the code around it: these tell it.
std::atomic<int> begun, ended;

[[gnu::noinline]] void join_region(const Work* work) {
    std::ignore = begun.load();
    (*work)(omp_get_thread_num());
    ended.fetch_add(1, std::memory_order_release);
}

[[gnu::noinline, gnu::no_sanitize_thread]] void open_region(int callers, const Work* work) {
#pragma omp parallel num_threads(callers) firstprivate(work)
    join_region(work);
}

void in_a_region(int callers, const Work& work) {
    begun = ended = 0;
    open_region(callers, &work);
    EXPECT_EQ(ended, callers);
}

void in_a_critical_section(int callers, const Work& work) {
    in_a_region(callers, [&](int caller) {
#pragma omp critical
        work(caller);
    });
}

// A write ends the program.
class ReadOnly {
public:
    template <class T>
    explicit ReadOnly(const std::vector<T>& values)
        : bytes_(values.size() * sizeof(T)),
          memory_(mmap(nullptr, bytes_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0)) {
        std::memcpy(memory_, values.data(), bytes_);
        mprotect(memory_, bytes_, PROT_READ);
    }
    ~ReadOnly() { munmap(memory_, bytes_); }
    ReadOnly(const ReadOnly&) = delete;

    int* data() const { return static_cast<int*>(memory_); }

private:
    size_t bytes_;
    void* memory_;
};

TEST(Threads, WithAHandleEachShareReadOnlyArrays) {
    for (int type : {-2, 13}) {
        const Problem problem = grid(type, 9, 9, 8);
        const ReadOnly ia(problem.ia), ja(problem.ja);
        for (auto run : {on_plain_threads, in_a_region, in_a_critical_section})
            run(8, [&](int caller) {
                Solver solver(problem, 2);
                solver.problem.a = other_values(problem, caller);
                const ReadOnly a(solver.problem.a);
                solver.iparam(ORDERING) = caller % 5;
                solver.iparam(PARALLEL_ORDERING) = caller == 7;
                solver.iparam(MATCHING) = 1 + caller % 4;
                solver.iparam(SCALING) = solver.iparam(REFINEMENT) = 1;
                solver.iparam(BLOCK_SIZE) = solver.iparam(DENSE_COLUMNS) = caller % 3;
                solver.iparam(PIVOTING) = type == -2 ? 2 : 0;
                Arguments arguments(solver, 13);
                arguments.ia = ia.data();
                arguments.ja = ja.data();
                arguments.a = a.data();
                const int team = omp_get_max_threads();
                for (int phase : {13, 23}) {
                    arguments.phase_value = phase;
                    EXPECT_EQ(arguments.call(), 0) << "caller " << caller;
                    EXPECT_LT(backward_error(solver.problem, arguments.solution, arguments.right_side), accurate);
                }
                EXPECT_EQ(omp_get_max_threads(), team);
            });
    }
}

// Phase 33 with control arrays of its own, whose settings differ from caller to caller.
Vector solve_as(int caller, Solver& solver) {
    int iparam[64], number = 1 + caller % 2;
    double dparam[64] = {};
    std::copy_n(solver.integers, 64, iparam);
    iparam[VELDRIS_IPARAM_THREADS] = 1 + caller % 3;
    iparam[VELDRIS_IPARAM_TRANSPOSED] = caller / 2 % 2;
    iparam[VELDRIS_IPARAM_REFINEMENT] = caller / 4 == 1 ? 2 : 0;
    iparam[VELDRIS_IPARAM_KRYLOV] = caller / 4 == 2 ? -101 : 0;
    iparam[VELDRIS_IPARAM_SOLUTION_IN_B] = caller == 15 ? 2 : 0;  // wrong, and no concern of the others

    Arguments p(solver, 33);
    p.columns = 1 + caller % 5;
    Vector b = random_vector(solver.problem, p.columns, caller), x(b.size());
    p.matrix_number = &number;
    p.iparam = iparam;
    p.dparam = dparam;
    p.b = b.data();
    p.x = x.data();
    EXPECT_EQ(p.call(), caller == 15 ? -7 : 0) << "caller " << caller;
    return x;
}

TEST(Threads, SolveAtOnceWithOneHandleAsEachWouldAlone) {
    constexpr int callers = 16, rounds = 5;
    for (int type : {-2, 11}) {
        Solver solver(grid(type, 12, 12, 10), 4);
        solver.max_fac_store = 2;
        ASSERT_EQ(solver.call(12), 0);
        solver.matrix_number = 2;
        solver.iparam(SINGLE_PRECISION) = 1;
        ASSERT_EQ(solver.call(22), 0);
        std::vector<Vector> alone;
        for (int caller = 0; caller < callers; ++caller) alone.push_back(solve_as(caller, solver));
        EXPECT_LT(backward_error(solver.problem, alone[0], random_vector(solver.problem, 1, 0)), accurate);

        for (auto run : {on_plain_threads, in_a_region})
            run(callers, [&](int caller) {
                for (int round = 0; round < rounds; ++round)
                    EXPECT_TRUE(solve_as(caller, solver) == alone[caller]) << "caller " << caller;
            });
        EXPECT_EQ(intptr_t(solver.handle[0]), 2 + callers * (1 + 2 * rounds));
    }
}

TEST(Threads, UseAndReleaseCopiesOfAnAnalysisIndependently) {
    constexpr int count = 6;
    Solver source(grid(11, 9, 9, 8), 2);
    source.max_fac_store = 2;
    ASSERT_EQ(source.call(12), 0);
    void* handles[count][64] = {};
    int iparams[count][64];
    double dparams[count][64] = {{7}};
    std::ranges::copy(source.integers, iparams[0]);
    std::swap_ranges(source.handle, source.handle + 64, handles[0]);
    veldris_copy_symbolic_factor(handles, iparams[0], dparams[0], &source.problem.n, &source.max_fac_store, &count);

    on_plain_threads(count, [&](int caller) {
        Solver solver(source.problem);
        std::ranges::copy(handles[caller], solver.handle);
        std::ranges::copy(iparams[caller], solver.integers);
        EXPECT_EQ(dparams[caller][0], 7);
        solver.max_fac_store = 2;
        solver.matrix_number = 1 + caller % 2;
        if (caller > 0) solver.problem.a = other_values(solver.problem, caller);
        EXPECT_TRUE(solves(solver, 33));  // a copy has no factor yet, and so computes its own
    });
}

TEST(Threads, OnlyTheFirstOfARegionReports) {
    const Output output = output_of([] {
        in_a_region(4, [](int caller) {
            Solver solver(grid(2, 2, 2 + caller));
            solver.message_level = 1;
            EXPECT_TRUE(solves(solver, 13));
        });
    });
    EXPECT_THAT(output.out, testing::ContainsRegex("#equations: +4\n"));
    EXPECT_EQ(output.out.find("Summary"), output.out.rfind("Summary"));
}

}  // namespace
