#include "solve/transfer.hpp"

#include <algorithm>

#include "common/lanes.hpp"
#include "common/unrolled.hpp"

namespace veldris {
namespace {

struct Route {
    int64_t entry;  // of the caller's column
    int position;
    double scale;
};

// All of these move entries inwards, from b to the work vector, or from there to x; route(k) is the way of entry k.
template <bool Inwards, class Value, class RouteOf>
void move_one_side(const ColumnGroup& group, int begin, int end, RouteOf route) {
    const Value* from = reinterpret_cast<const Value*>(Inwards ? group.b : group.work);
    Value* to = reinterpret_cast<Value*>(Inwards ? group.work : group.x);
    for (int k = begin; k < end; ++k) {
        const auto [entry, position, scale] = route(k);
        to[Inwards ? position : entry] = from[Inwards ? entry : position] * scale;
    }
}

template <bool Inwards, class RouteOf>
void move_in_rows(const ColumnGroup& group, int begin, int end, RouteOf route) {
    for (int k = begin; k < end; ++k) {
        const auto [entry, position, scale] = route(k);
        for (int part = 0; part < group.parts; ++part) {
            double* row = group.row(position) + part * group.width;
            int64_t at = entry * group.parts + part;
            for (int side = 0; side < group.sides; ++side, at += group.length)
                (Inwards ? row[side] : group.x[at]) = (Inwards ? group.b[at] : row[side]) * scale;
            if (Inwards) std::fill(row + group.sides, row + group.width, 0.);
        }
    }
}

// Consecutive entries, in squares of entries and sides that are transposed in registers. Returns the first of those
// that are too few for a square.
template <bool Inwards, int Parts, class Isa, class RouteOf>
int move_in_squares(Isa, const ColumnGroup& given, int begin, int end, RouteOf route) {
    using L = Lanes<double, Isa>;
    using Vec = typename L::Vec;
    constexpr int entries = L::count / Parts, lead = 32;
    const ColumnGroup group = given;  // no store can change the copy
    for (; begin + entries <= end; begin += entries) {
        double* rows[L::count];
        double scales[L::count];
        unrolled<L::count>([&](int i) {
            const Route way = route(begin + i / Parts);
            rows[i] = group.row(way.position) + i % Parts * group.width;
            scales[i] = way.scale;
        });
        const int coming = std::min(begin + lead, end - entries);
        for (int side = 0; side < group.width; side += L::count) {
            const int64_t at = route(begin).entry * Parts + side * group.length;
            Vec square[L::count];
            unrolled<L::count>([&](int i) {
                __builtin_prefetch(group.row(route(coming + i / Parts).position) + i % Parts * group.width + side);
                square[i] = Inwards ? Vec{} : L::load(rows[i] + side) * scales[i];
                if (side + i >= group.sides) return;
                __builtin_prefetch((Inwards ? group.b : group.x) + at + i * group.length + lead);
                if (Inwards) square[i] = L::load(group.b + at + i * group.length);
            });
            L::transpose(square);
            unrolled<L::count>([&](int i) {
                if (Inwards)
                    *reinterpret_cast<Vec*>(rows[i] + side) = square[i] * scales[i];
                else if (side + i < group.sides)
                    *reinterpret_cast<Vec*>(group.x + at + i * group.length) = square[i];
            });
        }
    }
    return begin;
}

template <bool Inwards, class RouteOf>
void move_entries(const ColumnGroup& group, int begin, int end, RouteOf route) {
    const bool real = group.parts == 1;
    if (group.width == 1)
        return real ? move_one_side<Inwards, double>(group, begin, end, route)
                    : move_one_side<Inwards, Complex>(group, begin, end, route);
    if (route(end - 1).entry - route(begin).entry == end - 1 - begin)
        begin = with_widest_vectors([&](auto isa) {
            return real ? move_in_squares<Inwards, 1>(isa, group, begin, end, route)
                        : move_in_squares<Inwards, 2>(isa, group, begin, end, route);
        });
    move_in_rows<Inwards>(group, begin, end, route);
}

}  // namespace

Transfer::Transfer(const Factorized& system, Order order, Entries entries, bool scaled)
    : analysis_(system.analysis), marks_(system.plan.marks), order_(order), entries_(entries) {
    const Scaling& scaling = system.factor.scaling;
    const bool matched = order == Order::rows && !analysis_.matched_row.empty();
    position_ = matched ? system.plan.row_position.data() : analysis_.invp.data();
    const Array<double>& scale = order == Order::rows ? scaling.row : scaling.column;
    scale_ = scaled && !scale.empty() ? scale.data() : nullptr;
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

// Threads that share a single side write it in the order of its destination, or they would share cache lines.
void Transfer::gather(const ColumnGroup& group, int begin, int end) const {
    with_route(group.width == 1 && end - begin < count(),
               [&](auto route) { move_entries<true>(group, begin, end, route); });
}

void Transfer::scatter(const ColumnGroup& group, int begin, int end) const {
    with_route(false, [&](auto route) { move_entries<false>(group, begin, end, route); });
}

}  // namespace veldris
