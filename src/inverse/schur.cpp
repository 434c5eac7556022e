#include "inverse/schur.hpp"

#include <cfloat>
#include <utility>

#include "common/lanes.hpp"
#include "common/vectors.hpp"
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

// S v for each row, and the same of the moduli.
template <class Input>
struct RowSum {
    Input value = 0;
    double moduli = 0;

    void add(Input term) {
        value += term;
        moduli += modulus(term);
    }
};

template <class K, class Input = typename K::input>
bool confirms(const Matrix& matrix, const Factorized& system, int threads, SolveContext& solves,
              RefinementContext& context) {
    constexpr bool is_single = std::is_same_v<typename K::factor, float>;
    constexpr double most_error = is_single ? 5e-3 : 3e-4;                    // of a row
    constexpr double noise = 4096 * (is_single ? FLT_EPSILON : DBL_EPSILON);  // of the matrix: here S may be 0
    constexpr int solves_with_a11 = 2;                                        // the second refines the first

    const Analysis& analysis = system.analysis;
    const int n = analysis.n, order = analysis.schur, border = n - order;
    const MatrixProduct product{matrix, false, threads, &context.index};
    Ledger::book_as(Allocation::refinement);
    context.vectors.reserve(2 * size_t(n) * sizeof(Input));
    Input *const x = context.vectors.as<Input>(), *const v = x + border, *const y = x + n;
    std::fill_n(x, border, Input(0));
    fill_at_random(v, order);
    product.apply(x, y);
    for (int k = 0; k < solves_with_a11; ++k) {  // in the end x = (-inv(A11) A12 v, v) and y = A x = (0, S v)
        solve(system, {.threads = threads}, y, y, 1, solves);
        for (int i = 0; i < border; ++i) x[i] -= y[i];
        product.apply(x, y);
    }

    Array<RowSum<Input>> rows(order);
    each_entry<typename K::factor>(analysis, system.factor, {0, order}, {0, order}, [&](int r, int c, auto value) {
        rows[r].add(Input(value) * v[c]);
        if (stores_triangle(analysis.type) && r != c) rows[c].add(Input(K::mirror(value)) * v[r]);
    });
    const double harmless = noise * largest_entry(matrix);
    for (int r = 0; r < order; ++r)
        if (!(modulus(rows[r].value - y[border + r]) <= most_error * rows[r].moduli + harmless)) return false;
    return true;
}

}  // namespace

bool confirms_schur(const Matrix& matrix, const Factorized& system, int threads, SolveContext& solves,
                    RefinementContext& context) {
    return visit(system.factor.kind, [&]<class K>(K) { return confirms<K>(matrix, system, threads, solves, context); });
}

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
