#include "solve/print_record.hpp"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstdlib>

namespace veldris {
namespace {

constexpr int most_digits = 40;
using Field = std::array<char, 360>;  // holds the largest double in full

// With a decimal point whatever the host's locale, and even if no digit follows it.
Field with_point(double value, std::chars_format format, int digits) {
    Field field{};
    char* const end = std::to_chars(field.data(), &field.back(), value, format, digits).ptr;
    if (digits > 0) return field;
    char* const point = std::find(field.data(), end, 'e');
    std::copy_backward(point, end, end + 1);
    *point = '.';
    return field;
}

Field scientific(double value, int digits) {
    const Field usual = with_point(std::abs(value), std::chars_format::scientific, digits - 1);
    Field field{};  // d.dde+xx becomes 0.dddE+yy
    const int exponent = value == 0 ? 0 : std::atoi(&usual[digits + 2]) + 1;
    std::snprintf(field.data(), field.size(), "%s0.%c%.*s%s%+03d", value < 0 ? "-" : "", usual[0], digits - 1,
                  &usual[2], std::abs(exponent) < 100 ? "E" : "", exponent);
    return field;
}

void print_field(char kind, int width, int digits, double value) {
    Field field{};
    digits = std::min(digits, most_digits);
    if (!std::isfinite(value))
        std::snprintf(field.data(), field.size(), "%s", std::isnan(value) ? "NaN" : value < 0 ? "-Inf" : "Inf");
    else if (kind == 'f')
        field = with_point(value, std::chars_format::fixed, digits);
    else
        field = scientific(value, std::max(digits, 1));
    if (std::string_view(field.data()).size() <= size_t(width))
        std::printf("%*s", width, field.data());
    else
        while (width-- > 0) std::putchar('*');
}

int take_number(std::string_view& text) {
    unsigned short number = 0;
    text.remove_prefix(std::from_chars(text.data(), text.data() + text.size(), number).ptr - text.data());
    return number;
}

}  // namespace

void print_record(std::string_view format, std::span<const double> values) {
    for (int count = 1; !format.empty();) {
        if (const int number = take_number(format)) count = number;
        if (format.empty()) break;
        const char item = format[0];
        format.remove_prefix(1);
        if (item == '\'') {
            const std::string_view text = format.substr(0, format.find('\''));
            std::fwrite(text.data(), 1, text.size(), stdout);
            format.remove_prefix(std::min(format.size(), text.size() + 1));
        } else if (const char kind = char(item | 0x20); kind == 'f' || kind == 'e') {
            const int width = take_number(format);
            if (format.starts_with('.')) format.remove_prefix(1);
            const int digits = take_number(format);
            for (; count > 0 && !values.empty(); --count, values = values.subspan(1))
                print_field(kind, width, digits, values[0]);
            if (count > 0) break;
            count = 1;
        }
    }
    std::putchar('\n');
    std::fflush(stdout);
}

}  // namespace veldris
