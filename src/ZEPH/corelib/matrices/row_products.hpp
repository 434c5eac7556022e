// The product A x for general storage, row by row: its user decides what becomes of each entry, and so saves a pass
// over the vectors.
#pragma once

#include "ZEPH/corelib/basics/loops.hpp"
#include "ZEPH/corelib/matrices/precise_sum.hpp"
#include "common/csr.hpp"

namespace veldris::zeph {

template <class V, class Sum = V>
Sum row_product(const Csr<V>& a, size_t i, const V* x) {
    Sum sum{};
    for (size_t k = a.starts[i], last = a.starts[i + 1]; k < last; ++k) add_product(sum, a.values[k], x[a.columns[k]]);
    return sum;
}

// use(i, entry i of A x) for all rows, on all threads.
template <class Sum, class V, class Use>
void for_each_row_sum(Csr<V> a, const V* x, Use use) {
    for_each_piece(threads_for(a.entries()), a.rows, piece_of_rows(a.rows, a.entries()), [=](Index begin, Index end) {
        const Use own = use;  // a copy that the stores of the loop cannot alias
        summing<Sum>([&] {
            for (Index i = begin; i < end; ++i) own(i, row_product<V, Sum>(a, i, x));
        });
    });
}
template <class V, class Use>
void for_each_row_product(Csr<V> a, const V* x, Use use) {
    for_each_row_sum<V>(a, x, use);
}

}  // namespace veldris::zeph
