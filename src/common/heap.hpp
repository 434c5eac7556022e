// The moves of a binary max-heap in which equal priorities never pass each other, for any way to store it:
//
//     heap.size()
//     heap.at(position)            an entry, which has a member `priority`
//     heap.put(position, entry)    and notes where its item is now
#pragma once

#include <cstddef>

namespace veldris {

// These two put the entry at this position, or as far from it as it has to go.

template <class Heap, class Entry>
void rise_in_heap(Heap& heap, size_t position, Entry entry) {
    for (size_t parent; position > 0; position = parent) {
        parent = (position - 1) / 2;
        const Entry above = heap.at(parent);
        if (!(entry.priority > above.priority)) break;
        heap.put(position, above);
    }
    heap.put(position, entry);
}

template <class Heap, class Entry>
void sink_in_heap(Heap& heap, size_t position, Entry entry) {
    const size_t size = heap.size();
    for (size_t child; (child = 2 * position + 1) < size; position = child) {
        if (child + 1 < size) child += heap.at(child + 1).priority > heap.at(child).priority;
        const Entry below = heap.at(child);
        if (!(below.priority > entry.priority)) break;
        heap.put(position, below);
    }
    heap.put(position, entry);
}

// For entries that lie in any order.
template <class Heap>
void order_heap(Heap& heap) {
    for (size_t position = heap.size() / 2; position-- > 0;) sink_in_heap(heap, position, heap.at(position));
}

}  // namespace veldris
