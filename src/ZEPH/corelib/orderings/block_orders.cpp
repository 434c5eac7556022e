// Orders for systems whose layout the caller knows: equations of one kind together, strongly coupled variables in one
// block, and some variables not at all. Entries count as they are stored.
#include <array>
#include <numeric>

#include "ZEPH/corelib/basics/perm.hpp"
#include "ZEPH/corelib/orderings/bridge.hpp"
#include "zeph/orderings.h"

namespace veldris::zeph {
namespace {

constexpr const OrderingSource& here = reorder_source;

// Equations

// equation_at(e) is the equation that comes e-th.
template <class EquationAt>
void group_equations(perm& p, Index equations, EquationAt equation_at) {
    const Index nodes = p.n / equations;
    set_identity(p);
    for (Index node = 0; node < nodes; ++node)
        for (Index e = 0; e < equations; ++e) p.p[node * equations + equation_at(e)] = int32_t(e * nodes + node);
}

// Coupling

// The block of each variable.
Owned<perm> checked_blocks(const smat& a, std::span<const Index> sizes, const perm* p,
                           const char* function = __builtin_FUNCTION()) {
    here.require(p, "perm", function);
    here.require(p->n == a.n, "perm->n == A->n", function);
    here.require_square(a, function);
    here.require(std::accumulate(sizes.begin(), sizes.end(), uint64_t(0)) == a.n, "out_ind == A->n", function);
    Owned<perm> block_of = new_perm(a.n);
    int32_t* next = block_of->p;
    for (size_t b = 0; b < sizes.size(); ++b) next = std::fill_n(next, sizes[b], int32_t(b));
    return block_of;
}

// Variables move to earlier blocks only, so in ascending order they follow those that were there. Returns the sizes.
Index* order_by_new_blocks(perm& new_block_of, Index blocks, perm& p) {
    const Owned<perm> starts = group_by_part(new_block_of, blocks);
    invert_perm(p, new_block_of);
    Index* const sizes = new_array<Index>(blocks);
    for (Index b = 0; b < blocks; ++b) {
        sizes[b] = starts->p[b + 1] - starts->p[b];
        log_statistics("block %d: %d", b, sizes[b]);
    }
    return sizes;
}

// The 1-norms of a variable's row and column within each of three blocks.
struct BlockNorms {
    std::array<double, 3> row{}, column{};

    double both(int block) const { return row[block] + column[block]; }
};

Scratch<BlockNorms> block_norms(const smat& matrix, const perm& block_of) {
    Scratch<BlockNorms> norms(matrix.m);
    visit(matrix, [&](auto a) {
        a.for_each([&](Index i, Index j, Index k) {
            const double size = modulus(a.values[k]);
            norms[i].row[block_of.p[j]] += size;
            norms[j].column[block_of.p[i]] += size;
        });
    });
    return norms;
}

// Removal

// Consecutive numbers for the variables that stay, and -(k + 1) for the k-th that goes.
Owned<perm> numbers_without(Index n, std::span<const int32_t> removed) {
    Owned<perm> number = filled_perm(n, 0);
    for (int32_t k = 0; int32_t v : removed) number->p[v] = -++k;
    for (int32_t next = 0; int32_t & entry : items(*number))
        if (entry == 0) entry = next++;
    return number;
}

NewCsr removed_columns(Csr<double> a, Index rows, Index count, const perm& number) {
    return collect<double>(rows, count, false, [&](auto put) {
        for (Index i = 0; i < rows; ++i)
            for (Index k : a.row(i))
                if (const int32_t j = number.p[a.columns[k]]; j < 0) put(i, -j - 1, a.values[k]);
    });
}

void keep_numbered(smat& matrix, const perm& number, Index kept) {
    const Csr<double> a = view<double>(matrix);
    matrix.nnz = rebuild_rows(a, [&](Index i, Index j, double) { return number.p[i] >= 0 && number.p[j] >= 0; });
    for (Index& j : std::span(a.columns, matrix.nnz)) j = number.p[j];
    for (Index i = 0; i < a.rows; ++i)
        if (number.p[i] >= 0) a.starts[number.p[i] + 1] = a.starts[i + 1];
    matrix.m = matrix.n = matrix.op.m = matrix.op.n = kept;
}

void keep_numbered(vec& v, const perm& number, Index kept) {
    visit_entries(v, [&](auto values) {
        for (Index i = 0; i < number.n; ++i)
            if (number.p[i] >= 0) values[number.p[i]] = values[i];
    });
    v.n = kept;
}

}  // namespace
}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

uint32_t smat_reordering_equations(const smat* A, perm* p, uint32_t neq) {
    here.fitting(*A, p);
    here.require(neq > 0, "neq > 0");
    group_equations(*p, neq, std::identity());
    return A->m;
}

uint32_t smat_reordering_equations_expl(const smat* A, perm* p, uint32_t neq, const uint32_t* order) {
    here.fitting(*A, p);
    here.require(neq > 0, "neq > 0");
    const Owned<perm> equations = new_perm(neq);
    std::copy_n(order, neq, equations->p);
    here.require_permutation(*equations, "perm_is_consistent (order)");
    group_equations(*p, neq, [&](Index e) { return order[e]; });
    return A->m;
}

void smat_reordering_block_coupling(const smat* A, uint32_t nblocks, const uint32_t* bsizes, uint32_t** counts, perm* p,
                                    double tol) {
    const Owned<perm> block_of = checked_blocks(*A, {bsizes, nblocks}, p), new_block_of = copy_perm(*block_of);
    here.debug("Block coupling reordering ...\n");
    visit(*A, [&](auto a) {
        a.for_each([&](Index i, Index j, Index k) {
            if (modulus(a.values[k]) > tol) new_block_of->p[j] = std::min(new_block_of->p[j], block_of->p[i]);
        });
    });
    *counts = order_by_new_blocks(*new_block_of, nblocks, *p);
}

void smat_reordering_blocknorm_coupling(const smat* A, uint32_t num_blocks, const uint32_t* bsizes, uint32_t** counts,
                                        perm* p, double tol1, double tol2, double factor) {
    here.require(num_blocks == 3, "num_blocks == 3");
    const Owned<perm> block_of = checked_blocks(*A, {bsizes, num_blocks}, p);
    const Scratch<BlockNorms> all_norms = block_norms(*A, *block_of);
    for (Index v = bsizes[0]; v < A->m; ++v) {
        const BlockNorms& norms = all_norms[v];
        const bool coupled = norms.row[1] > tol1 || norms.column[1] > tol1;
        const double excess = (norms.both(2) + 1) - factor * (norms.both(0) + norms.both(1) - 2);
        if (coupled && excess > tol2) --block_of->p[v];
    }
    *counts = order_by_new_blocks(*block_of, num_blocks, *p);
}

void smat_remove_vars(smat* A, vec* b, uint32_t nr, const jdxlist* vars, smat** R) {
    const OrderingSource& source = symmatch_source;
    const std::span<const int32_t> removed = items(*vars);
    source.require_square(*A);
    source.require(b->n >= A->m, "b->n >= A->m");
    source.require(std::ranges::adjacent_find(removed, std::greater_equal()) == removed.end(), "vars[k-1] < vars[k]");
    source.require(std::ranges::all_of(removed, [&](Index v) { return v < A->m; }), "vars[k] < A->m");
    source.require(nr <= (removed.empty() ? A->m : Index(removed.front())), "R_row == R->m");
    const Csr<double> a = real_view(*A);

    const Index count = Index(removed.size()), kept = A->m - count;
    const Owned<perm> number = numbers_without(A->m, removed);
    print_perm(*number);
    if (R && *R) *R = as_smat(removed_columns(a, nr, count, *number)).release();
    keep_numbered(*A, *number, kept);
    keep_numbered(*b, *number, kept);
}
