// What is wrong with the caller's input: a code and a line of text. The input check throws it.
#pragma once

#include <array>
#include <cstdio>

namespace veldris {

struct Complaint {
    int code = 0;  // 0: nothing is wrong
    const char* format = "";
    int first = 0, second = 0;  // for the format's %d

    explicit operator bool() const { return code != 0; }
    Complaint with(int a, int b = 0) const { return {code, format, a, b}; }

    std::array<char, 128> text() const {
        std::array<char, 128> line;
        std::snprintf(line.data(), line.size(), format, first, second);
        return line;
    }
};

}  // namespace veldris
