// The memory that one thread inverts with. It is all there before the sweep begins.
#pragma once

#include "inverse/ancestors.hpp"
#include "inverse/fronts.hpp"

namespace veldris::numeric {

// Memory that is handed out piece by piece. A copy hands out the same memory again, so each turn begins with
//
//     Shelf<V> shelf = desk.turn;                 // where the last turn began
//     const DenseView<V> sum = shelf.take(8, 8);  // over what that turn has left there
template <class V>
struct Shelf {
    V* free;

    static size_t bytes(int64_t rows, int columns) { return rows * stride_of_copy<V>(columns) * sizeof(V); }

    DenseView<V> take(int rows, int columns) {
        const DenseView<V> view{free, rows, columns, stride_of_copy<V>(columns)};
        free = view.row(rows);
        return view;
    }
};

template <class K>
struct alignas(64) Desk {
    // Of the supernode that the thread leads; its helpers use them too.
    Ancestors<K> ancestors;
    Fronts<typename K::factor> fronts;
    Shelf<typename K::factor> panel;

    // Of the turn that it takes.
    Shelf<typename K::factor> turn;
    void* scratch;  // of the product and the substitution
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
