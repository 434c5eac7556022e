// ILDLT_STPIV: pivots of order 1, or of two neighbours. A pivot is delayed if it is small or if it would let the
// inverse of L grow beyond kappa (Bollhoefer and Saad, 2006). Rows are interchanged only for a small pivot that cannot
// be delayed any more. Real or complex symmetric.
#include "ZEPH/corelib/precons/incomplete/precon_ildlt_stpiv.hpp"

#include "ZEPH/corelib/precons/incomplete/inverse_growth.hpp"
#include "ZEPH/corelib/precons/incomplete/pivoting_record.hpp"

namespace veldris::zeph {
namespace {

// Factorizes a real or complex symmetric matrix into L D L^T and also reports its inertia and log
// determinant. factorize_with_static_pivots checks the options, picks the value type and lets a
// StaticRun do the elimination. Each round forms the front column, may propose a pair, and settles
// it or the single pivot, which means accepting or delaying. The growth estimate is tried out on a
// pivot first and committed only once the pivot is certain to be accepted. In Schur mode the rows
// that remain become the Schur complement.
struct StaticPivots {
    using Info = ildlt_stpiv_info;
    static constexpr PivotingNames names{Source("src/ZEPH/corelib/precon_ildlt_stpiv"), "STPIV", dominant_pairs,
                                         "eigenvector"};

    static void factorize(Info& info, const PivotingSettings& settings, const smat& a) {
        auto [factor, inertia] = factorize_with_static_pivots(settings, a, info.perm);
        hand_over(info, std::move(factor));
        info.n_pos_eig = inertia.positive;
        info.n_neg_eig = inertia.negative;
        info.log_det = inertia.log_determinant;
        info.is_complex = a.is_complex != 0;
    }
};

// For a real pivot, or eigenvalue of one, in a matrix whose entries are about 1.
template <class V>
bool is_weak(V eigenvalue) {
    return !is_complex<V> && modulus(eigenvalue) < 0.01;
}

// The column is addressed by row label, so the sum touches only the listed rows.
template <class V>
double sum_of_moduli(const V* column, std::span<const Index> rows) {
    double sum = 0;
    for (Index i : rows) sum += modulus(column[i]);
    return sum;
}

template <class V>
class StaticRun : PivotingRun<V> {
    using Base = PivotingRun<V>;
    using Base::counts_, Base::elimination_, Base::limit_, Base::settings_;

public:
    // growth_ is given elimination_, which the base has built by then. The last argument also
    // turns the estimate on if only the log wants it. The counters are dereferenced later, so they
    // need a value here.
    StaticRun(const PivotingSettings& settings, const smat& a, const perm* start, Index limit)
        : Base(settings, a, start, limit),
          growth_(elimination_, settings, a.m, settings.kappa > 0 || settings.drops_by_inverse() || logs(1)) {
        counts_.delayed_pairs = counts_.weak_singles = counts_.weak_pair_eigenvalues = 0;
    }

    StaticFactor factorize(const smat& a, const Timer& timer) {
        elimination_.admit(a.m);
        while (this->has_pivots()) {
            const V d = elimination_.form_column();
            const std::optional pair = propose_pair(d);
            if (!pair || !settle_pair(*pair)) settle_single(d);
        }
        if (settings_.leaves_schur) build_schur_complement();

        // finish comes after the Schur complement, and the inertia is read from the finished
        // factor, so the order of these lines matters; the log runs before the factor is moved
        // out.
        Owned<ildlt_info> factor = elimination_.finish();
        counts_.estimate = growth_.largest();
        counts_.inertia = inertia_of(*factor);
        if (factor->L->nnz == 0) log_statistics("Factor is DIAGONAL!");
        log_factorization(StaticPivots::names, a, *factor, timer.seconds(), elimination_.counts(), counts_);
        return {std::move(factor), *counts_.inertia};
    }

private:
    // A stuck pivot looks for its partner with find_partner, others consider only the next row.
    // The cheaper tests come before form_partner, which dominance needs because it compares both
    // columns. Without a proposal the first column stands alone.
    std::optional<PairPivot<V>> propose_pair(V d) {
        if (!this->has_room_for_pair()) return {};
        if (this->is_stuck(d)) {
            const std::optional partner = this->find_partner(d);
            return partner ? std::optional(elimination_.form_partner(*partner)) : std::nullopt;
        }
        if (this->neighbour_is_small()) return {};
        const bool by_dominance = settings_.pair_mode == dominant_pairs;
        if (!by_dominance && !this->neighbour_is_large(d)) return {};
        const PairPivot<V> pair = elimination_.form_partner(this->queue().second());
        if (by_dominance && !dominates_more(pair)) return {};
        return pair;
    }

    // Compares the bounds on the column sums of L: the sums in L D times the norm of the inverse of the pivot.
    bool dominates_more(const PairPivot<V>& pair) const {
        const double first_sum = sum_of_moduli(elimination_.column(), elimination_.rows());
        const double second_sum = sum_of_moduli(elimination_.partner_column(), elimination_.pair_rows());
        const double norm = modulus(pair.beside) + std::max(modulus(pair.first), modulus(pair.second));
        const double determinant = modulus(pair.first * pair.second - pair.beside * pair.beside);
        // Both bounds are multiplied by the two denominators, so nothing is divided by zero. With
        // first = second = 1, beside = 3 and sums 4 and 2, the pair gives 4 * 4 * 1 = 16 against 4
        // * 8 = 32 and wins. A singular pair has determinant 0 and cannot win.
        return std::max(first_sum, second_sum) * norm * modulus(pair.first) < first_sum * determinant;
    }

    // Accepts or delays the pair; false if its first column has to stand alone. Only a Schur complement takes pairs.
    bool settle_pair(const PairPivot<V>& pair) {
        if (settings_.leaves_schur) {
            // Counted on each look, so a delayed pair can count again.
            const int weak = weak_eigenvalues(pair);
            *counts_.weak_pair_eigenvalues += weak;
            if (weak > 0) return delay_pair();
        }
        if (is_singular(pair)) return false;
        if (settings_.leaves_schur || settings_.drops_by_inverse()) {
            // Outside Schur mode the growth of a pair is followed for the threshold only and never
            // delays it.
            const auto trial = growth_.try_out(pair);
            if (settings_.leaves_schur && growth_.is_too_large(trial)) return delay_pair();
            growth_.commit(trial);
        }
        const double estimate = settings_.drops_by_inverse() ? largest_below(pair) * growth_.largest() : 1;
        elimination_.accept(pair, {settings_.threshold(largest_entry(pair), estimate), limit_});
        return true;
    }

    static int weak_eigenvalues(const PairPivot<V>& pair) {
        // Eigenvalues are taken for real pairs only; the constexpr branch keeps that code from
        // being instantiated for complex V.
        if constexpr (is_complex<V>)
            return 0;
        else
            return int(std::ranges::count_if(eigenvalues(pair), is_weak<double>));
    }

    bool delay_pair() {
        ++*counts_.delayed_pairs;
        return this->try_to_delay() && this->try_to_delay();
    }

    // In both columns, below the first row.
    double largest_below(const PairPivot<V>& pair) const {
        double largest = std::max(elimination_.largest_below(), modulus(pair.second));
        for (Index i : elimination_.pair_rows()) largest = std::max(largest, modulus(elimination_.partner_column()[i]));
        return largest;
    }

    void settle_single(V d) {
        if (this->is_small(d, delay_small)) {
            if (this->try_to_delay()) return;
            complain(d);
            // A pivot raised here skips the growth estimate: nothing is tried out or committed.
            return accept_single(this->perturbed(d));
        }
        const V pivot = this->is_small(d, perturb_small) ? this->perturbed(d) : d;
        // The growth is judged by d as computed, though the accepted pivot may be perturbed; only
        // an exact 0 is replaced, as it cannot be divided by.
        const auto trial = growth_.try_out(d == V() ? pivot : d);
        const bool weak = is_weak(pivot);
        *counts_.weak_singles += weak;
        // If the row cannot be delayed, it is noted and accepted in spite of its weakness or
        // growth.
        if (weak || growth_.is_too_large(trial)) {
            if (this->try_to_delay()) return;
            complain(d);
        }
        // Comes before accept_single, whose threshold asks growth_, and while the column is still
        // the current one.
        growth_.commit(trial);
        accept_single(pivot);
    }

    void complain(V d) {
        this->complain_once("SHOULD NOT HAPPEN...");
        this->note_bad(d);
    }

    void accept_single(V pivot) { elimination_.accept(pivot, {growth_.threshold(settings_, pivot), limit_}); }

    // Handles the rows still waiting after the last pivot, with half the drop tolerance. It has to
    // run before finish.
    void build_schur_complement() {
        const Source& here = StaticPivots::names.source;
        here.debug("Building Schur complement of size ... %d \n", this->queue().waiting());
        const Timer timer;
        elimination_.leave_the_rest(settings_.drop / 2);
        here.debug("Building Schur took %.2f secs.\n", timer.seconds());
    }

    InverseGrowth<V> growth_;
};

}  // namespace

StaticFactor factorize_with_static_pivots(const PivotingSettings& settings, const smat& a, const perm* start) {
    const Timer timer;
    const Index limit = announce_setup(StaticPivots::names, settings, a);
    admit_matrix(a, this_ldlt, Admitted::real_or_complex);
    if (a.is_complex && settings.pair_mode == dominant_pairs)
        refuse(Refusal{"is_complex == 0"}, "Maximum dominance pivoting needs a real matrix.");
    // The Csr argument serves only to deduce V; the run reads a itself.
    return visit(a, [&]<class V>(Csr<V>) { return StaticRun<V>(settings, a, start, limit).factorize(a, timer); });
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

// Defines ildlt_stpiv_class, precon_ildlt_stpiv_create, precon_ildlt_stpiv_setup, precon_ildlt_stpiv_apply,
// precon_ildlt_stpiv_free, precon_ildlt_stpiv_fact_free, precon_ildlt_stpiv_get_L, precon_ildlt_stpiv_get_D,
// precon_ildlt_stpiv_get_perm, precon_ildlt_stpiv_get_mem and ildlt_stpiv_fw_bw_solve_ldlt.
PIVOTING_KIND(ildlt_stpiv, "ILDLT_STPIV", StaticPivots, 1)

precon* precon_ildlt_stpiv_create_param(int drop_style, int small_pivots, int pivot2x2, int fill_strategy,
                                        int compensation, vec* target, perm* start, int is_complex, double drop,
                                        double small_pivot, double alpha, double fill) {
    // The braces are filled by position and not in the order of the parameters: fill_strategy
    // comes second, and fill before small_pivot. Swapped values of the same type would still
    // compile.
    Owned<precon> p = new_pivoting_precon<StaticPivots>(
        ildlt_stpiv_class,
        {drop_style, fill_strategy, small_pivots, pivot2x2, compensation, drop, fill, small_pivot, alpha}, target,
        start);
    StaticPivotsKind::object(p.get()).is_complex = is_complex;
    return p.release();
}

void precon_ildlt_stpiv_factorize(ildlt_stpiv_info* info, int drop_style, int fill_strategy, int small_pivots,
                                  int pivot2x2, int compensation, double drop, double fill, double small_pivot,
                                  double alpha, double kappa, const vec* target, int strategy, int schur,
                                  const smat* A) {
    const PivotingSettings settings{drop_style,  fill_strategy, small_pivots, pivot2x2, compensation, drop,      fill,
                                    small_pivot, alpha,         target,       kappa,    strategy,     schur != 0};
    as_contract(StaticPivots::names.source, [&] { StaticPivots::factorize(*info, settings, *A); });
}

void ildlt_stpiv_fw_solve_l(ildlt_stpiv_info* info, vec* y, const vec* b, const perm* p) {
    solve_l(common_fields(*info), *y, *b, p);
}

vec* ildlt_stpiv_bw_solve_lt(ildlt_stpiv_info* info, vec* x, const vec* y, const perm* p) {
    // x may become a new vector of the length and kind of y, so callers go on with the returned
    // pointer.
    x = given_or_new(x, y->n, y->is_complex);
    solve_lt(common_fields(*info), *x, *y, p);
    return x;
}

ildlt_stpiv_info* precon_ildlt_stpiv_fc_split(ildlt_stpiv_info* info, uint32_t nF, smat** V, smat** S) {
    split_factor(common_fields(*info), nF, V, S);
    return info;
}
