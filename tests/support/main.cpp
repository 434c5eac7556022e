#include <gtest/gtest.h>

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // a forked child cannot use its parent's OpenMP threads
    return RUN_ALL_TESTS();
}
