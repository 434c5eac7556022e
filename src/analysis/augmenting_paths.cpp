#include "analysis/augmenting_paths.hpp"

#include <algorithm>
#include <numeric>
#include <utility>

#include "common/distribute.hpp"

namespace veldris {
namespace {

constexpr double infinite = std::numeric_limits<double>::infinity();
// The recent searches that tell how long the next ones will be.
constexpr int remembered_searches = 32;
// An auction costs about as much as so many rounds of a search for all rows.
constexpr size_t most_rounds = 16;

}  // namespace

double row_levelling_log(const Weights& weights, int i, std::span<const double> column_log) {
    double largest = -infinite;
    for (const Weights::Entry& e : weights.row(i)) largest = std::max(largest, e.weight + column_log[e.column]);
    return largest == -infinite ? 0 : -largest;
}

Weights transposed(const Weights& weights) {
    Weights result{weights.rows(), {}, {}};
    distribute(1, weights.rows(), weights.columns, result.start, result.entries, [&](int i, auto put) {
        for (const Weights::Entry& e : weights.row(i)) put(e.column, [&] { return Weights::Entry{i, e.weight}; });
    });
    return result;
}

AugmentingPaths::AugmentingPaths(const Weights& weights, const Draft& start)
    : weights_(weights), left_over_(weights.rows()) {
    restart(start);
}

void AugmentingPaths::restart(const Draft& start) {
    rows_.assign(weights_.rows(), {});
    columns_.assign(weights_.columns, {});
    waiting_.clear();
    for (int j = 0; j < weights_.columns; ++j) columns_[j].log = start.column_log[j];
    for (int i = 0; i < weights_.rows(); ++i) {
        rows_[i].log = row_levelling_log(weights_, i, start.column_log);
        take_column(i, [&](int j) { return start.row_of[j] == i; });
    }
    const auto is_free = [&](int j) { return columns_[j].partner < 0; };
    for (int i = 0; i < weights_.rows(); ++i) {
        if (rows_[i].partner >= 0 || left_over_[i] || weights_.row(i).empty()) continue;
        if (is_hub(weights_, i) || !take_column(i, is_free)) waiting_.push_back(i);
    }
    std::ranges::stable_partition(waiting_, [&](int i) { return !is_hub(weights_, i); });
}

// Gives the row its first allowed column without slack.
template <class Allowed>
bool AugmentingPaths::take_column(int i, Allowed is_allowed) {
    for (const Weights::Entry& e : weights_.row(i))
        if (is_allowed(e.column) && -(e.weight + columns_[e.column].log + rows_[i].log) <= negligible) {
            rows_[i].partner = e.column;
            columns_[e.column].partner = i;
            return true;
        }
    return false;
}

bool AugmentingPaths::serve_each(int64_t patience) {
    double recent = 0;
    for (bool fits = false; !fits;) {
        fits = true;
        for (size_t served = 0; served < waiting_.size(); ++served) {
            if (scanned_ >= patience && recent * double(waiting_.size() - served) > double(patience)) return false;
            const int64_t before = scanned_;
            if (!augment(by_row(), {&waiting_[served], 1}, 1)) {
                left_over_[waiting_[served]] = true;
                // No later path can lead through these columns either; searching them again would take quadratic time.
                // They miss the shifts that follow, though, so that the scaling may not fit at the end.
                for (int j : reached_) columns_[j].distance = -infinite;
                fits = false;
            }
            recent += (double(scanned_ - before) - recent) / remembered_searches;
        }
        if (!fits) restart(draft());
    }
    return true;
}

bool AugmentingPaths::serve_together(bool thorough) {
    if (waiting_.empty()) return true;
    const Weights by_column = transposed(weights_);
    const auto first_hub = std::ranges::find_if(waiting_, [&](int i) { return is_hub(weights_, i); });
    // The free columns may find a hub already now, and its path may open a way for a row that had none.
    return serve(by_column, {waiting_.begin(), first_hub}, thorough) && serve(by_column, waiting_, thorough);
}

// Only one path of a round can pass a place where many meet. Searching from one side alone would make that the rule:
// all free columns may be nearest to the same row.
bool AugmentingPaths::serve(const Weights& by_column, Array<int> rows, bool thorough) {
    Array<int> columns(weights_.columns);
    std::iota(columns.begin(), columns.end(), 0);
    const auto drop_served = [&] {
        std::erase_if(rows, [&](int i) { return rows_[i].partner >= 0; });
        std::erase_if(columns, [&](int j) { return columns_[j].partner >= 0; });
        return std::min(rows.size(), columns.size());
    };
    size_t waiting = drop_served();
    for (bool from_rows = true; waiting > 0; from_rows = !from_rows) {
        // At first the nearer half costs much less than half of the search for all. In the end both cross the matrix.
        const size_t wanted = thorough ? waiting : (waiting + 1) / 2;
        if (from_rows)
            augment(by_row(), rows, wanted);
        else
            augment({by_column, columns_, rows_}, columns, wanted);
        if (ends_.size() < wanted) (from_rows ? columns : rows) = ends_;  // no path leads to the others, now or later
        const size_t before = std::exchange(waiting, drop_served());
        if (!thorough && waiting > most_rounds * (before - waiting)) return false;
    }
    return true;
}

// Searches from free roots until so many free nodes of the other side are found. The ways there are trees, and each
// tree that found any gives its root the nearest. Returns whether there was one.
bool AugmentingPaths::augment(Direction way, std::span<const int> roots, size_t wanted) {
    reached_.clear();
    ends_.clear();
    queue_.clear();
    farthest_ = infinite;
    for (int root : roots) scan(way, root, 0, root, wanted);
    const double length = spread(way, wanted);

    // Takes the slack out of the ways.
    for (int root : roots) way.from[root].log += length;
    for (int j : reached_) {
        Node& node = way.to[j];
        const double shift = length - std::exchange(node.distance, infinite);
        if (shift <= 0) continue;
        node.log -= shift;
        if (node.partner >= 0) way.from[node.partner].log += shift;
    }

    for (int end : ends_) {
        if (way.from[way.to[end].root].partner >= 0) continue;
        for (int j = end; j >= 0;) {
            const int i = way.to[j].partner = way.to[j].reached_from;
            std::swap(way.from[i].partner, j);
        }
    }
    return !ends_.empty();
}

// Goes on from the nodes reached, the nearest first. Returns how far it came, or 0 if it found no free one.
double AugmentingPaths::spread(Direction way, size_t wanted) {
    double distance = 0;
    while (ends_.size() < wanted) {
        const int j = queue_.pop([&](int node) { return way.to[node].distance; });
        if (j < 0) break;
        distance = way.to[j].distance;
        if (way.to[j].partner < 0)
            ends_.push_back(j);
        else
            scan(way, way.to[j].partner, distance, way.to[j].root, wanted);
    }
    return ends_.empty() ? 0 : distance;
}

void AugmentingPaths::scan(Direction way, int i, double distance, int root, size_t wanted) {
    const auto entries = way.entries.row(i);
    const double log = way.from[i].log;
    scanned_ += entries.size();
    for (const Weights::Entry& e : entries) {
        Node& node = way.to[e.column];
        const double slack = -(e.weight + node.log + log);
        const double length = slack <= negligible ? distance : distance + slack;
        if (length >= node.distance || length >= farthest_) continue;
        if (node.distance == infinite) reached_.push_back(e.column);
        node.distance = length;
        node.reached_from = i;
        node.root = root;
        if (wanted == 1 && node.partner < 0) farthest_ = length;
        if (length == distance && node.partner < 0)
            ends_.push_back(e.column);
        else
            queue_.push(length, e.column);
    }
}

void AugmentingPaths::raise_columns(std::span<const double> ceiling) {
    queue_.clear();
    ends_.clear();
    farthest_ = infinite;
    for (int j = 0; j < weights_.columns; ++j) {
        columns_[j].distance = std::max(0., ceiling[j] - columns_[j].log);
        queue_.push(columns_[j].distance, j);
    }
    spread(by_row(), columns_.size() + 1);
    for (Node& column : columns_) {
        column.log += column.distance;
        if (column.partner >= 0) rows_[column.partner].log -= column.distance;
    }
}

Draft AugmentingPaths::draft() const {
    Draft draft{Array<int>(columns_.size()), Array<double>(columns_.size())};
    std::ranges::transform(columns_, draft.row_of.begin(), &Node::partner);
    std::ranges::transform(columns_, draft.column_log.begin(), &Node::log);
    return draft;
}

Assignment AugmentingPaths::result() const {
    Draft draft = this->draft();
    Array<double> row_log(rows_.size());
    for (int i = 0; i < weights_.rows(); ++i)
        row_log[i] = rows_[i].partner >= 0 ? rows_[i].log : row_levelling_log(weights_, i, draft.column_log);
    return {std::move(draft.row_of), std::move(row_log), std::move(draft.column_log)};
}

}  // namespace veldris
