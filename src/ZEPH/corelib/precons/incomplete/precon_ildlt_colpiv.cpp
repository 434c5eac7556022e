// ILDLT_COLPIV, which may fetch the partner of a 2x2 pivot from anywhere in the column.
#include "ZEPH/corelib/matrices/condest.hpp"
#include "ZEPH/corelib/precons/incomplete/real_pivoting.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

// Factorizes a symmetric matrix into L D L^T with 1x1 and 2x2 pivots, delaying rows that would
// make poor pivots. factorize works on a temporary run, starting from the order in info.perm, and
// hands the factor to info before it logs. Each round of eliminate forms the front column, then
// accepts a pair, accepts a single pivot or delays the row. The array z_ carries an estimate of
// the growth of inv(L) from column to column, for the delay test and for dropping.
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

    // The column is searched for a partner in mode column_pairs or if d is stuck; otherwise only
    // the next row is considered, and only if it passes neighbour_is_large.
    std::optional<Index> propose_partner(double d) const {
        if (!has_room_for_pair()) return {};
        if (settings_.pair_mode == column_pairs || is_stuck(d)) return find_partner(d);
        return neighbour_is_large(d) ? std::optional(queue().second()) : std::nullopt;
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

    // A return after try_to_delay accepts nothing, so the next round forms a column anew. A row
    // that cannot be delayed is noted as bad and accepted all the same.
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
        // Reads the current column and the front row, so it has to run before accept moves on.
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
        // The first row has the solution 1. With d = 2 and a column entry 6, l is 3, and z_[i]
        // grows by 3 for x = 1.
        const double x =
            elimination_.position() == 0 ? 1 : condest::choose_solution(column, z_.data(), queue().front());
        column([&](Index i, double l) { z_[i] += l * x; });
    }

    Scratch<double> z_;  // by label; empty if nobody reads the estimate
};

}  // namespace

// Defines ildlt_colpiv_class, precon_ildlt_colpiv_create, precon_ildlt_colpiv_create_param, precon_ildlt_colpiv_setup,
// precon_ildlt_colpiv_apply, precon_ildlt_colpiv_free, precon_ildlt_colpiv_factorize, precon_ildlt_colpiv_fact_free,
// precon_ildlt_colpiv_get_L, precon_ildlt_colpiv_get_D, precon_ildlt_colpiv_get_perm, precon_ildlt_colpiv_get_mem,
// ildlt_colpiv_fw_bw_solve_ldlt, ildlt_colpiv_fw_solve_l and ildlt_colpiv_bw_solve_lt.
REAL_PIVOTING_KIND(ildlt_colpiv, "ILDLT_COLPIV", ColumnPivots)

ildlt_info* precon_ildlt_colpiv_fc_split(ildlt_info* info, uint32_t nF, smat** V, smat** S) {
    // Only V is checked here; info comes back as the same pointer.
    split_factor(*info, nF, V, S);
    check_arrays(**V);
    return info;
}
