// The lines that the CG and CGS iterations print.
#pragma once

#include <span>
#include <string_view>

namespace veldris {

// One line on standard output. The format is a list in parentheses of quoted texts and of the fields fW.D (fixed
// point) and eW.D (0.ddd and an exponent), each with an optional count before it: "('step:',f4.0,2(e12.3))".
void print_record(std::string_view format, std::span<const double> values);

}  // namespace veldris
