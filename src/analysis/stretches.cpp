// The table of stretches: the runs between the borders of the domains, which no supernode crosses.
#include <algorithm>

#include "analysis/supernodes.hpp"

namespace veldris {
namespace {

Array<int> earlier_sources(const Analysis& analysis, const Stretch& stretch) {
    Array<char> is_source(analysis.stretches.size());
    for (int target = stretch.begin; target < stretch.end; ++target)
        for (const Update& update : analysis.updates_of(target)) {
            // Relies on the updates of a target coming in increasing order of source; the rest
            // start inside the stretch itself.
            if (update.source >= stretch.begin) break;
            // The first stretch whose exclusive end lies above the source holds it: with ends 3
            // and 7, source 3 belongs to the second.
            const auto home = std::ranges::upper_bound(analysis.stretches, update.source, {}, &Stretch::end);
            is_source[home - analysis.stretches.begin()] = true;
        }
    Array<int> sources;
    for (int k = 0; k < int(is_source.size()); ++k)
        if (is_source[k]) sources.push_back(k);
    return sources;
}

}  // namespace

void list_stretches(const EliminationOrder& order, Analysis& analysis) {
    analysis.scheme = order.scheme;
    if (order.scheme == Scheme::ordinary) return;
    Array<Stretch>& stretches = analysis.stretches;
    int done = 0;
    for (int d = 0; d < order.domains; ++d) {
        const int begin = analysis.supernode_of[order.domain_fences[2 * d]];
        // Supernodes before a domain get a stretch of their own: done = 5 and begin = 8 give 5 to
        // 7, adjoining domains none.
        if (done < begin) stretches.push_back({done, begin, d, true});
        done = analysis.supernode_of[order.domain_fences[2 * d + 1]];
        stretches.push_back({begin, done, d + 1, false});
    }
    stretches.push_back({done, int(analysis.supernodes.size()), order.domains + 1, false});
    if (order.scheme != Scheme::out_of_core) return;
    // Waits until the table is complete, as the search runs over the ends of all stretches.
    for (Stretch& stretch : stretches) stretch.sources = earlier_sources(analysis, stretch);
}

}  // namespace veldris
