/*
 * Solves with a finished L D L' factor, takes it apart and reads its inertia. Row k of the stored
 * L holds column k of the triangle; a 2x2 pivot keeps both its columns in the first of its two
 * rows, as alternating slots, and leaves the second empty. A full solve runs the downward sweep,
 * then the upward one, which also divides by D. split_factor cuts off the trailing part in two
 * steps that share the dimensions of L, so their order counts.
 */
#include "ZEPH/corelib/precons/incomplete/ldlt_factor.hpp"

#include "ZEPH/corelib/matrices/pair_pivot.hpp"

template <>
void veldris::destroy(ildlt_info* factor) noexcept {
    zeph::clear_factor(*factor);
    std::free(factor);
}

namespace veldris::zeph {
namespace {

constexpr Source here{"src/ZEPH/corelib/ldlt_factor"};

template <class V>
struct TypedFactor {
    Csr<V> l;
    const V *d, *e;
    bitvec pairs;

    bool is_paired(Index k) const { return bit(pairs, k); }
    PairPivot<V> pair_at(Index k) const { return {d[k], e[k], d[k + 1]}; }

    // single(k) or pair(k) for each pivot that starts before `end`.
    template <class Single, class Pair>
    void for_each_pivot(Index end, Single single, Pair pair) const {
        // A pair is called with its first column; the k++ skips the second, whose bit is also set
        // and would otherwise start a pair of its own.
        for (Index k = 0; k < end; ++k)
            if (is_paired(k))
                pair(k++);
            else
                single(k);
    }

    // f(k, i, L(i, k)) for the entries below the pivots.
    template <class F>
    void for_each_entry(F f) const {
        const auto single = [&](Index k) {
            for (Index at : l.row(k)) f(k, l.columns[at], l.values[at]);
        };
        for_each_pivot(l.rows, single, [&](Index k) {
            for (Index at = l.starts[k]; at < l.starts[k + 1]; at += 2) {
                f(k, l.columns[at], l.values[at]);
                f(k + 1, l.columns[at], l.values[at + 1]);
            }
        });
    }
};

template <class F>
decltype(auto) visit_factor(const ildlt_info& factor, F f) {
    return visit(*factor.L, [&]<class V>(Csr<V> l) {
        return f(TypedFactor<V>{l, entries<V>(*factor.D).data(), entries<V>(*factor.E).data(), *factor.piv2x2});
    });
}

template <class V>
V* operand(const TypedFactor<V>& factor, vec& x) {
    here.require(bool(x.is_complex) == is_complex<V>, "x->is_complex == info->L->is_complex");
    here.require(x.n >= factor.l.cols, "x->n >= info->L->n");
    return entries<V>(x).data();
}

template <class V>
void subtract_columns(const TypedFactor<V> factor, V* x) {
    // x[k] is final once the columns before k are done, so its effect on later rows can be
    // subtracted at once. A pair has no L entry between its own two rows, so both are read
    // together: with x = (1, 2) and entries (3, 4), a row loses 11.
    const Csr<V> l = factor.l;
    const auto single = [&](size_t k) {
        const V own = x[k];
        for (size_t at = l.starts[k], end = l.starts[k + 1]; at < end; ++at) x[l.columns[at]] -= l.values[at] * own;
    };
    const auto pair = [&](size_t k) {
        const V first = x[k], second = x[k + 1];
        for (size_t at = l.starts[k], end = l.starts[k + 1]; at < end; at += 2)
            x[l.columns[at]] -= l.values[at] * first + l.values[at + 1] * second;
    };
    factor.for_each_pivot(l.rows, single, pair);
}

// Each column is read from its end: the nearest rows, whose x has only just been found, are then needed last.
template <bool divides, class V>
void subtract_rows(const TypedFactor<V> factor, V* x) {
    const Csr<V> l = factor.l;
    for (size_t k = l.rows; k-- > 0;) {
        if (!factor.is_paired(k)) {
            // D is divided out before the later results are subtracted, because inv(D) acts on the
            // right-hand side alone.
            V sum = divides ? x[k] / factor.d[k] : x[k];
            for (size_t at = l.starts[k + 1], begin = l.starts[k]; at-- > begin;)
                sum -= l.values[at] * x[l.columns[at]];
            x[k] = sum;
            continue;
        }
        // Coming from the end, the loop meets a pair at its second column, so it steps back to the
        // first, where the entries lie.
        --k;
        std::array sums{x[k], x[k + 1]};
        if (divides) sums = InverseOfPair(factor.pair_at(k)).times(sums);
        for (size_t at = l.starts[k + 1], begin = l.starts[k]; at > begin; at -= 2) {
            // The label and the first value are at at - 2; at - 1 holds the mark and the second
            // value.
            const V solved = x[l.columns[at - 2]];
            sums[0] -= l.values[at - 2] * solved;
            sums[1] -= l.values[at - 1] * solved;
        }
        x[k] = sums[0];
        x[k + 1] = sums[1];
    }
}

void permute_into(vec& to, const vec& from, const perm* p) { p ? scatter(to, from, *p) : copy(to, from); }

// x = P' sweeps(P_in b)
template <class Sweeps>
void sweep_and_permute_back(const ildlt_info& factor, vec& x, const vec& b, const perm* p_in, const perm* p,
                            Sweeps sweeps) {
    // A permuted solve works in work_x of the factor, although the factor is const, so two such
    // solves with one factor must not overlap. Without p, x itself holds the intermediate results.
    vec& work = p ? *factor.work_x : x;
    permute_into(work, b, p_in);
    sweeps(work);
    if (p) gather(x, work, *p);
}

Owned<smat> cut_off_coupling(const ildlt_info& factor) {
    smat& l = *factor.L;
    // L must already have lost its Schur columns, so that l.m is the number of leading columns
    // while l.n still counts all rows. The coupling is collected before its entries are removed
    // from L.
    const Index leading = l.m;
    Owned<smat> coupling = as_smat(visit_factor(factor, [&]<class V>(TypedFactor<V> typed) {
        return collect<V>(leading, l.n - leading, false, [&](auto put) {
            typed.for_each_entry([&](Index k, Index i, V value) {
                if (i >= leading) put(k, i - leading, value);
            });
        });
    }));
    bool stays = false;  // the second entry of a pair goes with the first
    const auto keep = [&](Index, Index i, auto) {
        // A mark repeats the decision for the row before it, so this depends on the entries being
        // visited in order.
        if (i != pair_mark) stays = i < leading;
        return stays;
    };
    resize(l, visit(l, [&](auto columns) { return rebuild_rows(columns, keep); }));
    l.n = leading;
    l.op = as_operator(l);
    return coupling;
}

}  // namespace

void clear_factor(ildlt_info& factor) noexcept {
    for (vec** v : {&factor.D, &factor.E, &factor.work_x, &factor.work_y}) discard(std::exchange(*v, nullptr));
    discard(std::exchange(factor.L, nullptr));
    discard(std::exchange(factor.piv2x2, nullptr));
    // A borrowed permutation is left in the record. The pointers exchanged for null keep a second
    // call from freeing anything twice.
    if (std::exchange(factor.owns_perm, 0)) discard(std::exchange(factor.perm, nullptr));
    factor.schur_size = 0;
}

void sweep_down(const ildlt_info& factor, vec& x) {
    visit_factor(factor, [&](auto typed) { subtract_columns(typed, operand(typed, x)); });
}

void sweep_up(const ildlt_info& factor, vec& x) {
    visit_factor(factor, [&](auto typed) { subtract_rows<false>(typed, operand(typed, x)); });
}

void divide_and_sweep_up(const ildlt_info& factor, vec& x) {
    visit_factor(factor, [&](auto typed) { subtract_rows<true>(typed, operand(typed, x)); });
}

void solve_ldlt(const ildlt_info& factor, vec& x, const vec& b, const perm* p) {
    sweep_and_permute_back(factor, x, b, p, p, [&](vec& work) {
        sweep_down(factor, work);
        divide_and_sweep_up(factor, work);
    });
}

void solve_l(const ildlt_info& factor, vec& y, const vec& b, const perm* p) {
    // y stays in the order of the factor, which is what solve_lt takes; that one permutes back at
    // its end.
    permute_into(y, b, p);
    sweep_down(factor, y);
}

void solve_lt(const ildlt_info& factor, vec& x, const vec& y, const perm* p) {
    sweep_and_permute_back(factor, x, y, nullptr, p, [&](vec& work) { sweep_up(factor, work); });
}

Owned<smat> plain_l(const ildlt_info& factor, double diagonal_of_singles) {
    return as_smat(visit_factor(factor, [&]<class V>(TypedFactor<V> typed) {
        return collect<V>(typed.l.rows, typed.l.cols, false, [&](auto put) {
            // The stored L has no diagonal, so it is added here; columns of pairs get 1 whatever
            // the argument says.
            for (Index k = 0; k < typed.l.rows; ++k) put(k, k, V(typed.is_paired(k) ? 1 : diagonal_of_singles));
            typed.for_each_entry(put);
        });
    }));
}

Owned<smat> plain_d(const ildlt_info& factor) {
    return as_smat(visit_factor(factor, [&]<class V>(TypedFactor<V> typed) {
        const Index n = typed.l.rows;
        return collect<V>(n, n, true, [&](auto put) {
            for (Index k = 0; k < n; ++k) put(k, k, typed.d[k]);
            const auto beside = [&](Index k) { put(k, k + 1, typed.e[k]); };
            typed.for_each_pivot(
                n, [](Index) {}, beside);
        });
    }));
}

Inertia inertia_of(const ildlt_info& factor) {
    if (factor.L->is_complex) return {};
    const TypedFactor<double> typed{view<double>(*factor.L), factor.D->v, factor.E->v, *factor.piv2x2};
    Inertia inertia;
    // A zero eigenvalue counts as positive, and its logarithm takes log_determinant to minus
    // infinity.
    const auto count = [&](double eigenvalue) { ++(eigenvalue >= 0 ? inertia.positive : inertia.negative); };
    const auto single = [&](Index k) {
        count(typed.d[k]);
        inertia.log_determinant += std::log(std::abs(typed.d[k]));
    };
    typed.for_each_pivot(typed.l.rows - factor.schur_size, single, [&](Index k) {
        // A pair with d = (1, 1) and e = 2 has the eigenvalues 3 and -1: one of each sign, and log
        // 3 for the determinant.
        for (double eigenvalue : eigenvalues(typed.pair_at(k))) {
            count(eigenvalue);
            inertia.log_determinant += std::log(std::abs(eigenvalue));
        }
    });
    return inertia;
}

Owned<smat> cut_off_schur_complement(const ildlt_info& factor, Index first) {
    smat& l = *factor.L;
    here.require(first <= l.m, "nF <= info->L->m");
    // The trailing columns are read as single ones below, where a pair mark would pass for a row.
    for (Index k = first; k < l.m; ++k) here.require(!bit(*factor.piv2x2, k), "row < INT_MAX");
    Owned<smat> schur = as_smat(visit_factor(factor, [&]<class V>(TypedFactor<V> typed) {
        return collect<V>(l.m - first, l.m - first, true, [&](auto put) {
            for (Index k = first; k < l.m; ++k) {
                put(k - first, k - first, typed.d[k]);
                for (Index at : typed.l.row(k)) put(k - first, l.ja[at] - first, typed.l.values[at]);
            }
        });
    }));
    if (logs(1) && schur->m > 0) is_consistent(*schur);

    // The complement has been copied out, so the arrays can shrink. l.n stays, as the leading
    // columns may still have entries in the rows cut off, which cut_off_coupling collects.
    l.m = first;
    l.op = as_operator(l);
    resize(l, l.ia[first]);
    resize(*factor.D, first);
    resize(*factor.E, first);
    factor.piv2x2->size = first;
    return schur;
}

void split_factor(const ildlt_info& factor, Index first, smat** coupling, smat** schur) {
    // The complement goes first because this sets l.m, from which cut_off_coupling takes the
    // number of leading columns. It stays owned until the coupling exists, so an exception in
    // between frees it.
    Owned<smat> complement = cut_off_schur_complement(factor, first);
    *coupling = cut_off_coupling(factor).release();
    *schur = complement.release();
}

}  // namespace veldris::zeph
