// Estimates of the norm of the inverse of a unit lower triangular factor, while it is being built.
//
// L x = b is solved column by column, and z(j) = the sum of L(j, i) x(i) over the columns i so far. At column k the
// right-hand side is still free: of b(k) = 1 and -1, so x(k) = b(k) - z(k), the one is taken that lets z grow more.
// Then |x(k)| is a lower bound for the 1-norm of row k of the inverse. A 2x2 pivot has four choices of signs.
#include <array>
#include <cstdio>

#include "ZEPH/corelib/matrices/smat_utils.hpp"
#include "zeph/factors.h"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source here{"src/ZEPH/corelib/condest"};

using Rows = std::span<const Index>;

void start_run(vec& z, perm* counts, int count) {
    clear(z);
    if (counts) std::ranges::fill(items(*counts), count);
}

// Steps that choose and add at once. Their column is a function that calls f(j, L(j, k)) for each of its entries.

auto listed_column(Rows rows, const double* values, double scale = 1) {
    return [=](auto f) {
        for (Index j : rows) f(j, values[j] * scale);
    };
}

auto stored_column(const smat& transposed_factor, Index k) {
    return [a = real_view(transposed_factor), k](auto f) {
        for (Index at : a.row(k)) f(a.columns[at], a.values[at]);
    };
}

template <class Column>
auto below(Index k, Column column) {
    return [=](auto f) {
        column([&](Index j, double l) {
            if (j > k) f(j, l);
        });
    };
}

// The larger of |1 - z| and |-1 - z|.
double largest_solution(double z) { return 1 + sorting_size(z); }

// The x(k) that gives the larger sum of the new |z|; that of b(k) = -1 for a tie.
template <class Column>
double choose_solution(Column column, const double* z, Index k) {
    const double plus = 1 - z[k], minus = -1 - z[k];
    double with_plus = 0, with_minus = 0;
    below(k, column)([&](Index j, double l) {
        with_plus += std::abs(z[j] + l * plus);
        with_minus += std::abs(z[j] + l * minus);
    });
    return with_minus < with_plus ? plus : minus;
}

// The first step takes x(0) = 1.
template <class Column>
double first_step(Column column, double* z) {
    column([&](Index j, double l) { z[j] = l; });
    return 1;
}

// Nothing cancels in z: the estimates come out larger.
template <class Column>
double step_with_magnitudes(Column column, vec& sums, Index k) {
    double* z = sums.v;
    if (k == 0) {
        clear(sums);
        return first_step(column, z);
    }
    const double x = choose_solution(column, z, k);
    below(k, column)([&](Index j, double l) { z[j] += std::abs(l * x); });
    return largest_solution(z[k]);
}

template <class Column>
void add_column(Column column, double* z, int32_t* counts, Index k, double x, int count) {
    below(k, column)([&](Index j, double l) { z[j] += l * x, counts[j] += count; });
}

template <class Column>
double signed_step(Column column, double* z, int32_t* counts, Index k, double* chosen) {
    const double x = choose_solution(column, z, k);
    if (chosen) *chosen = x;
    add_column(column, z, counts, k, x, 1);
    return largest_solution(z[k]);
}

double stored_step(const smat& factor, vec& estimates, vec& z, Index k) {
    const double estimate = step_with_magnitudes(stored_column(factor, k), z, k);
    estimates.v[k] = k == 0 ? 0 : estimate;
    return estimate;
}

// Estimates for a pivot that may yet be refused. Its columns are those of L D, dense and indexed by row.

enum Strategy { largest_sum, largest_sum_scaled, largest_sum_adjusted, bounded, most_growth, most_growth_too };

template <class V, int order>
struct Pivot {
    using Vector = std::array<V, order>;

    Rows rows;
    std::array<const V*, order> columns;
    Index k;
    V* z;

    // f(z(j), row j of the columns) below the pivot.
    template <class F>
    void for_each_row(F f) const {
        for (Index j : rows) {
            if (j < k + order) continue;
            Vector row;
            for (int c = 0; c < order; ++c) row[c] = columns[c][j];
            f(z[j], row);
        }
    }

    static V added(V sum, const Vector& row, const Vector& x) {
        for (int c = 0; c < order; ++c) sum += x[c] * row[c];
        return sum;
    }
};

template <class V, int order>
class InverseOfPivot;

template <class V>
class InverseOfPivot<V, 1> {
public:
    explicit InverseOfPivot(const Pivot<V, 1>& pivot) : d_(pivot.columns[0][pivot.k]) {
        if (is_complex<V>) here.require(d_ != V(), "IM(c_diag) != 0");
    }
    std::array<V, 1> times(std::array<V, 1> r) const { return {r[0] / d_}; }

    // The size against which a new entry of z counts as grown or shrunk.
    double yardstick(int strategy, V z, std::array<V, 1> row) const {
        return modulus(strategy == bounded ? z : d_ * row[0]);
    }

private:
    V d_;
};

// Scaled by the entry beside the diagonal, which is the large one of a 2x2 pivot.
template <class V>
class InverseOfPivot<V, 2> {
public:
    explicit InverseOfPivot(const Pivot<V, 2>& pivot) {
        const V beside = pivot.columns[0][pivot.k + 1];
        if (is_complex<V>) here.require(beside != V(), "IM(c_d21) != 0");
        first_ = pivot.columns[0][pivot.k] / beside;
        second_ = pivot.columns[1][pivot.k + 1] / beside;
        const V scaled_determinant = (first_ * second_ - 1.0) * beside;
        if (is_complex<V>) here.require(scaled_determinant != V(), "IM(val) != 0");
        scale_ = 1.0 / scaled_determinant;
    }
    std::array<V, 2> times(std::array<V, 2> r) const {
        return {scale_ * (second_ * r[0] - r[1]), scale_ * (first_ * r[1] - r[0])};
    }

    double yardstick(int, V, std::array<V, 2> row) const {
        const auto [l1, l2] = times(row);
        return modulus(l1) + modulus(l2);
    }

private:
    V first_, second_, scale_;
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
    const InverseOfPivot<V, order> inverse(pivot);
    std::array<Candidate<V, order>, 2 * order> all;
    for (int signs = 0; signs < 2 * order; ++signs) {
        auto &r = all[signs].r, &x = all[signs].x;
        for (int c = 0; c < order; ++c) r[c] = (signs >> (order - 1 - c) & 1 ? -1.0 : 1.0) - pivot.z[pivot.k + c];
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

template <class V, int order>
Verdict<V, order> judge(const Pivot<V, order>& pivot, int strategy, double kappa) {
    using Choice = Candidate<V, order>;
    if (strategy < largest_sum || strategy > most_growth_too) return {};
    const auto all = candidates_for(pivot, strategy);
    if (strategy == bounded) {
        const Choice& worst = best_of(all, &Choice::sum, order == 2);
        const double bound = largest_size(worst.r, worst.largest);
        if (bound > kappa || std::isinf(bound)) return {bound, {}, {}};
        const Choice& chosen = best_of(all, &Choice::growth, false);
        return {largest_size(chosen.r, chosen.largest), chosen.x, chosen.r};
    }
    const Choice& chosen =
        strategy < bounded ? best_of(all, &Choice::total, order == 1) : best_of(all, &Choice::growth, order == 1);
    Verdict<V, order> verdict{largest_size(chosen.x), chosen.x, chosen.x};
    if (strategy == largest_sum_scaled) {
        verdict.estimate = largest_size(chosen.r);
        if (order == 1) verdict.growth = verdict.x = chosen.r;
    }
    if (strategy == largest_sum_adjusted && order == 1 && chosen.rows > 0) verdict.x[0] += chosen.sum / chosen.rows;
    return verdict;
}

// A pivot as the exported functions are given it.
template <int order>
struct GivenPivot {
    Rows rows;
    std::array<const double*, order> columns;
    vec* z;
    Index k, offset;
    bool complex;

    // f(Pivot<double, order>) or f(Pivot<Complex, order>)
    template <class F>
    auto visit(F f) const {
        return complex ? f(typed<Complex>()) : f(typed<double>());
    }

    template <class V>
    Pivot<V, order> typed() const {
        Pivot<V, order> pivot{rows, {}, k, entries<V>(*z).data() + offset};
        for (int c = 0; c < order; ++c) pivot.columns[c] = reinterpret_cast<const V*>(columns[c]);
        return pivot;
    }
};

template <int order>
double estimate(GivenPivot<order> given, int strategy, double kappa, perm* counts, std::array<double*, size_t(order)> x,
                std::array<double*, size_t(order)> growth) {
    here.require(!given.complex || strategy == bounded, "is_complex == 0");
    if (given.k == 0) start_run(*given.z, counts, 0);
    return given.visit([&]<class V>(const Pivot<V, order>& pivot) {
        const Verdict<V, order> verdict = judge(pivot, strategy, kappa);
        for (int c = 0; c < order; ++c) {
            if (x[0]) *reinterpret_cast<V*>(x[c]) = verdict.x[c];
            if (verdict.growth && growth[c]) *growth[c] = sorting_size((*verdict.growth)[c]);
        }
        return verdict.estimate;
    });
}

template <int order>
void commit(GivenPivot<order> given, std::array<const double*, size_t(order)> chosen) {
    given.visit([&]<class V>(const Pivot<V, order>& pivot) {
        std::array<V, order> x;
        for (int c = 0; c < order; ++c) x[c] = *reinterpret_cast<const V*>(chosen[c]);
        pivot.for_each_row([&](V& z, const auto& row) { z = pivot.added(z, row, x); });
    });
}

}  // namespace

const char* const zeph_condest_strat_names[6] = {"max change 1", "max change 2", "max change 3",
                                                 "Tarnweiss 1",  "Tarnweiss 2",  "Tarnweiss 3"};

double condest_L_simple(const smat* L) {
    Scratch<double> z(std::max(L->m, L->n));
    double largest = 0;
    for (Index k = 0; k < L->m; ++k) {
        const double x = z[k] < 0 ? 1 - z[k] : -1 - z[k];
        largest = larger(largest, std::abs(x));
        stored_column(*L, k)([&](Index j, double l) { z[j] += l * x; });
    }
    return inf_norm(*L) * largest;
}

double condest_L(const smat* L) {
    const Owned<vec> estimates = new_vec(L->m), z = new_vec(std::max(L->m, L->n));
    for (Index k = 0; k < L->m; ++k) std::printf("%e\n", stored_step(*L, *estimates, *z, k));
    return inf_norm(*L) * inf_norm(*estimates);
}

double condest_L_k(const smat* L, vec* estimates, vec* z, uint32_t k) { return stored_step(*L, *estimates, *z, k); }

double condest_L_k_indexed(const uint32_t* rows, const double* values, uint32_t count, vec* z, perm* counts, uint32_t k,
                           double* x) {
    const auto column = listed_column({rows, count}, values);
    if (k > 0) return signed_step(column, z->v, counts->p, k, x);
    start_run(*z, counts, 1);
    return first_step(column, z->v);
}

void condest_L_k_indexed_undo(const uint32_t* rows, const double* values, uint32_t count, vec* z, perm* counts,
                              uint32_t k, double x) {
    add_column(listed_column({rows, count}, values), z->v, counts->p, k, -x, -1);
}

double condest_U_k_indexed(const uint32_t* columns, const double* values, uint32_t count, vec* estimates, vec* z,
                           uint32_t k, double scale) {
    return estimates->v[k] = step_with_magnitudes(listed_column({columns, count}, values, scale), *z, k);
}

double condest_L_k_delayed(const uint32_t* rows, const double* values, uint32_t count, vec* z, perm* counts, uint32_t k,
                           double* x, uint32_t offset) {
    const double reciprocal = 1 / values[k];
    here.require(reciprocal != 0, "diag_recip != 0.0");
    const auto column = listed_column({rows, count}, values, reciprocal);
    if (k > 0) return signed_step(column, z->v + offset, counts->p + offset, k, x);
    start_run(*z, counts, 0);
    if (x) *x = 1;
    return first_step(column, z->v + offset);
}

void condest_L_k_delayed_undo(const uint32_t* rows, const double* values, uint32_t count, vec* z, perm* counts,
                              uint32_t k, uint32_t offset, double x) {
    here.require(values[k] != 0, "diag != 0.0");
    const int counted = k > 0;  // the first step counts nothing
    add_column(listed_column({rows, count}, values, 1 / values[k]), z->v + offset, counts->p + offset, k, -x, -counted);
}

double cond_Lk11_delayed_est(const uint32_t* rows, const double* values, uint32_t count, int strategy, vec* z,
                             perm* counts, uint32_t k, double* x, uint32_t offset, double* growth, int complex,
                             double kappa) {
    return estimate<1>({{rows, count}, {values}, z, k, offset, complex != 0}, strategy, kappa, counts, {x}, {growth});
}

void cond_Lk11_delayed_commit(const uint32_t* rows, const double* values, uint32_t count, vec* z, perm*, uint32_t k,
                              const double* x, uint32_t offset, int complex) {
    commit<1>({{rows, count}, {values}, z, k, offset, complex != 0}, {x});
}

double cond_Lk22_delayed_est(const uint32_t* rows, const double* values1, const double* values2, uint32_t count,
                             int strategy, vec* z, perm* counts, uint32_t k, double* x1, double* x2, uint32_t offset,
                             double* growth1, double* growth2, int complex, double kappa) {
    return estimate<2>({{rows, count}, {values1, values2}, z, k, offset, complex != 0}, strategy, kappa, counts,
                       {x1, x2}, {growth1, growth2});
}

void cond_Lk22_delayed_commit(const uint32_t* rows, const double* values1, const double* values2, uint32_t count,
                              vec* z, perm*, uint32_t k, const double* x1, const double* x2, uint32_t offset,
                              int complex) {
    commit<2>({{rows, count}, {values1, values2}, z, k, offset, complex != 0}, {x1, x2});
}

double cond_Lk11_skipped_est(const uint32_t*, const double*, uint32_t, int, vec*, perm*, uint32_t, double*, uint32_t,
                             double*, int, double) {
    return 0;
}

double cond_Lk22_skipped_est(const uint32_t*, const double*, const double*, uint32_t, int, vec*, perm*, uint32_t,
                             double*, double*, uint32_t, double*, double*, int, double) {
    return 0;
}

void cond_Lk11_skipped_commit(const uint32_t*, const double*, uint32_t, vec*, perm*, uint32_t, const double*, uint32_t,
                              int) {}

void cond_Lk22_skipped_commit(const uint32_t*, const double*, const double*, uint32_t, vec*, perm*, uint32_t,
                              const double*, const double*, uint32_t, int) {}
