// Cutting a sparse matrix into blocks, putting one together from blocks or coordinates, and block diagonals.
#include <numeric>

#include "ZEPH/corelib/matrices/dense.hpp"
#include "ZEPH/corelib/matrices/smat_utils.hpp"

namespace veldris::zeph {
namespace {

constexpr const Source& here = utils_source;

// One pass over the entries; a block is begun when its first entry is met.
template <class V>
void split_into(Scratch<Owned<smat>>& blocks, Csr<V> a, std::span<const Index> sizes) {
    const size_t count = sizes.size();
    Scratch<Index> starts(count), block_of(a.cols);
    std::exclusive_scan(sizes.begin(), sizes.end(), starts.begin(), Index(0));
    for (size_t b = 0; b < count; ++b) std::fill_n(block_of.begin() + starts[b], sizes[b], b);

    for (size_t block_row = 0; block_row < count; ++block_row) {
        Scratch<std::optional<CsrBuilder<V>>> builders(count);
        for (Index r = 0; r < sizes[block_row]; ++r)
            for (Index k : a.row(starts[block_row] + r)) {
                const Index b = block_of[a.columns[k]];
                if (!builders[b]) builders[b].emplace(sizes[block_row], sizes[b], false, 0);
                builders[b]->end_rows_before(r);
                builders[b]->add(a.columns[k] - starts[b], a.value(k));
            }
        for (size_t b = 0; b < count; ++b)
            if (builders[b]) blocks[block_row * count + b] = as_smat(builders[b]->finish());
    }
}

void require_same_kind(const smat& a, const smat& b, const char* function = __builtin_FUNCTION()) {
    here.require(a.is_complex == b.is_complex, "A->is_complex == B->is_complex", function);
}

void append(smat& a, const smat& b, Index top, Index left) {
    const PlacedBlock both[] = {{&a, 0, 0}, {&b, top, left}};
    replace(a, assemble(checked_count(uint64_t(top) + b.m), checked_count(uint64_t(left) + b.n), a.sym, both));
}

template <class V>
NewCsr overlay(Csr<V> a, Csr<V> b, Index top, Index left) {
    const auto covered = [&](Index i, Index j) {
        return i >= top && i - top < b.rows && j >= left && j - left < b.cols;
    };
    return collect_sorted<V>(a.rows, a.cols, false, [&](auto put) {
        a.for_each([&](Index i, Index j, Index k) {
            if (!covered(i, j)) put(i, j, a.values[k]);
        });
        b.for_each([&](uint64_t i, uint64_t j, Index k) {
            if (top + i < a.rows && left + j < a.cols) put(top + i, left + j, b.values[k]);
        });
    });
}

// The end of the diagonal block that starts at this row: no entry of its rows lies to the right of it.
Index block_end(Csr<double> a, Index start) {
    Index end = start + 1;
    for (Index i = start; i < end; ++i)
        for (Index k : a.row(i)) end = std::max(end, a.columns[k] + 1);
    return end;
}

// The matrix whose diagonal blocks are those of this one after change(dense block). A sparse block fills in.
template <class Change>
Owned<smat> change_diagonal_blocks(const smat& matrix, Change change) {
    here.require(matrix.m == matrix.n, "BD->m == BD->n");
    const Csr<double> a = real_view(matrix);
    CsrBuilder<double> result(a.rows, a.cols, a.symmetric, a.entries());
    for (Index start = 0, end; start < a.rows; start = end) {
        end = block_end(a, start);
        here.require(a.symmetric || (end == start + 1 && a.length(start) <= 1), "BD->sym");
        const Owned<dmat> block = new_dmat(end - start, end - start);
        const Dense dense = dense_view(*block);
        fill(dense, 0);
        for (Index i = start; i < end; ++i)
            for (Index k : a.row(i))
                if (a.columns[k] >= i) dense(i - start, a.columns[k] - start) = a.values[k];
        change(*block);
        for (Index i = start; i < end; ++i) {
            for (Index j = i; j < end; ++j) result.add(j, dense(i - start, j - start));
            result.end_row();
        }
    }
    return as_smat(result.finish());
}

// B = Z' sqrt(E) Z, where inv(B) = Z' E Z.
void invert_and_take_root(dmat& block) {
    dmat_invert_sym(&block);
    const Owned<dmat> vectors = new_dmat(block.n, block.n), scaled = new_dmat(block.n, block.n);
    Scratch<double> eigenvalues(block.n);
    here.require(symmetric_eigenvalues(block, eigenvalues.data(), *vectors) == 0, "info == 0");
    const Dense z = dense_view(*vectors);
    for_each_entry(dense_view(*scaled),
                   [&](int i, int j, double& value) { value = std::sqrt(eigenvalues[i]) * z(i, j); });
    gemm(1, z, 'T', dense_view(*scaled), 'N', 0, dense_view(block));
}

}  // namespace

Owned<smat> sub_matrix(const smat& a, Index top, Index bottom, Index left, Index right, bool symmetric) {
    return as_smat(rearranged(a, true, [&](auto all) { return copy_block(all, top, bottom, left, right, symmetric); }));
}

Scratch<Owned<smat>> split(const smat& a, std::span<const Index> sizes) {
    const uint64_t order = std::accumulate(sizes.begin(), sizes.end(), uint64_t(0));
    here.require(order == a.m && order == a.n, "start[nb] == A->m && start[nb] == A->n");
    Scratch<Owned<smat>> blocks(sizes.size() * sizes.size());
    visit_stored(a, true, [&](auto entries) { split_into(blocks, entries, sizes); });
    return blocks;
}

NewCsr assemble(Index rows, Index cols, bool symmetric, std::span<const PlacedBlock> blocks) {
    smat kind{};  // blocks without entries have no say in whether there are values
    bool with_values = true;
    for (const PlacedBlock& placed : blocks) {
        require_same_kind(*blocks[0].block, *placed.block);
        kind.is_complex = placed.block->is_complex;
        with_values &= placed.block->a || placed.block->ia[placed.block->m] == 0;
    }
    const auto join = [&]<class V>(Csr<V>) {
        return collect<V>(rows, cols, symmetric, [&](auto put) {
            for (const PlacedBlock& placed : blocks) {
                const Csr<V> a = view<V>(*placed.block);
                a.for_each([&](Index i, Index j, Index k) { put(placed.top + i, placed.left + j, a.value(k)); });
            }
        });
    };
    return with_values ? visit(kind, join) : join(pattern(kind));
}

NewCsr block_pattern(Csr<NoValue> a, Index size) {
    const Index rows = a.rows / size, cols = a.cols / size;
    CsrBuilder<NoValue> blocks(rows, cols, a.symmetric, a.entries() / size);
    Scratch<Index> last_met_in(cols, a.absent);
    for (Index block_row = 0; block_row < rows; ++block_row) {
        for (Index k = a.starts[block_row * size]; k < a.starts[(block_row + 1) * size]; ++k) {
            const Index column = a.columns[k] / size;
            if (std::exchange(last_met_in[column], block_row) != block_row) blocks.add(column, no_value);
        }
        blocks.end_row();
        sort_row(blocks.so_far(), block_row);
    }
    return blocks.finish();
}

Owned<smat> block_maxima(const smat& matrix, Index size) {
    here.require(size > 0 && matrix.n % size == 0, "A->n % block_size == 0");
    here.debug("Condensing matrix...\n");
    Owned<smat> condensed = as_smat(block_pattern(pattern(matrix), size));
    condensed->is_complex = matrix.is_complex;
    condensed->a = new_zeros<double>(doubles_for(matrix, condensed->nnz));
    visit(matrix, [&]<class V>(Csr<V> a) {
        const Csr<V> c = view<V>(*condensed);
        for_each_in_blocks(pattern(matrix), pattern(*condensed), size, [&](Index, Index, Index k, Index block) {
            if (sorting_size(a.values[k]) >= sorting_size(c.values[block])) c.values[block] = a.values[k];
        });
        resize(*condensed, rebuild_rows(c, [](Index, Index, V value) { return value != V(); }));
    });
    return condensed;
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

void smat_fc_split(const smat* A, uint32_t nf, smat** A11, smat** A12, smat** A21, smat** A22) {
    here.require(nf <= A->m && nf <= A->n, "nf <= A->m && nf <= A->n");
    *A11 = sub_matrix(*A, 0, nf, 0, nf, A->sym).release();
    *A12 = sub_matrix(*A, 0, nf, nf, A->n).release();
    if (!A21 || !A22) return;
    *A21 = sub_matrix(*A, nf, A->m, 0, nf).release();
    *A22 = sub_matrix(*A, nf, A->m, nf, A->n, A->sym).release();
}

void smat_vert_split(const smat* A, uint32_t rows, smat** top, smat** bottom) {
    here.require(!A->sym, "! mat->sym");
    here.require(rows <= A->m, "k <= mat->m");
    *top = sub_matrix(*A, 0, rows, 0, A->n).release();
    *bottom = sub_matrix(*A, rows, A->m, 0, A->n).release();
}

void smat_horiz_split(const smat* A, uint32_t columns, smat** left, smat** right) {
    here.require(!A->sym, "mat->sym == 0");
    here.require(columns <= A->n, "k <= mat->n");
    *left = sub_matrix(*A, 0, A->m, 0, columns).release();
    *right = sub_matrix(*A, 0, A->m, columns, A->n).release();
}

void smat_split(const smat* A, uint32_t nb, const uint32_t* sizes, smat** blocks) {
    for (Owned<smat>& block : split(*A, {sizes, nb})) *blocks++ = block.release();
}

void smat_append_col(smat* A, const smat* B) {
    here.require(A->m == B->m, "A11->m == A12->m");
    here.require(A->nnz == A->ia[A->m] && B->nnz == B->ia[B->m], "nnz == -1");
    append(*A, *B, 0, A->n);
}

void smat_append_row(smat* A, const smat* B) {
    here.require(A->n == B->n, "A11->n == A21->n");
    append(*A, *B, A->m, 0);
}

smat* smat_insert_at(const smat* A, const smat* B, uint32_t row, uint32_t column) {
    require_same_kind(*A, *B);
    return as_smat(visit(*A, [&]<class V>(Csr<V> a) { return overlay(a, view<V>(*B), row, column); })).release();
}

smat* smat_new_from_coord(uint32_t n, uint32_t nnz, const uint32_t* rows, const uint32_t* columns, const double* re,
                          const double* im, uint32_t base) {
    here.require(base <= 1, "base == 0 || base == 1");
    bool above = false, below = false;
    for (Index k = 0; k < nnz; ++k) {
        here.require(rows[k] - base < n && columns[k] - base < n, "rows[k] - base < n && cols[k] - base < n");
        above |= rows[k] < columns[k];
        below |= rows[k] > columns[k];
    }
    if (!above) std::swap(rows, columns);
    const auto build = [&](auto value_at) {
        return collect_sorted<decltype(value_at(0))>(n, n, !(above && below), [&](auto put) {
            for (Index k = 0; k < nnz; ++k) put(rows[k] - base, columns[k] - base, value_at(k));
        });
    };
    const auto real = [&](Index k) { return re[k]; };
    const auto complex = [&](Index k) { return Complex(re[k], im[k]); };
    return as_smat(im ? build(complex) : build(real)).release();
}

smat* smat_block_condense_max(const smat* A, uint32_t block_size) { return block_maxima(*A, block_size).release(); }

smat* smat_get_sym_block_diag(const smat* A) {
    here.require(A->sym, "A->sym");
    constexpr Index order = 5;
    const Csr<double> a = real_view(*A);
    const auto entries_in_blocks = [&](auto put) {
        a.for_each([&](Index i, Index j, Index k) {
            if (i / order == j / order) put(i, j, a.values[k]);
        });
    };
    return as_smat(collect<double>(a.rows, a.cols, true, entries_in_blocks)).release();
}

smat* smat_inv_sym_block_diag(const smat* BD) {
    return change_diagonal_blocks(*BD, [](dmat& block) { dmat_invert_sym(&block); }).release();
}

smat* smat_invroot_sym_block_diag(const smat* BD) {
    here.require(BD->sym, "BD->sym");
    return change_diagonal_blocks(*BD, invert_and_take_root).release();
}
