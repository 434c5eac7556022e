// What the tests of the analysis share: random numbers, small dense matrices, and the orders of a handle.
#pragma once

#include <gmock/gmock.h>

#include <numeric>
#include <random>

#include "solver.hpp"

namespace harness {

using Indices = std::vector<int>;
using Dense = std::vector<std::vector<double>>;

inline Indices natural(int n) {
    Indices indices(n);
    std::iota(indices.begin(), indices.end(), 0);
    return indices;
}

inline bool is_permutation(Indices indices) {
    std::ranges::sort(indices);
    return indices == natural(int(indices.size()));
}

inline Indices inverse(const Indices& order) {
    Indices position(order.size());
    for (int k = 0; int v : order) position[v] = k++;
    return position;
}

struct Random {
    std::mt19937 engine;

    explicit Random(unsigned seed) : engine(seed) {}
    int below(int limit) { return int(engine() % limit); }
    double signed_unit() { return (engine() + 0.5) / 2147483648. - 1; }
    double magnitude(double decades) { return std::pow(10., decades * signed_unit()); }
    Indices shuffle(int n) {
        Indices order = natural(n);
        for (int k = n; k > 1; --k) std::swap(order[k - 1], order[below(k)]);
        return order;
    }
};

struct Orders {
    Indices order, matching;
};

inline Orders orders_of(Solver& solver) {
    Orders orders{Indices(solver.problem.n, -1), Indices(solver.problem.n, -1)};
    veldris_perm(solver.handle, nullptr, nullptr, orders.order.data(), orders.matching.data());
    return orders;
}

// Row and column i become row and column place[i].
inline Problem renumbered(const Problem& problem, const Indices& place) {
    std::vector<Entry> entries = entries_of(problem);
    for (Entry& e : entries) {
        e.row = place[e.row];
        e.column = place[e.column];
    }
    return from_entries(problem.type, problem.n, std::move(entries));
}

// [H B'; B 0] on a grid. Every constraint couples three variables; its own one outweighs the others, so that B has full
// rank.
inline Problem constrained_grid(int type, int side, int constraints, unsigned seed) {
    Random random(seed);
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
