// ILDLT_BK: the natural order, with 2x2 pivots of neighbours by the test of Bunch (1974) for tridiagonal matrices.
#include <cfloat>
#include <numbers>

#include "ZEPH/corelib/precons/incomplete/elimination.hpp"
#include "ZEPH/corelib/solvers/precons.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

// Computes an incomplete factorization L D L^T of a symmetric matrix, without reordering, and
// applies it as a preconditioner. Setup builds a BunchFactor, whose constructor checks the options
// and lets a BunchRun walk through the rows. Each round forms a column, decides between a 1x1
// pivot and a 2x2 pivot with the next row, and hands the pivot to the elimination with a dropping
// threshold and a length limit. The options come from ipar and dpar of the precon, and setup
// writes the entry count back into ipar.
constexpr Source here{"src/ZEPH/corelib/precon_ildlt_bk"};

enum DoubleSlot { drop_slot, small_pivot_slot, fill_slot };
enum IntSlot { drop_style_slot = 0, fill_strategy_slot = 2, marker_slot = 3, pairs_slot = 4, entries_slot = 7 };

constexpr double alpha = 1 / std::numbers::phi;  // bounds the growth of a 2x2 step by that of two 1x1 steps
constexpr int marker_that_warns = 3;

double largest_stored(const smat& a) {
    double largest = 0;
    for (double value : std::span(a.a, a.ia[a.m])) largest = std::max(largest, std::abs(value));
    return largest;
}

// The diagonal counts as one even if it is not stored, and entries left of it are ignored: row 2
// with columns 0, 2, 5 and 7 gives 1 + 2 = 3.
Index length_from_diagonal(const smat& a, Index i) {
    return 1 + std::count_if(a.ja + a.ia[i], a.ja + a.ia[i + 1], [i](Index j) { return j > i; });
}

void announce_pairs(int mode) {
    if (mode == 0) return here.debug(" - 2x2 DISABLED.\n");
    if (mode == 1) return here.debug(" - Tridiagonal 2x2 pivoting.\n");
    give_up(Ending::unavailable, "Unknown 2x2 pivoting strategy: %d", mode);
}

// Only reports: the thresholds scale with the pivot whatever the style says.
void complain_of_drop_style(int style) {
    if (style == ZEPH_DROP_BY_INVERSE || style == ZEPH_DROP_BY_NORM)
        log_error("Dropping style not supported.");
    else if (style != ZEPH_DROP_BY_DIAGONAL)
        log_error("Unknown dropping style.");
}

// Unlike log_loss, this sets the dropped rows against the others, not against all.
void log_dropped(const char* shape, EliminationCounts::Rows rows) {
    log_statistics("Dropped %s entries:          %8d / %8d (%6.2f%%)", shape, saturated(rows.dropped),
                   saturated(rows.passed), percent(rows.dropped, rows.dropped + rows.passed));
}

class BunchRun {
public:
    BunchRun(const precon& p, const smat& a, Index mean_limit)
        : p_(p), a_(a), mean_limit_(mean_limit), sigma_(largest_stored(a)), elimination_(a) {}

    Owned<ildlt_info> factorize() {
        elimination_.admit(a_.m);
        while (elimination_.queue().waiting()) {
            warn_of_marker();
            const double d = elimination_.form_column();
            const double e = elimination_.below_diagonal();
            // With sigma = 4 and e = 2 the right side is 2.47, so a pair is wanted if |d| < 0.618.
            // With e = 0 it is never wanted, even for d = 0, because the comparison is strict.
            const bool wants_pair = p_.ipar[pairs_slot] && sigma_ * std::abs(d) < alpha * e * e;
            // A singular pair falls back to the single pivot d, whose column is still formed.
            if (!wants_pair || !take_pair()) take_single(d);
        }
        return elimination_.finish();
    }

    void log(Index stored) const {
        const EliminationCounts& counts = elimination_.counts();
        log_blank_line();
        log_statistics("Maximal dropping thresholds:  %e", largest_single_);
        log_statistics("Minimal diagonal value:       %e", smallest_single_);
        log_blank_line();
        log_statistics("Number of 2x2 pivots:         %d", counts.pairs);
        log_blank_line();
        log_statistics("Perturbed scalar pivots:      %d  (first: %d)", perturbed_.count, first_row(perturbed_));
        log_blank_line();
        log_dropped("1x1", counts.below_singles);
        log_dropped("2x1", counts.below_pairs);
        log_blank_line();
        log_loss("Clipped entries:              ", counts.clipped_entries, stored);
        log_statistics("Clipped rows:                 %8d", counts.clipped_columns);
        log_blank_line();
    }

private:
    // The statistics and the threshold use d as it was computed; only the accepted pivot is
    // raised. The position is noted before accept uses up the row.
    void take_single(double d) {
        largest_single_ = std::max(largest_single_, std::abs(d));
        smallest_single_ = std::min(smallest_single_, std::abs(d));
        const bool is_small = std::abs(d) < p_.dpar[small_pivot_slot];
        if (is_small) perturbed_.note(elimination_.position());
        elimination_.accept(is_small ? raised_to(p_.dpar[small_pivot_slot], d) : d, thinning(std::abs(d)));
    }

    // The partner is the next row in the queue, so no rows are interchanged. The test for
    // singularity comes before accept, so that a refused pair leaves its first row to be settled
    // alone.
    bool take_pair() {
        const PairPivot pair = elimination_.form_partner(elimination_.queue().second());
        if (is_singular(pair)) return false;
        warn_of_marker();
        elimination_.accept(pair, thinning(largest_entry(pair)));
        return true;
    }

    // This kind also keeps what equals the threshold.
    Thinning thinning(double pivot_size) const {
        // A drop tolerance of 0 gives the negative number nearest 0, which lies below every
        // modulus.
        const double threshold = std::nextafter(p_.dpar[drop_slot] * pivot_size, -HUGE_VAL);
        if (p_.ipar[fill_strategy_slot] == ZEPH_FILL_MAX_AVERAGE) return {threshold, mean_limit_};
        // The position serves as a row number of a_, which holds only in the natural order. A pair
        // takes the length of its first row.
        return {threshold, fill_limit(length_from_diagonal(a_, elimination_.position()), 1, p_.dpar[fill_slot], a_.m)};
    }

    void warn_of_marker() const {
        if (p_.ipar[marker_slot] == marker_that_warns) log_warning("Precious marker is NULL.");
    }

    const precon& p_;
    const smat& a_;
    const Index mean_limit_;
    // Largest modulus in the given matrix, taken once; growth during the elimination does not
    // change it.
    const double sigma_;
    Elimination<double> elimination_;
    double largest_single_ = 0, smallest_single_ = DBL_MAX;
    Finding perturbed_;
};

class BunchFactor {
public:
    BunchFactor(precon& p, const smat& a) {
        // Stays 0 if a later step ends the setup.
        p.ipar[entries_slot] = 0;
        log_statistics("Setting up ILDL^T with Tridiagonal Pivoting (%e, %4.1e) ...", p.dpar[drop_slot],
                       p.dpar[fill_slot] > 0 ? p.dpar[fill_slot] : a.m);
        const Timer timer;
        announce_pairs(p.ipar[pairs_slot]);
        const Index mean_limit = announce_fill_limit(here, p.ipar[fill_strategy_slot], a, p.dpar[fill_slot]);
        if (!a.sym) log_warning(symmetric_only);
        complain_of_drop_style(p.ipar[drop_style_slot]);
        admit_matrix(a, this_ldlt, Admitted::real);

        BunchRun run(p, a, mean_limit);
        factor_ = run.factorize();

        const Index stored = factor_->L->nnz;
        // Entries of one triangle with the diagonal: a full tridiagonal matrix of order 3 has 7,
        // and (7 + 3) / 2 = 5.
        const Index upper = a.sym ? a.nnz : (completed_entries(a) + a.m) / 2;
        if (stored == 0) log_warning("Factor L is empty.");
        p.ipar[entries_slot] = saturated(stored);
        log_statistics("[ILDLT_BK finished.  nnz: %d, mat: %d  (%7.2f%%).]", saturated(stored), upper,
                       percent(stored, upper));
        log_statistics("ILDLT_BK took %f secs.", timer.seconds());
        run.log(stored);
    }

    void apply(vec& out, const vec& in) const {
        here.require(factor_->L->m == in.n, "M->L->m == x->n");
        solve_ldlt(*factor_, out, in, nullptr);
    }

    const ildlt_info& factor() const { return *factor_; }

private:
    Owned<ildlt_info> factor_;
};

using ThisKind = Kind<BunchFactor>;

}  // namespace

constinit const precon ildlt_bk_class = class_record(
    "ILDLT_BK",
    {precon_ildlt_bk_create, precon_ildlt_bk_setup, precon_ildlt_bk_apply, precon_ildlt_bk_apply, ThisKind::free},
    {1e-4, 1e-4, 10}, {0, 0, ZEPH_FILL_MAX_AVERAGE, 2});

precon* precon_ildlt_bk_create() { return new_precon(ildlt_bk_class).release(); }

// The values are stored unchecked; the pair mode and the dropping style are looked at in setup.
precon* precon_ildlt_bk_create_param(int drop_style, int pivot2x2, int fill_strategy, int marker_mode, double fill,
                                     double drop, double small_pivot) {
    Owned<precon> p = new_precon(ildlt_bk_class);
    p->ipar[drop_style_slot] = drop_style;
    p->ipar[pairs_slot] = pivot2x2;
    p->ipar[fill_strategy_slot] = fill_strategy;
    p->ipar[marker_slot] = marker_mode;
    p->dpar[fill_slot] = fill;
    p->dpar[drop_slot] = drop;
    p->dpar[small_pivot_slot] = small_pivot;
    return p.release();
}

int precon_ildlt_bk_setup(precon* P, smat* A) { return ThisKind::setup(P, A); }
void precon_ildlt_bk_free(precon* P) { ThisKind::free(P, -1); }

vec* precon_ildlt_bk_apply(vec* dst, precon* P, const vec* b) {
    here.require(P, "precon != NULL");
    return ThisKind::apply(dst, P, b);
}

smat* precon_ildlt_bk_get_L(const precon* P) { return plain_l(ThisKind::object(P).factor(), 1).release(); }
smat* precon_ildlt_bk_get_D(const precon* P) { return plain_d(ThisKind::object(P).factor()).release(); }

// L, D and E, and two bits for each position.
double precon_ildlt_bk_get_mem(const precon* P) {
    const ildlt_info& factor = ThisKind::object(P).factor();
    constexpr double records = sizeof(smat) + 2 * sizeof(vec) + 6 * sizeof(void*);
    // An entry of L takes 8 bytes for its value and 4 for its column, a row 4 for its start and 8
    // each in D and E: 1000 entries in 100 rows make 12000 + 2000 bytes before the bits and
    // records.
    return 12.0 * factor.L->nnz + (4 + 2 * 8.0) * factor.L->m + 2 * 4.0 * factor.piv2x2->nwords + records;
}
