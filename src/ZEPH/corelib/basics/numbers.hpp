// Whether numbers are finite, and the forms that they take in messages and parameters.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "common/scalar.hpp"

namespace veldris::zeph {

inline bool all_finite(std::span<const double> values) {
    return std::ranges::all_of(values, [](double value) { return is_finite(value); });
}

// A count for an int parameter or a message: at most the largest int32.
inline int32_t saturated(uint64_t count) { return int32_t(std::min<uint64_t>(count, INT32_MAX)); }

// What rounding may leave where entries of this size cancel. It counts as 0: nothing may be divided by it.
inline double rounding_in(double largest) { return 1e-14 * largest; }

inline double percent(double part, double whole) { return whole == 0 ? 0 : 100 * part / whole; }

}  // namespace veldris::zeph
