// What the exported kernels receive: matrices column by column, and sizes that may be invalid.
#pragma once

#include <veldris/kernels.h>

#include <cstring>
#include <initializer_list>

#include "common/blas.hpp"
#include "common/given.hpp"

extern "C" void xerbla_(const char* routine, const int* argument, size_t routine_length);

namespace veldris::kernels {

// Dense, column by column, counted from 0.
template <class V>
struct Columns {
    V* data;
    int rows, cols, stride;

    V* column(int j) const { return data + int64_t(j) * stride; }
    V& operator()(int i, int j) const { return column(j)[i]; }
    DenseView<V> transposed() const { return {data, cols, rows, stride}; }

    // In the first `width` columns.
    void exchange_rows(int i, int p, int width) const {
        for (int j = 0; p != i && j < width; ++j) std::swap((*this)(i, j), (*this)(p, j));
    }
    // The columns may overlap.
    void exchange_columns(int j, int q) const {
        for (int i = 0; q != j && i < rows; ++i) std::swap((*this)(i, j), (*this)(i, q));
    }
    // y -= factor * column j, from row `top` on
    void subtract_column(int j, int top, V factor, std::remove_const_t<V>* y) const {
        const V* x = column(j);
        for (int i = top, end = rows; i < end; ++i) y[i] -= x[i] * factor;
    }
};

struct Requirement {
    int argument;  // its number, from 1
    bool holds;
};

// Sets `info` as LAPACK does, and tells xerbla of the first requirement that fails.
inline bool check_arguments(const char* routine, std::initializer_list<Requirement> requirements, int* info) {
    *info = 0;
    for (const auto [argument, holds] : requirements) {
        if (holds) continue;
        *info = -argument;
        xerbla_(routine, &argument, std::strlen(routine));
        return false;
    }
    return true;
}

}  // namespace veldris::kernels
