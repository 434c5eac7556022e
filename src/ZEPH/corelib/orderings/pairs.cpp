/*
 * Orders symmetric matrices so that the two variables of a 2x2 pivot stay next to each other. The
 * cycles of a matching are cut into pairs and singles, which gives a first order in p and a bit in
 * `singles` for each position that is a 1x1 pivot. The pattern is then condensed to one row per
 * pivot, an ordering runs on that small graph, and number_members spreads its result over the
 * variables. p runs from old to new while the sequences between the steps run from new to old, so
 * inversions link them. The C functions offer the whole path or single steps of it.
 */
#include "ZEPH/corelib/orderings/pairs.hpp"

#include "ZEPH/corelib/orderings/bridge.hpp"
#include "ZEPH/corelib/orderings/fill_reducing.hpp"
#include "analysis/pivot_pairs.hpp"
#include "zeph/matchings.h"

namespace veldris::zeph {
namespace {

constexpr const OrderingSource& here = reorder_source;
constexpr double usable_diagonal = 1e-6;

// Checks

void require_bits(const bitvec* singles, Index n, const char* function = __builtin_FUNCTION()) {
    here.require(singles, "sym_perm_1x1_pivots != NULL", function);
    here.require(singles->size >= n, "sym_perm_1x1_pivots->size >= A->m", function);
}

void require_whole_pairs(const bitvec* singles, Index n, const char* function = __builtin_FUNCTION()) {
    require_bits(singles, n, function);
    // Steps over the second position of each pair, so only the bit at its first position counts. A
    // pair that starts at the last position has no partner and fails: with n = 3, a single at 0
    // and a pair at 1 pass, while a pair at 0 and another at 2 do not.
    for (Index i = 0; i < n; i += bit(*singles, i) ? 1 : 2)
        here.require(bit(*singles, i) || i < n - 1, "i < A_struct->m - 1", function);
}

// For an order that the caller gives.
void require_order(const smat& a, const perm* p, const char* function = __builtin_FUNCTION()) {
    here.require(p, "perm", function);
    here.require(a.m == p->n, "A->m == perm->n", function);
    here.require_square(a, function);
    here.require_permutation(*p, "perm_is_consistent (perm)", function);
}

void require_sorted_rows(Csr<NoValue> a, const Groups& pivots, const char* function = __builtin_FUNCTION()) {
    a.for_each([&](Index i, Index j, Index k) {
        // Compares pivots and not columns, so the two columns of one pair may stand in either
        // order. The first entry of a row has no predecessor to compare with.
        if (k > a.starts[i]) here.require(pivots.of(j) >= pivots.of(a.columns[k - 1]), "col >= prev_col", function);
    });
}

// The pairing

void log_cycle_histogram(const permcycle& cycles) {
    if (!logs(1)) return;
    constexpr int most_lengths = 100;
    const std::string line = stop_on_failure([&] { return cycle_histogram(cycles); });
    int lengths = 0;
    // Stops at the opening parenthesis of length 101, and the precision in the format below prints
    // just the part before it.
    const auto end = std::ranges::find_if(line, [&](char c) { return c == '(' && ++lengths > most_lengths; });
    log_statistics("%.*s", int(end - line.begin()), line.c_str());
}

void place_cycles(const permcycle& cycles, perm& p, bitvec& singles) {
    clear_bits(singles);
    // Pairs and fixed points fill the order from the front, and the odd member of a longer cycle
    // goes to the back. Cycles (0) and (1 2 3) give p = {0, 3, 1, 2} with the bits 0 and 3 set.
    // Each member takes one position, so the two ends meet without a gap.
    Index front = 0, back = p.n;
    for (Index c = 0; c < cycles.ncycles; ++c) {
        const std::span<const Index> members = cycle(cycles, c);
        if (members.size() % 2 == 1) {
            const Index position = members.size() == 1 ? front++ : --back;
            p.p[members[0]] = int32_t(position);
            set_bit(singles, position);
        }
        // Skips the member placed above if the length is odd; the even rest takes consecutive
        // positions, two for each pair.
        for (Index v : members.subspan(members.size() % 2)) p.p[v] = int32_t(front++);
    }
}

void pair_by_cycles(const perm& row_of, perm& p, bitvec& singles) {
    const auto in_range = [&](Index row) { return row < p.n; };
    // The entries are followed as indices when the cycles are built, so their range is checked
    // first.
    here.require(row_of.n == p.n && std::ranges::all_of(items(row_of), in_range), "perm_is_consistent (M)");
    here.debug("Symmetric maxmatching reordering ...\n");
    const Timer timer;
    const Owned<permcycle> cycles = cycles_of(row_of);
    place_cycles(*cycles, p, singles);
    // The callback does nothing, so a failed check leads to this one message and does not stop.
    if (!is_permutation(row_of, [](const char*) {})) log_error("Symmetric permutation is not consistent!");
    log_cycle_histogram(*cycles);
    log_statistics("Symmetric maxmatching reordering finished.");
    log_statistics("Symmetric maxmatching took %f secs.", timer.seconds());
}

// From variables to pivots and back

// `sequence` is new to old.
Groups pivots_of(const perm& sequence, const bitvec& singles) {
    return stop_on_failure([&] { return pivots_marked(sequence, singles); });
}

// The upper triangle with a row for each pivot. It has no more entries than `a`.
NewCsr condensed(Csr<NoValue> a, const Groups& pivots) {
    NewCsr result = collect_sorted<NoValue>(pivots.size(), pivots.size(), true, [&](auto put) {
        a.for_each([&](Index i, Index j, Index) {
            // With the pivots {0, 1} and {2}, the entries (0, 2) and (1, 2) both become (0, 1),
            // and an entry between 0 and 1 lands on the diagonal. Taking the minimum as the row
            // also folds a lower triangle onto the upper one.
            const int row = pivots.of(i), column = pivots.of(j);
            put(std::min(row, column), std::max(row, column), no_value);
        });
    });
    // Repeats are next to each other only because the entries were collected in sorted order. The
    // merged count then becomes the size of the result.
    set_room(*result, merge_repeats(pattern(*result), [](auto...) {}), false);
    return result;
}

// The pivots, new to old, in the order that `order` finds for their graph.
Owned<perm> sequence_of_pivots(const smat& a, const Groups& pivots, const OrderingStep& order) {
    const Owned<perm> p = identity_perm(pivots.size());
    order(*as_smat(condensed(pattern(a), pivots)), *p);
    // The step may be a function of the caller, so its result is checked before it is inverted and
    // used as indices.
    here.require_permutation(*p, "perm_is_consistent (expanded_perm)");
    return inverse_perm(*p);
}

// Numbers the members of the pivots, which `sequence` lists in their new order.
void number_members(const Groups& pivots, const perm& sequence, perm& p) {
    // The pivots {0, 3}, {1}, {2} in the sequence {2, 0, 1} give p[2] = 0, p[0] = 1, p[3] = 2,
    // p[1] = 3: the members of a pair stay adjacent.
    int next = 0;
    for (int pivot : items(sequence))
        for (int v : pivots[pivot]) p.p[v] = next++;
}

// The caller's functions as steps

MatchingStep step_of(const smat_matching_function match) {
    return [match](const smat& a, perm& row_of, vec& logs, vec& other_logs) { match(&a, &row_of, &logs, &other_logs); };
}

OrderingStep step_of(const smat_ordering_function order) {
    return [order](const smat& a, perm& p) { order(&a, &p); };
}

}  // namespace

void pair_and_scale(const smat& a, perm& p, vec& scale, const MatchingStep& match, bitvec& singles) {
    here.fitting(a, &p);
    require_bits(&singles, a.m);
    here.require(scale.n >= a.m, "scale->n >= A->m");
    const Owned<perm> row_of = identity_perm(a.m);
    const Owned<vec> other_logs = zero_vec(a.m);
    // Together with the identity in row_of, this defines the outcome if the matching writes
    // nothing: all variables become singles and all factors 1.
    std::fill_n(scale.v, a.m, 0);
    match(a, *row_of, scale, *other_logs);
    if (is_identity(*row_of)) log_warning("Permutation is the identical permutation!");
    pair_by_cycles(*row_of, p, singles);
    // One factor serves row and column to keep the matrix symmetric: the geometric mean of the
    // two. The logarithms ln 4 and 0 give 2. As they are added, it does not matter which of them
    // the matching writes first.
    for (Index i = 0; i < a.m; ++i) scale.v[i] = std::exp((scale.v[i] + other_logs->v[i]) / 2);
}

void order_in_pairs(const smat& a, perm& p, vec& scale, const MatchingStep& match, const OrderingStep& order,
                    bitvec& singles) {
    pair_and_scale(a, p, scale, match, singles);
    // The bits are indexed by positions of the paired order, so the pivots must be read from p
    // before number_members replaces it. Afterwards `singles` still describes the paired order,
    // not the final one.
    const Groups pivots = pivots_of(*inverse_perm(p), singles);
    here.debug("Condensed system has dimension: %d\n", pivots.size());
    number_members(pivots, *sequence_of_pivots(a, pivots, order), p);
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

int smat_symmetrize_combine_2x2_frr(const smat* A, perm* p, vec* scale, smat_matching_function match,
                                    smat_ordering_function order, bitvec* singles) {
    require_bits(singles, A->m);
    order_in_pairs(*A, here.fitting(*A, p), *scale, step_of(match), step_of(order), *singles);
    return 1;
}

int smat_symmetrize_scaling_frr(const smat* A, perm* p, vec* scale, smat_matching_function match,
                                smat_ordering_function, bitvec* singles) {
    require_bits(singles, A->m);
    // The ordering function is not called, so p keeps the order of the pairing.
    pair_and_scale(*A, here.fitting(*A, p), *scale, step_of(match), *singles);
    return 1;
}

void smat_reordering_matching_sym2(const smat* A, const perm* match, perm* p, bitvec* singles) {
    require_bits(singles, A->m);
    pair_by_cycles(*match, here.fitting(*A, p), *singles);
}

void build_diag22_reordering(const perm* match, const bitvec* pair_members, perm* p, bitvec* singles) {
    const Index n = match->n;
    require_bits(singles, n);
    here.require(p->n == n && pair_members->size >= n, "s22p->n == sm->n && pair_members->size >= sm->n");
    clear_bits(*singles);
    constexpr int32_t unplaced = -1;
    // -1 is no position, so it tells the variables that still wait from those that a partner has
    // already placed.
    std::ranges::fill(items(*p), unplaced);
    for (Index i = 0, next = 0; i < n; ++i) {
        if (p->p[i] != unplaced) continue;
        p->p[i] = int32_t(next++);
        // With match = {2, 1, 0} and the bits 0 and 2 in pair_members, 0 and 2 get the positions 0
        // and 1. Variable 1 follows at 2, where the bit for a single is set.
        if (!bit(*pair_members, i)) {
            set_bit(*singles, p->p[i]);
            continue;
        }
        const Index partner = match->p[i];
        here.require(partner < n, "perm_is_consistent (s22p)");
        // A partner that is already placed would be numbered twice. This also stops a pair member
        // that is matched to itself, since its position was set just above.
        here.require(p->p[partner] == unplaced, "cnt == sm->n");
        p->p[partner] = int32_t(next++);
    }
}

void compress_2x2_blocks(smat* A, const bitvec* singles, perm* cond_map) {
    here.require_square(*A);
    require_whole_pairs(singles, A->m);
    // The identity means that the matrix must already stand in its paired order: row k is position
    // k of `singles`.
    const Groups pivots = pivots_of(*identity_perm(A->m), *singles);
    here.require(cond_map->n >= Index(pivots.size()), "cond_map->n >= A_struct->m");
    here.debug("Condensed system has dimension: %d\n", pivots.size());
    require_sorted_rows(pattern(*A), pivots);
    // Built completely before A is changed, because it reads the pattern of A. It has no more rows
    // or entries than A, so the copies below fit into the old arrays.
    const NewCsr small = condensed(pattern(*A), pivots);
    A->m = A->n = A->op.m = A->op.n = small->m;
    A->nnz = small->nnz;
    A->sym = 1;
    std::copy_n(small->ia, size_t(small->m) + 1, A->ia);
    std::copy_n(small->ja, small->nnz, A->ja);
    // The first old row of each pivot is enough to find it again, which expand_cond_perm relies
    // on.
    for (int b = 0; b < pivots.size(); ++b) cond_map->p[b] = pivots[b].front();
}

perm* expand_cond_perm(const bitvec* singles, const perm* cond_map, perm* cond_perm) {
    const Index n = cond_map->n;
    require_whole_pairs(singles, n);
    const Groups pivots = pivots_of(*identity_perm(n), *singles);
    constexpr char consistent[] = "perm_is_consistent (expanded_perm)";
    here.require(cond_perm->n == Index(pivots.size()), consistent);
    here.require_permutation(*cond_perm, consistent);
    // Changes the caller's array: cond_perm runs from new to old from here on.
    invert_perm(*cond_perm, *cond_perm);
    const Owned<perm> sequence = copy_perm(*cond_perm);
    for (int32_t& pivot : items(*sequence)) {
        // With a pair at 0 and 1, a single at 2, cond_map = {0, 2} and cond_perm = {1, 0}, the
        // sequence becomes the pivots 1, 0, and the result is {1, 2, 0}.
        const Index first = cond_map->p[pivot];
        here.require(first < n, consistent);
        pivot = pivots.of(first);
    }
    // A condensed row that names the same pivot as another would leave variables without a number,
    // so the mapped sequence is checked again.
    here.require_permutation(*sequence, consistent);
    Owned<perm> expanded = new_perm(n);
    number_members(pivots, *sequence, *expanded);
    // The caller owns the returned permutation.
    return expanded.release();
}

perm* condense_metis_perm(const smat* A, const bitvec* singles, const perm* p) {
    require_order(*A, p);
    require_whole_pairs(singles, A->m);
    Owned<perm> result = inverse_perm(*p);
    // `result` lists the variables by paired position, as the bits in `singles` require.
    const Groups pivots = pivots_of(*result, *singles);
    here.debug("Condensed system has dimension %d\n", pivots.size());
    const Owned<perm> final_position = new_perm(A->m);
    number_members(pivots, *sequence_of_pivots(*A, pivots, order_by_dissection), *final_position);
    compose(*result, *final_position);  // paired position -> variable -> final position
    return result.release();
}

void put_zero_1x1s_to_end(const smat* A, perm* p, const bitvec* singles) {
    here.require(A->sym, "A->sym");
    require_order(*A, p);
    require_bits(singles, A->m);
    // A copy of the old order, since the loop overwrites p while it still needs to know which
    // variable stood at position k.
    const Owned<perm> sequence = inverse_perm(*p);
    Index front = 0, back = A->m;
    for (Index k = 0; k < A->m; ++k) {
        const Index v = sequence->p[k];
        // Singles with a zero diagonal fill the end backwards, so the first of them comes last;
        // all others close up in their old order. If only position 0 of four is such a single, the
        // old positions get 3, 0, 1, 2. The bits are not moved along and still refer to the old
        // positions.
        p->p[v] = int32_t(bit(*singles, k) && diagonal_size(*A, v) == 0 ? --back : front++);
    }
    log_statistics("Number of 1x1 zero diagonals put to end:  %d", A->m - back);
}

void enforce_2x2_blocking_order(const smat* A, perm* p, const permcycle* cycles) {
    here.require(A->sym, "A->sym");
    require_order(*A, p);
    here.require(cycles->n == A->m, "mod_cnt == A->m");
    Scratch<double> sizes(A->m);
    for (Index i = 0; i < A->m; ++i) sizes[i] = diagonal_size(*A, i);
    const PairCounts counts = stop_on_failure([&] { return join_weak_pairs(*p, *cycles, sizes, usable_diagonal); });
    log_statistics("1x1 elements:            %d", counts.singles);
    log_statistics("2x2 couples:             %d", counts.joined);
    log_statistics("Untouched 2-c elements:  %d", counts.apart);
    // Singles, joined and separate members together must account for each variable.
    here.require(counts.placed() == A->m, "mod_cnt == A->m");
}

smat* build_padded_2x2_mat(const smat* A, const perm* p, bitvec* singles, perm* map_o2f) {
    here.require(map_o2f->n == A->nnz, "map_o2f->n == A->nnz");
    here.require(A->sym, "A->sym");
    require_order(*A, p);
    require_whole_pairs(singles, A->m);
    const Groups pivots = pivots_of(*inverse_perm(*p), *singles);
    NewCsr padded = stop_on_failure([&] { return padded_pattern(pattern_of(*A), pivots, map_o2f->p); });
    padded->is_complex = A->is_complex;
    // Must follow the construction of the pivots, which reads the pairs from these bits. From here
    // on each position is marked as a single.
    for (Index k = 0; k < A->m; ++k) set_bit(*singles, k);
    // Ownership passes to the caller.
    return as_smat(std::move(padded)).release();
}
