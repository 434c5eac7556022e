#include "solve/transfer.hpp"

#include <algorithm>

namespace veldris {
namespace {

struct Route {
    int64_t entry;  // of the caller's column
    int position;
    double scale;
};

// move(entry of a column, the same in the work vector, scale) for every double; route(k) tells the way of entry k.
// Several sides go in tiles, so that each column is read in a stream and each row of the work vector fetched once.
template <int Parts, class Column, class RouteOf, class Move>
void move_entries(const ColumnGroup& group, Column* columns, int begin, int end, RouteOf route, Move move) {
    double* const work = group.work;
    const int width = group.width;
    if (width == 1) {
        for (int k = begin; k < end; ++k) {
            const auto [entry, position, scale] = route(k);
            for (int p = 0; p < Parts; ++p)
                move(columns[entry * Parts + p], work[int64_t(position) * Parts + p], scale);
        }
        return;
    }
    for (int k = begin; k < end; ++k) {
        if (k + 16 < end)
            for (int at = 0; at < Parts * width; at += 8) __builtin_prefetch(group.row(route(k + 16).position) + at);
        const auto [entry, position, scale] = route(k);
        double* row = group.row(position);
        Column* value = columns + entry * Parts;
        for (int side = 0; side < group.sides; ++side, value += group.length)
            for (int p = 0; p < Parts; ++p) move(value[p], row[p * width + side], scale);
    }
}

template <class... Arguments>
void move_entries(const ColumnGroup& group, Arguments... arguments) {
    group.parts == 1 ? move_entries<1>(group, arguments...) : move_entries<2>(group, arguments...);
}

}  // namespace

Transfer::Transfer(const Factorized& system, Order order, Entries entries, bool scaled)
    : analysis_(system.analysis), marks_(system.plan.marks), order_(order), entries_(entries) {
    const Scaling& scaling = system.factor.scaling;
    const bool matched = order == Order::rows && !analysis_.matched_row.empty();
    position_ = matched ? system.plan.row_position.data() : analysis_.invp.data();
    scale_ = !scaled || scaling.empty() ? nullptr : order == Order::rows ? scaling.row.data() : scaling.column.data();
}

// A marked row may be matched with a column that is not marked.
bool Transfer::stays_among_marked_positions() const {
    return order_ != Order::rows ||
           std::ranges::all_of(marks_, [&](int i) { return position_[i] >= analysis_.n - analysis_.marked; });
}

template <class Use>
void Transfer::with_route(bool by_position, Use use) const {
    const auto scale = [scale = scale_](int index) { return scale ? scale[index] : 1; };
    const bool compact = entries_ == Entries::compact;
    if (order_ == Order::factor) {
        use([=, first = analysis_.n - count()](int k) { return Route{compact ? k : first + k, first + k, 1}; });
    } else if (entries_ != Entries::all) {
        use([&](int k) { return Route{compact ? k : marks_[k], position_[marks_[k]], scale(marks_[k])}; });
    } else if (by_position) {
        use([&, rows = order_ == Order::rows](int k) {
            const int index = rows ? analysis_.row_at(k) : analysis_.perm[k];
            return Route{index, k, scale(index)};
        });
    } else {
        use([&](int k) { return Route{k, position_[k], scale(k)}; });
    }
}

// A single side is written in the order of its destination, or threads would share cache lines.
void Transfer::gather(const ColumnGroup& group, int begin, int end) const {
    with_route(group.width == 1, [&](auto route) {
        move_entries(group, group.b, begin, end, route, [](double b, double& y, double scale) { y = b * scale; });
    });
}

void Transfer::scatter(const ColumnGroup& group, int begin, int end) const {
    with_route(false, [&](auto route) {
        move_entries(group, group.x, begin, end, route, [](double& x, double y, double scale) { x = y * scale; });
    });
}

}  // namespace veldris
