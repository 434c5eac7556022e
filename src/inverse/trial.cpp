#include "inverse/trial.hpp"

#include <numeric>

#include "analysis/places.hpp"
#include "inverse/unit_solves.hpp"

namespace veldris {
namespace {

constexpr int most_witnesses = 16;
// Of the sizes of the pivots. Its square times the rounding unit stays a hundred times below the tolerance.
constexpr double harmless_spread = 1e4, single_harmless_spread = 40;
constexpr double tolerance = 1e-6, single_tolerance = 1e-2;  // as shares of the largest entry of a column

// That of a pivot of order 2 is about its smaller singular value.
template <class V>
double pivot_size(const Factorized& system, const FactorView<V>& view, int position) {
    if (is_lu(system.factor.rule)) {
        const Supernode& node = system.analysis.supernodes[system.analysis.supernode_of[position]];
        return modulus(view.lower(node)(position - node.first, position - node.first));
    }
    const BlockDiagonal<V> inverse = view.d_inverse;
    const double before = position > 0 ? modulus(inverse.below[position - 1]) : 0;
    return 1 / std::max({modulus(inverse.own[position]), modulus(inverse.below[position]), before});
}

// The positions of the smallest pivots; none if there is no reason for doubt.
template <class V>
Array<int> suspects(const Factorized& system) {
    const int n = system.analysis.n;
    const FactorView<V> view(system.factor, n);
    const auto size = [&](int position) { return pivot_size(system, view, position); };
    double least = size(0), most = least;
    for (int position = 1; position < n; ++position) {
        least = std::min(least, size(position));
        most = std::max(most, size(position));
    }
    const double harmless = system.factor.kind == ValueKind::single ? single_harmless_spread : harmless_spread;
    if (system.factor.total.perturbed == 0 && most <= harmless * least) return {};

    Array<int> positions(n);
    std::iota(positions.begin(), positions.end(), 0);
    const auto end = positions.begin() + std::min(n, most_witnesses);
    std::ranges::partial_sort(positions, end, {}, size);
    return {positions.begin(), end};
}

}  // namespace

InverseTrial::InverseTrial(const Factorized& system, int threads) : kind_(system.factor.kind) {
    if (system.factor.rule == PivotRule::cholesky) return;
    visit(kind_, [&]<class K>(K) { solve_for_witnesses<K>(system, threads); });
}

// The inverse of a pivot that was the entry (i, j) is part of Z(j, i).
template <class K>
void InverseTrial::solve_for_witnesses(const Factorized& system, int threads) {
    using Input = typename K::input;
    const Analysis& analysis = system.analysis;
    const Factor& factor = system.factor;
    Array<int> rows, columns;  // indices of the pivots
    for (int position : suspects<typename K::factor>(system)) {
        const int i = factor.row_from[position];
        const int j = factor.rule == PivotRule::complete ? factor.column_from[position]
                      : is_lu(factor.rule)               ? position
                                                         : i;
        rows.push_back(analysis.row_at(i));
        columns.push_back(analysis.perm[j]);
        Witness& witness = witnesses_.emplace_back(Witness{*find_place(analysis, j, i), 1, 1, 0, 0});
        if (factor.scaling.empty()) continue;
        witness.row_scale = factor.scaling.row[rows.back()];
        witness.column_scale = factor.scaling.column[columns.back()];
    }
    solve_for_unit_vectors<Input>(system, rows, threads, [&](size_t k, std::span<const Input> x) {
        witnesses_[k].solved = x[columns[k]];
        for (const Input& value : x) witnesses_[k].largest = std::max(witnesses_[k].largest, modulus(value));
    });
}

bool InverseTrial::confirms(const Buffer& z) const {
    const double share = kind_ == ValueKind::single ? single_tolerance : tolerance;
    return std::ranges::all_of(witnesses_, [&](const Witness& witness) {
        const Complex swept =
            visit(kind_, [&]<class K>(K) { return Complex(z.as<typename K::factor>()[witness.place]); });
        return modulus(swept * witness.row_scale * witness.column_scale - witness.solved) <= share * witness.largest;
    });
}

}  // namespace veldris
