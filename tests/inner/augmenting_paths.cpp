// The searches for all rows at once, which an entry only starts on matrices of some size.
#include "analysis/augmenting_paths.hpp"

#include <gmock/gmock.h>

using namespace veldris;

namespace {

// The last row is a hub, and the path to it opens the way for another row that had none.
TEST(AugmentingPaths, LeaveNoMoreOverWhereAHubIsServedEarly) {
    const Weights weights{
        5, {0, 2, 4, 5, 6, 10}, {{1, 0}, {4, 0}, {1, 1}, {2, 0}, {1, 0}, {1, 0}, {0, 0}, {2, 0}, {3, 0}, {4, 0}}};
    AugmentingPaths paths(weights, {Array<int>(5, -1), Array<double>(5)});
    EXPECT_TRUE(paths.serve_together(true));
    EXPECT_EQ(std::ranges::count(paths.result().row_of, -1), 1);
}

}  // namespace
