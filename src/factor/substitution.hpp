// What a factorized pivot block does to the rows below it and the columns beside it. Every pivot rule asks the same of
// each of them, taken as a vector b:  b := inv(D) inv(T) P b,  with a lower triangle T.
#pragma once

#include "factor/factor.hpp"

namespace veldris::numeric {

template <class V>
struct Substitution {
    const V* square;  // T(i, j) is square[i * down + j * right]: L, or U' with the two exchanged
    int down, right;
    bool unit;  // T has ones on its diagonal

    const int* from = nullptr;  // (P b)[j] is b[from[j] - first]; may be absent
    int first = 0;
    BlockDiagonal<const V> d_inverse{};  // may be absent, and so may `below` alone
    bool conjugate = false;              // a row is b', conjugated, and D is Hermitian

    const V& operator()(int i, int j) const { return square[int64_t(i) * down + int64_t(j) * right]; }
};

enum class Orientation { rows, columns };

// Of the scratch memory for pivot blocks of so many columns at most.
template <class V>
size_t substitution_scratch_bytes(int widest);

// For all rows or all columns of b.
template <class V>
void substitute(const Substitution<V>& substitution, Orientation vectors, DenseView<V> b, void* scratch);

}  // namespace veldris::numeric
