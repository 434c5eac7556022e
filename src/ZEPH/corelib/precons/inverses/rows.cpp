/*
 * Gives out the rows of a matrix to concurrent threads in pieces of 256, and joins the batches
 * that come back into one compressed matrix. next() draws pieces from an atomic counter; each
 * batch waits in its own slot until joined() copies them all, so every batch must be in by then.
 */
#include "ZEPH/corelib/precons/inverses/rows.hpp"

#include "ZEPH/corelib/basics/loops.hpp"
#include "common/blas.hpp"

namespace veldris::zeph {

std::optional<RowsInPieces::Piece> RowsInPieces::next() {
    // Relaxed order suffices, as the counter only keeps the pieces apart. With 600 rows the pieces
    // begin at 0, 256 and 512, the last ends at 600, and the next call gets nothing.
    const uint64_t begin = next_row_.fetch_add(length, std::memory_order_relaxed);
    if (begin >= n_) return {};
    return Piece{Index(begin), Index(std::min<uint64_t>(begin + length, n_))};
}

void RowsInPieces::replace_from(Index row, RowBatch rows) {
    size_t kept = 0;
    // Counts the rows really held, as a piece may have lent one. `row` must be the first row of a
    // batch.
    for (Index before = 0; before < row; ++kept) before += pieces_[kept].ends.size();
    pieces_.resize(kept);
    pieces_.push_back(std::move(rows));
}

Owned<smat> RowsInPieces::joined() const {
    struct Place {
        Index row, entry;
    };
    // places[k] is where batch k begins, so the copies below never overlap and can run
    // concurrently.
    Scratch<Place> places{{0, 0}};
    for (const RowBatch& rows : pieces_) {
        const Place last = places.back();
        places.push_back({Index(last.row + rows.ends.size()), checked_count(last.entry + rows.columns.size())});
    }
    Owned<smat> result = new_smat(n_, n_, places.back().entry, SMAT_GENERAL);
    const Csr<double> to = view<double>(*result);
    to.starts[0] = 0;
    for_each_piece(threads_for(result->nnz), pieces_.size(), 1, [&](size_t k, size_t) {
        const RowBatch& rows = pieces_[k];
        const Place at = places[k];
        std::ranges::transform(rows.ends, to.starts + at.row + 1, [&](Index end) { return at.entry + end; });
        std::ranges::copy(rows.columns, to.columns + at.entry);
        std::ranges::copy(rows.values, to.values + at.entry);
    });
    return result;
}

int threads_for_rows(const smat& a, bool by_lapack) {
    constexpr uint64_t work_per_entry = 20;  // at the least
    return by_lapack && !blas::allows_concurrent_calls() ? 1 : threads_for(work_per_entry * a.ia[a.m]);
}

double seconds_for_rows(const smat& a) { return 200e-9 * a.ia[a.m]; }

}  // namespace veldris::zeph
