// A matrix as a square grid of sparse blocks, any of which may be missing.
#include <cstdio>

#include "ZEPH/corelib/matrices/blocks.hpp"
#include "ZEPH/corelib/matrices/smat_utils.hpp"

template <>
void veldris::destroy(sbmat* grid) noexcept {
    for (size_t k = 0; grid->blocks && k < size_t(grid->nblocks) * grid->nblocks; ++k) discard(grid->blocks[k]);
    std::free(grid->blocks);
    std::free(grid->block_sizes);
    std::free(grid);
}

namespace veldris::zeph {
namespace {

constexpr Source here{"src/ZEPH/corelib/sbmat"};

void print_table(const sbmat& grid, double (*measure)(const smat&)) {
    for (Index i = 0; i < grid.nblocks; ++i) {
        for (Index j = 0; j < grid.nblocks; ++j) {
            const smat* block = block_at(grid, i, j);
            std::printf("% e ", block ? measure(*block) : 0.0);
        }
        std::putchar('\n');
    }
}

}  // namespace

Scratch<Index> equal_block_sizes(Index order, Index count) {
    here.require(count > 0, "nblocks > 0");
    Scratch<Index> sizes(count, order / count);
    sizes.back() += order % count;
    for (Index b = 0; b < count; ++b) log_statistics("block %d: %d", b, sizes[b]);
    return sizes;
}

Owned<sbmat> in_sparse_blocks(const smat& a, std::span<const Index> sizes) {
    here.require(a.m == a.n, "A->m == A->n");
    const BothTriangles full(a);
    Scratch<Owned<smat>> blocks = split(*full, sizes);
    Owned<sbmat> grid = new_record<sbmat>();
    *grid = {Index(sizes.size()), a.m, pattern(*full).entries(), new_copy(sizes.data(), sizes.size()), nullptr};
    grid->blocks = new_array<smat*>(blocks.size());
    std::ranges::transform(blocks, grid->blocks, [](Owned<smat>& block) { return block.release(); });
    return grid;
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

sbmat* sbmat_new(const smat* A, uint32_t nblocks, const uint32_t* sizes) {
    return in_sparse_blocks(*A, {sizes, nblocks}).release();
}

sbmat* sbmat_new_blockdim(const smat* A, uint32_t nblocks) {
    return in_sparse_blocks(*A, equal_block_sizes(A->m, nblocks)).release();
}

void smat_find_blocks(const smat* A, uint32_t nblocks, uint32_t** sizes) {
    const Scratch<Index> found = equal_block_sizes(A->m, nblocks);
    if (!*sizes) *sizes = new_array<Index>(nblocks);
    std::ranges::copy(found, *sizes);
}

void sbmat_free(sbmat* S) { discard(S); }

smat* sbmat_to_smat(const sbmat* S) {
    Scratch<PlacedBlock> placed;
    for (Index i = 0, top = 0; i < S->nblocks; top += S->block_sizes[i++])
        for (Index j = 0, left = 0; j < S->nblocks; left += S->block_sizes[j++])
            if (const smat* block = block_at(*S, i, j)) placed.push_back({block, top, left});
    return as_smat(assemble(S->m, S->m, false, placed)).release();
}

void sbmat_print_block_norms(const sbmat* S) { print_table(*S, one_norm); }
void sbmat_print_block_row_sums(const sbmat* S) { print_table(*S, row_sum_norm); }
