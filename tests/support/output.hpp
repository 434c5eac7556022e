// What a call writes.
#pragma once

#include <gtest/gtest.h>

#include <fstream>
#include <functional>
#include <sstream>
#include <string>

// Reads a whole file into a string, and runs a call between gtest's two captures so that a test
// can compare what it printed to stdout and stderr.
inline std::string file_text(const std::string& path) {
    return (std::ostringstream() << std::ifstream(path).rdbuf()).str();
}

struct Output {
    std::string out, err;
};

inline Output output_of(const std::function<void()>& call) {
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    call();
    return {testing::internal::GetCapturedStdout(), testing::internal::GetCapturedStderr()};
}
