// ILDLT_PM: 1x1 pivots in an order that the caller gives.
#include "ZEPH/corelib/precons/incomplete/elimination.hpp"
#include "ZEPH/corelib/solvers/precons.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

// Computes an incomplete L D L^T with 1x1 pivots only, in a fixed order, and solves with it as a
// preconditioner. set_up takes the options from the precon, eliminates the rows one by one and
// keeps the finished factor, which apply needs. Nothing is delayed or paired, so a pivot that is
// too small is raised instead. The order is borrowed from the caller and is read again in each
// set_up, so it has to outlive the preconditioner.
constexpr Source here{"src/ZEPH/corelib/precon_ildlt_perm"};

enum DoubleSlot { drop_slot, fill_slot };
enum IntSlot { drop_style_slot = 0, fill_strategy_slot = 1, entries_slot = 7 };

constexpr double smallest_pivot = 1e-8;

class OrderedFactor {
public:
    explicit OrderedFactor(const perm* order) : order_(order) {}

    void set_up(precon& p, const smat& a) {
        // The old factor goes first, so a setup that ends early leaves is_set_up false and the
        // entry count 0.
        factor_.reset();
        p.ipar[entries_slot] = 0;
        log_statistics("Setting up incomplete LDL^T + PERM (%s dropping, %4.1e, %4.1e) ...",
                       drop_style_name(p.ipar[drop_style_slot]), p.dpar[drop_slot], p.dpar[fill_slot]);
        const Timer timer;
        const Index mean_limit = announce_fill_limit(here, p.ipar[fill_strategy_slot], a, p.dpar[fill_slot]);
        if (!a.sym) log_warning(symmetric_only);
        admit_matrix(a, this_ldlt, Admitted::real);

        Elimination<double> elimination(a, order_);
        const int perturbed = eliminate(elimination, p, a, mean_limit);
        factor_ = elimination.finish();

        const Index stored = factor_->L->nnz;
        const EliminationCounts& counts = elimination.counts();
        p.ipar[entries_slot] = saturated(stored);
        log_statistics("[ILDLT_PM finished.  nnz(L): %d,  mat: %d  (%7.2f%%).]", saturated(stored), a.nnz,
                       percent(stored, a.nnz));
        log_statistics("ILDLT_PM took %f secs.", timer.seconds());
        log_blank_line();
        log_statistics("Perturbed entries:           %8d", perturbed);
        log_blank_line();
        log_loss("Number of dropped entries:   ", counts.below_singles.dropped, stored);
        log_blank_line();
        log_loss("Number of clipped entries:   ", counts.clipped_entries, stored);
        log_statistics("Number of clipped rows:      %8d", counts.clipped_columns);
    }

    bool is_set_up() const { return bool(factor_); }

    void apply(vec& out, const vec& in) const {
        here.require(factor_->L->m == in.n, "info->L->m == x->n");
        // The factor carries its own permutation; it is passed only if an order was given.
        solve_ldlt(*factor_, out, in, order_ ? factor_->perm : nullptr);
    }

    // L, D, two work vectors and the order.
    double bytes() const {
        constexpr double records = 3 * sizeof(vec) + sizeof(smat) + sizeof(perm) + 6 * sizeof(void*);
        // For 1000 entries and 100 rows: 12 * 1000 + 32 * 100 = 15200 bytes and the records.
        // Before set_up only the records count.
        return records + (factor_ ? 12.0 * factor_->L->nnz + (4 + 3 * 8.0 + 4) * factor_->L->m : 0);
    }

private:
    // Returns how many pivots were perturbed.
    int eliminate(Elimination<double>& elimination, const precon& p, const smat& a, Index limit) const {
        const bool by_own_row = p.ipar[fill_strategy_slot] == ZEPH_FILL_MAX_PER_COLUMN;
        // order_ gives the position of each row, the inverse the row at each position: for {2, 0,
        // 1} it is {1, 2, 0}, so step 0 takes row 1. The length of a row is looked up in the
        // matrix as given, hence this detour.
        const Owned<perm> row_at = by_own_row && order_ ? inverse_perm(*order_) : nullptr;
        int perturbed = 0;
        elimination.admit(a.m);
        // Each step accepts exactly one row, so a.m steps empty the queue.
        for (Index k = 0; k < a.m; ++k) {
            if (by_own_row)
                limit = fill_limit(completed_length(a, row_at ? row_at->p[k] : k), 1, p.dpar[fill_slot], a.m);
            const double d = elimination.form_column();
            // The reference is taken from d before it is raised, and after form_column, since it
            // is also given the elimination.
            const double threshold = p.dpar[drop_slot] * drop_reference(p.ipar[drop_style_slot], d, elimination);
            const bool is_small = std::abs(d) < smallest_pivot;
            perturbed += is_small;
            elimination.accept(is_small ? raised_to(smallest_pivot, d) : d, {threshold, limit});
        }
        return perturbed;
    }

    const perm* order_;  // the caller's, or null
    Owned<ildlt_info> factor_;
};

using ThisKind = Kind<OrderedFactor>;

}  // namespace

constinit const precon ildltpm_class = class_record(
    "ILDLT_PM",
    {precon_ildltpm_create, precon_ildltpm_setup, precon_ildltpm_apply, precon_ildltpm_apply, ThisKind::free},
    {0.0015, 10}, {0, ZEPH_FILL_MAX_AVERAGE});

// Without an order the rows keep the natural one.
precon* precon_ildltpm_create() { return ThisKind::create(ildltpm_class, nullptr).release(); }

precon* precon_ildltpm_create_param(int drop_style, int fill_strategy, const perm* order, double drop, double fill) {
    Owned<precon> p = ThisKind::create(ildltpm_class, order);
    p->ipar[drop_style_slot] = drop_style;
    p->ipar[fill_strategy_slot] = fill_strategy;
    p->dpar[drop_slot] = drop;
    p->dpar[fill_slot] = fill;
    return p.release();
}

int precon_ildltpm_setup(precon* P, smat* A) { return ThisKind::setup(P, A); }
vec* precon_ildltpm_apply(vec* dst, precon* P, const vec* b) { return ThisKind::apply(dst, P, b); }
double precon_ildltpm_get_mem(const precon* P) { return ThisKind::object(P).bytes(); }

void precon_ildltpm_free(precon* P) {
    here.require(P, "precon != NULL");
    ThisKind::free(P, -1);
}
