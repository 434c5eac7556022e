#include "solve/solve.hpp"

#include <algorithm>

namespace veldris {
namespace {

template <class K, class V = typename K::input>
void substitute(const Factorized& system, bool transposed, V* y) {
    const Analysis& s = system.analysis;
    const Factor& factor = system.factor;
    const FactorView<typename K::factor> f(factor, s.n);
    const bool lu = is_lu(factor.rule);
    auto of_l = [&](const Supernode& t, int i, int j) { return lu && i == j ? V(1) : V(f.lower(t)(i, j)); };
    auto of_u = [&](const Supernode& t, int i, int j) {
        return V(!lu ? K::mirror(f.lower(t)(i, j)) : i < t.columns ? f.lower(t)(j, i) : f.upper(t)(i, j));
    };
    auto first = [&](const Supernode& t, int i, int j) { return transposed ? of_u(t, i, j) : of_l(t, i, j); };
    auto second = [&](const Supernode& t, int i, int j) { return transposed ? of_l(t, i, j) : of_u(t, i, j); };
    const Array<int>& before = transposed ? factor.column_from : factor.row_from;
    const Array<int>& after = lu && !transposed ? factor.column_from : factor.row_from;

    Array<V> old;
    Array<Range> blocks;
    for (int j = 0; j < s.n - s.schur; j = s.pivot_block_end[j]) blocks.push_back({j, s.pivot_block_end[j] - 1});
    for (const auto [begin, last] : blocks) {
        const Supernode& t = s.supernodes[s.supernode_of[begin]];
        old.assign(y + begin, y + last + 1);
        for (int j = begin; j <= last && !before.empty(); ++j) y[j] = old[before[j] - begin];
        for (int j = begin - t.first; j <= last - t.first; ++j) {
            const V own = y[t.first + j] /= first(t, j, j);
            for (int i = j + 1; i < t.rows; ++i) y[s.rows_of(t)[i]] -= first(t, i, j) * own;
        }
    }
    for (int j = 0; j < s.n - s.schur && has_diagonal(factor.rule); ++j) {
        const V own = y[j];
        const auto below = f.d_inverse.below[j];
        y[j] *= V(f.d_inverse.own[j]);
        if (V(below) == V(0)) continue;
        y[j] += V(K::mirror(below)) * y[j + 1];
        y[j + 1] = V(below) * own + V(f.d_inverse.own[j + 1]) * y[j + 1];
        ++j;
    }
    for (; !blocks.empty(); blocks.pop_back()) {
        const auto [begin, last] = blocks.back();
        const Supernode& t = s.supernodes[s.supernode_of[begin]];
        for (int j = last - t.first; j >= begin - t.first; --j) {
            for (int i = j + 1; i < t.rows; ++i) y[t.first + j] -= second(t, i, j) * y[s.rows_of(t)[i]];
            y[t.first + j] /= second(t, j, j);
        }
        old.assign(y + begin, y + last + 1);
        for (int j = begin; j <= last && !after.empty(); ++j) y[after[j]] = old[j - begin];
    }
}

}  // namespace

SolvePlan plan_solves(const Analysis&) { return {}; }

void solve(const Factorized& system, const SolveOptions& options, const void* b, void* x, int columns,
           SolveContext& context) {
    const Analysis& s = system.analysis;
    const Scaling& scaling = system.factor.scaling;
    auto index = [&](int position, bool as_row) { return as_row ? s.row_at(position) : s.perm[position]; };
    auto scale = [&](int i, bool as_row) { return scaling.empty() ? 1 : as_row ? scaling.row[i] : scaling.column[i]; };
    visit(system.factor.kind, [&]<class K>(K) {
        using V = typename K::input;
        context.work.reserve(s.n * sizeof(V));
        V* y = context.work.as<V>();
        const bool by_rows = !options.transposed;
        for (int64_t c = 0; c < columns; ++c) {
            for (int j = 0; j < s.n; ++j)
                y[j] = static_cast<const V*>(b)[c * s.n + index(j, by_rows)] * scale(index(j, by_rows), by_rows);
            substitute<K>(system, options.transposed, y);
            for (int j = 0; j < s.n; ++j)
                static_cast<V*>(x)[c * s.n + index(j, !by_rows)] = y[j] * scale(index(j, !by_rows), !by_rows);
        }
    });
}

size_t solve_bytes(const Analysis& analysis, const SolvePlan&, int) {
    return analysis.n * (is_real(analysis.type) ? sizeof(double) : sizeof(Complex));
}

}  // namespace veldris
