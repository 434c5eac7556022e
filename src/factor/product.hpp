// The update of a target by a source, C -= X D Y', where nearly all the time of a factorization goes.
//
// Three kernels share the work: plain loops, a register-blocked product that weighs Y while it packs it and scatters
// while it stores, and BLAS. Which of them serves depends on the shape of the product and on the machine, on nothing
// else, so that the bits never do.
#pragma once

#include "factor/factor.hpp"

namespace veldris::numeric {

template <class V>
struct Product {
    DenseView<const V> x, y;  // with the same number of columns
    const int* rows;          // the position of each row of X; increasing
    const int* columns;       // the position of each row of Y; increasing

    V* target;  // the entry at positions (r, c) is target[place[r] * stride + c - first]
    const int* place;
    int stride, first;

    int lead;                    // row i needs no columns from lead + i on: they lie above the diagonal
    BlockDiagonal<const V> d{};  // may be absent, and so may `below` alone
    bool conjugate = false;      // ' conjugates and D is Hermitian
    bool y_transposed = false;   // `y` is Y', and the columns are neighbours; without D

    int width() const { return y_transposed ? y.cols : y.rows; }
    int depth() const { return x.cols; }
    V* target_row(int i) const { return target + (int64_t(place[rows[i]]) * stride - first); }
};

// Of the scratch memory for supernodes of so many columns at most.
template <class V>
size_t product_scratch_bytes(int widest);

// None of the three sizes is 0. Entries above the diagonal may change, too.
template <class V>
void subtract(const Product<V>& product, void* scratch);

}  // namespace veldris::numeric
