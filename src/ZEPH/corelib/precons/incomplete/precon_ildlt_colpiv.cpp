// ILDLT_COLPIV, which may fetch the partner of a 2x2 pivot from anywhere in the column, and ILDLT_WSPIV, which has the
// same records but delays a column where it would need a partner.
#include "ZEPH/corelib/matrices/condest.hpp"
#include "ZEPH/corelib/precons/incomplete/pivoting_record.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

// How both kinds end.
class RealRun : public PivotingRun<double> {
protected:
    using PivotingRun::PivotingRun;

    Owned<ildlt_info> finish(const Source& here) {
        if (settings_.leaves_schur) {
            here.debug("Building Schur complement...\n");
            const Timer timer;
            elimination_.leave_the_rest(std::nullopt);
            here.debug("Building Schur took %.2f secs.\n", timer.seconds());
        }
        Owned<ildlt_info> factor = elimination_.finish();
        if (factor->L->nnz == 0) here.debug("Factor is DIAGONAL!\n");
        return factor;
    }
};

class ColumnPivots : RealRun {
public:
    using Info = ildlt_info;
    static constexpr PivotingNames names{Source("src/ZEPH/corelib/precon_ildlt_colpiv"), "COLPIV", column_pairs,
                                         "eigen"};

    static void factorize(Info& info, const PivotingSettings& settings, const smat& a) {
        const Timer timer;
        const Index limit = announce_setup(names, settings, a);
        admit_matrix(a, this_ldlt, Admitted::real);
        ColumnPivots run(settings, a, info.perm, limit);
        run.eliminate(a.m);
        hand_over(info, run.finish(names.source));
        log_factorization(names, a, info, timer.seconds(), run.elimination_.counts(), run.counts_);
    }

private:
    ColumnPivots(const PivotingSettings& settings, const smat& a, const perm* start, Index limit)
        : RealRun(settings, a, start, limit), z_(settings.kappa > 0 || settings.drops_by_inverse() ? a.m : 0) {}

    void eliminate(Index n) {
        elimination_.admit(n);
        while (has_pivots()) {
            const double d = elimination_.form_column();
            const std::optional partner = propose_partner(d);
            if (!partner || !take_pair(*partner)) settle_single(d);
        }
    }

    std::optional<Index> propose_partner(double d) const {
        if (!has_room_for_pair() || elimination_.rows().empty()) return {};
        if (settings_.pair_mode == neighbour_pairs)
            return neighbour_is_large(d) ? std::optional(queue().second()) : std::nullopt;
        const auto size = [w = elimination_.column()](Index i) { return std::abs(w[i]); };
        const Index largest = std::ranges::max(elimination_.rows(), {}, size);
        return settings_.alpha * size(largest) > std::abs(d) ? std::optional(largest) : std::nullopt;
    }

    // The estimate passes over a 2x2 pivot, whose first diagonal entry is typically 0.
    bool take_pair(Index partner) {
        const PairPivot pair = elimination_.form_partner(partner);
        if (is_singular(pair)) return false;
        const double threshold = settings_.drops_by_inverse() ? settings_.threshold(1, estimate())
                                                              : settings_.threshold(largest_entry(pair));
        elimination_.accept(pair, {threshold, limit_});
        return true;
    }

    void settle_single(double d) {
        if (is_small(d, delay_small)) {
            if (try_to_delay()) return;
            note_bad(d);
            return accept_single(perturbed(d), 0);
        }
        if (is_small(d, perturb_small)) d = perturbed(d);
        if (estimate() > settings_.bound()) {
            if (try_to_delay()) return;
            note_bad(d);
        }
        extend_estimate(d);
        accept_single(d, estimate());
    }

    void accept_single(double d, double estimate) {
        elimination_.accept(d, {settings_.threshold(std::abs(d), settings_.drops_by_inverse() ? estimate : 1), limit_});
    }

    // Of the front row of inv(L).
    double estimate() const { return z_.empty() ? 1 : condest::largest_solution(z_[queue().front()]); }

    void extend_estimate(double d) {
        if (z_.empty()) return;
        const auto column = condest::listed_column(elimination_.rows(), elimination_.column(), 1 / d);
        const double x =
            elimination_.position() == 0 ? 1 : condest::choose_solution(column, z_.data(), queue().front());
        column([&](Index i, double l) { z_[i] += l * x; });
    }

    Scratch<double> z_;  // by label; empty if nobody reads the estimate
};

class SkippedPivots : RealRun {
public:
    using Info = ildlt_info;
    static constexpr PivotingNames names{Source("src/ZEPH/corelib/precon_ildlt_wspiv"), "WSPIV", dominant_pairs,
                                         "eigen"};

    static void factorize(Info& info, const PivotingSettings& settings, const smat& a) {
        const Timer timer;
        const Index limit = announce_setup(names, settings, a);
        admit_matrix(a, this_ldlt, Admitted::real);
        if (settings.pair_mode == dominant_pairs) refuse_for("pivot2x2 == 1", "ILDLT_WSPIV has no 2x2 pivots.");
        SkippedPivots run(settings, a, info.perm, limit);
        run.eliminate(a.m);
        hand_over(info, run.finish(names.source));
        show(info, a);
        log_factorization(names, a, info, timer.seconds(), run.elimination_.counts(), run.counts_);
    }

private:
    SkippedPivots(const PivotingSettings& settings, const smat& a, const perm* start, Index limit)
        : RealRun(settings, a, start, limit) {
        counts_.word_for_delayed = "Skipped";
        counts_.delayed_pairs = 0;
        counts_.estimate = 0;
    }

    void eliminate(Index n) {
        elimination_.admit(n);
        while (has_pivots()) {
            const double d = elimination_.form_column();
            const bool is_hopeless = is_small(d, delay_small) && !queue().fresh();
            const double pivot = is_hopeless || is_small(d, perturb_small) ? perturbed(d) : d;
            if (is_skipped(d, n))
                skip(d);
            else
                elimination_.accept(pivot, {threshold(pivot), limit_});
        }
    }

    // This kind estimates 0, and so drops everything by the inverse-based rule.
    double threshold(double pivot) const {
        return settings_.drops_by_inverse() ? HUGE_VAL : settings_.threshold(std::abs(pivot));
    }

    bool is_skipped(double d, Index n) const {
        if (!queue().fresh()) return false;
        const Index label = queue().front();
        const Index end_of_pairs = settings_.leaves_schur ? n - counts_.delayed.count : n;
        return label == 1 || is_small(d, delay_small) || (label + 1 < end_of_pairs && neighbour_is_large(d));
    }

    void skip(double d) {
        note_bad(d);
        counts_.delayed.note(queue().front());
        elimination_.delay();
    }

    // What this kind prints of its order, and of a small matrix and its factor.
    static void show(const ildlt_info& factor, const smat& a) {
        print_perm(*factor.perm);
        print_perm(*inverse_perm(*factor.perm));
        print(*factor.L);
        print(a);
        if (a.n <= widest_printed) print(*permuted(a, *factor.perm));
        print(*factor.L);
        print(*factor.D);
        print(*factor.L);
        print(*factor.L);
    }
};

void solve_l_checked(const Source& here, const ildlt_info& factor, vec* y, const vec& b, const perm* p) {
    here.require(y && factor.L->m == y->n, "L->m == y->n");
    here.require(factor.L->n == b.n, "L->n == b->n");
    solve_l(factor, *y, b, p);
}

vec* solve_lt_checked(const Source& here, const ildlt_info& factor, vec* x, const vec& y, const perm* p) {
    here.require(x && factor.L->m == x->n, "L->m == x_out->n");
    here.require(factor.L->n == y.n, "L->n == y->n");
    solve_lt(factor, *x, y, p);
    return x;
}

// The checks are run for the messages that they log.
void check_arrays(const smat& a) {
    smat_check_ia(&a);
    smat_check_ja(&a);
}

}  // namespace

#define REAL_PIVOTING_KIND(kind, NAME, Method)                                                                        \
    PIVOTING_KIND(kind, NAME, Method, 0)                                                                              \
    precon* precon_##kind##_create_param(int drop_style, int small_pivots, int pivot2x2, int fill_strategy,           \
                                         int compensation, vec* target, perm* start, double drop, double small_pivot, \
                                         double alpha, double fill) {                                                 \
        const PivotingSettings settings{drop_style, fill_strategy, small_pivots, pivot2x2, compensation,              \
                                        drop,       fill,          small_pivot,  alpha};                              \
        return new_pivoting_precon<Method>(kind##_class, settings, target, start).release();                          \
    }                                                                                                                 \
    void precon_##kind##_factorize(ildlt_info* info, int drop_style, int fill_strategy, int small_pivots,             \
                                   int pivot2x2, int compensation, const vec* target, int schur, const smat* A,       \
                                   double drop, double fill, double small_pivot, double alpha, double kappa) {        \
        const PivotingSettings settings{drop_style, fill_strategy, small_pivots, pivot2x2, compensation, drop,        \
                                        fill,       small_pivot,   alpha,        target,   kappa,        0,           \
                                        schur != 0};                                                                  \
        as_contract(Method::names.source, [&] { Method::factorize(*info, settings, *A); });                           \
    }                                                                                                                 \
    void kind##_fw_solve_l(ildlt_info* info, vec* y, const vec* b, const perm* p) {                                   \
        solve_l_checked(Method::names.source, *info, y, *b, p);                                                       \
    }                                                                                                                 \
    vec* kind##_bw_solve_lt(ildlt_info* info, vec* x, const vec* y, const perm* p) {                                  \
        return solve_lt_checked(Method::names.source, *info, x, *y, p);                                               \
    }
REAL_PIVOTING_KIND(ildlt_colpiv, "ILDLT_COLPIV", ColumnPivots)
REAL_PIVOTING_KIND(ildlt_wspiv, "ILDLT_WSPIV", SkippedPivots)

ildlt_info* precon_ildlt_colpiv_fc_split(ildlt_info* info, uint32_t nF, smat** V, smat** S) {
    split_factor(*info, nF, V, S);
    check_arrays(**V);
    return info;
}

ildlt_info* precon_ildlt_wspiv_fc_split(ildlt_info* info, uint32_t nF, smat** V, smat** S) {
    split_factor(*info, nF, V, S);
    SkippedPivots::names.source.debug("Checking consistency of L... (empty rows expected)\n");
    check_arrays(*info->L);
    SkippedPivots::names.source.debug("Checking consistency of V...\n");
    check_arrays(**V);
    return info;
}
