#pragma once

#include <algorithm>

namespace veldris {

// Neighbouring positions, rows or columns: [begin, end).
struct Range {
    int begin, end;

    int size() const { return end - begin; }
    bool empty() const { return begin >= end; }
    Range from(int least) const { return {std::max(begin, least), end}; }
    Range until(int most) const { return {begin, std::min(end, most)}; }
    Range within(Range other) const { return from(other.begin).until(other.end); }
    Range moved(int by) const { return {begin + by, end + by}; }
};

}  // namespace veldris
