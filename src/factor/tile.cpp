#include "factor/tile.hpp"

#include <bit>

#include "common/arithmetic.hpp"
#include "factor/parts.hpp"
#include "factor/pivot_recorder.hpp"
#include "factor/product.hpp"
#include "factor/substitution.hpp"

namespace veldris::numeric {
namespace {

constexpr size_t lookahead = 3;  // sources

template <class V>
void add(DenseView<const V> term, DenseView<V> sum) {
    for (int i = 0; i < sum.rows; ++i)
        for (int j = 0; j < sum.cols; ++j) sum(i, j) += term(i, j);
}

template <class V>
bool all_finite(DenseView<V> a) {
    for (int i = 0; i < a.rows; ++i)
        for (int j = 0; j < a.cols; ++j)
            if (!is_finite(a(i, j))) return false;
    return true;
}

// Those of the updates whose sources are the supernodes [first, end).
std::span<const Update> from_sources(std::span<const Update> updates, int first, int end) {
    return {std::ranges::lower_bound(updates, first, {}, &Update::source),
            std::ranges::lower_bound(updates, end, {}, &Update::source)};
}

Range strip_of(const Analysis& analysis, const Supernode& node, int number) {
    return node.strips == 1 ? Range{0, node.rows}
                            : Range{analysis.border(node, number), analysis.border(node, number + 1)};
}

// Where products are subtracted: a block, or a slice that stands for some of its columns.
template <class V>
struct Target {
    DenseView<V> values;
    int first;  // the position of its first column
};

// Two levels: the slice receives what these parts give, the sum of their left half and that of their right half. The
// latter needs the next slice, unless one of the halves gives nothing. subtract(updates, slice) does a single part.
template <class V, class Subtract>
bool sum_parts(std::span<const Stretch> parts, std::span<const Update> updates, DenseView<V> slice, Subtract subtract) {
    if (parts.size() == 1) {
        clear(slice);
        return subtract(updates, slice);
    }
    const auto left = parts.first(parts.size() / 2), right = parts.last(parts.size() / 2);
    const auto of_left = from_sources(updates, 0, right.front().begin), of_right = updates.subspan(of_left.size());
    if (of_left.empty()) return sum_parts(right, of_right, slice, subtract);
    if (!sum_parts(left, of_left, slice, subtract)) return false;
    if (of_right.empty()) return true;
    const DenseView<V> next = slice.part(slice.rows, 2 * slice.rows, 0, slice.cols);
    if (!sum_parts(right, of_right, next, subtract)) return false;
    add<V>(next, slice);
    return true;
}

template <class K>
class Tile {
    using V = typename K::factor;

public:
    Tile(const Job& job, const FactorView<V>& view, const FactorView<V>& sources, Progress& progress,
         const Workbench& bench, TileId id)
        : job_(job),
          analysis_(job.analysis),
          view_(view),
          sources_(sources),
          progress_(progress),
          rule_(job.factor.rule),
          place_(bench.place.as<int>()),
          scratch_(bench.scratch.as<V>()),
          slices_(bench.slices.as<V>()),
          id_(id),
          node_(analysis_.supernodes[id.supernode]),
          list_(analysis_.rows_of(node_).data()),
          columns_(strip(id.panel).until(node_.columns)),
          rows_(strip(id.strip)),
          lower_(view.lower(node_)),
          upper_(view.upper(node_)) {}

    bool compute() const {
        const Pass& pass = job_.pass;
        std::span<const Update> updates = analysis_.updates_of(id_.supernode);
        if (pass.loads) load();
        if (analysis_.scheme != Scheme::ordinary) [[unlikely]] {
            updates = from_sources(updates, pass.first_source, pass.end_of_sources);
            if (updates.empty() && !pass.finishes) return true;
            if (in_global_separator() && !add_parts(updates)) return false;
        }
        note_places();
        if (!updates.empty() && !subtract_sources(updates, own(lower_))) return false;
        return !pass.finishes || finish();
    }

private:
    bool finish() const {
        if (analysis_.in_schur_block(node_)) return finish_schur_tile();
        for (int panel = 0; panel < id_.panel; ++panel) {
            if (!await(panel, id_.panel) || !await(panel, id_.strip)) return false;
            subtract_own(strip(panel), columns_);
        }
        if (!on_diagonal() && !await(id_.panel, id_.panel)) return false;
        for (Range block{0, columns_.begin}; block.end < columns_.end;) {
            block = {block.end, analysis_.pivot_block_end[node_.first + block.end] - node_.first};
            subtract_own({columns_.begin, block.begin}, block);
            if (on_diagonal() && !factor_square(block)) return false;
            substitute_beside(block);
        }
        return true;
    }

    Range strip(int number) const { return strip_of(analysis_, node_, number); }
    bool on_diagonal() const { return id_.panel == id_.strip; }
    bool await(int panel, int strip) const { return progress_.await_tile(node_.tile_at(panel, strip)); }

    // The mirror image of the tile's rows from `top` on: columns of the square, and rows of U'.
    Range in_square(int top) const { return rows_.from(top).until(node_.columns); }
    Range below_square() const { return rows_.from(node_.columns); }

    void load() const {
        clear_values();
        const auto* values = static_cast<const typename K::input*>(job_.values);
        for (const Load& load : analysis_.loads_of(node_.tile_at(id_.panel, id_.strip))) {
            const V value = V(values[load.entry]);
            *view_.at(load.place) = load.mirrored ? K::mirror(value) : value;
        }
        if (id_.strip == 0) job_.factor.tallies[id_.supernode] = {};
    }

    void note_places() const {
        for (int i = columns_.begin; i < columns_.end; ++i) place_[list_[i]] = i;
        for (int i = rows_.from(columns_.end).begin; i < rows_.end; ++i) place_[list_[i]] = i;
    }

    // Up to the next block, or to the end of the slack. Here and not beforehand, so that fresh pages are first touched
    // by all threads.
    void clear_gap_behind_block() const {
        const bool last = size_t(id_.supernode) + 1 == analysis_.supernodes.size();
        V* const next = view_.at(last ? analysis_.values + Factor::slack : (&node_)[1].block);
        for (V* v = (is_lu(rule_) ? upper_ : lower_).row(node_.rows); v < next; ++v) *v = 0;
    }

    // Also what no one computes: the padding, and the upper half of a symmetric square.
    void clear_values() const {
        const auto padded = [&](Range r) { return Range{r.begin, r.end == node_.columns ? node_.stride : r.end}; };
        clear(part(lower_, rows_, padded(columns_)));
        if (const Range beside = in_square(columns_.end); !beside.empty())
            clear(part(lower_, columns_, padded(beside)));
        if (is_lu(rule_)) clear(part(upper_, below_square(), padded(columns_)));
        if (id_.strip == 0) clear_gap_behind_block();
    }

    Target<V> own(DenseView<V> block) const { return {block, node_.first}; }

    // Target -= X Y' for the rows `rows` and `columns` of a source with the row list `list`.
    Product<V> product(Target<V> target, const int* list, Range rows, DenseView<V> x, Range columns,
                       DenseView<V> y) const {
        return {x,
                y,
                list + rows.begin,
                list + columns.begin,
                target.values.data,
                place_,
                target.values.stride,
                target.first,
                columns.end - columns.begin};
    }

    void subtract_symmetric(Target<V> target, const Supernode& source, DenseView<V> l, Range pivots, Range rows,
                            Range columns) const {
        Product<V> p = product(target, analysis_.rows_of(source).data(), rows, part(l, rows, pivots), columns,
                               part(l, columns, pivots));
        p.lead = rows.begin - columns.begin + 1;
        p.d = diagonal_from(view_.d, source.first + pivots.begin);
        p.conjugate = K::conjugates;
        subtract(p, scratch_);
    }

    BlockDiagonal<const V> diagonal_from(BlockDiagonal<V> d, int position) const {
        if (!has_diagonal(rule_)) return {};
        return {d.own + position, rule_ == PivotRule::bunch_kaufman ? d.below + position : nullptr};
    }

    // A small source costs less than the wait for its first values, which another core may hold.
    // Left to itself, the compiler drops the call as one without effect.
    [[gnu::always_inline]] void prefetch(const Update& update) const {
        const Supernode& source = analysis_.supernodes[update.source];
        __builtin_prefetch(&analysis_.rows_of(source)[update.begin]);
        for (int row : {update.begin, source.rows - 1}) {
            __builtin_prefetch(sources_.lower(source).row(row));
            if (is_lu(rule_)) __builtin_prefetch(sources_.upper(source).row(row));
        }
        if (has_diagonal(rule_)) __builtin_prefetch(view_.d.own + source.first);
    }

    bool in_global_separator() const {
        return analysis_.scheme == Scheme::two_level && id_.supernode >= analysis_.stretches.back().begin;
    }

    // Takes their updates off the list.
    [[gnu::noinline]] bool add_parts(std::span<const Update>& all) const {
        const std::span<const Update> updates = from_sources(all, 0, analysis_.stretches.back().begin);
        all = all.subspan(updates.size());
        if (updates.empty()) return true;
        const DenseView<V> total{slices_, rows_.size(), columns_.size(), stride_of_copy<V>(columns_.size())};
        for (int i = rows_.begin; i < rows_.end; ++i) place_[list_[i]] = i - rows_.begin;
        const auto subtract = [&](std::span<const Update> of_part, DenseView<V> slice) {
            return subtract_sources(of_part, {slice, node_.first + columns_.begin});
        };
        if (!sum_parts(std::span(analysis_.stretches).first(analysis_.domains), updates, total, subtract)) return false;
        add<V>(total, part(lower_, rows_, columns_));
        return true;
    }

    bool subtract_sources(std::span<const Update> updates, Target<V> target) const {
        for (size_t k = 0; k < updates.size(); ++k) {
            if (k + 2 * lookahead < updates.size())
                __builtin_prefetch(&analysis_.supernodes[updates[k + 2 * lookahead].source]);
            if (k + lookahead < updates.size()) prefetch(updates[k + lookahead]);
            if (!subtract_source(updates[k], target)) return false;
        }
        return true;
    }

    // L U has no slices: its target is always the tile's own block.
    bool subtract_source(const Update& update, Target<V> target) const {
        const Supernode& source = analysis_.supernodes[update.source];
        const int* list = analysis_.rows_of(source).data();
        Range columns{update.begin, update.end}, rows{update.begin, source.rows};
        if (node_.strips > 1) {
            const auto meeting = [&](Range in_source, Range own) {
                const int *begin = list + in_source.begin, *end = list + in_source.end;
                if (*begin < list_[own.begin]) begin = std::lower_bound(begin, end, list_[own.begin]);
                if (end[-1] > list_[own.end - 1]) end = std::upper_bound(begin, end, list_[own.end - 1]);
                return Range{int(begin - list), int(end - list)};
            };
            columns = meeting(columns, columns_);
            if (columns.empty()) return true;
            rows = meeting(rows, rows_);
            if (rows.empty()) return true;
        }
        if (!progress_.await_supernode(update.source)) return false;
        const Range pivots{0, source.columns};
        if (!is_lu(rule_)) {
            subtract_symmetric(target, source, sources_.lower(source), pivots, rows, columns);
            return true;
        }

        const auto subtract_part = [&](DenseView<V> block, DenseView<V> x, Range x_rows, DenseView<V> y, Range y_rows) {
            if (x_rows.empty() || y_rows.empty()) return;
            subtract(product(own(block), list, x_rows, part(x, x_rows, pivots), y_rows, part(y, y_rows, pivots)),
                     scratch_);
        };
        const DenseView<V> l = sources_.lower(source), u = sources_.upper(source);
        subtract_part(lower_, l, rows, u, columns);                                      // L
        subtract_part(lower_, l, columns, u, rows.from(columns.end).until(update.end));  // U in the square
        subtract_part(upper_, u, rows.from(update.end), l, columns);                     // U'
        return true;
    }

    // Some columns of the tile, and their mirror image, lose what earlier pivots of the same supernode give.
    void subtract_own(Range pivots, Range columns) const {
        if (pivots.empty()) return;
        const Range rows = rows_.from(columns.begin), beside = in_square(columns.end), below = below_square();
        if (!is_lu(rule_)) return subtract_symmetric(own(lower_), node_, lower_, pivots, rows, columns);

        const auto subtract_lu = [&](Range l_rows, Range u_columns) {
            if (u_columns.empty()) return;
            Product<V> p = product(own(lower_), list_, l_rows, part(lower_, l_rows, pivots), u_columns,
                                   part(lower_, pivots, u_columns));
            p.y_transposed = true;
            subtract(p, scratch_);
        };
        subtract_lu(rows, columns);
        subtract_lu(columns, beside);
        if (below.empty()) return;
        subtract(
            product(own(upper_), list_, below, part(upper_, below, pivots), columns, part(lower_, columns, pivots)),
            scratch_);
    }

    // The diagonal tiles of a supernode follow one another, so its tally needs no lock.
    bool factor_square(Range block) const {
        const DenseView<V> square = part(lower_, block, block);
        const int n = square.rows, first = node_.first + block.begin;
        PivotRecorder<K> recorder(job_.factor, view_, job_.thresholds, job_.factor.tallies[id_.supernode], first,
                                  first + n);
        const DenseView<V> copy{scratch_, n, n, stride_of_copy<V>(n)};
        if (is_lu(rule_)) {
            if (n <= 2) return factor_general(rule_, square, recorder);
            for (int i = 0; i < n; ++i) std::copy_n(square.row(i), n, copy.row(i));
            if (!factor_general(rule_, copy, recorder)) return false;
            for (int i = 0; i < n; ++i) std::copy_n(copy.row(i), n, square.row(i));
            return true;
        }
        for (int i = 0; i < n; ++i)
            for (int j = 0; j <= i; ++j) copy(j, i) = square(i, j);
        if (!factor_symmetric<K>(rule_, copy, recorder)) return false;
        for (int i = 0; i < n; ++i)
            for (int j = 0; j <= i; ++j) square(i, j) = copy(j, i);
        for (int j = 0; j < n && has_diagonal(rule_); ++j) {
            square(j, j) = 1;
            if (view_.d.below[first + j] != V(0)) square(j + 1, j) = 0;
        }
        return true;
    }

    void substitute_beside(Range block) const {
        const Factor& factor = job_.factor;
        const int first = node_.first + block.begin;
        const V* square = &lower_(block.begin, block.begin);
        const DenseView<V> below = part(lower_, rows_.from(block.end), block);
        Substitution<V> by_l{
            square, node_.stride, 1, rule_ != PivotRule::cholesky, interchanges(factor.row_from, block), first};
        if (!is_lu(rule_)) {
            by_l.d_inverse = diagonal_from(view_.d_inverse, first);
            by_l.conjugate = K::conjugates;
            return substitute(by_l, Orientation::rows, below, scratch_);  // L21' = inv(D) inv(L11) P B21'
        }
        const Substitution<V> by_u{square, 1, node_.stride, false, interchanges(factor.column_from, block), first};
        substitute(by_u, Orientation::rows, below, scratch_);  // L21' = inv(U11') Q' B21'
        substitute(by_l, Orientation::columns, part(lower_, block, in_square(block.end)),
                   scratch_);  // U12 = inv(L11) P B12
        substitute(by_l, Orientation::rows, part(upper_, below_square(), block), scratch_);
    }

    const int* interchanges(const Array<int>& from, Range block) const {
        return from.empty() ? nullptr : &from[node_.first + block.begin];
    }

    bool finish_schur_tile() const {
        if (!all_finite(part(lower_, rows_, columns_))) return false;
        for (int j = columns_.begin; K::conjugates && on_diagonal() && j < columns_.end; ++j)
            lower_(j, j) = std::real(lower_(j, j));
        return !is_lu(rule_) || (all_finite(part(lower_, columns_, in_square(columns_.end))) &&
                                 all_finite(part(upper_, below_square(), columns_)));
    }

    const Job& job_;
    const Analysis& analysis_;
    const FactorView<V>& view_;
    const FactorView<V>& sources_;
    Progress& progress_;
    const PivotRule rule_;
    int* const place_;
    V* const scratch_;
    V* const slices_;

    const TileId id_;
    const Supernode& node_;
    const int* const list_;
    const Range columns_, rows_;
    const DenseView<V> lower_, upper_;
};

}  // namespace

size_t scratch_bytes(const Analysis& analysis, ValueKind kind) {
    return visit(kind, [&]<class K>(K) {
        using V = typename K::factor;
        const int order = analysis.widest_pivot_block;
        return std::max({product_scratch_bytes<V>(analysis.widest_supernode), substitution_scratch_bytes<V>(order),
                         size_t(order) * stride_of_copy<V>(order) * sizeof(V)});
    });
}

size_t slices_bytes(const Analysis& analysis, ValueKind kind) {
    if (analysis.scheme != Scheme::two_level) return 0;
    return visit(kind, [&]<class K>(K) {
        using V = typename K::factor;
        size_t largest = 0;
        for (const Supernode& node : std::span(analysis.supernodes).subspan(analysis.stretches.back().begin))
            for (int panel = 0; panel < node.panels; ++panel) {
                const size_t stride = stride_of_copy<V>(strip_of(analysis, node, panel).until(node.columns).size());
                for (int strip = panel; strip < node.strips; ++strip)
                    largest = std::max(largest, stride * strip_of(analysis, node, strip).size());
            }
        return (largest * std::bit_width(unsigned(analysis.domains)) + Factor::slack) * sizeof(V);
    });
}

bool compute_tiles(const Job& job, Schedule& schedule, const Array<Workbench>& benches) {
    return visit(job.factor.kind, [&]<class K>(K) {
        const FactorView<typename K::factor> view(job.factor, job.analysis.n, job.pass.targets);
        const FactorView<typename K::factor> sources(job.factor, job.analysis.n, job.pass.sources);
        return schedule.run(job.analysis, job.stale, [&](TileId id, int slot) {
            const FlushToZero flush(std::is_same_v<K, SingleKind>);
            return Tile<K>(job, view, sources, schedule.progress(), benches[slot], id).compute();
        });
    });
}

}  // namespace veldris::numeric
