// Sparse matrices for the tests of the orderings, and what a matching is judged by.
#pragma once

#include "support/graphs.hpp"
#include "support/records.hpp"

namespace zeph_test {

inline Own<smat> renumbered(const smat* a) { return smat_copy_permute(a, perm_of(Random(1).shuffle(a->m))); }

// The pattern with both triangles and no diagonal.
inline Own<smat> as_pattern(const graphs::Lists& graph) {
    return from_arrays(graph.n, {graph.xadj.begin(), graph.xadj.end()}, {graph.adjncy.begin(), graph.adjncy.end()});
}

// 1, 10, 1, 10, ... beside a zero diagonal. To make the ones the largest entries takes factors of 10^500.
inline Own<smat> steep_chain() {
    std::vector<harness::Entry> entries;
    for (int i = 0; i + 1 < 2000; ++i) entries.push_back({i, i + 1, i % 2 ? 10 : 1});
    return as_smat(harness::from_entries(-2, 2000, entries));
}

// The largest |d[i] a(i, j) d[j]|; infinite unless all factors are finite and positive.
inline double largest_scaled(const smat* a, const vec* d) {
    if (!std::all_of(d->v, d->v + d->n, [](double x) { return std::isfinite(x) && x > 0; })) return INFINITY;
    const Own scaled = smat_copy(a);
    smat_scale(scaled, d, d);
    return smat_maxval(scaled);
}

inline double size_at(const smat* a, uint32_t i, uint32_t j) {
    double re, im;
    smat_get_ij_elem(a, i, j, &re, &im);
    return std::hypot(re, im);
}

inline bool is_involution(const Integers& p) { return graphs::is_permutation(p) && graphs::inverse(p) == p; }

}  // namespace zeph_test
