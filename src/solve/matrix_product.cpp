#include "solve/matrix_product.hpp"

#include <numeric>

#include "common/scalar.hpp"
#include "common/threads.hpp"

namespace veldris {
namespace {

constexpr int64_t parallel_entries = 100'000;  // below, opening a region costs more than it gains
constexpr int piece_rows = 2048;

ColumnIndex index_columns(const Pattern& pattern, bool with_diagonal) {
    auto each_entry = [&](auto use) {
        for (int i = 0; i < pattern.n; ++i)
            for (int k = pattern.begin(i); k < pattern.end(i); ++k)
                if (with_diagonal || pattern.column(k) != i) use(i, pattern.column(k), k);
    };
    ColumnIndex index{Array<int>(pattern.n + size_t(2)), {}};
    each_entry([&](int, int j, int) { ++index.start[j + 2]; });
    std::partial_sum(index.start.begin(), index.start.end(), index.start.begin());
    index.entries.resize(index.start.back());
    each_entry([&](int i, int j, int k) { index.entries[index.start[j + 1]++] = {i, k}; });
    return index;
}

// One vector: y = A x, or y = b - A x if there is a b.
template <class V>
struct Traversal {
    const Pattern pattern;
    const V* a;
    bool own_rows, mirrored_rows, conjugated;  // which terms there are
    bool real_diagonal;
    const V *b, *x;
    V* y;

    V mirror(int entry) const { return conjugated ? conjugate(a[entry]) : a[entry]; }
    V finished(int i, V sum) const { return b ? b[i] - sum : sum; }

    V row_sum(int i) const {
        V sum = 0;
        int k = pattern.begin(i);
        if (real_diagonal && k < pattern.end(i) && pattern.column(k) == i) sum = std::real(a[k++]) * x[i];
        for (; k < pattern.end(i); ++k) sum = plus_product(sum, a[k], x[pattern.column(k)]);
        return sum;
    }

    void gather(int begin, int end, const ColumnIndex* index) const {
        for (int i = begin; i < end; ++i) {
            V sum = 0;
            if (mirrored_rows)
                for (int k = index->start[i]; k < index->start[i + 1]; ++k)
                    sum = plus_product(sum, mirror(index->entries[k].entry), x[index->entries[k].row]);
            y[i] = finished(i, own_rows ? sum + row_sum(i) : sum);
        }
    }

    void scatter() const {
        std::fill_n(y, pattern.n, V(0));
        for (int i = 0; i < pattern.n; ++i) {
            for (int k = pattern.begin(i); k < pattern.end(i); ++k)
                if (const int j = pattern.column(k); !own_rows || j != i) y[j] = plus_product(y[j], mirror(k), x[i]);
            if (own_rows) y[i] += row_sum(i);
        }
        for (int i = 0; i < pattern.n && b; ++i) y[i] = b[i] - y[i];
    }
};

}  // namespace

template <class V>
void MatrixProduct::residual(const V* b, const V* x, V* r, int columns) const {
    const Pattern& pattern = matrix.pattern;
    const bool triangle = stores_triangle(matrix.type), mirrored = triangle || transposed;
    const int team = int64_t(pattern.entries()) * columns < parallel_entries ? 1 : threads;
    auto traversal = [&](int64_t column) {
        const int64_t first = column * pattern.n;
        return Traversal<V>{pattern,
                            matrix.values_as<V>(),
                            triangle || !transposed,
                            mirrored,
                            is_hermitian(matrix.type),
                            is_hermitian(matrix.type) && !diagonal_as_stored,
                            b ? b + first : nullptr,
                            x + first,
                            r + first};
    };
    if (mirrored && (team == 1 || columns >= team || !index))
        return for_each_piece(team, columns, 1, [&](int64_t column, int64_t) { traversal(column).scatter(); });

    if (mirrored && index->start.empty()) *index = index_columns(pattern, !triangle);
    const int64_t pieces = (int64_t(pattern.n) + piece_rows - 1) / piece_rows;
    for_each_piece(team, pieces * columns, 1, [&](int64_t task, int64_t) {
        const int begin = int(task % pieces * piece_rows);
        traversal(task / pieces).gather(begin, begin + std::min(piece_rows, pattern.n - begin), index);
    });
}

template <class V>
void MatrixProduct::apply(const V* x, V* y, int columns) const {
    residual<V>(nullptr, x, y, columns);
}

double largest_entry(const Matrix& matrix) {
    double largest = 0;
    for (int k = 0; k < matrix.pattern.entries(); ++k) largest = std::max(largest, modulus_at(matrix, k));
    return largest;
}

template void MatrixProduct::apply(const double*, double*, int) const;
template void MatrixProduct::apply(const Complex*, Complex*, int) const;
template void MatrixProduct::residual(const double*, const double*, double*, int) const;
template void MatrixProduct::residual(const Complex*, const Complex*, Complex*, int) const;

}  // namespace veldris
