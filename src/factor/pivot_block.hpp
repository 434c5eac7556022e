// The factorization of one dense square of any order, in place, under each pivot rule. Nothing is allocated.
//
// Interchanges reach the earlier columns of L too, so the factors are plain triangles. What happens is told step by
// step to a listener, which also decides about small pivots. Indices count from 0 in the square:
//
//     void exchange_rows(int k, int p)        before step k; in a symmetric square the columns go with them. A pivot of
//                                             order 2 at k and k + 1 exchanges only k + 1. Not called for p = k.
//     void exchange_columns(int k, int q)     complete pivoting
//     double replacement(int k, double size)  the magnitude that is to replace pivot k, or 0 if it stands
//     V sign_for(int k, V pivot)              the replacement's sign, of modulus 1; without this member, the pivot's
//     bool accept(int k, V pivot, V inverse)  false ends the factorization; Cholesky tells the square of L(k, k)
//     bool accept(int k, const PivotPair<V>&)
//
// NaN is never chosen while there is a choice, and never replaced: it ends up in a pivot, where the listener sees it.
#pragma once

#include "common/lanes.hpp"
#include "factor/factor.hpp"

namespace veldris::numeric {

// A pivot of order 2, and its inverse.
template <class V>
struct PivotPair {
    struct Entries {
        V first, below, second;
    };
    Entries d, inverse;
    RealOf<V> scale;  // |below|
    V determinant;    // divided by the square of the scale, which could overflow
};

// The limits for a pivot in a row whose entries have the size `scale`.
struct PivotFloor {
    double threshold, replacement;

    // Without a usable eps only exact zeros are replaced.
    static PivotFloor of(double eps, double scale, PivotRule rule, bool single_precision) {
        if (eps > (single_precision ? 5e-8 * scale : 0)) return {eps, eps};
        return {0, (rule == PivotRule::complete && !single_precision ? 1e-13 : 1e-8) * scale};
    }
    double replacement_for(double size) const { return size <= threshold ? replacement : 0; }
};

namespace detail {

template <class V>
RealOf<V> sum_of_parts(V v) {
    return std::abs(std::real(v)) + std::abs(std::imag(v));
}

// Returns whether it did.
template <class V, class Listener>
bool replace_if_small(V& pivot, int k, double size, Listener& listener) {
    const double replacement = listener.replacement(k, size);
    if (replacement == 0) return false;
    if constexpr (requires { listener.sign_for(k, pivot); })
        pivot = V(replacement) * listener.sign_for(k, pivot);
    else
        pivot = V(std::copysign(replacement, std::real(pivot)));
    return true;
}

template <class K, class Listener>
class SymmetricSquare {
    using V = typename K::factor;
    using Real = RealOf<V>;

public:
    SymmetricSquare(DenseView<V> columns, Listener& listener) : t_(columns), n_(columns.rows), listener_(listener) {}

    bool factor(PivotRule rule) {
        for (int k = 0; k < n_; ++k) {
            if (rule == PivotRule::diagonal) choose_on_diagonal(k);
            if (rule == PivotRule::bunch_kaufman && choose_by_bunch_kaufman(k) == 2) {
                if (!eliminate_pair(k++)) return false;
            } else if (!eliminate(k, rule == PivotRule::cholesky)) {
                return false;
            }
        }
        return true;
    }

private:
    // Rounding leaves imaginary parts on a Hermitian diagonal. They are dropped, unless they are not finite.
    V diagonal(int k) const { return K::conjugates ? V(std::real(t_(k, k)) + 0 * std::imag(t_(k, k))) : t_(k, k); }

    void exchange(int k, int p) {
        if (p == k) return;
        listener_.exchange_rows(k, p);
        for (int j = 0; j < k; ++j) std::swap(t_(j, k), t_(j, p));
        for (int j = k + 1; j < p; ++j) t_(k, j) = K::mirror(std::exchange(t_(j, p), K::mirror(t_(k, j))));
        std::swap_ranges(t_.row(k) + p + 1, t_.row(k) + n_, t_.row(p) + p + 1);
        std::swap(t_(k, k), t_(p, p));
        t_(k, p) = K::mirror(t_(k, p));
    }

    // Of equal entries the last.
    void choose_on_diagonal(int k) {
        int p = k;
        double largest = 0;
        for (int i = k; i < n_; ++i) {
            const double size = modulus(diagonal(i));
            p = size >= largest ? i : p;
            largest = std::max(largest, size);
        }
        exchange(k, p);
        replace_if_small(t_(k, k), k, modulus(diagonal(k)), listener_);
    }

    // Returns the order of the pivot. Of equal entries the first.
    int choose_by_bunch_kaufman(int k) {
        constexpr Real alpha = Real(0.6403882032022076);  // (1 + sqrt(17)) / 8
        const Real own = sum_of_parts(diagonal(k));
        Real in_column = 0, in_row = 0;
        for (int i = k + 1; i < n_; ++i) in_column = std::max(in_column, sum_of_parts(t_(k, i)));
        if (replace_if_small(t_(k, k), k, std::max(own, in_column), listener_) || !(own < alpha * in_column)) return 1;
        int p = k + 1;
        while (sum_of_parts(t_(k, p)) != in_column) ++p;
        for (int j = k; j < p; ++j) in_row = std::max(in_row, sum_of_parts(t_(j, p)));
        for (int i = p + 1; i < n_; ++i) in_row = std::max(in_row, sum_of_parts(t_(p, i)));
        if (own > 0 && own >= alpha * in_column * (in_column / in_row)) return 1;
        const int order = sum_of_parts(diagonal(p)) >= alpha * in_row ? 1 : 2;
        exchange(k + order - 1, p);
        return order;
    }

    bool eliminate(int k, bool cholesky) {
        const V pivot = diagonal(k), inverse = K::conjugates ? V(1 / std::real(pivot)) : V(1) / pivot;
        if (!listener_.accept(k, pivot, inverse)) return false;
        const Real root = cholesky ? std::sqrt(std::real(pivot)) : 1;
        t_(k, k) = cholesky ? V(root) : pivot;
        if (k + 1 == n_) return true;
        const V weight = cholesky ? V(1 / root) : inverse;
        update<1>(k, {{weight}}, cholesky);
        return true;
    }

    bool eliminate_pair(int k) {
        const V first = t_(k, k) = diagonal(k), below = t_(k, k + 1), second = t_(k + 1, k + 1) = diagonal(k + 1);
        const Real scale = Real(modulus(below));
        const V a = first / scale, b = below / scale, c = second / scale;
        const V determinant = K::conjugates ? V(std::real(a * c) - 1) : a * c - b * b, r = V(1) / determinant / scale;
        const PivotPair<V> pair{{first, below, second}, {c * r, -b * r, a * r}, scale, determinant};
        if (!listener_.accept(k, pair)) return false;
        const auto& inverse = pair.inverse;
        if (k + 2 < n_)
            update<2>(k, {{inverse.first, inverse.below}, {K::mirror(inverse.below), inverse.second}}, false);
        return true;
    }

    // With the columns B below the pivot: L = B W, and the rest loses L B', or L L' for Cholesky. The vectors go from
    // the last rows up, so that B is still there where it is needed.
    template <int Order>
    void update(int k, const V (&weights)[Order][Order], bool cholesky) {
        with_widest_vectors([&, t = t_, n = n_]<class Isa>(Isa) {
            using L = Lanes<V, Isa>;
            const int next = k + Order;
            for (int i = (n - 1) / L::count * L::count; i + L::count > next; i -= L::count) {
                const Mask rest = L::between(next - i, n - i);
                typename L::Vec l[Order] = {};
                for (int from = 0; from < Order; ++from)
                    for (int to = 0; to < Order; ++to)
                        l[to] += L::times(weights[to][from], L::load(&t(k + from, i), rest));
                const auto scaled = cholesky ? L::times(weights[0][0], l[0]) : l[0];
                const auto subtract = [&](int j, Mask mask) {
                    auto column = L::load(&t(j, i), mask) - L::times(K::mirror(t(k, j)), scaled);
                    if constexpr (Order == 2) column -= L::times(K::mirror(t(k + 1, j)), l[1]);
                    L::store(column, &t(j, i), mask);
                };
                for (int j = next; j < i; ++j) subtract(j, rest);
                for (int j = std::max(next, i); j < std::min(n, i + L::count); ++j)
                    subtract(j, L::between(j - i, n - i));
                for (int to = 0; to < Order; ++to) L::store(l[to], &t(k + to, i), rest);
            }
        });
    }

    const DenseView<V> t_;
    const int n_;
    Listener& listener_;
};

template <class V, class Listener>
class GeneralSquare {
    using Real = RealOf<V>;

public:
    GeneralSquare(DenseView<V> a, Listener& listener) : a_(a), n_(a.rows), listener_(listener) {}

    bool factor(PivotRule rule) {
        const bool complete = rule == PivotRule::complete;
        Place next = complete && n_ > 1 ? sweep<false, true>(-1) : Place{0, 0};
        for (int k = 0; k < n_; ++k) {
            exchange(k, k + 1 == n_ ? Place{k, k} : complete ? next : largest_in_column(k));
            if (complete) replace_if_small(a_(k, k), k, modulus(a_(k, k)), listener_);
            const V pivot = a_(k, k), inverse = V(1) / pivot;
            if (!listener_.accept(k, pivot, inverse)) return false;
            // A true division makes equal rows cancel exactly; the complex one costs too much.
            for (int i = k + 1; i < n_; ++i) a_(i, k) = is_complex<V> ? a_(i, k) * inverse : a_(i, k) / pivot;
            if (k + 2 == n_) a_(k + 1, k + 1) -= a_(k + 1, k) * a_(k, k + 1);
            if (k + 2 < n_) next = complete ? sweep<true, true>(k) : sweep<true, false>(k);
        }
        return true;
    }

private:
    struct Place {
        int row, column;
    };
    // The largest size, as Lanes::raise measures it, and the first and the last column that have it.
    struct Peak {
        Real size;
        int first, last;

        void note(Real candidate, int column) {
            first = candidate > size ? column : first;
            last = candidate >= size ? column : last;
            size = std::max(size, candidate);
        }
    };

    void exchange(int k, Place pivot) {
        if (pivot.row != k) {
            listener_.exchange_rows(k, pivot.row);
            std::swap_ranges(a_.row(k), a_.row(k) + n_, a_.row(pivot.row));
        }
        if (pivot.column != k) {
            listener_.exchange_columns(k, pivot.column);
            for (int i = 0; i < n_; ++i) std::swap(a_(i, k), a_(i, pivot.column));
        }
    }

    // Of equal entries the first.
    Place largest_in_column(int k) const {
        int p = k;
        Real largest = 0;
        for (int i = k; i < n_; ++i)
            if (sum_of_parts(a_(i, k)) > largest) {
                p = i;
                largest = sum_of_parts(a_(i, k));
            }
        return {p, k};
    }

    // One pass over what lies behind step k: subtracts the product of the step, and finds the next pivot. The search
    // costs next to nothing, since each lane only keeps the largest size in its column.
    template <bool Subtracts, bool Searches>
    Place sweep(int k) {
        const int next = k + 1;
        const Peak peak = with_widest_vectors([=, a = a_, n = n_]<class Isa>(Isa) {
            using L = Lanes<V, Isa>;
            Peak peak{0, next, next};
            for (int left = next / L::count * L::count; left < n; left += L::count) {
                const Mask mask = L::between(next - left, n - left);
                const auto u = L::load(&a(std::max(k, 0), left), mask);
                typename L::Vec sizes{};
                for (int i = next; i < n; ++i) {
                    auto row = L::load(&a(i, left), mask);
                    if (Subtracts) {
                        row -= L::times(a(i, k), u);
                        L::store(row, &a(i, left), mask);
                    }
                    if (Searches) L::raise(sizes, row);
                }
                for (int j = std::max(next, left); Searches && j < std::min(n, left + L::count); ++j)
                    peak.note(sizes[(j - left) * L::parts], j);
            }
            return peak;
        });
        return Searches ? locate(peak, next) : Place{};
    }

    // Of equal entries the one in the last row, and there in the last column.
    Place locate(Peak peak, int k) const {
        const bool squares_fail = is_complex<V> && !(peak.size > 1e-290 && peak.size < 1e290);
        if (squares_fail) {
            peak = {0, k, n_ - 1};
            for (int i = k; i < n_; ++i)
                for (int j = k; j < n_; ++j) peak.size = std::max(peak.size, Real(modulus(a_(i, j))));
        }
        const auto reaches = [&](V v) {  // a square may be rounded in another way here than in the vectors
            return is_complex<V> && !squares_fail ? squared_modulus(v) >= peak.size * (1 - 5e-16)
                                                  : modulus(v) >= peak.size;
        };
        for (int i = n_ - 1; i >= k; --i)
            for (int j = peak.last; j >= peak.first; --j)
                if (reaches(a_(i, j))) return {i, j};
        return {k, k};
    }

    const DenseView<V> a_;
    const int n_;
    Listener& listener_;
};

}  // namespace detail

// Cholesky, or P A P' = L D L' by one of its rules. Row j of `columns` holds column j of the lower triangle, from the
// diagonal on (a column-major lower triangle as it lies); nothing left of the diagonal is touched. L takes the place of
// A, but for L D L' the diagonal and the entry below the first column of a pair hold D.
template <class K, class Listener>
bool factor_symmetric(PivotRule rule, DenseView<typename K::factor> columns, Listener& listener) {
    return detail::SymmetricSquare<K, Listener>(columns, listener).factor(rule);
}

// P A Q = L U by partial or complete pivoting; the ones of L are not stored.
template <class V, class Listener>
bool factor_general(PivotRule rule, DenseView<V> a, Listener& listener) {
    return detail::GeneralSquare<V, Listener>(a, listener).factor(rule);
}

}  // namespace veldris::numeric
