// The search for a light separator, in two rounds.
//
// The first round is cheap: multilevel trials that start from the inherited coarse graphs, and the levels of a
// breadth-first search, which on regular grids find the diagonal planes that no coarse graph shows. The weight of its
// best separator tells how much factorization work is at stake, and so what the second round may spend: on trials
// with coarse graphs of their own, and on minimum cuts.
#pragma once

#include "ordering/dissection/hierarchy.hpp"
#include "ordering/dissection/separator.hpp"

namespace veldris::dissection {

// Level separators and minimum cuts do much on some graphs and nothing on others. Each is given up in a subtree when
// it has failed so many times in a row on the way there.
struct Credit {
    static constexpr int full = 2;
    int levels = full, cuts = full;
};

struct Effort {
    Balance balance;
    bool even;   // equal halves are worth a slightly heavier separator
    int trials;  // at least
    Credit credit;
    uint32_t seed;
};

struct Bisection {
    Separator separator;  // one side is empty if the graph is too dense to have one
    Credit credit;        // for the halves
};

Bisection bisect(const Hierarchy& hierarchy, const Effort& effort, Worker worker);

}  // namespace veldris::dissection
