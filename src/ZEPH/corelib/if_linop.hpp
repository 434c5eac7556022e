// Products with an operator, under the names that those with a sparse matrix have.
#pragma once

#include "ZEPH/corelib/vec.hpp"
#include "zeph/linop.h"

namespace veldris::zeph {

// y = alpha op(x) + beta y
inline void multiply(vec& y, const linop& op, const vec& x, double alpha = 1, double beta = 0) {
    op.vecmul(op.data, &x, &y, alpha, beta);
}
inline void multiply_transposed(vec& y, const linop& op, const vec& x, double alpha = 1, double beta = 0) {
    op.vecmul_trans(op.data, &x, &y, alpha, beta);
}

void residual(vec& r, const linop& op, const vec& x, const vec& b);  // r = b - op(x)

// A function (y, matrix, x, alpha, beta) as the entry of an operator header.
template <class Matrix, void (*product)(vec&, const Matrix&, const vec&, double, double)>
vec* operator_entry(void* data, const vec* x, vec* y, double alpha, double beta) {
    product(*y, *static_cast<const Matrix*>(data), *x, alpha, beta);
    return y;
}

}  // namespace veldris::zeph
