#include "analysis/pivot_pairs.hpp"

#include "common/csr_algorithms.hpp"

namespace veldris {

Array<int> partners_in(const permcycle& pairs) {
    Array<int> partner(pairs.n, -1);
    for (Index c = 0; c < pairs.ncycles; ++c)
        if (const std::span<const Index> pair = cycle(pairs, c); pair.size() == 2) {
            partner[pair[0]] = pair[1];
            partner[pair[1]] = pair[0];
        }
    return partner;
}

Groups pivots_marked(const perm& order, const bitvec& singles) {
    Groups pivots(order.n);
    for (Index k = 0; k < order.n; ++k) {
        pivots.add(order.p[k]);
        if (!bit(singles, k) && k + 1 < order.n) pivots.add(order.p[++k]);
        pivots.end_group();
    }
    return pivots;
}

PairCounts join_weak_pairs(perm& p, const permcycle& pairs, std::span<const double> sizes, double usable) {
    const Array<int> partner = partners_in(pairs);
    const Owned<perm> before = inverse_perm(p);
    Array<char> passed(p.n), waits(p.n);
    PairCounts counts;
    for (int v : items(*before)) {
        const int other = partner[v], next = int(counts.placed());
        passed[v] = true;
        if (other >= 0 && waits[other]) {
            const bool leads = sizes[v] >= sizes[other];
            p.p[leads ? v : other] = next;
            p.p[leads ? other : v] = next + 1;
            ++counts.joined;
        } else if (other < 0 || passed[other] || sizes[v] >= usable) {
            p.p[v] = next;
            ++(other < 0 ? counts.singles : counts.apart);
        } else {
            waits[v] = true;
        }
    }
    return counts;
}

NewCsr padded_pattern(const Pattern& upper, const Groups& pivots, int32_t* map) {
    const Graph blocks = contracted(graph_of(upper), pivots);
    NewCsr padded = collect_sorted<NoValue>(upper.n, upper.n, true, [&](auto put) {
        for (int i = 0; i < upper.n; ++i) {
            auto put_block = [&](int pivot) {
                for (int j : pivots[pivot])
                    if (j >= i) put(i, j, no_value);
            };
            put_block(pivots.of(i));
            std::ranges::for_each(blocks.neighbours(pivots.of(i)), put_block);
        }
    });
    for (int i = 0; i < upper.n; ++i) {
        const Index *begin = padded->ja + padded->ia[i], *end = padded->ja + padded->ia[i + 1];
        for (int k = upper.begin(i); k < upper.end(i); ++k)
            map[k] = int32_t(std::lower_bound(begin, end, Index(upper.column(k))) - padded->ja);
    }
    return padded;
}

}  // namespace veldris
