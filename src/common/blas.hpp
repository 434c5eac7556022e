// BLAS as overloads, for dense blocks that lie row by row. Call them on one BLAS thread (see threads.hpp).
#pragma once

#include <cstddef>
#include <cstdint>

#include "common/scalar.hpp"

namespace veldris {

// A dense block, row by row; it may be part of a larger one.
template <class V>
struct DenseView {
    V* data;
    int rows, cols, stride;

    V* row(int i) const { return data + int64_t(i) * stride; }
    V& operator()(int i, int j) const { return row(i)[j]; }
    // Rows [top, bottom) of columns [left, right).
    DenseView part(int top, int bottom, int left, int right) const {
        return {row(top) + left, bottom - top, right - left, stride};
    }
    bool empty() const { return rows <= 0 || cols <= 0; }
    operator DenseView<const V>() const { return {data, rows, cols, stride}; }
};

namespace blas {

// May several threads be in BLAS or LAPACK at once? Not in the serial OpenBLAS, which then returns wrong results. All
// variants have one file name, so the host may have loaded that one before us.
bool allows_concurrent_calls();

enum class Op : char { plain = 'N', transposed = 'T', adjoint = 'C' };
enum class Side { left, right };
enum class Triangle { lower, upper };
enum class Diagonal : char { unit = 'U', stored = 'N' };

// The trailing arguments are the lengths of the character arguments.
#define VELDRIS_DECLARE_BLAS(prefix, V)                                                                             \
    extern "C" void prefix##gemm_(const char*, const char*, const int*, const int*, const int*, const V*, const V*, \
                                  const int*, const V*, const int*, const V*, V*, const int*, size_t, size_t);      \
    extern "C" void prefix##trsm_(const char*, const char*, const char*, const char*, const int*, const int*,       \
                                  const V*, const V*, const int*, V*, const int*, size_t, size_t, size_t, size_t);  \
    constexpr auto gemm_for(V) { return prefix##gemm_; }                                                            \
    constexpr auto trsm_for(V) { return prefix##trsm_; }
VELDRIS_DECLARE_BLAS(s, float)
VELDRIS_DECLARE_BLAS(d, double)
VELDRIS_DECLARE_BLAS(z, Complex)
#undef VELDRIS_DECLARE_BLAS

template <class V>
using Same = std::type_identity_t<V>;

// C = alpha op(A) op(B) + beta C
template <class V>
void gemm(Same<V> alpha, DenseView<const Same<V>> a, Op op_a, DenseView<const Same<V>> b, Op op_b, Same<V> beta,
          DenseView<V> c) {
    if (c.empty()) return;
    const char on_a = char(op_a), on_b = char(op_b);
    const int inner = op_a == Op::plain ? a.cols : a.rows;
    gemm_for(V())(&on_b, &on_a, &c.cols, &c.rows, &inner, &alpha, b.data, &b.stride, a.data, &a.stride, &beta, c.data,
                  &c.stride, 1, 1);
}

// B = inv(op(T)) B or B inv(op(T))
template <class V>
void trsm(Side side, Triangle triangle, Op op, Diagonal diagonal, DenseView<const Same<V>> t, DenseView<V> b) {
    if (b.empty()) return;
    const char where = side == Side::left ? 'R' : 'L', half = triangle == Triangle::lower ? 'U' : 'L';
    const char on_t = char(op), ones = char(diagonal);
    const V one = 1;
    trsm_for(V())(&where, &half, &on_t, &ones, &b.cols, &b.rows, &one, t.data, &t.stride, b.data, &b.stride, 1, 1, 1,
                  1);
}

}  // namespace blas
}  // namespace veldris
