// The line printer, and its exported forms with arguments by reference.
#include "entry/print.hpp"

#include <veldris/services.h>

#include <algorithm>
#include <cstdarg>
#include <cstdint>

namespace veldris {

void print_line(std::FILE* stream, const char* format, ...) {
    std::va_list values;
    va_start(values, format);
    flockfile(stream);
    std::vfprintf(stream, format, values);
    std::fputc('\n', stream);
    std::fflush(stream);
    funlockfile(stream);
    va_end(values);
}

}  // namespace veldris

using namespace veldris;

namespace {

template <class T>
void print_values(std::FILE* stream, const char* format, int count, const T* values) {
    T v[4] = {};
    if (count < 0 || count > 4) return print_line(stream, "%s", "");
    std::copy_n(values, count, v);
    print_line(stream, format, v[0], v[1], v[2], v[3]);
}

}  // namespace

#define PRINTER(name, stream, T)                                                                \
    void name(const int* /* length */, const char* format, const int* count, const T* values) { \
        print_values(stream, format, *count, values);                                           \
    }
PRINTER(print_ci_, stderr, int32_t)
PRINTER(prints_ci_, stdout, int32_t)
PRINTER(prints_cj_, stdout, int64_t)
PRINTER(prints_cr_, stdout, double)

void prints_cri_(const int* /* length */, const char* format, const double* real, const int* integer) {
    print_line(stdout, format, *real, *integer);
}

void newline_() { print_line(stdout, "%s", ""); }

void conv_atoi_(const int* length, const char* padded, int* kept_length, char* text) {
    int kept = std::max(*length, 0);
    while (kept > 0 && static_cast<unsigned char>(padded[kept - 1]) <= ' ') --kept;
    std::copy_n(padded, kept, text);
    text[kept] = '\0';
    *kept_length = kept + 1;
}
