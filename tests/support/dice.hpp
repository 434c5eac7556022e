// Random choices that are the same with every standard library.
#pragma once

#include <cmath>
#include <cstdlib>
#include <utility>

#include "support/graphs.hpp"

// The standard fixes the output of mt19937 but not the algorithms of its distributions or
// std::shuffle, so everything here is computed from the raw numbers.
struct Dice {
    std::mt19937 engine;

    explicit Dice(unsigned seed) : engine(seed) {}
    int below(int limit) { return int(engine() % limit); }
    bool one_in(int cases) { return below(cases) == 0; }
    int among(std::initializer_list<int> values) { return values.begin()[below(int(values.size()))]; }
    // The half keeps the result off zero: the nearest values are -2^-32 and 2^-32, from 2147483647
    // and 2147483648.
    double signed_unit() { return (engine() + 0.5) / 2147483648. - 1; }  // never 0
    double magnitude(double decades) { return std::pow(10., decades * signed_unit()); }
    std::vector<int> shuffle(int n) {
        std::vector<int> order = graphs::identity(n);
        for (int k = n; k > 1; --k) std::swap(order[k - 1], order[below(k)]);
        return order;
    }
};

inline int seeds_or(int usual) {
    // Text that is not a number counts as 0 seeds.
    const char* wanted = std::getenv("VELDRIS_TEST_SEEDS");
    return wanted ? std::atoi(wanted) : usual;
}
