// Products with an operator, under the names that those with a sparse matrix have.
#pragma once

#include "ZEPH/corelib/basics/vec.hpp"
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

// A matrix's exported product as the entry of its header: the two types differ only in what the first pointer means.
template <class Matrix>
linop_product as_entry(vec* (*product)(const Matrix*, const vec*, vec*, double, double)) {
    return reinterpret_cast<linop_product>(product);
}

}  // namespace veldris::zeph
