// The host's floating-point mode. Its traps are off in the teams of a call, and on again in its own.
#include <gtest/gtest.h>

#include <cfenv>
#include <thread>

#include "common/arithmetic.hpp"
#include "common/team_size.hpp"
#include "common/threads.hpp"
#include "zeph_system.hpp"

namespace {

using namespace veldris;

bool traps() { return ArithmeticMode::current() != ArithmeticMode::trapless(ArithmeticMode::current()); }

void open_a_team_under_traps() {
    feenableexcept(FE_DIVBYZERO);
    if (!traps()) GTEST_SKIP() << "this processor has none";
    std::atomic<int> members{0}, quiet_members{0};
    static std::atomic<int> quiet_threads{0};  // the thread sanitizer would not see how a region gets a local one
    {
        const NoTraps quiet;
        const ExpectedWork worth_a_team(10);
        in_parallel(8, [&](int) {
            ++members;
            quiet_members += !traps();
        });
    }
#pragma omp parallel
    quiet_threads += !traps();
    EXPECT_EQ(quiet_members, members);
    EXPECT_EQ(quiet_threads, 0);
}

// On a thread whose OpenMP threads no other test has started.
TEST(Traps, AreOffInTeamsOnly) { std::thread(open_a_team_under_traps).join(); }

double third() {
    volatile double one = 1;
    return one / 3;
}

void round_upwards_with_threads_that_do_not() {
    std::atomic<int> members{0}, alike{0};
    const auto open_team = [&] {
        const ExpectedWork worth_a_team(10);
        in_parallel(8, [&, of_opener = third()](int) {
            ++members;
            alike += third() == of_opener;
        });
    };
    open_team();
    std::fesetround(FE_UPWARD);
    open_team();
    EXPECT_EQ(alike, members);
}

TEST(Rounding, IsThatOfTheCallerInAllItsThreads) { std::thread(round_upwards_with_threads_that_do_not).join(); }

// In a host that was linked with -ffast-math. The last row is empty, and singular by itself.
TEST(FlushToZero, MultigridTakesSingularMatrices) {
    const harness::ZephSystem system(harness::from_rows(2, {{1, -1, 0}, {-1, 1, 0}, {0, 0, 0}}));
    const harness::Own p = precon_new_by_name("AML");
    const FlushToZero flush(true);
    ASSERT_EQ(precon_setup(p, system.a()), 1);
    precon_solve(system.x(), p, system.b());
    EXPECT_LT(system.residual(), 1e-14);
}

}  // namespace
