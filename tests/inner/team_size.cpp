// The size of a team on a crowded machine, by a clock that the test sets.
#include "common/team_size.hpp"

#include <gtest/gtest.h>

#include <thread>

namespace {

using namespace veldris;

struct Machine {
    double now = 0;

    // Regions of 4 ms that ask for eight threads. Returns what the next one would get.
    int run(int regions, double lost) {
        for (; regions > 0; --regions, now += 4e-3) team_size::learn(team_size::grant(8, now), now, now + 4e-3, lost);
        return team_size::grant(8, now);
    }
};

void follow_a_machine() {
    Machine machine;
    EXPECT_EQ(machine.run(5, 0), 1);
    {
        const ExpectedWork worth_a_team(0.1);
        EXPECT_EQ(machine.run(0, 0), 8);
    }
    for (int hitch = 0; hitch < 10; ++hitch) {
        EXPECT_EQ(machine.run(30, 0), 8);
        EXPECT_EQ(machine.run(5, 4e-3), 8);
    }
    EXPECT_EQ(machine.run(5, 4e-3), 4);
    EXPECT_EQ(machine.run(20, 0), 8);

    int alone = 0;
    for (int region = 0; region < 2000; ++region) alone += machine.run(1, 4e-3) == 1;
    EXPECT_GT(alone, 1800);
    {
        const ExpectedWork large_factorization(10);
        EXPECT_EQ(machine.run(10, 4e-3), 8);
    }
    EXPECT_EQ(machine.run(0, 0), 1);
    EXPECT_EQ(machine.run(600, 0), 8);

    EXPECT_EQ(machine.run(50, 4e-3), 1);
    machine.now += 60;
    EXPECT_EQ(machine.run(0, 0), 8);
}

// On a thread that has learnt nothing yet, and whose experience no other test inherits.
TEST(TeamSize, ShrinksWhileMembersAreAwayAndRecovers) { std::thread(follow_a_machine).join(); }

}  // namespace
