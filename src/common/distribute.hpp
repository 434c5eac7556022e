// A stable counting sort on several threads, with the same result for any number of them.
#pragma once

#include <algorithm>
#include <limits>
#include <utility>

#include "common/failure.hpp"
#include "common/threads.hpp"

namespace veldris {

// Sorts what the sources [0, sources) give into buckets: bucket b is items[start[b], start[b + 1]), in the order of the
// sources. give(source, put) calls put(bucket, make) for each item, where make() returns it; it runs twice, and the
// items are made only the second time.
//
// `Starts` is a vector; of `items` only resize() and the assignment to items[place] are used.
template <class Starts, class Items, class Give>
void distribute(int threads, int sources, int buckets, Starts& start, Items& items, Give give) {
    using Place = typename Starts::value_type;
    constexpr int most_shares = 8;  // each has a counter for every bucket
    const int shares = std::clamp(std::min(threads, sources / rows_of_a_piece), 1, most_shares);
    const int share = sources / shares + 1;
    Starts counters(size_t(shares) * buckets);
    auto each_item = [&](auto use) {
        for_each_piece(threads, sources, share, [&](int begin, int end) {
            Place* const own = counters.data() + size_t(begin / share) * buckets;
            for (int source = begin; source < end; ++source)
                give(source, [&](int bucket, auto make) { use(own[bucket]++, make); });
        });
    };

    each_item([](Place, auto) {});
    start.resize(size_t(buckets) + 1);
    int64_t total = 0;
    for (int b = 0; b < buckets; ++b) {
        start[b] = Place(total);
        for (size_t k = b; k < counters.size(); k += buckets) total += std::exchange(counters[k], Place(total));
    }
    if (total > std::numeric_limits<Place>::max()) throw count_overflow;
    start[buckets] = Place(total);
    items.resize(total);
    each_item([&](Place place, auto make) { items[place] = make(); });
}

}  // namespace veldris
