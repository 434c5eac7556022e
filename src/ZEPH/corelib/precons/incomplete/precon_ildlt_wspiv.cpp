// ILDLT_WSPIV: pivots of order 1. It has the records of ILDLT_COLPIV, and delays a column where that would look for a
// partner.
#include "ZEPH/corelib/precons/incomplete/real_pivoting.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

// RealRun supplies the settings, queue, elimination and counts. This class decides only whether
// the next column becomes a pivot of order 1 now or is put off.
class SkippedPivots : RealRun {
public:
    using Info = ildlt_info;
    static constexpr PivotingNames names{Source("src/ZEPH/corelib/precon_ildlt_wspiv"), "WSPIV", dominant_pairs,
                                         "eigen"};

    static void factorize(Info& info, const PivotingSettings& settings, const smat& a) {
        const Timer timer;
        const Index limit = announce_setup(names, settings, a);
        admit_matrix(a, this_ldlt, Admitted::real);
        if (settings.pair_mode == dominant_pairs) refuse(Refusal{"pivot2x2 == 1"}, "ILDLT_WSPIV has no 2x2 pivots.");
        SkippedPivots run(settings, a, info.perm, limit);
        run.eliminate(a.m);
        // info.perm is read as the starting order first, and show dereferences the permutation and
        // factors in info, so the result has to be handed over before anything is printed.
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
            // A column that is_skipped puts off leaves its pivot unused, so a tiny fresh d is
            // delayed and not perturbed. Once the queue is no longer fresh, nothing is skipped,
            // and a d below either bound has to be perturbed.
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

    // Takes d as it was formed, not the perturbed pivot. When a Schur complement is left, the
    // neighbour test stops short of the delayed columns: with n = 10 and 3 delayed, label 5 is
    // tested since 6 < 7, but label 6 is not.
    bool is_skipped(double d, Index n) const {
        if (!queue().fresh()) return false;
        const Index label = queue().front();
        const Index end_of_pairs = settings_.leaves_schur ? n - counts_.delayed.count : n;
        return label == 1 || is_small(d, delay_small) || (label + 1 < end_of_pairs && neighbour_is_large(d));
    }

    // The label at the front is recorded before the column is delayed. The count also moves the
    // end that is_skipped computes for later columns.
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
        // Builds a permuted copy, so it is limited to matrices narrow enough to be printed.
        if (a.n <= widest_printed) print(*permuted(a, *factor.perm));
        print(*factor.L);
        print(*factor.D);
        print(*factor.L);
        print(*factor.L);
    }
};

}  // namespace

// Defines ildlt_wspiv_class, precon_ildlt_wspiv_create, precon_ildlt_wspiv_create_param, precon_ildlt_wspiv_setup,
// precon_ildlt_wspiv_apply, precon_ildlt_wspiv_free, precon_ildlt_wspiv_factorize, precon_ildlt_wspiv_fact_free,
// precon_ildlt_wspiv_get_L, precon_ildlt_wspiv_get_D, precon_ildlt_wspiv_get_perm, precon_ildlt_wspiv_get_mem,
// ildlt_wspiv_fw_bw_solve_ldlt, ildlt_wspiv_fw_solve_l and ildlt_wspiv_bw_solve_lt.
REAL_PIVOTING_KIND(ildlt_wspiv, "ILDLT_WSPIV", SkippedPivots)

ildlt_info* precon_ildlt_wspiv_fc_split(ildlt_info* info, uint32_t nF, smat** V, smat** S) {
    // Fills *V and *S, then checks L and V but not S. The caller gets back the same info, not a
    // new record.
    split_factor(*info, nF, V, S);
    SkippedPivots::names.source.debug("Checking consistency of L... (empty rows expected)\n");
    check_arrays(*info->L);
    SkippedPivots::names.source.debug("Checking consistency of V...\n");
    check_arrays(**V);
    return info;
}
