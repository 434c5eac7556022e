// A double as the 24 characters that printf gives for "%24.16e", and back to the same bits, whatever the host's locale.
//
// Most of the time of a factor in files goes into this. Both directions multiply by 64 bits of a power of ten, which
// leaves an error far below the last digit or bit. Where that error could still decide the rounding, and for exponents
// of three digits, <charconv> answers instead; it takes twice as long.
#pragma once

namespace veldris {

inline constexpr int number_width = 24;

void print_number(double number, char* field);

// False unless a finite number fills the field.
bool parse_number(const char* field, double& number);

}  // namespace veldris
