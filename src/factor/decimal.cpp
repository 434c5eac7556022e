#include "factor/decimal.hpp"

#include <array>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <optional>

namespace veldris {
namespace {

using Wide = unsigned __int128;

constexpr char zero[number_width + 1] = "  0.0000000000000000e+00";
constexpr int sign_at = 1, first_digit_at = 2, point_at = 3, e_at = 20;  // in such a field

constexpr int decimals = 16;
constexpr uint64_t beyond_digits = 100'000'000'000'000'000;
constexpr int largest_power = 99 + decimals;

// significand 2^exponent, with the top bit of the significand set
struct Binary {
    uint64_t significand;
    int exponent;
};

// 10^k at the index k + largest_power, too small by less than one unit.
constexpr auto powers_of_ten = [] {
    std::array<Binary, 2 * largest_power + 1> table{};
    for (const int step : {1, -1}) {
        Wide power = Wide(1) << 123;
        for (int k = 0, exponent = -123; k * step <= largest_power; k += step) {
            table[k + largest_power] = {uint64_t(power >> 60), exponent + 60};
            power = step > 0 ? power * 10 : power * 16 / 10;
            if (step < 0) exponent -= 4;
            for (; power >> 124 != 0; power >>= 1) ++exponent;
        }
    }
    return table;
}();

// The integer nearest to x 10^k, if that is certain. It is right below 10^17, and must be below twice that.
std::optional<uint64_t> scaled_and_rounded(Binary x, int k) {
    const Binary power = powers_of_ten[k + largest_power];
    // In 64ths, too small by less than 2.
    const uint64_t fine = uint64_t(Wide(x.significand) * power.significand >> (-x.exponent - power.exponent - 6));
    if (fine % 64 == 31 || fine % 64 == 32) return {};
    return (fine + 32) / 64;
}

// Over the text of zero.
bool print_quickly(double number, char* field) {
    if (!(std::abs(number) > 1e-98 && std::abs(number) < 1e98)) return false;
    const uint64_t bits = std::bit_cast<uint64_t>(number);
    const int power_of_two = int(bits >> 52 & 0x7ff) - 1023;
    const Binary x{bits << 11 | uint64_t(1) << 63, power_of_two - 63};
    int exponent = power_of_two * 78913 >> 18;  // times log10(2), rounded down: right, or too small by 1
    std::optional<uint64_t> digits = scaled_and_rounded(x, decimals - exponent);
    if (digits >= beyond_digits) digits = scaled_and_rounded(x, decimals - ++exponent);
    if (!digits) return false;

    if (number < 0) field[sign_at] = '-';
    std::to_chars(field + point_at, field + e_at, *digits);
    field[first_digit_at] = field[point_at];
    field[point_at] = '.';
    if (exponent < 0) field[e_at + 1] = '-';
    field[e_at + 2] += std::abs(exponent) / 10;
    field[e_at + 3] += std::abs(exponent) % 10;
    return true;
}

bool is_digit(char c) { return c >= '0' && c <= '9'; }

// Appends eight digits, all at once in the bytes of a word. False if they are none.
bool append_digits(const char* text, uint64_t& value) {
    static_assert(std::endian::native == std::endian::little);
    constexpr uint64_t ones = 0x0101010101010101;
    uint64_t word;
    std::memcpy(&word, text, sizeof word);
    word ^= '0' * ones;
    if ((word | (word + 6 * ones)) & 0xf0 * ones) return false;
    word = (word * 10 + (word >> 8)) & 0x00ff00ff00ff00ff;
    word = (word * 100 + (word >> 16)) & 0x0000ffff0000ffff;
    value = value * 100'000'000 + uint32_t(word * 10'000 + (word >> 32));
    return true;
}

bool has_usual_form(const char* field) {
    const char sign = field[sign_at], *e = field + e_at;
    return field[0] == ' ' && (sign == ' ' || sign == '-') && is_digit(field[first_digit_at]) &&
           field[point_at] == '.' && e[0] == 'e' && (e[1] == '+' || e[1] == '-') && is_digit(e[2]) && is_digit(e[3]);
}

// The double nearest to digits 10^k, if that is certain.
std::optional<double> nearest_double(uint64_t digits, int k) {
    if (digits == 0) return 0;
    const Binary power = powers_of_ten[k + largest_power];
    const int shift = std::countl_zero(digits);
    const int64_t product = int64_t(Wide(digits << shift) * power.significand >> 66);  // too small by less than 2
    if (double(product) != double(product + 2)) return {};
    const int exponent = power.exponent - shift + 66;
    return double(product) * std::bit_cast<double>(uint64_t(exponent + 1023) << 52);
}

std::optional<double> parse_quickly(const char* field) {
    uint64_t digits = field[first_digit_at] - '0';
    const char *fraction = field + point_at + 1, *e = field + e_at;
    if (!has_usual_form(field) || !append_digits(fraction, digits) || !append_digits(fraction + 8, digits)) return {};
    const int exponent = 10 * (e[2] - '0') + (e[3] - '0');
    const std::optional<double> size = nearest_double(digits, (e[1] == '-' ? -exponent : exponent) - decimals);
    if (!size) return {};
    return std::copysign(*size, ' ' - field[sign_at]);
}

}  // namespace

void print_number(double number, char* field) {
    std::memcpy(field, zero, number_width);
    if (std::bit_cast<uint64_t>(number) == 0 || print_quickly(number, field)) return;
    char text[2 * number_width];
    std::memset(text, ' ', number_width);
    const auto printed =
        std::to_chars(text + number_width, std::end(text), number, std::chars_format::scientific, decimals);
    std::memcpy(field, printed.ptr - number_width, number_width);
}

bool parse_number(const char* field, double& number) {
    if (const std::optional<double> parsed = parse_quickly(field)) {
        number = *parsed;
        return true;
    }
    const int blanks = (field[0] == ' ') + (field[0] == ' ' && field[1] == ' ');
    const auto [end, error] = std::from_chars(field + blanks, field + number_width, number);
    return error == std::errc() && end == field + number_width && std::isfinite(number);
}

}  // namespace veldris
