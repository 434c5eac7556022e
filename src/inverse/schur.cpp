#include "inverse/schur.hpp"

#include <utility>

#include "common/lanes.hpp"
#include "factor/parts.hpp"

namespace veldris {
namespace {

// Calls use(r, c, S(r, c)) for the stored entries in these rows and columns; for symmetric types those with r >= c.
// The entries of a row come from left to right, and those of a column of a symmetric type from top to bottom.
template <class V, class Use>
void each_entry(const Analysis& analysis, const Factor& factor, Range rows, Range columns, Use use) {
    const FactorView<V> view(factor, analysis.n);
    const int origin = analysis.n - analysis.schur;
    const bool symmetric = stores_triangle(analysis.type);
    for (const Supernode& node : std::span(analysis.supernodes).subspan(analysis.supernode_of[origin])) {
        const std::span<const int> list = analysis.rows_of(node);
        const auto in_list = [&](Range range) {
            const auto place = [&](int k) { return int(std::ranges::lower_bound(list, origin + k) - list.begin()); };
            return Range{place(range.begin), place(range.end)};
        };
        const Range down = in_list(rows), across = in_list(columns);
        const DenseView<V> lower = view.lower(node), upper = view.upper(node);
        for (int i = down.begin; i < down.end; ++i)
            for (int j = across.begin; j < across.until(node.columns).end && !(symmetric && j > i); ++j)
                use(list[i] - origin, list[j] - origin, lower(i, j));
        if (symmetric) continue;
        for (int j = across.from(node.columns).begin; j < across.end; ++j)
            for (int i = down.begin; i < down.until(node.columns).end; ++i)
                use(list[i] - origin, list[j] - origin, upper(j, i));
    }
}

template <class K, class V = typename K::factor>
void copy_rows(const Analysis& analysis, const Factor& factor, V* values, int* row_starts, int* columns) {
    const int order = analysis.schur;
    const auto each_returned = [&](auto use) {
        each_entry<V>(analysis, factor, {0, order}, {0, order}, [&](int r, int c, V value) {
            stores_triangle(analysis.type) ? use(c, r, K::mirror(value)) : use(r, c, value);
        });
    };
    // Filling a row moves its cursor from its own start to that of the next.
    int* const cursors = row_starts + 1;
    std::fill_n(cursors, order, 0);
    each_returned([&](int r, int, V) { ++cursors[r]; });
    for (int r = 0, start = 1; r < order; ++r) start += std::exchange(cursors[r], start);
    row_starts[0] = 1;
    each_returned([&](int r, int c, V value) {
        const int entry = cursors[r]++ - 1;
        values[entry] = value;
        columns[entry] = c + 1;
    });
}

}  // namespace

void copy_schur(const Analysis& analysis, const Factor& factor, void* values, int* row_starts, int* columns) {
    visit(factor.kind, [&]<class K>(K) {
        copy_rows<K>(analysis, factor, static_cast<typename K::factor*>(values), row_starts, columns);
    });
}

bool schur_is_full(const Analysis& analysis) {
    const int64_t order = analysis.schur;
    return analysis.schur_entries == (stores_triangle(analysis.type) ? order * (order + 1) / 2 : order * order);
}

void add_schur(const Analysis& analysis, const Factor& factor, const void* alpha, const void* beta,
               const SchurWindow& window) {
    const auto inside = [&](int64_t first, int64_t last) {
        const auto clamped = [&](int64_t k) { return int(std::clamp<int64_t>(k, 0, analysis.schur)); };
        return Range{clamped(first), clamped(last + 1)};
    };
    visit(factor.kind, [&]<class K>(K) {
        using V = typename K::factor;
        const auto of_window = *static_cast<const RealOf<V>*>(alpha), of_schur = *static_cast<const RealOf<V>*>(beta);
        const Range rows = inside(window.top, window.bottom), columns = inside(window.left, window.right);
        each_entry<V>(analysis, factor, rows, columns, [&](int r, int c, V value) {
            V& entry = static_cast<V*>(window.values)[(r - window.top) + (c - window.left) * window.stride];
            entry = of_window * entry + of_schur * value;
        });
    });
}

}  // namespace veldris
