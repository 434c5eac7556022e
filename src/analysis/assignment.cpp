// Shortest augmenting paths (Kuhn and Munkres, with Dijkstra's search). The length of an entry is its slack
// -(weight + row_log + column_log), which is never negative and is 0 on the assigned entries.
//
// Most matrices need few and short searches. Where the last rows would each search the whole matrix, an auction finds
// a better start first; that saves time and leaves the result as it is, but for ties. An auction needs a complete
// assignment: in a singular matrix the pattern alone then decides which rows and columns are left over.
#include "analysis/assignment.hpp"

#include <algorithm>
#include <limits>
#include <utility>

#include "analysis/auction.hpp"
#include "analysis/transversal.hpp"

namespace veldris {
namespace {

constexpr double infinite = std::numeric_limits<double>::infinity();
// Slacks below this are rounding errors of the logarithms. Taking them for 0 keeps ties out of the heap.
constexpr double negligible = 1e-12;

// What makes the largest entry of a row 1, if log_of(j) scales column j.
template <class LogOf>
double row_levelling_log(const Weights& weights, int i, LogOf log_of) {
    double largest = -infinite;
    for (const Weights::Entry& e : weights.row(i)) largest = std::max(largest, e.weight + log_of(e.column));
    return largest == -infinite ? 0 : -largest;
}

// The same for all columns, if log_of(i) scales row i.
template <class LogOf>
Array<double> column_levelling_logs(const Weights& weights, LogOf log_of) {
    Array<double> column_log(weights.columns, infinite);
    for (int i = 0; i < weights.rows(); ++i) {
        const double row_log = log_of(i);
        for (const Weights::Entry& e : weights.row(i))
            column_log[e.column] = std::min(column_log[e.column], -e.weight - row_log);
    }
    std::ranges::replace(column_log, infinite, 0.0);
    return column_log;
}

class Search {
public:
    Search(const Weights& weights, std::span<const double> column_log)
        : weights_(weights), rows_(weights.rows()), columns_(weights.columns) {
        for (int j = 0; j < weights.columns; ++j) columns_[j].log = column_log[j];
    }

    // Assigns those of the rows that need no search.
    void begin(std::span<const int> rows, std::span<const int> favourite) {
        for (int i : rows) level(i, favourite);
        for (int i : rows)
            if (rows_[i].column < 0 && !take_free_column(i)) waiting_.push_back(i);
    }

    // Searches for the others until so many entries have been looked at. Returns whether none is waiting any more.
    bool proceed(int64_t patience = std::numeric_limits<int64_t>::max()) {
        for (; served_ < waiting_.size() && scanned_ < patience; ++served_)
            if (!augment(waiting_[served_])) left_over_.push_back(waiting_[served_]);
        return served_ == waiting_.size();
    }

    const Array<int>& left_over() const { return left_over_; }

    // Of all the scalings that fit a complete assignment, takes the one whose columns stay nearest below `ceiling`.
    // Searches alone end there by themselves; an auction lowers the columns further than need be.
    void raise_columns(std::span<const double> ceiling) {
        forget_search();
        for (int j = 0; j < weights_.columns; ++j)
            heap_.push_back({columns_[j].distance = ceiling[j] - columns_[j].log, j});
        std::make_heap(heap_.begin(), heap_.end());
        spread();
        for (Column& column : columns_) {
            column.log += column.distance;
            rows_[column.row].log -= column.distance;
        }
    }

    Assignment result() const {
        Assignment result{Array<int>(columns_.size()), Array<double>(rows_.size()), Array<double>(columns_.size())};
        for (int j = 0; j < weights_.columns; ++j) {
            result.row_of[j] = columns_[j].row;
            result.column_log[j] = columns_[j].log;
        }
        for (int i = 0; i < weights_.rows(); ++i)
            result.row_log[i] = rows_[i].column >= 0 ? rows_[i].log : levelling_log(i);
        return result;
    }

private:
    struct Row {
        double log = 0;
        int column = -1;
    };
    struct Column {
        double log = 0;
        double distance = infinite;  // from the root of the search under way
        int row = -1;
        int reached_from = -1;
    };
    struct Candidate {
        double distance;
        int column;
        bool operator<(const Candidate& other) const { return distance > other.distance; }
    };

    double slack(int i, const Weights::Entry& e) const { return -(e.weight + columns_[e.column].log + rows_[i].log); }
    void join(int i, int j) {
        rows_[i].column = j;
        columns_[j].row = i;
    }

    double levelling_log(int i) const {
        return row_levelling_log(weights_, i, [&](int j) { return columns_[j].log; });
    }

    void level(int i, std::span<const int> favourite) {
        rows_[i].log = levelling_log(i);
        if (favourite.empty()) return;
        for (const Weights::Entry& e : weights_.row(i))
            if (favourite[e.column] == i && slack(i, e) <= negligible) return join(i, e.column);
    }

    bool take_free_column(int i) {
        for (const Weights::Entry& e : weights_.row(i))
            if (columns_[e.column].row < 0 && slack(i, e) <= negligible) {
                join(i, e.column);
                return true;
            }
        return false;
    }

    void forget_search() {
        reached_.clear();
        heap_.clear();
        ties_.clear();
        nearest_free_ = {infinite, -1};
    }

    // Goes on from the columns reached, the nearest first, until none is nearer than a free one.
    void spread() {
        size_t next_tie = 0;
        for (double distance = 0; distance < nearest_free_.distance;) {
            if (next_tie < ties_.size()) {
                scan(columns_[ties_[next_tie++]].row, distance);
                continue;
            }
            if (heap_.empty()) break;
            std::pop_heap(heap_.begin(), heap_.end());
            const Candidate next = heap_.back();
            heap_.pop_back();
            if (next.distance > columns_[next.column].distance) continue;  // a shorter way was found since
            distance = next.distance;
            ties_.push_back(next.column);
        }
    }

    bool augment(int root) {
        forget_search();
        scan(root, 0);
        spread();
        if (nearest_free_.column < 0) {
            // No later path can lead through these columns either; searching them again would take quadratic time.
            for (int j : reached_) columns_[j].distance = -infinite;
            return false;
        }
        shift_logs(root, nearest_free_.distance);
        for (int j = nearest_free_.column; j >= 0;) {
            const int i = columns_[j].row = columns_[j].reached_from;
            std::swap(rows_[i].column, j);
        }
        return true;
    }

    void scan(int i, double distance) {
        scanned_ += weights_.row(i).size();
        for (const Weights::Entry& e : weights_.row(i)) {
            Column& column = columns_[e.column];
            const double step = slack(i, e), length = step <= negligible ? distance : distance + step;
            if (length >= column.distance || length >= nearest_free_.distance) continue;
            if (column.distance == infinite) reached_.push_back(e.column);
            column.distance = length;
            column.reached_from = i;
            if (column.row < 0) {
                nearest_free_ = {length, e.column};
            } else if (length == distance) {
                ties_.push_back(e.column);
            } else {
                heap_.push_back({length, e.column});
                std::push_heap(heap_.begin(), heap_.end());
            }
        }
    }

    // Takes the slack out of a path of this length, and ends the search.
    void shift_logs(int root, double length) {
        rows_[root].log += length;
        for (int j : reached_) {
            Column& column = columns_[j];
            const double shift = length - std::exchange(column.distance, infinite);
            if (shift > 0) {
                column.log -= shift;
                rows_[column.row].log += shift;
            }
        }
    }

    const Weights& weights_;
    Array<Row> rows_;
    Array<Column> columns_;
    Array<int> waiting_, left_over_;  // rows
    size_t served_ = 0;
    int64_t scanned_ = 0;
    Array<int> reached_, ties_;  // columns
    Array<Candidate> heap_;
    Candidate nearest_free_{};
};

Array<int> rows_with_entries(const Weights& weights) {
    Array<int> rows;
    rows.reserve(weights.rows());
    for (int i = 0; i < weights.rows(); ++i)
        if (!weights.row(i).empty()) rows.push_back(i);
    return rows;
}

// The matrix must have a complete assignment.
Assignment finish(const Weights& weights, const Sale& sale, const Array<double>& column_log) {
    Search search(weights, sale.column_log);
    search.begin(rows_with_entries(weights), sale.row_of);
    search.proceed();
    search.raise_columns(column_log);
    return search.result();
}

// Each row that is left over has only its `spare` column, and no other row has that.
Weights set_apart(const Weights& weights, std::span<const int> transversal, std::span<const int> spare) {
    Weights apart{weights.columns, {0}, {}};
    apart.entries.reserve(weights.entries.size() + weights.rows());
    for (int i = 0; i < weights.rows(); ++i) {
        if (spare[i] >= 0) apart.entries.push_back({spare[i], 0});
        for (const Weights::Entry& e : weights.row(i))
            if (spare[i] < 0 && transversal[e.column] >= 0) apart.entries.push_back(e);
        apart.start.push_back(int(apart.entries.size()));
    }
    return apart;
}

// The best assignment of the rows and columns of a square matrix that a largest `transversal` holds.
Assignment assign_within(const Weights& weights, const Array<int>& transversal, const Array<double>& column_log,
                         std::span<const int> favourite) {
    Array<int> completed = transversal, spare(weights.rows(), -1);
    complete(completed);
    for (int j = 0; j < weights.columns; ++j)
        if (transversal[j] < 0) spare[completed[j]] = j;
    const Weights apart = set_apart(weights, transversal, spare);
    Assignment result = finish(apart, auction(apart, column_log, favourite, negligible), column_log);

    // A spare column is back at its start, and must come down until none of its entries is above 1.
    for (int i = 0; i < weights.rows(); ++i) {
        if (spare[i] < 0) {
            for (const Weights::Entry& e : weights.row(i))
                if (double& log = result.column_log[e.column]; transversal[e.column] < 0)
                    log = std::min(log, -e.weight - result.row_log[i]);
        } else {
            result.row_of[spare[i]] = -1;
            result.row_log[i] = row_levelling_log(weights, i, [&](int j) { return result.column_log[j]; });
        }
    }
    return result;
}

}  // namespace

Assignment assign(const Weights& weights, const Array<double>& column_log, std::span<const int> favourite) {
    Array<int> rows = rows_with_entries(weights);
    const int64_t patience = 8 * int64_t(weights.entries.size()) + 100'000;  // a fraction of an auction's work
    for (;;) {
        Search search(weights, column_log);
        search.begin(rows, favourite);
        if (!search.proceed(patience) && weights.rows() == weights.columns) {
            if (int(rows.size()) == weights.rows() && search.left_over().empty())
                if (const Sale sale = auction(weights, column_log, favourite, negligible); sale.was_complete)
                    return finish(weights, sale, column_log);
            return assign_within(weights, largest_transversal(weights, search.result().row_of), column_log, favourite);
        }
        search.proceed();
        if (search.left_over().empty()) return search.result();
        // The columns that a failed search closes miss later shifts, which spoils the scaling. A second round without
        // the rows that were left over has no failures.
        std::erase_if(rows, [&](int i) { return std::ranges::binary_search(search.left_over(), i); });
    }
}

Array<double> levelled_columns(const Weights& weights) {
    return column_levelling_logs(weights, [](int) { return 0.0; });
}

// Of all scalings that leave no entry above 1, a solution has the largest sum of logarithms.
Array<double> levelled_rows_or_columns(const Weights& weights) {
    const Array<double> columns_first = levelled_columns(weights);
    double gain = 0;
    const Array<double> rows_first = column_levelling_logs(weights, [&](int i) {
        const double row_log = row_levelling_log(weights, i, [](int) { return 0.0; });
        gain += row_log - row_levelling_log(weights, i, [&](int j) { return columns_first[j]; });
        return row_log;
    });
    for (int j = 0; j < weights.columns; ++j) gain += rows_first[j] - columns_first[j];
    return gain > negligible * weights.columns ? rows_first : columns_first;
}

void complete(std::span<int> row_of) {
    Array<char> assigned(row_of.size());
    for (int i : row_of)
        if (i >= 0) assigned[i] = true;
    for (int first = 0; first < int(row_of.size()); ++first) {
        if (assigned[first]) continue;
        int last = first;
        while (row_of[last] >= 0) last = row_of[last];
        row_of[last] = first;
    }
}

}  // namespace veldris
