#include <gtest/gtest.h>

// OpenBLAS hands its work buffers from thread to thread under locks that the thread sanitizer cannot see.
extern "C" const char* __tsan_default_suppressions() { return "race:libopenblas.so\n"; }

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // a forked child cannot use its parent's OpenMP threads
    return RUN_ALL_TESTS();
}
