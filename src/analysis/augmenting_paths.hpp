// Shortest augmenting paths for the assignment problem (Kuhn and Munkres, with Dijkstra's search). The length of an
// entry is its slack -(weight + row_log + column_log), which is never negative and is 0 on the assigned entries. A path
// leads from a free row to a free column and takes every second column on its way from the row that holds it.
#pragma once

#include <algorithm>
#include <limits>
#include <span>

#include "analysis/assignment.hpp"
#include "analysis/radix_queue.hpp"

namespace veldris {

// Slacks below this are rounding errors of the logarithms. Taking them for 0 makes ties of them.
inline constexpr double negligible = 1e-12;

// Something to go on from: any scaling of the columns, and the rows that should keep their column where it fits.
struct Draft {
    Array<int> row_of;  // by column; -1 if it has none
    Array<double> column_log;
};

// What makes the largest entry of a row 1, or 0 for an empty row.
double row_levelling_log(const Weights& weights, int i, std::span<const double> column_log);

Weights transposed(const Weights& weights);

// A row that is so much longer than most holds nearly every column within reach. Searches that start while it is free
// stay short; once it has a column, they all lead through it. There are fewer such rows than they have entries.
inline bool is_hub(const Weights& weights, int i) {
    const int64_t length = weights.row(i).size();
    return length * length > std::ssize(weights.entries);
}

class AugmentingPaths {
public:
    static constexpr int64_t unlimited = std::numeric_limits<int64_t>::max();

    // Assigns the rows that need no search. Empty rows take no part, nor do after a restart those that were left over.
    AugmentingPaths(const Weights& weights, const Draft& start);
    void restart(const Draft& start);

    // Searches for one row after the other, until each has a column or is left over. Gives up, and returns false, if
    // the rest would look at many more entries than `patience`.
    bool serve_each(int64_t patience = unlimited);
    bool leaves_rows_over() const { return std::ranges::find(left_over_, char(true)) != left_over_.end(); }

    // Searches for all rows at once, and in turn from the free columns, until no path is left. Gives up if it is not
    // `thorough` and would need many rounds. Needs a square matrix: in another one, columns that stay free must keep
    // their logs.
    bool serve_together(bool thorough);

    // Of all the scalings that fit the assignment, takes the one whose columns stay nearest below `ceiling`. Searches
    // for one row after the other end there by themselves.
    void raise_columns(std::span<const double> ceiling);

    Draft draft() const;
    Assignment result() const;

private:
    struct Node {  // a row or a column
        double log = 0;
        double distance = std::numeric_limits<double>::infinity();  // from the nearest root of the search under way
        int partner = -1;
        int reached_from = -1, root = -1;
    };
    struct Direction {  // from rows to columns, or back
        const Weights& entries;
        Array<Node>&from, &to;
    };

    Direction by_row() { return {weights_, rows_, columns_}; }
    template <class Allowed>
    bool take_column(int i, Allowed is_allowed);
    bool serve(const Weights& by_column, Array<int> rows, bool thorough);
    bool augment(Direction way, std::span<const int> roots, size_t wanted);
    double spread(Direction way, size_t wanted);
    void scan(Direction way, int i, double distance, int root, size_t wanted);

    const Weights& weights_;
    Array<Node> rows_, columns_;
    Array<char> left_over_;  // by row: others hold all that is within its reach
    Array<int> waiting_;     // rows, hubs last
    int64_t scanned_ = 0;
    // Of the search under way:
    RadixQueue queue_;
    Array<int> reached_, ends_;  // the latter are free
    double farthest_ = 0;        // what lies beyond is of no use
};

}  // namespace veldris
