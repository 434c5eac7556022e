// What the tests of the analysis share: matrices, and the orders of a handle.
#pragma once

#include <gmock/gmock.h>

#include "models.hpp"
#include "solver.hpp"
#include "support/dice.hpp"

namespace harness {

using Indices = std::vector<int>;
using Dense = std::vector<std::vector<double>>;

using graphs::identity, graphs::inverse, graphs::is_permutation;

struct Orders {
    Indices order, matching;
};

inline Orders orders_of(Solver& solver) {
    Orders orders{Indices(solver.problem.n, -1), Indices(solver.problem.n, -1)};
    veldris_perm(solver.handle, nullptr, nullptr, orders.order.data(), orders.matching.data());
    return orders;
}

// [H B'; B 0] on a grid. Every constraint couples three variables; its own one outweighs the others, so that B has full
// rank.
inline Problem constrained_grid(int type, int side, int constraints, unsigned seed) {
    Dice random(seed);
    const int variables = side * side;
    std::vector<Entry> entries = entries_of(grid(type == -2 ? 2 : 4, side, side));
    const Indices own = random.shuffle(variables);
    for (int c = 0; c < constraints; ++c) {
        entries.push_back({own[c], variables + c, 3});
        for (int step : {1, side})
            entries.push_back({(own[c] + step) % variables, variables + c, random.signed_unit()});
    }
    return from_entries(type, variables + constraints, std::move(entries));
}

}  // namespace harness
