// What a call writes.
#pragma once

#include <gtest/gtest.h>

#include <fstream>
#include <functional>
#include <sstream>
#include <string>

inline std::string file_text(const std::string& path) {
    return (std::ostringstream() << std::ifstream(path).rdbuf()).str();
}

// On standard output.
inline std::string output_of(const std::function<void()>& call) {
    testing::internal::CaptureStdout();
    call();
    return testing::internal::GetCapturedStdout();
}
