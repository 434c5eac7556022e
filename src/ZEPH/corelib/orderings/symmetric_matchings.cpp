// Matchings in which each variable is the partner of its partner: two greedy ones, and one from the assignment problem.
#include <cfloat>

#include "ZEPH/corelib/orderings/bridge.hpp"
#include "ZEPH/corelib/orderings/equilibration.hpp"
#include "analysis/matching.hpp"
#include "analysis/stored_weights.hpp"
#include "zeph/matchings.h"

namespace veldris::zeph {
namespace {

constexpr const OrderingSource& here = symmatch_source;

// The default argument is evaluated where require_room is called, so a failed check names the
// exported function.
void require_room(const smat& a, perm* partner, const bitvec& members, const vec& scale,
                  const char* function = __builtin_FUNCTION()) {
    here.fitting(a, partner, function);
    here.require(members.size >= a.m, "pair_members->size >= A->m", function);
    here.require(scale.n >= a.m, "scale->n >= A->m", function);
}

// Matching goes on after the warning. The greedy passes take partners right of the diagonal only,
// so differing values below it go unnoticed.
void warn_of_general_storage(const smat& a) {
    if (!a.sym) log_warning("Match only really symmetric matrices!");
}

// n counts variables, not cycles: with n = 7 and 3 singles, the other 4 variables form 2 pairs.
void log_cycle_lengths(Index n, Index singles) {
    log_statistics("Cycle lengths:  (len 1: %d) (len 2: %d)", singles, (n - singles) / 2);
}

// An infinite quotient, as for size 0, becomes DBL_MAX, and a zero one, as for an infinite size,
// becomes DBL_MIN.
double reciprocal(double size) { return std::clamp(1 / size, DBL_MIN, DBL_MAX); }

// What both greedy matchings write and tell.
class GreedyMatching {
public:
    GreedyMatching(const smat& a, perm& partner, bitvec& members, vec& scale)
        : a_(a), partner_(partner), members_(members), scale_(scale) {
        warn_of_general_storage(a);
        here.debug("Greedy symmetric matching ...\n");
        // The bits double as the marks of taken variables, so one left from an earlier call would
        // make a free variable look paired.
        clear_bits(members);
    }

    bool is_paired(Index i) const { return bit(members_, i); }

    void pair(Index i, Index j, double factor) {
        partner_.p[i] = int32_t(j);
        partner_.p[j] = int32_t(i);
        set_bit(members_, i);
        set_bit(members_, j);
        scale_.v[i] = scale_.v[j] = factor;
    }

    void leave_single(Index i, double least_diagonal) {
        const double size = diagonal_size(a_, i);
        // A NaN compares false here and counts as bad. A good diagonal of 4 gets the factor 0.5,
        // which scales it to 0.5 * 4 * 0.5 = 1; a bad one gets the factor 1.
        const bool good = size >= least_diagonal;
        partner_.p[i] = int32_t(i);
        scale_.v[i] = good ? reciprocal(std::sqrt(size)) : 1;
        ++singles_;
        if (!good && bad_diagonals_++ == 0) log_warning("Bad diagonal matched in %d.", i);
    }

    void report() const {
        if (bad_diagonals_ > 0) here.debug("Bad matched diagonals:  %8d\n", bad_diagonals_);
        log_statistics("Greedy symmetric matching took %f secs.", timer_.seconds());
        log_cycle_lengths(a_.m, singles_);
    }

private:
    const smat& a_;
    perm& partner_;
    bitvec& members_;
    vec& scale_;
    Timer timer_;
    Index singles_ = 0, bad_diagonals_ = 0;
};

// Rows go upwards and look only at j > i, so a variable once left single is never taken later and
// its factor stands.
template <class V>
void pair_with_largest_free(Csr<V> a, GreedyMatching& matching) {
    for (Index i = 0; i < a.rows; ++i) {
        if (matching.is_paired(i)) continue;
        Index best = i;
        // Starting at 0 with a strict comparison keeps stored zeros from being matched; among
        // equal sizes the first stored wins.
        double largest = 0;
        for (Index k : a.row(i)) {
            const Index j = a.columns[k];
            if (const double size = modulus(a.values[k]); j > i && size > largest && !matching.is_paired(j)) {
                best = j;
                largest = size;
            }
        }
        if (best == i)
            matching.leave_single(i, 1e-8);
        else
            matching.pair(i, best, reciprocal(largest));
    }
}

// Rows go downwards, so an unpaired j > i has already been left single, and pair replaces its
// partner and factor. Row i itself cannot have been taken yet, hence no test for it.
template <class V>
void pair_with_first_free(Csr<V> a, GreedyMatching& matching) {
    for (Index i = a.rows; i-- > 0;) {
        const auto row = a.row(i);
        const auto is_free = [&](Index k) { return a.columns[k] > i && !matching.is_paired(a.columns[k]); };
        if (const auto found = std::ranges::find_if(row, is_free); found == row.end())
            matching.leave_single(i, 1e-16);
        else
            matching.pair(i, a.columns[*found], reciprocal(std::max(1.0, modulus(a.values[*found]))));
    }
}

// Cuts the cycles into pairs. Where a singular matrix's cycle was closed without an entry, there is none.
void store_pairs(Csr<double> g, Array<int>& row_of, perm& partner, bitvec& members) {
    const Owned<permcycle> pairs = split_into_pairs(*cycles_of({g.rows, row_of.data()}));
    // Every variable starts as its own partner, so one swap below links a pair, and a skipped
    // cycle leaves its members single.
    set_identity(partner);
    clear_bits(members);
    Index singles = g.rows;
    for (Index c = 0; c < pairs->ncycles; ++c) {
        const std::span<const Index> pair = cycle(*pairs, c);
        if (pair.size() < 2 || g.find(pair[1], pair[0]) == g.absent) continue;
        std::swap(partner.p[pair[0]], partner.p[pair[1]]);
        for (Index member : pair) set_bit(members, member);
        singles -= 2;
    }
    log_cycle_lengths(g.rows, singles);
}

// Augmenting paths cannot pass odd cycles, so rows and columns are matched apart. The search starts from the duals of
// the equilibration, which u holds on return.
Assignment match_symmetric_weights(const smat& weights, perm& partner, bitvec& members, vec& u) {
    const Csr<double> g = real_view(weights);
    find_symmetric_duals(weights, u);
    Assignment matching =
        stop_on_failure([&] { return match_square(stored_weights(g), start_from_duals(u.v, int(g.cols))); });
    store_pairs(g, matching.row_of, partner, members);
    return matching;
}

// The transposed matching is as good, so the mean of both duals is tight on the same entries.
void store_mean_duals(const Assignment& matching, vec& u) {
    // A variable with row log 1 and column log 3 gets the dual -(1 + 3) / 2 = -2.
    for (size_t i = 0; i < matching.row_log.size(); ++i) u.v[i] = -(matching.row_log[i] + matching.column_log[i]) / 2;
}

}  // namespace
}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

int smat_symmatch_greedy(const smat* A, perm* match, bitvec* pair_members, vec* scale) {
    require_room(*A, match, *pair_members, *scale);
    GreedyMatching matching(*A, *match, *pair_members, *scale);
    visit(*A, [&](auto a) { pair_with_largest_free(a, matching); });
    matching.report();
    return 1;
}

int smat_symmatch_greedy2(const smat* A, perm* match, bitvec* pair_members, vec* scale) {
    require_room(*A, match, *pair_members, *scale);
    GreedyMatching matching(*A, *match, *pair_members, *scale);
    visit(*A, [&](auto a) { pair_with_first_free(a, matching); });
    matching.report();
    return 1;
}

int smat_symmatch_mps(const smat* A, perm* match, bitvec* pair_members, vec* scale) {
    require_room(*A, match, *pair_members, *scale);
    warn_of_general_storage(*A);
    here.debug("Symmetric MPS matching ...\n");
    const Timer timer;
    // From here until the transform below, scale holds duals, not factors.
    Assignment matching = match_symmetric_weights(*as_smat(log_moduli(*A, true)), *match, *pair_members, *scale);
    // If the scaling was dropped as extreme, scale keeps the duals of the equilibration that
    // match_symmetric_weights left there.
    if (!drop_extreme_scaling(matching)) store_mean_duals(matching, *scale);
    std::transform(scale->v, scale->v + A->m, scale->v, factor_from_dual);
    log_statistics("Symmetric MPS matching took %f secs.", timer.seconds());
    return 1;
}

// G is taken as the weights themselves, so no logarithms are formed, and u and v receive the same
// duals without conversion to factors.
int smat_symmatch_msd(const smat* G, perm* match, bitvec* pair_members, vec* u, vec* v) {
    here.require(!G->sym, "! G->sym");
    require_room(*G, match, *pair_members, *u);
    here.require(v->n >= G->m, "v->n >= G->m");
    // u serves twice: the inner call fills it with the starting duals and has finished before the
    // means overwrite it.
    store_mean_duals(match_symmetric_weights(*G, *match, *pair_members, *u), *u);
    std::copy_n(u->v, G->m, v->v);
    return 1;
}
