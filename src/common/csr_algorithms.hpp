// What both kinds of matrix record need: copies, sorting, changes of storage and order, and the structure checks.
#pragma once

#include <cmath>

#include "common/csr.hpp"

namespace veldris {

// Lists shorter than this are sorted by insertion, which needs no memory.
inline constexpr Index short_list = 40;

// Sorts pairs (index, value) that lie in two arrays, by increasing key(index, value). Equal keys keep their order.
template <class I, class V, class Key>
void sort_pairs(I* indices, V* values, Index count, Key key) {
    if (count < short_list) {
        for (Index next = 1; next < count; ++next) {
            const I index = indices[next];
            const V value = values[next];
            const auto own = key(index, value);
            Index k = next;
            for (; k > 0 && own < key(indices[k - 1], values[k - 1]); --k) {
                indices[k] = indices[k - 1];
                values[k] = values[k - 1];
            }
            indices[k] = index;
            values[k] = value;
        }
        return;
    }
    Scratch<std::pair<I, V>> pairs(count);
    for (Index k = 0; k < count; ++k) pairs[k] = {indices[k], values[k]};
    std::ranges::stable_sort(pairs, {}, [&](const auto& pair) { return key(pair.first, pair.second); });
    for (Index k = 0; k < count; ++k) {
        indices[k] = pairs[k].first;
        values[k] = pairs[k].second;
    }
}

template <class V>
void sort_row(Csr<V> a, Index i) {
    Index *first = a.columns + a.starts[i], *last = first + a.length(i);
    if (std::is_sorted(first, last)) return;
    if constexpr (has_values<V>)
        sort_pairs(first, a.values + a.starts[i], a.length(i), [](Index j, V) { return j; });
    else
        std::sort(first, last);
}

template <class V>
void sort_rows(Csr<V> a) {
    for (Index i = 0; i < a.rows; ++i) sort_row(a, i);
}

// As collect, with the rows sorted.
template <class V, class EachEntry>
NewCsr collect_sorted(Index rows, Index cols, bool symmetric, EachEntry each_entry) {
    NewCsr result = collect<V>(rows, cols, symmetric, each_entry);
    sort_rows(view<V>(*result));
    return result;
}

// Drops each entry of the sorted rows that repeats a column, after absorb(i, j, kept value, its value). Returns the
// number of entries left.
template <class V, class Absorb>
Index merge_repeats(Csr<V> a, Absorb absorb) {
    Index kept = 0, last_row = a.absent;
    return rebuild_rows(a, [&](Index i, Index j, V value) {
        const bool repeats = i == last_row && j == a.columns[kept - 1];
        if (repeats)
            absorb(i, j, a.value(kept - 1), value);
        else {
            last_row = i;
            ++kept;
        }
        return !repeats;
    });
}

// f(i, j, position in a, position in b) for each place that either matrix stores, row by row and by increasing column;
// the other's position may be `absent`. Rows are sorted.
template <class V, class W, class F>
void for_each_in_union(Csr<V> a, Csr<W> b, F f) {
    constexpr Index absent = Csr<V>::absent;
    for (Index i = 0; i < a.rows; ++i)
        for (Index k = a.starts[i], l = b.starts[i]; k < a.starts[i + 1] || l < b.starts[i + 1];) {
            const Index in_a = k < a.starts[i + 1] ? a.columns[k] : absent;
            const Index in_b = l < b.starts[i + 1] ? b.columns[l] : absent;
            f(i, std::min(in_a, in_b), in_a <= in_b ? k : absent, in_b <= in_a ? l : absent);
            k += in_a <= in_b;
            l += in_b <= in_a;
        }
}

// combine(entry of a, entry of b) on the union of the stored patterns, with 0 for what one of them lacks.
template <class V, class Combine>
NewCsr merge(Csr<V> a, Csr<V> b, Combine combine) {
    CsrBuilder<std::invoke_result_t<Combine, V, V>> result(a.rows, a.cols, a.symmetric,
                                                           uint64_t(a.entries()) + b.entries());
    for_each_in_union(a, b, [&](Index i, Index j, Index k, Index l) {
        result.end_rows_before(i);
        result.add(j, combine(a.value_or_zero(k), b.value_or_zero(l)));
    });
    return result.finish();
}

// All nnz entries, whether the rows use them yet or not. Without values the copy is real.
template <class Record>
NewCsr copy_arrays(const Record& a, bool with_values) {
    NewCsr copy = empty_csr(a.m, a.n, a.sym, with_values && a.is_complex);
    set_room(*copy, a.nnz, with_values && a.a);
    std::copy_n(a.ia, size_t(a.m) + 1, copy->ia);
    std::copy_n(a.ja, a.nnz, copy->ja);
    if (copy->a) std::copy_n(a.a, doubles_for(a, a.nnz), copy->a);
    return copy;
}

// Moves all indices by +1 or -1, between counting from 0 and from 1.
template <class Record>
void shift_indices(Record& a, int shift) {
    const Index entries = a.ia[a.m] - a.ia[0];
    for (Index k = 0; k < entries; ++k) a.ja[k] += shift;
    for (size_t i = 0; i <= a.m; ++i) a.ia[i] += shift;
}

// The stored entries transposed, in general storage and with sorted rows. The map receives their old positions.
template <class V>
NewCsr transpose(Csr<V> a, Index* map = nullptr) {
    const auto entries = [&](auto put) { a.for_each([&](Index i, Index j, Index k) { put(j, i, a.value(k), k); }); };
    return collect<V>(a.cols, a.rows, false, entries, map);
}

// The part above the diagonal, transposed.
template <class V>
NewCsr transpose_strict_upper(Csr<V> a, Index* map = nullptr) {
    const auto entries = [&](auto put) {
        a.for_each([&](Index i, Index j, Index k) {
            if (j > i) put(j, i, a.value(k), k);
        });
    };
    return collect<V>(a.cols, a.rows, false, entries, map);
}

// Both triangles in general storage; sorted rows stay sorted. The map receives the old positions.
template <class V>
NewCsr expand(Csr<V> a, Index* map = nullptr) {
    const auto entries = [&](auto put) {
        a.for_each_full([&](Index i, Index j, Index k) { put(i, j, a.value(k), k); });
    };
    return collect<V>(a.rows, a.cols, false, entries, map);
}

// P A P': entry (i, j) moves to (to[i], to[j]), in symmetric storage to the upper one of its two places.
template <class V>
NewCsr permute_symmetrically(Csr<V> a, const int32_t* to) {
    return collect_sorted<V>(a.rows, a.cols, a.symmetric, [&](auto put) {
        a.for_each([&](Index i, Index j, Index k) {
            if (a.symmetric && to[j] < to[i]) std::swap(i, j);
            put(to[i], to[j], a.value(k));
        });
    });
}

// Rows [top, bottom) of columns [left, right), as they are stored.
template <class V>
NewCsr copy_block(Csr<V> a, Index top, Index bottom, Index left, Index right, bool symmetric = false) {
    return collect<V>(bottom - top, right - left, symmetric, [&](auto put) {
        for (Index i = top; i < bottom; ++i)
            for (Index k : a.row(i))
                if (a.columns[k] >= left && a.columns[k] < right) put(i - top, a.columns[k] - left, a.value(k));
    });
}

// With sorted rows and a stored zero wherever the diagonal had no entry.
template <class V>
NewCsr complete_diagonal(Csr<V> a) {
    return collect_sorted<V>(a.rows, a.cols, a.symmetric, [&](auto put) {
        a.for_each([&](Index i, Index j, Index k) { put(i, j, a.value(k)); });
        for (Index i = 0; i < std::min(a.rows, a.cols); ++i)
            if (a.find(i, i) == a.absent) put(i, i, V());
    });
}

// The real matrix of f(modulus) for the entries that are not zero, in the storage of `a` or with both triangles.
template <class V, class F>
NewCsr map_moduli(Csr<V> a, bool full, F f) {
    const bool symmetric = a.symmetric && !full;
    a.symmetric = a.symmetric && full;
    NewCsr result = collect<double>(a.rows, a.cols, symmetric, [&](auto put) {
        a.for_each_full([&](Index i, Index j, Index k) {
            if (a.values[k] != V()) put(i, j, modulus(a.values[k]));
        });
    });
    std::transform(result->a, result->a + result->nnz, result->a, f);
    return result;
}

template <class Record>
NewCsr log_moduli(const Record& a, bool full) {
    return visit(a, [&](auto entries) { return map_moduli(entries, full, [](double x) { return std::log(x); }); });
}

// f(view) for a record: the result keeps its flag is_complex, also without values.
template <class Record, class F>
NewCsr rearranged(const Record& a, bool with_values, F f) {
    NewCsr result = visit_stored(a, with_values, f);
    result->is_complex = a.is_complex;
    return result;
}
template <class Record>
NewCsr expanded_arrays(const Record& a, bool with_values, Index* map) {
    return rearranged(a, with_values, [&](auto entries) { return expand(entries, map); });
}
template <class Record>
NewCsr permuted_arrays(const Record& a, bool with_values, const int32_t* to) {
    return rearranged(a, with_values, [&](auto entries) { return permute_symmetrically(entries, to); });
}

// a(i, j) *= factor(i, j)
template <class Record, class Factor>
void scale_entries(Record& record, Factor factor) {
    visit(record, [&](auto a) { a.for_each([&](Index i, Index j, Index k) { a.values[k] *= factor(i, j); }); });
}

// The pattern of A + A' of a square matrix, sorted and in general storage.
NewCsr symmetrize(Csr<NoValue> a);

// A new record with A, col_start, row_ind and csr_pos. A tall matrix gets a start for each row, as if it were square.
template <class ColumnIndex, class Record>
Owned<ColumnIndex> index_columns(const Record& a) {
    Owned<ColumnIndex> index = new_record<ColumnIndex>();
    using Stored = decltype(index->col_start);
    Csr<NoValue> entries = pattern(a);
    entries.cols = std::max(a.m, a.n);
    Index* positions = new_array<Index>(size_t(entries.entries()) + 1);
    index->csr_pos = reinterpret_cast<Stored>(positions);
    const NewCsr columns = transpose(entries, positions);
    index->col_start = reinterpret_cast<Stored>(std::exchange(columns->ia, nullptr));
    index->row_ind = reinterpret_cast<Stored>(std::exchange(columns->ja, nullptr));
    index->A = &a;
    return index;
}

template <class ColumnIndex>
void free_column_index(ColumnIndex* index) noexcept {
    std::free(index->col_start);
    std::free(index->row_ind);
    std::free(index->csr_pos);
    std::free(index);
}

// How often a fault occurs, and where first.
struct Finding {
    Index count = 0, row = 0, position = 0;

    void note(Index i, Index k = 0) {
        if (count++ == 0) {
            row = i;
            position = k;
        }
    }
    explicit operator bool() const { return count != 0; }
};

// The rows that are empty or end before they start.
Finding rows_without_entries(Csr<NoValue> a);

struct ColumnFindings {
    Finding disorder;  // the position of an entry whose successor's column is not larger
    Finding out_of_range, below_diagonal, missing_diagonal;

    bool columns_are_sound() const { return !disorder && !out_of_range; }
};

// Reads the first `stored` columns only, whatever the row starts say.
ColumnFindings inspect_columns(Csr<NoValue> a, Index stored);

}  // namespace veldris
