// The two block matrices: a sparse pattern of dense blocks (bmat.cpp), and a grid of sparse blocks (sbmat.cpp).
#pragma once

#include "ZEPH/corelib/matrices/dense.hpp"
#include "zeph/blocks.h"

template <>
void veldris::destroy(bmat* b) noexcept;
template <>
void veldris::destroy(sbmat* grid) noexcept;

namespace veldris::zeph {

// The block at position k of pattern(b).
inline Dense block_at(const bmat& b, Index k) { return {b.a + size_t(k) * b.bn2, int(b.bn), int(b.bn), int(b.bn)}; }

Owned<bmat> in_dense_blocks(const smat& a, Index size);
Owned<smat> to_smat(const bmat& b, double threshold = 0);

// y = alpha B x + beta y, or with B'. With beta 0, y is not read; x may be y.
void multiply(vec& y, const bmat& b, const vec& x, double alpha = 1, double beta = 0);
void multiply_transposed(vec& y, const bmat& b, const vec& x, double alpha = 1, double beta = 0);

// Null if it has no entry.
inline smat* block_at(const sbmat& grid, Index i, Index j) { return grid.blocks[size_t(i) * grid.nblocks + j]; }

Scratch<Index> equal_block_sizes(Index order, Index count);                  // the last takes the remainder; logs them
Owned<sbmat> in_sparse_blocks(const smat& a, std::span<const Index> sizes);  // of both triangles

}  // namespace veldris::zeph
