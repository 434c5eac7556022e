// Products with the caller's matrix, in any storage. The terms of an entry are always added in the same order (the
// mirrored ones by rows, then the row's own), so the result has the same bits for every number of threads.
#pragma once

#include "common/matrix.hpp"
#include "common/memory.hpp"

namespace veldris {

// The stored entries by columns: lets threads gather what a mirrored or transposed product would scatter.
struct ColumnIndex {
    struct Entry {
        int row, entry;
    };
    Array<int> start;
    Array<Entry> entries;  // without the diagonal for symmetric storage

    size_t bytes() const { return start.size() * sizeof(int) + entries.size() * sizeof(Entry); }
};

struct MatrixProduct {
    Matrix matrix;
    bool transposed = false;  // general storage only; never conjugated
    int threads = 1;
    ColumnIndex* index = nullptr;     // of this pattern; built when it first pays. Without it, what scatters is serial.
    bool diagonal_as_stored = false;  // else that of a Hermitian matrix is real, as a factorization takes it

    // y = A x for `columns` vectors, one after the other.
    template <class V>
    void apply(const V* x, V* y, int columns = 1) const;
    // r = b - A x
    template <class V>
    void residual(const V* b, const V* x, V* r, int columns = 1) const;
};

// The largest modulus among the entries: the size of A in a backward error.
double largest_entry(const Matrix& matrix);

}  // namespace veldris
