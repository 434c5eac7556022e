// The numbers in the files of a factor, in far greater variety than a factorization gives them.
#include "factor/decimal.hpp"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <random>

namespace {

using veldris::number_width;

testing::AssertionResult goes_there_and_back(double number) {
    char expected[number_width + 1], field[number_width + 1] = {};
    std::snprintf(expected, sizeof expected, "%24.16e", number);
    veldris::print_number(number, field);
    double back = NAN;
    const bool same_bits =
        veldris::parse_number(expected, back) && std::bit_cast<uint64_t>(back) == std::bit_cast<uint64_t>(number);
    if (same_bits && std::string_view(field) == expected) return testing::AssertionSuccess();
    return testing::AssertionFailure() << expected << " is printed as " << field << " and parsed as " << back;
}

TEST(Decimal, PrintsAsPrintfDoesAndParsesTheSameBits) {
    std::vector<double> numbers{0};
    for (int k = -1074; k < 1024; ++k) numbers.push_back(std::ldexp(1, k));
    for (int k = -323; k < 309; ++k) numbers.push_back(std::pow(10., k));
    std::mt19937_64 random;
    for (int k = 0; k < 50'000; ++k) {
        const uint64_t significand = random() >> (11 + k % 40);  // short ones give ties
        numbers.push_back(std::ldexp(significand, k % 3 == 0 ? -int(random() % 40) : int(random() % 800) - 400));
    }
    for (double number : numbers)
        for (double near : {number, -number, std::nextafter(number, 0), std::nextafter(number, INFINITY)})
            ASSERT_TRUE(goes_there_and_back(near));
}

TEST(Decimal, RefusesAFieldWithAnyCharacterOutOfPlace) {
    double number;
    for (int k = 0; k < number_width; ++k)
        for (char wrong : {'\0', '/', ':', 'x', '\xff'}) {
            char field[] = " -1.2345678901234567e+08";
            field[k] = wrong;
            EXPECT_FALSE(veldris::parse_number(field, number)) << "place " << k;
        }
}

}  // namespace
