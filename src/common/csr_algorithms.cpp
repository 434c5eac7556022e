#include "common/csr_algorithms.hpp"

namespace veldris {

NewCsr symmetrize(Csr<NoValue> a) {
    NewCsr result = collect_sorted<NoValue>(a.rows, a.cols, false, [&](auto put) {
        a.for_each([&](Index i, Index j, Index) {
            put(i, j, no_value);
            if (j != i) put(j, i, no_value);
        });
    });
    set_room(*result, merge_repeats(pattern(*result), [](auto...) {}), false);
    return result;
}

Finding rows_without_entries(Csr<NoValue> a) {
    Finding found;
    for (Index i = 0; i < a.rows; ++i)
        if (a.starts[i + 1] <= a.starts[i]) found.note(i);
    return found;
}

ColumnFindings inspect_columns(Csr<NoValue> a, Index stored) {
    ColumnFindings found;
    for (Index i = 0; i < a.rows; ++i) {
        const Index end = std::min(a.starts[i + 1], stored);
        bool has_diagonal = false;
        for (Index k = a.starts[i]; k < end; ++k) {
            const Index j = a.columns[k];
            if (k + 1 < end && a.columns[k + 1] <= j) found.disorder.note(i, k);
            if (j >= a.cols) found.out_of_range.note(i, k);
            if (j < i) found.below_diagonal.note(i, k);
            has_diagonal |= j == i;
        }
        if (!has_diagonal) found.missing_diagonal.note(i);
    }
    return found;
}

}  // namespace veldris
