// The memory that one thread inverts with. It is all there before the sweep begins.
#pragma once

#include "inverse/ancestors.hpp"

namespace veldris::numeric {

// Hands out panels from a buffer, one behind the other.
template <class V>
class Shelf {
public:
    explicit Shelf(const Buffer& memory) : free_(memory.as<V>()) {}

    static size_t bytes(int64_t rows, int columns) { return rows * stride_of_copy<V>(columns) * sizeof(V); }

    Panel<V> take(int rows, int columns) {
        const Panel<V> panel{free_, rows, columns, stride_of_copy<V>(columns)};
        free_ = panel.row(rows);
        return panel;
    }

private:
    V* free_;
};

template <class K>
struct alignas(64) Desk {
    // Of the supernode that the thread leads; its helpers use them too.
    Ancestors<K> ancestors;
    Buffer panel;

    // Of the turn that it takes.
    Buffer turn;
    Buffer scratch;  // of the product and the substitution
};

// What all steps of a sweep share.
template <class K>
struct Inversion {
    const Analysis& analysis;
    const Factor& factor;
    FactorView<typename K::factor> view;  // its values turn from the factor into the inverse
    std::vector<Desk<K>> desks{};         // by slot
    Array<int> counting{};                // 0, 1, 2, ...: the positions of a dense product
};

}  // namespace veldris::numeric
