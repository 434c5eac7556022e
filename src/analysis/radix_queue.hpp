// Hands out nodes by distance, nearest first and ties in the order of their arrival, for searches that never push a
// distance below that of the last node handed out. Distances are not negative, so that their bits sort as they do. A
// bucket holds the distances that differ from the last one in the same highest bit (a radix heap): a node only ever
// moves to a lower bucket, and memory is read in its order, where a binary heap of a million nodes would jump about.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "common/memory.hpp"

namespace veldris {

class RadixQueue {
public:
    void clear() {
        for (; filled_; filled_ &= filled_ - 1) buckets_[std::countr_zero(filled_)].clear();
        next_ = 0;
        last_ = 0;
    }

    void push(double distance, int node) { put({std::bit_cast<uint64_t>(distance), node}); }

    // Returns the nearest node whose distance is still current(node), or -1 if there is none.
    template <class Current>
    int pop(Current current) {
        for (;;) {
            for (Array<Item>& nearest = buckets_[0]; next_ < nearest.size();)
                if (const Item item = nearest[next_++]; is_current(item, current)) return item.node;
            buckets_[0].clear();
            next_ = 0;
            filled_ &= ~uint64_t(1);
            if (!filled_) return -1;
            refill(current);
        }
    }

private:
    struct [[gnu::packed]] Item {
        uint64_t key;
        int node;
    };

    template <class Current>
    static bool is_current(const Item& item, Current current) {
        return item.key == std::bit_cast<uint64_t>(double(current(item.node)));
    }

    void put(const Item& item) {
        const int bucket = std::bit_width(item.key ^ last_);
        buckets_[bucket].push_back(item);
        filled_ |= uint64_t(1) << bucket;
    }

    // Spreads the first bucket over those below it, which are empty.
    template <class Current>
    void refill(Current current) {
        const int first = std::countr_zero(filled_);
        Array<Item>& bucket = buckets_[first];
        std::erase_if(bucket, [&](const Item& item) { return !is_current(item, current); });
        filled_ ^= uint64_t(1) << first;
        if (bucket.empty()) return;
        last_ = bucket[0].key;
        for (const Item& item : bucket) last_ = std::min<uint64_t>(last_, item.key);
        for (const Item& item : bucket) put(item);
        bucket.clear();
    }

    Array<Item> buckets_[64];  // the sign bit is never set
    uint64_t filled_ = 0;      // a bit for each bucket with items
    uint64_t last_ = 0;
    size_t next_ = 0;  // in the first bucket
};

}  // namespace veldris
