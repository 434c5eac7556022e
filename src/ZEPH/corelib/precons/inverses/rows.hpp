// What the approximate inverses share besides their small problem: a matrix whose rows are made piece by piece on
// several threads, and the account of where the time went.
#pragma once

#include <atomic>
#include <optional>

#include "ZEPH/corelib/matrices/smat.hpp"

namespace veldris::zeph {

// Consecutive rows of a real matrix.
struct RowBatch {
    Scratch<Index> ends, columns;
    Scratch<double> values;

    void add(Index column, double value) {
        columns.push_back(column);
        values.push_back(value);
    }
    void end_row() { ends.push_back(checked_count(columns.size())); }
    void clear() {
        ends.clear();
        columns.clear();
        values.clear();
    }
};

// The rows of a square matrix. Threads take pieces from next() and hand in their rows; a piece may lend a row to its
// neighbour, as long as all pieces together have each row once and in order.
class RowsInPieces {
public:
    struct Piece {
        Index begin, end;
    };

    explicit RowsInPieces(Index n) : n_(n), pieces_((size_t(n) + length - 1) / length) {}

    std::optional<Piece> next();
    void hand_in(Piece piece, const RowBatch& rows) { pieces_[piece.begin / length] = rows; }
    void replace_from(Index row, RowBatch rows);  // that row and all later ones, also those that nobody made
    Owned<smat> joined() const;

private:
    static constexpr Index length = 256;

    Index n_;
    Scratch<RowBatch> pieces_;
    std::atomic<uint64_t> next_row_{0};
};

// The threads for the small problems of this matrix, which may or may not go to LAPACK.
int threads_for_rows(const smat& a, bool by_lapack);
double seconds_for_rows(const smat& a);  // of one thread, very roughly

// The seconds of one thread, by activity. It looks at the clock only if they will be logged.
class Laps {
public:
    enum Activity { pattern, building, solving };

    explicit Laps(bool wanted) : wanted_(wanted && logs(1)) {}
    void start() { last_ = wanted_ ? timer_.seconds() : 0; }
    void end(Activity activity) {  // which has run since start(), or since the last one ended
        const double before = last_;
        start();
        seconds_[activity] += last_ - before;
    }
    double operator[](Activity activity) const { return seconds_[activity]; }

private:
    bool wanted_;
    Timer timer_;
    double last_ = 0, seconds_[3] = {};
};

}  // namespace veldris::zeph
