// Bunch's equilibration of a symmetric matrix: one pass over the upper triangle finds factors d that leave no
// |d[i] a(i, j) d[j]| above 1, and a 1 in each row. Entries that are not finite take no part.
#pragma once

#include <cmath>

#include "common/csr.hpp"

namespace veldris {

// Along a chain without diagonal the factors may grow without bound. A smaller one never lifts an entry above 1.
inline constexpr double largest_bunch_factor = 1e154;

// Rows are sorted and hold their diagonal entry; what stands left of it is not read. note(i, j) says that the entry
// (i, j) of the whole matrix is so far the largest of row i: the last one named decides d[i].
template <class V, class Note>
void equilibrate_in_one_pass(Csr<V> a, double* d, Note note) {
    const auto size_at = [&](Index k) {
        const double size = modulus(a.values[k]);
        return is_finite(size) ? size : 0;
    };
    // Until its row is reached, d[j] is the largest scaled entry above the diagonal in column j.
    const auto offer = [&](Index i, Index j, double size) {
        if (!(size > d[i])) return;
        d[i] = size;
        note(i, j);
    };
    std::fill_n(d, a.rows, 0);
    for (Index i = 0; i < a.rows; ++i) {
        const Index diagonal = a.find(i, i);
        if (const double root = std::sqrt(size_at(diagonal)); root >= d[i]) {
            d[i] = root;
            note(i, i);
        }
        d[i] = d[i] > 0 ? std::min(1 / d[i], largest_bunch_factor) : 0;
        const double factor = d[i] > 0 ? d[i] : 1;  // a row without one yet offers its entries as they stand
        for (Index k = diagonal + 1; k < a.starts[i + 1]; ++k) offer(a.columns[k], i, size_at(k) * factor);
    }
    // Rows that had nothing up to their diagonal depend on later ones only.
    for (Index i = a.rows; i-- > 0;) {
        if (d[i] != 0) continue;
        for (Index k : a.row(i))
            if (const Index j = a.columns[k]; j > i) offer(i, j, size_at(k) * d[j]);
        d[i] = d[i] > 0 ? std::min(1 / d[i], largest_bunch_factor) : 1;
    }
}

}  // namespace veldris
