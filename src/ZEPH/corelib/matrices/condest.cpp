// The exported estimators, which index rows by their position and take lists that may hold the pivot's own rows.
#include "ZEPH/corelib/matrices/condest.hpp"

#include <cstdio>

#include "ZEPH/corelib/matrices/smat_utils.hpp"
#include "common/export.hpp"
#include "zeph/factors.h"

using namespace veldris;
using namespace veldris::zeph;
using namespace veldris::zeph::condest;

namespace {

constexpr const Source& here = condest::source;

void start_run(vec& z, perm* counts, int count) {
    // All of z is cleared, whatever offset the steps use. counts may be null here, but signed_step
    // needs it.
    clear(z);
    if (counts) std::ranges::fill(items(*counts), count);
}

// Steps that choose and add at once.

auto stored_column(const smat& transposed_factor, Index k) {
    // A column is passed around as a function that calls f(j, l) for each of its entries, so the
    // steps need not know how it is stored. Row k of the transposed factor is column k of the
    // factor. The view reads the factor's arrays, which must outlive the returned function.
    return [a = real_view(transposed_factor), k](auto f) {
        for (Index at : a.row(k)) f(a.columns[at], a.values[at]);
    };
}

template <class Column>
auto below(Index k, Column column) {
    // Both arguments are captured by value, since the result is used after this call returns.
    // Keeping only j > k leaves out the pivot and any earlier row of the list, so a step at k
    // never changes z[k].
    return [=](auto f) {
        column([&](Index j, double l) {
            if (j > k) f(j, l);
        });
    };
}

// The first step takes x(0) = 1.
template <class Column>
double first_step(Column column, double* z) {
    // Assigning is enough, because z was just cleared and x is 1. The pivot's own entry, if
    // listed, lands in z[0], to which no later step adds.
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
    // x is chosen from the sums as they were before this column is added.
    const double x = choose_solution(below(k, column), z, k);
    // With z[j] = 3, l = -2 and x = 1.5 the sum becomes 6, where a signed step would give 0.
    below(k, column)([&](Index j, double l) { z[j] += std::abs(l * x); });
    return largest_solution(z[k]);
}

template <class Column>
void add_column(Column column, double* z, int32_t* counts, Index k, double x, int count) {
    // Adding the same column again with -x and -count takes a step back, exactly in the counts and
    // up to rounding in z. That is how both undo functions work.
    below(k, column)([&](Index j, double l) {
        z[j] += l * x;
        counts[j] += count;
    });
}

template <class Column>
double signed_step(Column column, double* z, int32_t* counts, Index k, double* chosen) {
    const double x = choose_solution(below(k, column), z, k);
    // The caller keeps this x, because undoing the step needs it. The estimate below can still use
    // z[k] after the addition, which only reaches later rows.
    if (chosen) *chosen = x;
    add_column(column, z, counts, k, x, 1);
    return largest_solution(z[k]);
}

double stored_step(const smat& factor, vec& estimates, vec& z, Index k) {
    const double estimate = step_with_magnitudes(stored_column(factor, k), z, k);
    // Step 0 returns 1 but stores 0, so it has no part in the norm that condest_L takes of the
    // estimates.
    estimates.v[k] = k == 0 ? 0 : estimate;
    return estimate;
}

// A pivot as the exported functions are given it.
template <int order>
struct GivenPivot {
    // The values in columns are indexed by row position, like z, and not by place in the list of
    // rows.
    Rows rows;
    std::array<const double*, order> columns;
    vec* z;
    Index k, offset;
    bool complex;

    // f(Pivot<double, order>) or f(Pivot<Complex, order>)
    template <class F>
    auto visit(F f) const {
        // The flag becomes a type here. Both calls must give results of one type, as estimate does
        // with a double and commit with none.
        return complex ? f(typed<Complex>()) : f(typed<double>());
    }

    template <class V>
    Pivot<V, order> typed() const {
        // The offset is added after the cast, so for complex vectors it counts complex entries.
        // With order 2 and k = 5 the pivot's own rows are 5 and 6, and first_row is 7.
        Pivot<V, order> pivot{.rows = rows, .z = entries<V>(*z).data() + offset, .first_row = k + order};
        for (int c = 0; c < order; ++c) {
            pivot.columns[c] = reinterpret_cast<const V*>(columns[c]);
            pivot.own_rows[c] = k + c;
        }
        // An order 2 pivot is given by three values, its diagonal and the one below it. The place
        // above the diagonal, columns[1][k], is not read.
        if constexpr (order == 1)
            pivot.block = pivot.columns[0][k];
        else
            pivot.block = {pivot.columns[0][k], pivot.columns[0][k + 1], pivot.columns[1][k + 1]};
        return pivot;
    }
};

template <int order>
double estimate(GivenPivot<order> given, int strategy, double kappa, perm* counts, std::array<double*, size_t(order)> x,
                std::array<double*, size_t(order)> growth) {
    here.require(!given.complex || strategy == bounded, "is_complex == 0");
    // The first pivot starts a new run, so z must be cleared before it is judged.
    if (given.k == 0) start_run(*given.z, counts, 0);
    return given.visit([&]<class V>(const Pivot<V, order>& pivot) {
        const Verdict<V, order> verdict = judge(pivot, strategy, kappa);
        for (int c = 0; c < order; ++c) {
            // x[0] speaks for the whole pivot: with order 2, both places must be given or neither.
            // The growth places are tested one by one, and stay unwritten when the verdict has no
            // growth.
            if (x[0]) *reinterpret_cast<V*>(x[c]) = verdict.x[c];
            // A NaN is handed out as HUGE_VAL, so that the caller can compare growths.
            if (verdict.growth && growth[c]) *growth[c] = sorting_size((*verdict.growth)[c]);
        }
        return verdict.estimate;
    });
}

template <int order>
void commit(GivenPivot<order> given, std::array<const double*, size_t(order)> chosen) {
    given.visit([&]<class V>(const Pivot<V, order>& pivot) {
        std::array<V, order> x;
        // For complex pivots each pointer leads to two doubles, just as estimate wrote them.
        for (int c = 0; c < order; ++c) x[c] = *reinterpret_cast<const V*>(chosen[c]);
        pivot.commit(x);
    });
}

}  // namespace

// The strategy number is the index, so the names must stay in the order of the strategies.
extern "C" const char* const own_condest_strat_names[6] = {"max change 1", "max change 2", "max change 3",
                                                           "Tarnweiss 1",  "Tarnweiss 2",  "Tarnweiss 3"};
VELDRIS_ALIAS(zeph_condest_strat_names, own_condest_strat_names)

const char* condest::strategy_name(int strategy) {
    return strategy >= largest_sum && strategy <= most_growth_too ? own_condest_strat_names[strategy] : "unknown";
}

double condest_L_simple(const smat* L) {
    Scratch<double> z(std::max(L->m, L->n));
    double largest = 0;
    for (Index k = 0; k < L->m; ++k) {
        // The right-hand side is 1 or -1, with the sign that makes x larger: z[k] = 0.5 gives
        // -1.5, and z[k] = -2 gives 3. The magnitude is 1 + |z[k]|. There is no division, so the
        // diagonal is taken as ones.
        const double x = z[k] < 0 ? 1 - z[k] : -1 - z[k];
        // larger lets a NaN through to the result, which std::max might lose.
        largest = larger(largest, std::abs(x));
        stored_column(*L, k)([&](Index j, double l) { z[j] += l * x; });
    }
    return inf_norm(*L) * largest;
}

double condest_L(const smat* L) {
    // Neither vector has values yet: step 0 clears z, and each step sets its own place in the
    // estimates.
    const Owned<vec> estimates = new_vec(L->m), z = new_vec(std::max(L->m, L->n));
    for (Index k = 0; k < L->m; ++k) std::printf("%e\n", stored_step(*L, *estimates, *z, k));
    return inf_norm(*L) * inf_norm(*estimates);
}

double condest_L_k(const smat* L, vec* estimates, vec* z, uint32_t k) { return stored_step(*L, *estimates, *z, k); }

double condest_L_k_indexed(const uint32_t* rows, const double* values, uint32_t count, vec* z, perm* counts, uint32_t k,
                           double* x) {
    const auto column = listed_column({rows, count}, values);
    // Step 0 is different: it starts the counts at 1 and does not write x, which is 1 by
    // definition. Later steps need counts, while step 0 accepts null.
    if (k > 0) return signed_step(column, z->v, counts->p, k, x);
    start_run(*z, counts, 1);
    return first_step(column, z->v);
}

void condest_L_k_indexed_undo(const uint32_t* rows, const double* values, uint32_t count, vec* z, perm* counts,
                              uint32_t k, double x) {
    // The list, the values and k must be those of the step being undone, and x the one it
    // returned.
    add_column(listed_column({rows, count}, values), z->v, counts->p, k, -x, -1);
}

double condest_U_k_indexed(const uint32_t* columns, const double* values, uint32_t count, vec* estimates, vec* z,
                           uint32_t k, double scale) {
    return estimates->v[k] = step_with_magnitudes(listed_column({columns, count}, values, scale), *z, k);
}

double condest_L_k_delayed(const uint32_t* rows, const double* values, uint32_t count, vec* z, perm* counts, uint32_t k,
                           double* x, uint32_t offset) {
    // The values are not yet divided by the pivot, so its reciprocal goes along with the column.
    // values is indexed by position here, hence values[k].
    const double reciprocal = 1 / values[k];
    // This stops at an infinite pivot, whose reciprocal is 0.
    here.require(reciprocal != 0, "diag_recip != 0.0");
    const auto column = listed_column({rows, count}, values, reciprocal);
    if (k > 0) return signed_step(column, z->v + offset, counts->p + offset, k, x);
    start_run(*z, counts, 0);
    // Unlike condest_L_k_indexed, this reports the x of step 0 and starts the counts at 0.
    if (x) *x = 1;
    return first_step(column, z->v + offset);
}

void condest_L_k_delayed_undo(const uint32_t* rows, const double* values, uint32_t count, vec* z, perm* counts,
                              uint32_t k, uint32_t offset, double x) {
    here.require(values[k] != 0, "diag != 0.0");
    const int counted = k > 0;  // the first step counts nothing
    // The reciprocal is computed anew, so values[k] must not have changed since the step.
    add_column(listed_column({rows, count}, values, 1 / values[k]), z->v + offset, counts->p + offset, k, -x, -counted);
}

double cond_Lk11_delayed_est(const uint32_t* rows, const double* values, uint32_t count, int strategy, vec* z,
                             perm* counts, uint32_t k, double* x, uint32_t offset, double* growth, int complex,
                             double kappa) {
    // With complex set, values and x hold pairs of doubles, while growth still receives a single
    // double.
    return estimate<1>({{rows, count}, {values}, z, k, offset, complex != 0}, strategy, kappa, counts, {x}, {growth});
}

void cond_Lk11_delayed_commit(const uint32_t* rows, const double* values, uint32_t count, vec* z, perm*, uint32_t k,
                              const double* x, uint32_t offset, int complex) {
    // Takes the same list, k, offset and complex flag as the estimate, and the x it wrote. The
    // counts are not used.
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

// The parameters match those of cond_Lk11_delayed_est, so either can be called through one
// function pointer. x and growth are not written, and z is not cleared even at k = 0.
double cond_Lk11_skipped_est(const uint32_t*, const double*, uint32_t, int, vec*, perm*, uint32_t, double*, uint32_t,
                             double*, int, double) {
    return 0;
}

double cond_Lk22_skipped_est(const uint32_t*, const double*, const double*, uint32_t, int, vec*, perm*, uint32_t,
                             double*, double*, uint32_t, double*, double*, int, double) {
    return 0;
}

// z gets no sums from the skipped functions, so a run cannot change over to the delayed ones
// halfway.
void cond_Lk11_skipped_commit(const uint32_t*, const double*, uint32_t, vec*, perm*, uint32_t, const double*, uint32_t,
                              int) {}

void cond_Lk22_skipped_commit(const uint32_t*, const double*, const double*, uint32_t, vec*, perm*, uint32_t,
                              const double*, const double*, uint32_t, int) {}
