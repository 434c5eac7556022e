// The forward and backward step of one task, for every pivot rule, kind of value and width. Only the sweep_*.cpp
// include this; each compiles one kind of stored value.
//
// Both sweeps solve with a triangular matrix M and go by pivot blocks: subtract what is known, then
//
//     forward    interchange, then the block's triangle       M is L, or U' in the transposed solve
//     backward   the block's triangle, then interchange back   M is L', or U in the plain solve with L U
//
// Below its square a block is always read in the same way. In the square, M is either as it is stored or its mirror
// image (*flipped*); the order of the products is chosen so that either way they run along the stored rows.
#pragma once

#include "solve/sweep.hpp"
#include "solve/sweep_products.hpp"

namespace veldris {

// One copy of a product for all its callers. The view goes in pieces: read back from the stack as a whole, it would
// wait for the stores that built it.
template <class Isa, auto Kernel, class Stored, class... Vectors>
void call_for(const Stored* data, int rows, int columns, int stride, Vectors... vectors) {
    with_vectors(Isa(), [&](Isa) { Kernel({data, rows, columns, stride}, vectors...); });
}

template <class Stored, class Isa, class Products, bool Forward>
class SweepTask {
    using Row = typename Products::Row;
    using Block = DenseView<const Stored>;
    static constexpr int narrow = Products::rows_in_registers;  // columns of a supernode
    static constexpr int step = std::min(narrow, 8);            // columns of a triangle within a pivot block
    static constexpr int nearest = 128;                         // columns or rows that a strip waits for last
    static constexpr int longest = 2048;  // columns of one product: their values stay in the cache

public:
    static void run(const Sweep& sweep, int task) {
        with_vectors(Isa(), [&](Isa) { SweepTask(sweep).perform(task); });
    }

private:
    explicit SweepTask(const Sweep& sweep)
        : sweep_(sweep),
          a_(sweep.system.analysis),
          plan_(sweep.system.plan),
          factor_(sweep.system.factor, a_.n, sweep.values),
          work_(reinterpret_cast<Row*>(sweep.work)),
          places_(Forward && !plan_.places.empty() ? plan_.places.data() : a_.row_lists.data()) {
        const Factor& factor = sweep.system.factor;
        reads_u_ = is_lu(factor.rule) && Forward == sweep.transposed;
        unit_ = factor.rule != PivotRule::cholesky && !reads_u_;
        const Array<int>& from = reads_u_ ? factor.column_from : factor.row_from;
        pivots_ = from.empty() ? nullptr : from.data();
    }

    bool flipped() const { return Forward == reads_u_; }
    const Supernode& supernode(int k) const { return a_.supernodes[plan_.supernodes[k]]; }
    Block below(const Supernode& s) const { return reads_u_ ? factor_.upper(s) : factor_.lower(s); }
    void await_position(int j) const { sweep_.finished.await(plan_.owner[j]); }

    // ---- Tasks

    void perform(int number) const {
        const SolveTask& task = plan_.tasks[number];
        if constexpr (Forward) {
            std::fill(work_ + task.outbox, work_ + task.outbox_end, Row{});
            receive(task);
        } else if (!task.is_strip()) {
            for (int row = task.outbox; row < task.outbox_end; ++row) await_position(plan_.addressee[row - a_.n]);
        }
        if (task.is_strip())
            strip(supernode(task.first), task.top, task.bottom);
        else
            run_of_supernodes(task.first, task.last);
        sweep_.finished.finish(number);
    }

    void run_of_supernodes(int first, int last) const {
        PageScout<Forward> scout;
        for (int k = first; k < last; ++k) {
            const Supernode& s = supernode(Forward ? k : first + last - 1 - k);
            if (Forward && all_zero(work_ + s.first, s.columns)) continue;
            scout.keep_ahead_of(factor_.lower(s).data);
            whole(s);
        }
    }

    void receive(const SolveTask& task) const {
        for (int k = task.parcels; k < task.parcels_end; ++k) {
            const Parcel& parcel = plan_.parcels[k];
            if (parcel.source < sweep_.first_task) continue;
            sweep_.finished.await(parcel.source);
            for (int row = parcel.begin; row < parcel.end; ++row) work_[plan_.addressee[row - a_.n]] += work_[row];
        }
    }

    // A strip begins with what is far from it, in ever smaller pieces: the nearest positions are known last.
    void strip(const Supernode& s, int top, int bottom) const {
        const auto piece = [](int rest) { return rest < nearest + nearest / 2 ? rest : rest / 16 * 8; };
        if constexpr (Forward) {
            for (int known = std::min(top, s.columns), left = 0, right; left < known; left = right) {
                right = left + std::min(piece(known - left), longest);
                await_position(s.first + right - 1);
                if (all_zero(work_ + s.first + left, right - left)) continue;
                if (top < s.columns)
                    cross_square(s, {top, bottom}, {left, right});
                else
                    cross_below(s, {top, bottom}, {left, right});
            }
        } else if (top < s.columns) {
            for (int far = s.rows, near; far > bottom; far = near) {
                near = std::max(far - piece(far - bottom), far > s.columns ? s.columns : bottom);
                await_position(places_[s.list + near]);
                if (near < s.columns)
                    cross_square(s, {top, bottom}, {near, far});
                else
                    cross_below(s, {near, far}, {top, bottom});
            }
        }
        if (top < s.columns) solve_blocks(s, {top, bottom});
    }

    void whole(const Supernode& s) const {
        if (s.columns <= std::min(narrow, plan_.unblocked_width))
            return with_size<narrow>(s.columns, [&](auto columns) { in_registers<columns>(s); });
        if (Forward) solve_blocks(s, {0, s.columns});
        if (s.rows > s.columns) cross_below(s, {s.columns, s.rows}, {0, s.columns});
        if (!Forward) solve_blocks(s, {0, s.columns});
    }

    // ---- Narrow supernodes: most of those in a very sparse factor

    template <int Columns>
    void in_registers(const Supernode& s) const {
        const int* place = places_ + s.list;
        const int* pivot = pivots_ ? pivots_ + s.first : place;  // a list begins with its own positions
        const Block square = factor_.lower(s), block = below(s);
        Row y[Columns];
        fetch_ahead<Forward, Columns * Columns>(square.data);
        unrolled<Columns>([&](int j) { y[j] = work_[Forward ? pivot[j] : s.first + j]; });
        if constexpr (!Forward)
            for (int i = block.rows - 1; i >= Columns; --i) {
                fetch_ahead<Forward, Columns>(block.row(i));
                const Row x = work_[place[i]];
                unrolled<Columns>([&](int j) { y[j].subtract(widened(block(i, j)), x); });
            }
        solve_triangle(square, y);
        unrolled<Columns>([&](int j) { work_[Forward ? s.first + j : pivot[j]] = y[j]; });
        if constexpr (Forward)
            for (int i = Columns; i < block.rows; ++i) {
                fetch_ahead<Forward, Columns>(block.row(i));
                Row x = work_[place[i]];
                unrolled<Columns>([&](int j) { x.subtract(widened(block(i, j)), y[j]); });
                work_[place[i]] = x;
            }
    }

    template <int Size>
    void solve_triangle(Block square, Row (&y)[Size]) const {
        const auto solve = [&](auto entry) {
            unrolled<Size>([&](int done) {
                const int j = Forward ? done : Size - 1 - done;
                if (!unit_) y[j] = y[j].times(reciprocal(entry(j, j)));
                unrolled<Size>([&](int i) {
                    if (Forward ? i > j : i < j) y[i].subtract(entry(i, j), y[j]);
                });
            });
        };
        if (flipped())
            solve([&](int i, int j) { return widened(square(j, i)); });
        else
            solve([&](int i, int j) { return widened(square(i, j)); });
    }

    // ---- Wide supernodes

    // Solves a part of `all`, those before it in the sweep being solved.
    template <class Solve>
    void advance(const Supernode& s, Range all, Range part, Solve solve) const {
        const Range above{all.begin, part.begin}, under{part.end, all.end};
        if (!flipped()) cross_square(s, part, Forward ? above : under);
        solve();
        if (flipped()) cross_square(s, Forward ? under : above, part);
    }

    void solve_blocks(const Supernode& s, Range all) const {
        with_vectors(Isa(), [&](Isa) {
            for (Range rest = all; rest.size() > 0;) {
                const Range block = next_block(s, rest);
                advance(s, all, block, [&] { solve_block(s, block); });
                rest = Forward ? Range{block.end, rest.end} : Range{rest.begin, block.begin};
            }
        });
    }

    Range next_block(const Supernode& s, Range rest) const {
        if (s.columns <= plan_.unblocked_width) return rest;
        const int* ends = a_.pivot_block_end.data() + s.first;
        if (Forward) return {rest.begin, ends[rest.begin] - s.first};
        return {int(std::lower_bound(ends + rest.begin, ends + rest.end, s.first + rest.end) - ends), rest.end};
    }

    void solve_block(const Supernode& s, Range block) const {
        if (Forward) interchange(s.first + block.begin, s.first + block.end);
        const int steps = (block.end - block.begin + step - 1) / step;
        for (int k = 0; k < steps; ++k) {
            const int begin = block.begin + step * (Forward ? k : steps - 1 - k);
            const int end = std::min(begin + step, block.end);
            advance(s, block, {begin, end}, [&] {
                with_size<step>(end - begin, [&](auto size) {
                    Row y[size];
                    unrolled<size>([&](int j) { y[j] = work_[s.first + begin + j]; });
                    solve_triangle(factor_.lower(s).part(begin, end, begin, end), y);
                    unrolled<size>([&](int j) { work_[s.first + begin + j] = y[j]; });
                });
            });
        }
        if (!Forward) interchange(s.first + block.begin, s.first + block.end);
    }

    void interchange(int begin, int end) const {
        if (!pivots_) return;
        Row* old = reinterpret_cast<Row*>(sweep_.spare);
        std::copy(work_ + begin, work_ + end, old);
        for (int j = begin; j < end; ++j)
            if (Forward)
                work_[j] = old[pivots_[j] - begin];
            else
                work_[pivots_[j]] = old[j - begin];
    }

    // y(open) -= M(open, known) y(known)
    void cross_square(const Supernode& s, Range open, Range known) const {
        if (open.begin == open.end || known.begin == known.end) return;
        if (flipped())
            subtract_transposed(s, factor_.lower(s), known, open);
        else
            subtract_product(s, factor_.lower(s), open, known);
    }

    void cross_below(const Supernode& s, Range rows, Range columns) const {
        if (Forward)
            subtract_product(s, below(s), rows, columns);
        else
            subtract_transposed(s, below(s), rows, columns);
    }

    void subtract_product(const Supernode& s, Block block, Range rows, Range columns) const {
        call_for<Isa, Products::subtract_product>(&block(rows.begin, columns.begin), rows.size(), columns.size(),
                                                  block.stride, work_ + s.first + columns.begin, work_,
                                                  places_ + s.list + rows.begin);
    }
    void subtract_transposed(const Supernode& s, Block block, Range rows, Range columns) const {
        call_for<Isa, Products::subtract_transposed>(&block(rows.begin, columns.begin), rows.size(), columns.size(),
                                                     block.stride, work_, places_ + s.list + rows.begin,
                                                     work_ + s.first + columns.begin);
    }

    const Sweep& sweep_;
    const Analysis& a_;
    const SolvePlan& plan_;
    FactorView<Stored> factor_;
    Row* work_;
    const int* places_;
    const int* pivots_;  // null if nothing is interchanged
    bool reads_u_, unit_;
};

template <class Stored, class Isa, class Row>
void divide_by_d(const Sweep& sweep, int begin, int end) {
    with_vectors(Isa(), [&](Isa) {
        const Factor& factor = sweep.system.factor;
        const auto [own, below] = FactorView<Stored>(factor, sweep.system.analysis.n).d_inverse;
        Row* y = reinterpret_cast<Row*>(sweep.work);
        if (factor.rule == PivotRule::diagonal) {
            for (int j = begin; j < end; ++j) y[j] = y[j].times(widened(own[j]));
            return;
        }
        // As a tridiagonal matrix: asking for the order of each block would cost more than the zeros do.
        Row from_above{};
        for (int j = begin; j < end; ++j) {
            const auto coupling = widened(below[j]);
            Row sum = y[j].times(widened(own[j]));
            sum += std::exchange(from_above, y[j].times(coupling));
            if (j + 1 < end)
                sum += y[j + 1].times(factor.kind == ValueKind::hermitian ? conjugate(coupling) : coupling);
            y[j] = sum;
        }
    });
}

template <class Stored, class Isa, class Products>
constexpr Sweeper sweeper{Products::width, SweepTask<Stored, Isa, Products, true>::run,
                          SweepTask<Stored, Isa, Products, false>::run,
                          divide_by_d<Stored, Isa, typename Products::Row>};

template <class Stored>
Sweeper sweeper_for(int sides) {
    return visit_widest_vectors([&]<class Isa>(Isa) {
        if (sides == 1) return sweeper<Stored, Isa, OneSide<Stored, Isa>>;
        if constexpr (!is_complex<Stored>)
            if (sides <= ManySides<Stored, Isa, 1>::width) return sweeper<Stored, Isa, ManySides<Stored, Isa, 1>>;
        return sweeper<Stored, Isa, ManySides<Stored, Isa, 2>>;
    });
}

}  // namespace veldris
