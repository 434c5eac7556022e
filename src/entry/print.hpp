// How the direct solver's messages reach their stream.
#pragma once

#include <cstdio>

namespace veldris {

// One whole line, flushed at once: those of several threads may alternate but do not mix.
[[gnu::format(printf, 2, 3)]] void print_line(std::FILE* stream, const char* format, ...);

}  // namespace veldris
