// How the tree is shared among threads: as runs of whole subtrees, and the supernodes above them.
#pragma once

#include <algorithm>

#include "analysis/analysis.hpp"

namespace veldris::numeric {

// The supernodes [begin, end) that are scheduled together: all, or a stretch.
struct Scope {
    int begin = 0, end = 0;
    bool follows_postorder = true;  // that of the whole tree; otherwise their numbers are a postorder

    // The one that stands i-th in a postorder, begin <= i < end.
    int supernode(const Analysis& analysis, int i) const { return follows_postorder ? analysis.postorder[i] : i; }
    bool operator==(const Scope&) const = default;
};

struct Subtrees {
    int begin, end;  // in the postorder
    double cost;
};

class SubtreeCosts {
public:
    // cost(k) is that of the supernode k alone.
    template <class Cost>
    SubtreeCosts(const Analysis& analysis, Scope scope, Cost cost)
        : analysis_(analysis), scope_(scope), sums_(scope.end - scope.begin + 1) {
        for (int k = scope.begin; k < scope.end; ++k) {
            double& sum = sums_[place(k)] += cost(k);
            sums_[place(analysis.supernodes[k].parent)] += sum;
        }
    }

    double of(int supernode) const { return sums_[place(supernode)]; }
    double total() const { return sums_.back(); }

    // Whether threads gain enough, if rest(k) is what is left of the supernode k when all beneath it is done: no number
    // of them can shorten a path of these.
    template <class Rest>
    bool worth_a_team(Rest rest) const {
        constexpr double least_speedup = 1.7;  // sources in the caches of other cores take up to a third of it away
        Array<double> ends(sums_.size());
        for (int k = scope_.begin; k < scope_.end; ++k) {
            double& above = ends[place(analysis_.supernodes[k].parent)];
            above = std::max(above, ends[place(k)] + rest(k));
        }
        return total() >= least_speedup * ends.back();
    }

    // The largest subtrees that cost no more than total / shares, with small neighbours joined. Calls above(i,
    // children) for the other supernodes in postorder, where i is the place in it. So many earlier calls were for
    // children of this one, and the last of these was the call just before.
    template <class Above>
    Array<Subtrees> cut(int shares, Above above) const {
        const double limit = total() / shares;
        Array<Subtrees> runs;
        Array<int> orphans;  // of the other supernodes, those whose parent is still to come
        for (int i = scope_.begin, begin = i; i < scope_.end; ++i) {
            const int k = scope_.supernode(analysis_, i);
            if (of(k) > limit) {
                int children = 0;
                for (; !orphans.empty() && analysis_.supernodes[orphans.back()].parent == k; ++children)
                    orphans.pop_back();
                orphans.push_back(k);
                above(i, children);
            } else if (of(analysis_.supernodes[k].parent) <= limit) {
                continue;
            } else if (!runs.empty() && runs.back().end == begin && runs.back().cost + of(k) < limit / 4) {
                runs.back().end = i + 1;
                runs.back().cost += of(k);
            } else {
                runs.push_back({begin, i + 1, of(k)});
            }
            begin = i + 1;
        }
        return runs;
    }

private:
    // All that lies above the scope counts as one root.
    int place(int supernode) const { return std::min(supernode, scope_.end) - scope_.begin; }

    const Analysis& analysis_;
    const Scope scope_;
    Array<double> sums_;
};

}  // namespace veldris::numeric
