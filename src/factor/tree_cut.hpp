// How the tree is shared among threads: into runs of whole subtrees, and the supernodes above them.
#pragma once

#include "analysis/analysis.hpp"

namespace veldris::numeric {

struct Subtrees {
    int begin, end;  // in the postorder
    double cost;
};

// By supernode, the sum of cost(k) over its subtree; the last is that of the whole forest.
template <class Cost>
Array<double> sums_of_subtrees(const Array<Supernode>& supernodes, Cost cost) {
    Array<double> sums(supernodes.size() + 1);
    for (int k = 0; k < int(supernodes.size()); ++k) sums[supernodes[k].parent] += sums[k] += cost(k);
    return sums;
}

// The largest subtrees that cost no more than `limit`, small neighbours joined. Calls above(i) for the other
// supernodes, with their places in the postorder.
template <class Above>
Array<Subtrees> cut_tree(const Analysis& analysis, const Array<double>& subtree, double limit, Above above) {
    Array<Subtrees> runs;
    for (int i = 0, begin = 0; i < int(analysis.postorder.size()); ++i) {
        const int k = analysis.postorder[i], parent = analysis.supernodes[k].parent;
        if (subtree[k] > limit) {
            above(i);
        } else if (subtree[parent] <= limit) {
            continue;
        } else if (!runs.empty() && runs.back().end == begin && runs.back().cost + subtree[k] < limit / 4) {
            runs.back().end = i + 1;
            runs.back().cost += subtree[k];
        } else {
            runs.push_back({begin, i + 1, subtree[k]});
        }
        begin = i + 1;
    }
    return runs;
}

}  // namespace veldris::numeric
