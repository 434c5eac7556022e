// Estimates of the norm of the inverse of a unit lower triangular factor, while it is being built.
//
// L x = b is solved column by column, and z(j) = the sum of L(j, i) x(i) over the columns i so far. At column k the
// right-hand side is still free: of b(k) = 1 and -1, so x(k) = b(k) - z(k), the one is taken that lets z grow more.
// Then |x(k)| is a lower bound for the 1-norm of row k of the inverse. A 2x2 pivot has four choices of signs.
#pragma once

#include <array>
#include <optional>
#include <ranges>

#include "ZEPH/corelib/basics/vec.hpp"
#include "ZEPH/corelib/matrices/pair_pivot.hpp"

namespace veldris::zeph::condest {

inline constexpr Source source{"src/ZEPH/corelib/condest"};

using Rows = std::span<const Index>;

// For a pivot that is already accepted. Its column is a function that calls f(j, L(j, k)) for each of its entries.

inline auto listed_column(Rows rows, const double* values, double scale = 1) {
    return [=](auto f) {
        for (Index j : rows) f(j, values[j] * scale);
    };
}

// The larger of |1 - z| and |-1 - z|.
inline double largest_solution(double z) { return 1 + sorting_size(z); }

// The x(k) that gives the larger sum of the new |z|; that of b(k) = -1 for a tie. The column lies below the pivot.
template <class Column>
double choose_solution(Column column, const double* z, Index k) {
    const double plus = 1 - z[k], minus = -1 - z[k];
    double with_plus = 0, with_minus = 0;
    column([&](Index j, double l) {
        with_plus += std::abs(z[j] + l * plus);
        with_minus += std::abs(z[j] + l * minus);
    });
    return with_minus < with_plus ? plus : minus;
}

// Estimates for a pivot that may yet be refused. Its columns are those of L D, dense and indexed by row.

enum Strategy { largest_sum, largest_sum_scaled, largest_sum_adjusted, bounded, most_growth, most_growth_too };
const char* strategy_name(int strategy);  // "unknown" for other numbers

template <class V, int order>
struct Pivot {
    using Vector = std::array<V, order>;

    Rows rows{};
    std::array<const V*, order> columns{};
    std::array<Index, order> own_rows{};
    std::conditional_t<order == 1, V, PairPivot<V>> block{};
    V* z = nullptr;
    Index first_row = 0;  // listed rows before this one are not below the pivot

    // f(z(j), row j of the columns) below the pivot.
    template <class F>
    void for_each_row(F f) const {
        for (Index j : rows) {
            if (j < first_row) continue;
            Vector row;
            for (int c = 0; c < order; ++c) row[c] = columns[c][j];
            f(z[j], row);
        }
    }

    static V added(V sum, const Vector& row, const Vector& x) {
        for (int c = 0; c < order; ++c) sum += x[c] * row[c];
        return sum;
    }

    void commit(const Vector& x) const {
        for_each_row([&](V& sum, const Vector& row) { sum = added(sum, row, x); });
    }
};

template <class V, int order>
class InverseOfPivot;

template <class V>
class InverseOfPivot<V, 1> {
public:
    explicit InverseOfPivot(V d) : d_(d) {
        if (is_complex<V>) source.require(d_ != V(), "IM(c_diag) != 0");
    }
    std::array<V, 1> times(std::array<V, 1> r) const { return {r[0] / d_}; }

    // The size against which a new entry of z counts as grown or shrunk.
    double yardstick(int strategy, V z, std::array<V, 1> row) const {
        return modulus(strategy == bounded ? z : d_ * row[0]);
    }

private:
    V d_;
};

template <class V>
class InverseOfPivot<V, 2> : public InverseOfPair<V> {
public:
    explicit InverseOfPivot(const PairPivot<V>& pair) : InverseOfPair<V>(pair) {
        if (!is_complex<V>) return;
        source.require(pair.beside != V(), "IM(c_d21) != 0");
        source.require(pair.relative_determinant() * pair.beside != V(), "IM(val) != 0");
    }

    double yardstick(int, V, std::array<V, 2> row) const {
        const auto [l1, l2] = this->times(row);
        return modulus(l1) + modulus(l2);
    }
};

template <class V, size_t order>
double largest_size(const std::array<V, order>& values, double at_least = 0) {
    double largest = sorting_size(at_least);
    for (V value : values) largest = std::max(largest, sorting_size(value));
    return largest;
}

// One choice of signs, and what it would make of z.
template <class V, int order>
struct Candidate {
    std::array<V, order> r, x;    // D x = r = b - z
    double sum = 0, largest = 0;  // of the new |z|
    int growth = 0;               // the entries that grow less those that shrink
    Index rows = 0;

    void count(double size, double yardstick) {
        sum += size;
        largest = larger(largest, size);
        ++rows;
        growth += (size > std::max(2 * yardstick, 0.5)) - (yardstick > std::max(2 * size, 0.5));
    }
    double total() const {
        double own = 0;
        for (V value : x) own += modulus(value);
        return own + sum;
    }
};

// In the order (+), (-) or (+, +), (+, -), (-, +), (-, -).
template <class V, int order>
auto candidates_for(const Pivot<V, order>& pivot, int strategy) {
    const InverseOfPivot<V, order> inverse(pivot.block);
    std::array<Candidate<V, order>, 2 * order> all;
    for (int signs = 0; signs < 2 * order; ++signs) {
        auto &r = all[signs].r, &x = all[signs].x;
        for (int c = 0; c < order; ++c) r[c] = (signs >> (order - 1 - c) & 1 ? -1.0 : 1.0) - pivot.z[pivot.own_rows[c]];
        x = inverse.times(r);
        if (std::isinf(largest_size(x))) r = x;  // D is singular, which must show in D x too
    }
    pivot.for_each_row([&](V z, const auto& row) {
        const double yardstick = inverse.yardstick(strategy, z, row);
        for (auto& candidate : all) candidate.count(modulus(pivot.added(z, row, candidate.x)), yardstick);
    });
    return all;
}

// The first candidate with the largest key, or the last one.
template <class Candidates, class Key>
const auto& best_of(const Candidates& all, Key key, bool last_of_equals) {
    return last_of_equals ? *std::ranges::max_element(all | std::views::reverse, {}, key)
                          : *std::ranges::max_element(all, {}, key);
}

template <class V, int order>
struct Verdict {
    double estimate = 0;
    std::array<V, order> x{};                    // to be committed
    std::optional<std::array<V, order>> growth;  // of which the caller sees the magnitudes
};

// Refuses what exceeds kappa under the worst signs, and then takes those that let most entries grow.
template <class V, int order, class Candidates>
Verdict<V, order> judge_bounded(const Candidates& all, double kappa) {
    const auto bound_of = [](const auto& candidate) { return largest_size(candidate.r, candidate.largest); };
    const double bound = bound_of(best_of(all, &Candidate<V, order>::sum, order == 2));
    if (bound > kappa || std::isinf(bound)) return {bound, {}, {}};
    const Candidate<V, order>& chosen = best_of(all, &Candidate<V, order>::growth, false);
    return {bound_of(chosen), chosen.x, chosen.r};
}

template <class V, int order>
Verdict<V, order> judge(const Pivot<V, order>& pivot, int strategy, double kappa) {
    using Choice = Candidate<V, order>;
    if (strategy < largest_sum || strategy > most_growth_too) return {};
    const auto all = candidates_for(pivot, strategy);
    const auto best = [&](auto key) -> const Choice& { return best_of(all, key, order == 1); };
    const auto plain_verdict = [](const Choice& choice) {
        return Verdict<V, order>{largest_size(choice.x), choice.x, choice.x};
    };
    switch (strategy) {
        case largest_sum: return plain_verdict(best(&Choice::total));
        case largest_sum_scaled: {
            const Choice& choice = best(&Choice::total);
            const auto& x = order == 1 ? choice.r : choice.x;
            return {largest_size(choice.r), x, x};
        }
        case largest_sum_adjusted: {
            const Choice& choice = best(&Choice::total);
            Verdict<V, order> verdict = plain_verdict(choice);
            if (order == 1 && choice.rows > 0) verdict.x[0] += choice.sum / choice.rows;
            return verdict;
        }
        case bounded: return judge_bounded<V, order>(all, kappa);
        default: return plain_verdict(best(&Choice::growth));
    }
}

}  // namespace veldris::zeph::condest
