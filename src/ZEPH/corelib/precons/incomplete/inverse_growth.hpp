// The running estimate of how the inverse of L grows, for the pivots that an Elimination has formed (condest.hpp).
#pragma once

#include "ZEPH/corelib/matrices/condest.hpp"
#include "ZEPH/corelib/precons/incomplete/pivoting.hpp"

namespace veldris::zeph {

template <class V>
class InverseGrowth {
public:
    template <int order>
    struct Trial {
        condest::Pivot<V, order> pivot{};
        condest::Verdict<V, order> verdict{};
    };

    // If nobody reads the estimate, it is not made: it stays 0, and finds fault with no pivot.
    InverseGrowth(const Elimination<V>& elimination, const PivotingSettings& settings, Index n, bool is_read)
        : elimination_(elimination),
          strategy_(is_complex<V> ? condest::bounded : settings.estimator),
          bound_(settings.bound()),
          z_(is_read ? n : 0) {}

    Trial<1> try_out(V pivot) {
        if (z_.empty()) return {};
        if (pivot == V()) return {.verdict = {HUGE_VAL, {}, {}}};
        const Elimination<V>& e = elimination_;
        return judged<1>({e.rows(), {e.column()}, {e.queue().front()}, pivot, z_.data()});
    }

    // For a pivot that is not singular.
    Trial<2> try_out(const PairPivot<V>& pivot) {
        if (z_.empty()) return {};
        const Elimination<V>& e = elimination_;
        return judged<2>(
            {e.pair_rows(), {e.column(), e.partner_column()}, {e.queue().front(), e.partner()}, pivot, z_.data()});
    }

    template <int order>
    bool is_too_large(const Trial<order>& trial) const {
        return trial.verdict.estimate > bound_;
    }

    // Before the elimination accepts the pivot.
    template <int order>
    void commit(const Trial<order>& trial) {
        trial.pivot.commit(trial.verdict.x);
        if (trial.verdict.growth) largest_ = condest::largest_size(*trial.verdict.growth, largest_);
    }

    double largest() const { return largest_; }

    // A new estimate starts, on the rows that are forgotten.
    void forget(Index begin, Index end) {
        if (!z_.empty()) std::fill(z_.begin() + begin, z_.begin() + end, V());
        largest_ = 0;
    }

    // For the formed column, by the drop style.
    double threshold(const PivotingSettings& settings, V pivot) const {
        const double estimate = settings.drops_by_inverse() ? elimination_.largest_below() * largest_ : 1;
        return settings.threshold(modulus(pivot), estimate);
    }

private:
    template <int order>
    Trial<order> judged(const condest::Pivot<V, order>& pivot) const {
        return {pivot, condest::judge(pivot, strategy_, bound_)};
    }

    const Elimination<V>& elimination_;
    const int strategy_;
    const double bound_;
    Scratch<V> z_;  // by label
    double largest_ = 0;
};

}  // namespace veldris::zeph
