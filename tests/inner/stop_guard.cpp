// Under a guard, what would end the process in the iterative library becomes an exception. The address sanitizer sees
// whether the owners then free what was built.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "ZEPH/corelib/matrices/smat_utils.hpp"
#include "common/team_size.hpp"
#include "common/threads.hpp"

namespace {

using namespace veldris;

TEST(StopGuard, TurnsEndingsIntoExceptions) {
    const Owned<smat> a(smat_ident(2));
    const StopGuard guard;
    EXPECT_THROW(new_array<double>(size_t(1) << 62), std::bad_alloc);
    EXPECT_THAT([&] { zeph::count_from_zero(*a); },
                testing::Throws<Stopped>(testing::Field(&Stopped::text, testing::HasSubstr("mat->ia[0] == 1"))));
    a->a[1] = 0;  // the second block is singular, when the first is already stored
    EXPECT_THROW(smat_inv_sym_block_diag(a.get()), Stopped);
}

TEST(StopGuard, AnInnerOneEndsWithItsScope) {
    const StopGuard guard;
    EXPECT_EQ(unless_out_of_memory([] { return new_array<double>(size_t(1) << 62); }), nullptr);
    EXPECT_THROW(stop(Ending::unavailable), Stopped);
}

TEST(StopGuard, HoldsInTeamsLikeTheLogLevel) {
    const ExpectedWork whole_teams(10);               // also on a crowded machine
    const auto whole_team_logs = [](bool expected) {  // it has fewer members on fewer cores
        std::atomic<int> others{0};
        in_parallel(3, [&](int) { others += zeph::logs(1) != expected; });
        return others == 0;
    };
    zeph_debug_set_level(0);
    {
        const StopGuard guard;
        const zeph::LogLevel level(1);
        EXPECT_THROW(in_parallel(3, [](int) { stop(Ending::unavailable); }), Stopped);
        EXPECT_TRUE(whole_team_logs(true));
    }
    EXPECT_TRUE(whole_team_logs(false));
}

// The handlers of exit() free what BLAS works with.
TEST(StopGuard, WithoutOneALackOfMemoryEndsTheProcessAfterItsTeam) {
    const auto run_out = [] {
        std::atexit([] {
            if (omp_get_level() > 0) std::abort();
        });
        in_parallel(3, [](int) { new_array<double>(size_t(1) << 62); });
    };
    EXPECT_EXIT(run_out(), testing::ExitedWithCode(7), "");
}

}  // namespace
