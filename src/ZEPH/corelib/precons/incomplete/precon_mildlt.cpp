// MILDLT: each level is scaled, ordered and factorized with static pivots, and the pivots that it delays make the next:
//
//     P S A S P'  ~  [L1  ] [D1  ] [L1' L2']        C, thinned out, is the next level's matrix;
//                    [L2 I] [   C] [     I ]        the last one goes to the direct solver
//
// L1 and L2 stay together, column by column, so a level takes one sweep down and one up (Bollhoefer and Saad, 2006;
// Schenk, Bollhoefer and Roemer, 2006).
#include "ZEPH/corelib/matrices/condest.hpp"
#include "ZEPH/corelib/orderings/equilibration.hpp"
#include "ZEPH/corelib/orderings/fill_reducing.hpp"
#include "ZEPH/corelib/orderings/matchings.hpp"
#include "ZEPH/corelib/orderings/pairs.hpp"
#include "ZEPH/corelib/precons/incomplete/precon_ildlt_stpiv.hpp"
#include "ZEPH/corelib/solvers/precons.hpp"
#include "ZEPH/corelib/solvers/sub_solver.hpp"
#include "common/export.hpp"

using namespace veldris;
using namespace veldris::zeph;

// Indexed by the value of Preordering, so the two lists must keep the same order and length.
extern "C" const char* const own_preorder_style_names[5] = {"Identity", "Metis + Equilibration", "AMD + Equilibration",
                                                            "Metis + 2x2 Matching + Scaling",
                                                            "AMD + 2x2 Matching + Scaling"};
VELDRIS_ALIAS(zeph_preorder_style_names, own_preorder_style_names)

namespace {

constexpr Source here{"src/ZEPH/corelib/precon_mildlt"};

// Positions in dpar, which callers also see, so a slot can't be renumbered alone: the defaults in
// mildlt_class are given by position as well.
enum DoubleSlot {
    drop_slot,
    small_pivot_slot,
    fill_slot,
    kappa_slot,
    schur_drop_slot,
    alpha_slot,
    estimator_slot = 7,
    log_determinant_slot = 32
};
// Positions in ipar. The slots from entries_slot on are results, written by store_results; those
// before it are settings.
enum IntSlot {
    drop_style_slot,
    small_pivots_slot,
    fill_strategy_slot,
    pair_mode_slot,
    preordering_slot,
    most_levels_slot,
    smallest_level_slot,
    compensation_slot,
    entries_slot,
    positive_slot = 10,
    negative_slot,
    perturbed_slot
};

// The values have to stay contiguous, because is_known tests a range and the names are found by
// index.
enum Preordering { natural, dissection, minimum_degree, dissection_of_pairs, minimum_degree_of_pairs };

// Caps the caller's limit in wants_level, and is the fixed part of the sum in
// precon_mildlt_get_mem.
constexpr int most_levels = 32;
constexpr int eigenvector_target = 2;

bool is_known(int preordering) { return preordering >= natural && preordering <= minimum_degree_of_pairs; }

// Translates the record's slots for the factorization of one level. The target is missing here,
// since it changes from level to level and add_level fills it in.
PivotingSettings level_settings(const precon& p) {
    const double estimator = p.dpar[estimator_slot];
    return {.drop_style = p.ipar[drop_style_slot],
            .fill_strategy = p.ipar[fill_strategy_slot],
            .small_pivots = p.ipar[small_pivots_slot],
            .pair_mode = p.ipar[pair_mode_slot] == no_pairs ? int(neighbour_pairs) : p.ipar[pair_mode_slot],
            .compensation = p.ipar[compensation_slot],
            .drop = p.dpar[drop_slot],
            .fill = p.dpar[fill_slot],
            .small_pivot = p.dpar[small_pivot_slot],
            .alpha = p.dpar[alpha_slot],
            .kappa = p.dpar[kappa_slot],
            .estimator = std::abs(estimator) < INT32_MAX ? int(estimator) : -1,
            .leaves_schur = true};
}

void announce(const precon& p) {
    const int preordering = p.ipar[preordering_slot];
    here.debug(" - max. # levels:      %d\n", p.ipar[most_levels_slot]);
    here.debug(" - min. level size:    %d\n", p.ipar[smallest_level_slot]);
    here.debug(" - level preordering:  %s\n",
               is_known(preordering) ? own_preorder_style_names[preordering] : "unknown");
    here.debug(" - max fill per col:   %.1f\n", p.dpar[fill_slot]);
    here.debug(" - drop thresh:        % .2e\n", p.dpar[drop_slot]);
    here.debug(" - sparsify Schur:     % .2e\n", p.dpar[schur_drop_slot]);
    here.debug(" - kappa:              %.2f\n", p.dpar[kappa_slot]);
    here.debug(" - L^(-1) cond. est.:  %s\n", condest::strategy_name(level_settings(p).estimator));
}

// Returns the scaling, if the preordering has one. An empty `order` receives the order; otherwise it is not computed.
Owned<vec> preorder(int preordering, const smat& a, Owned<perm>& order) {
    if (!is_known(preordering)) give_up(Ending::unavailable, "Unknown reordering `%d'.", preordering);
    const auto reduce_fill =
        preordering == dissection || preordering == dissection_of_pairs ? order_by_dissection : order_by_amd;
    // For the natural order this identity is the result. When an order was handed in, it is
    // scratch space and is discarded at the end.
    Owned<perm> computed = identity_perm(a.m);
    Owned<vec> scaling;
    if (preordering == dissection || preordering == minimum_degree) {
        if (!order) reduce_fill(a, *computed);
        scaling = equilibrate(a);
    } else if (preordering != natural) {
        scaling = new_vec(a.m);
        // Even with a given order the matching runs again, because the scaling depends on the
        // values, which may have changed since the order was made.
        if (order)
            pair_and_scale(a, *computed, *scaling, match_mps, *new_bits(a.m));
        else
            order_in_pairs(a, *computed, *scaling, match_mps, reduce_fill, *new_bits(a.m));
    }
    if (!order) order = std::move(computed);
    return scaling;
}

// One incomplete factorization with what is needed to enter and leave its numbering. The factor
// also owns the work vector that solve uses.
struct Level {
    Owned<ildlt_info> factor;  // without the Schur complement
    Owned<vec> scaling;        // or none

    // L is held with a row for each eliminated pivot and a column for each unknown. A level of 100
    // unknowns that delays 15 has L->n = 100 and L->m = 85.
    Index order() const { return factor->L->n; }
    Index eliminated() const { return factor->L->m; }

    // work = P S b
    template <class V>
    void load(std::span<V> work, const V* b) const {
        // positions[i] is the new place of unknown i. The scaling is indexed by the old number, so
        // it is applied to b[i] before the move; unload reads through the same map backwards.
        const int32_t* positions = factor->perm->p;
        const double* s = scaling ? scaling->v : nullptr;
        for (size_t i = 0; i < work.size(); ++i) work[positions[i]] = s ? b[i] * s[i] : b[i];
    }

    // x = S P' work
    template <class V>
    void unload(V* x, std::span<V> work) const {
        const int32_t* positions = factor->perm->p;
        const double* s = scaling ? scaling->v : nullptr;
        for (size_t i = 0; i < work.size(); ++i) x[i] = s ? work[positions[i]] * s[i] : work[positions[i]];
    }
};

// Sums over the levels, and what the direct solver reports. Only add_coarse_level sets the last
// two fields.
struct Totals {
    Inertia inertia;
    int32_t perturbed = 0;
    Index coarse_entries = 0;

    // For a real symmetric matrix, neither scaling nor elimination changes the signs of the
    // eigenvalues, so the counts of the pivots and of the Schur complement add up: 60 and 25 at
    // one level plus 10 and 5 in the coarse matrix make 70 positive and 30 negative.
    void add(const Inertia& more) {
        inertia.positive += more.positive;
        inertia.negative += more.negative;
        inertia.log_determinant += more.log_determinant;
    }
};

// Holds the chain of levels and the coarse matrix. set_up builds the chain from the top, and solve
// walks down it and back. The sub-solver for the coarse matrix belongs to the record, not to this
// object.
class Multilevel {
public:
    // Keeps the pointer without copying the vector, so the target must outlive each set_up that
    // uses compensation.
    explicit Multilevel(const vec* target = nullptr) : target_(target) {}

    bool is_set_up() const { return is_set_up_; }
    // The coarse matrix counts as a level, so its index is levels_.size().
    int count() const { return levels_.size() + bool(coarse_); }

    void set_up(precon& p, const smat& a) {
        // These two phases reuse the first order and the sub-solver of an earlier setup; other
        // phases discard both and start afresh.
        const bool refactorizes = p.phase == VELDRIS_FACTORIZE || p.phase == VELDRIS_FACTORIZE_SOLVE;
        release_levels();
        // The totals have just been cleared, so this resets the results in the record. If the
        // setup is refused below, no numbers of the previous matrix remain there.
        store_results(p);
        if (!refactorizes || (first_order_ && first_order_->n != a.m)) first_order_.reset();
        if (!refactorizes) release_direct(p);

        log_statistics("Setting up MILDL^T ML precon ...");
        p.is_complex = a.is_complex != 0;
        if (!a.sym) refuse("MILDLT needs a matrix in symmetric storage.");
        admit_matrix(a, "MILDLT", Admitted::real_or_complex);
        announce(p);
        const Timer timer;
        log_statistics("  A->nnz  %d %d", a.nnz, a.sym);
        // A failure can come after some levels are finished. They are released together with the
        // sub-solver, so that no partial chain is left to be applied.
        try {
            build(p, a);
        } catch (...) {
            release_levels();
            release_direct(p);
            throw;
        }
        log_statistics("MILDLT took %f secs (%d levels).", timer.seconds(), count());
        log_blank_line();
        log_summary(p, a);
        store_results(p);
        record_ = &p;
        // An analysis yields no factors to solve with, so mildlt_solve_rec refuses until a later
        // setup has factorized.
        is_set_up_ = p.phase != VELDRIS_ANALYSE;
    }

    // The order of the first level stays.
    void release_levels() {
        is_set_up_ = false;
        levels_.clear();
        coarse_.reset();
        totals_ = {};
    }

    void apply(vec& out, const vec& in) const {
        // With no level at all, as for an empty matrix, out is left as it was.
        if (count() > 0) solve(0, out, in);
    }

    // x may be b.
    void solve(size_t l, vec& x, const vec& b) const {
        // Reached only if a coarse matrix exists: without one, the last level has delayed nothing,
        // and the recursion stops at the test of delayed.n.
        if (l == levels_.size()) return solve_exactly(*record_->direct, x, b);
        const Level& level = levels_[l];
        vec& work = *level.factor->work_x;
        here.require(b.n == work.n && x.n >= work.n, "b->n == level->nf + level->nc");
        here.require(bool(b.is_complex) == work.is_complex && bool(x.is_complex) == work.is_complex,
                     "b->is_complex == precon->is_complex");
        visit_entries(work, [&]<class V>(std::span<V> values) {
            level.load(values, entries<V>(b).data());
            sweep_down(*level.factor, work);
            // A view of the end of work, not a copy. With 100 unknowns and 85 eliminated, it
            // covers places 85 to 99. The next level overwrites these with its solution, and the
            // sweep up needs them there to correct the first 85.
            vec delayed = part(work, level.eliminated(), level.order() - level.eliminated());
            if (delayed.n > 0) solve(l + 1, delayed, delayed);
            divide_and_sweep_up(*level.factor, work);
            level.unload(entries<V>(x).data(), values);
        });
    }

private:
    // Each round replaces matrix by the Schur complement that the level leaves, until wants_level
    // declines. It works on a copy, since scaling changes the matrix in place.
    void build(precon& p, const smat& a) {
        Owned<smat> matrix = copy(a);
        Owned<vec> target = first_target(p, a);
        while (wants_level(p, *matrix)) {
            log_blank_line();
            log_statistics("Factorizing level %d ...", count());
            Owned<perm> later_order;
            // Only the first order is kept for a later setup. The order of a deeper level depends
            // on which pivots were delayed, and so on the values, and is thrown away after use.
            Owned<perm>& order = levels_.empty() ? first_order_ : later_order;
            Owned<vec> scaling = preorder(p.ipar[preordering_slot], *matrix, order);
            // The next matrix arises only from a numerical factorization, so an analysis ends with
            // the first order. If no level is wanted, it goes on to analyse the whole matrix as
            // the coarse one.
            if (p.phase == VELDRIS_ANALYSE) return;
            matrix = add_level(p, std::move(matrix), *order, std::move(scaling), target);
        }
        if (matrix->m > 0)
            add_coarse_level(p, std::move(matrix));
        else
            release_direct(p);
    }

    // The vector that the compensation keeps exact, of the matrix's kind.
    Owned<vec> first_target(const precon& p, const smat& a) const {
        const int mode = p.ipar[compensation_slot];
        if (mode == 0 || mode == eigenvector_target) return nullptr;
        admit_target(target_, a);
        // The target is copied into a vector of the matrix's kind, as the levels scale, permute
        // and shorten it. Mode 0 needs none, and eigenvector_target is refused in add_level.
        Owned<vec> target = zero_vec(a.m, a.is_complex);
        copy(*target, *target_);
        return target;
    }

    bool wants_level(const precon& p, const smat& matrix) const {
        // A level that eliminated nothing would hand on a matrix of the same order again, so the
        // rest goes to the direct solver.
        if (!levels_.empty() && levels_.back().eliminated() == 0) return false;
        // The comparison is signed and takes a negative minimum as 0, so an empty matrix never
        // makes a level.
        const bool is_large = int64_t(matrix.m) > std::max(p.ipar[smallest_level_slot], 0);
        // One place is reserved for the coarse matrix. A limit of 3 permits two incomplete levels,
        // since 0 + 1 and 1 + 1 are below 3 but 2 + 1 is not; a limit of 1 sends the whole matrix
        // to the direct solver.
        return is_large && count() + 1 < std::min(p.ipar[most_levels_slot], most_levels);
    }

    // Returns the next level's matrix, and leaves its target.
    Owned<smat> add_level(const precon& p, Owned<smat> matrix, const perm& order, Owned<vec> scaling,
                          Owned<vec>& target) {
        if (scaling) {
            scale(*matrix, *scaling, *scaling);
            // The pivots give the determinant of S A S, which is that of A times the square of
            // each s. For A = 8 and s = 0.5 the pivot is 2, and log 2 - 2 log 0.5 = log 8.
            for (double s : doubles(*scaling)) totals_.inertia.log_determinant -= 2 * std::log(s);
            // S A S applied to t / s equals S A t, so dividing by the scaling carries the target
            // over to the scaled matrix.
            if (target) divide_entries(*target, *scaling);
        }
        if (p.ipar[compensation_slot] == eigenvector_target) give_up(Ending::unavailable, "ARPACK not available!");
        PivotingSettings settings = level_settings(p);
        // Only borrowed by the settings, so target may be replaced only after the factorization.
        settings.target = target.get();
        auto [factor, inertia] = factorize_with_static_pivots(settings, *matrix, &order);
        log_blank_line();
        totals_.add(inertia);

        // Has to be computed before the next line, which replaces matrix by the Schur complement.
        const Index eliminated = matrix->m - factor->schur_size;
        matrix = cut_off_schur_complement(*factor, eliminated);
        if (matrix->m > 0 && target) {
            // Uses the factor's own permutation, not `order`, because delayed pivots have moved to
            // the end. The tail of the target then belongs to the unknowns of the next matrix.
            scatter(*target, *target, *factor->perm);
            target = copy(part(*target, eliminated, matrix->m));
            smat_sparsify_compens_sym(matrix.get(), target.get(), p.dpar[schur_drop_slot]);
        } else if (matrix->m > 0) {
            smat_filter(matrix.get(), p.dpar[schur_drop_slot]);
        }
        levels_.push_back({std::move(factor), std::move(scaling)});
        return matrix;
    }

    // A sub-solver that is left from an earlier setup keeps its analysis if the pattern is the same.
    void add_coarse_level(precon& p, Owned<smat> matrix) {
        log_blank_line();
        log_statistics("Factorizing coarse grid matrix ...");
        coarse_ = std::move(matrix);
        insert_zero_diagonal(*coarse_);  // in a diagonal matrix, the sub-solver raises only the zeros that are stored
        SubSolver& direct = direct_of(p, *coarse_);
        // The determinant is requested before factorizing because its logarithm is read below and
        // added to the totals.
        direct.insist_on(VELDRIS_IPARAM_DETERMINANT, 1);
        if (p.phase == VELDRIS_ANALYSE) {
            refuse_unless_done(direct.analyse(*coarse_, Controls::of(p)));
        } else {
            refuse_unless_done(direct.factorize(*coarse_, Controls::of(p), SubSolver::Listing::on));
            coarse_->log_determinant = direct.dparam[VELDRIS_DPARAM_LOG_DETERMINANT];
            totals_.add({coarse_->positive_eigenvalues, coarse_->negative_eigenvalues, coarse_->log_determinant});
            totals_.perturbed = direct.iparam[VELDRIS_IPARAM_PERTURBED_PIVOTS];
        }
        // A negative report is taken as 0; Index is unsigned and would turn it into a huge count.
        totals_.coarse_entries = std::max(direct.iparam[VELDRIS_IPARAM_FACTOR_ENTRIES], 0);
    }

    // Summed in 64 bits, since several levels together may exceed what an Index holds;
    // store_results then saturates the sum to fit ipar.
    uint64_t stored_entries() const {
        uint64_t sum = totals_.coarse_entries;
        for (const Level& level : levels_) sum += level.factor->L->nnz;
        return sum;
    }

    void log_summary(const precon& p, const smat& a) const {
        const bool analyses = p.phase == VELDRIS_ANALYSE;
        log_statistics(analyses ? " Level Summary (without incomplete factorization):" : " Level Summary:");
        log_statistics(analyses ? " =================================================" : " ==============");
        // Both percentages refer to the original matrix, so the orders of the levels may add up to
        // more than 100%: each level also counts the unknowns it passes on.
        const auto log_level = [&](int l, Index order, Index stored) {
            log_statistics("  Level %d: %7d (%3.0f%%),  nnz(fact+V):%10d (%7.2f%%)", l, order, percent(order, a.m),
                           saturated(stored), percent(stored, a.nnz));
        };
        for (size_t l = 0; l < levels_.size(); ++l) log_level(l, levels_[l].order(), levels_[l].factor->L->nnz);
        if (coarse_) log_level(levels_.size(), coarse_->m, totals_.coarse_entries);
        log_statistics("                              tot. nnz.:%10d (%7.2f%%)", saturated(stored_entries()),
                       percent(stored_entries(), a.nnz));
        if (analyses) return;
        log_blank_line();
        log_statistics("Total number of positive eig.:     %8d", totals_.inertia.positive);
        log_statistics("Total number of negative eig.:     %8d", totals_.inertia.negative);
        log_statistics("Log of determinate (MILDT)   :     %12.9e", totals_.inertia.log_determinant);
        log_statistics("Total number of perturbed_pivot.:     %8d", totals_.perturbed);
    }

    // Called with cleared totals at the start of set_up and with the final ones after success.
    void store_results(precon& p) const {
        p.ipar[entries_slot] = saturated(stored_entries());
        p.ipar[positive_slot] = totals_.inertia.positive;
        p.ipar[negative_slot] = totals_.inertia.negative;
        p.ipar[perturbed_slot] = totals_.perturbed;
        p.dpar[log_determinant_slot] = totals_.inertia.log_determinant;
    }

    // Borrowed from the caller, and read while building only.
    const vec* target_;
    const precon* record_ = nullptr;  // which owns the sub-solver
    Owned<perm> first_order_;         // before any pivot was delayed
    // Index 0 is the level of the given matrix; each later one factorizes what its predecessor
    // delayed.
    Scratch<Level> levels_;
    Owned<smat> coarse_;
    Totals totals_;
    bool is_set_up_ = false;
};

using ThisKind = Kind<Multilevel>;

}  // namespace

// The defaults fill the first slots in order: drop 1e-4, small pivot 1e-4 and fill 10, then drop
// style 0, small pivots 0 and the fill strategy.
constinit const precon mildlt_class = class_record(
    "MILDLT", {precon_mildlt_create, precon_mildlt_setup, precon_mildlt_apply, precon_mildlt_apply, precon_mildlt_free},
    {1e-4, 1e-4, 10}, {0, 0, ZEPH_FILL_MAX_AVERAGE});

precon* precon_mildlt_create() { return ThisKind::create(mildlt_class).release(); }

// Stores the settings without checking them; unsuitable values come to light during setup. The two
// caller arrays are kept as pointers, not copied.
precon* precon_mildlt_create_param(int drop_style, int preordering, int max_levels, int min_level_size,
                                   int fill_strategy, int compensation, const vec* target, int strategy,
                                   int small_pivots, int pivot2x2, int is_complex, int32_t* iparam, double* dparam,
                                   double kappa, double fill, double drop, double schur_drop, double small_pivot,
                                   double alpha) {
    Owned<precon> p = ThisKind::create(mildlt_class, target);
    p->ipar[drop_style_slot] = drop_style;
    p->ipar[preordering_slot] = preordering;
    p->ipar[most_levels_slot] = max_levels;
    p->ipar[smallest_level_slot] = min_level_size;
    p->ipar[fill_strategy_slot] = fill_strategy;
    p->ipar[compensation_slot] = compensation;
    p->ipar[small_pivots_slot] = small_pivots;
    p->ipar[pair_mode_slot] = pivot2x2;
    // An int fits a double exactly, so level_settings gets the same number back.
    p->dpar[estimator_slot] = strategy;
    p->dpar[kappa_slot] = kappa;
    p->dpar[fill_slot] = fill;
    p->dpar[drop_slot] = drop;
    p->dpar[schur_drop_slot] = schur_drop;
    p->dpar[small_pivot_slot] = small_pivot;
    p->dpar[alpha_slot] = alpha;
    p->is_complex = is_complex;
    p->caller_iparam = iparam;
    p->caller_dparam = dparam;
    return p.release();
}

int precon_mildlt_setup(precon* P, smat* A) { return ThisKind::setup(P, A); }

vec* precon_mildlt_apply(vec* dst, precon* P, const vec* b) {
    here.require(P, "precon != NULL");
    return ThisKind::apply(dst, P, b);
}

// Enters the recursion at a chosen level. b must have the order of that level's matrix, not of the
// whole one; the highest permitted index may be the coarse matrix, which is solved directly.
vec* mildlt_solve_rec(int level, vec* dst, precon* P, const vec* b) {
    const Multilevel& levels = ThisKind::object(P);
    here.require(P->is_complex == 0 || P->is_complex == 1, "is_complex == 0 || is_complex == 1");
    here.require(levels.is_set_up() && level >= 0 && level < levels.count(), "level < nlevels");
    dst = given_or_new(dst, b->n, b->is_complex);
    levels.solve(level, *dst, *b);
    return dst;
}

void precon_mildlt_free(precon* P, int phase) {
    here.require(P, "precon != NULL");
    // Released for whatever phase is given, unlike the object itself.
    release_direct(*P);
    constexpr int final_phases[] = {VELDRIS_RELEASE_ALL, 0, VELDRIS_ANALYSE, VELDRIS_ANALYSE_FACTORIZE,
                                    VELDRIS_ANALYSE_FACTORIZE_SOLVE};
    if (std::ranges::count(final_phases, phase) > 0)
        ThisKind::free(P, phase);
    else
        ThisKind::object(P).release_levels();
}

// A record for each possible level, and one more for each that is built.
double precon_mildlt_get_mem(const precon* P) {
    constexpr double level_bytes = 56;
    // Counts records, not the entries of the factors. Two levels and a coarse matrix give 16 + (32
    // + 3) * 56 = 1976 bytes.
    return 16 + (most_levels + ThisKind::object(P).count()) * level_bytes;
}
