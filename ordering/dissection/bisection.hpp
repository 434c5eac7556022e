// The search for a light separator. Multilevel trials start from the inherited coarse graphs, each with matchings and
// origins of its own. They compete with the levels of a breadth-first search, which on regular grids are the diagonal
// planes that no coarse graph shows. Minimum cuts then smooth the winner.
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
