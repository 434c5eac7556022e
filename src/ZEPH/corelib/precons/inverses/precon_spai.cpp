// SPAIONE and SPAINDIAG: column j of M minimises |A m - e(j)| on a fixed pattern (Grote and Huckle 1997, without their
// growth of the pattern). The field M is that matrix, as a plain smat by rows.
#include <numeric>

#include "ZEPH/corelib/matrices/smat_utils.hpp"
#include "ZEPH/corelib/precons/admission.hpp"
#include "ZEPH/corelib/precons/inverses/rows.hpp"
#include "ZEPH/corelib/precons/inverses/small_problem.hpp"
#include "ZEPH/corelib/solvers/precons.hpp"
#include "common/team_size.hpp"
#include "common/threads.hpp"
#include "zeph/inverses.h"

namespace veldris::zeph {
namespace {

constexpr Source spaione_source{"src/ZEPH/corelib/precon_spaione"};
constexpr Source spaindiag_source{"src/ZEPH/corelib/precon_spaindiag"};

constexpr int n_diag_slot = 0;  // of ipar

// A half band h allows at most 2h + 1 entries in a column. The two fields are independent: either
// pattern can go with either solver.
struct ColumnRule {
    std::optional<Index> half_band;  // without one, the pattern is that of A
    int lsqr_steps = 0;              // none: by QR
};

// One thread's way from the number of a column to its entries.
class ColumnMaker {
public:
    // problem_ is built from a_, so a_ has to stay declared before it. In a_, row j holds column j
    // of A.
    ColumnMaker(Csr<double> a_by_columns, const ColumnRule& rule, Laps& laps)
        : a_(a_by_columns), rule_(rule), laps_(laps), problem_(a_) {}

    // An empty pattern gives an empty column. If the solve fails or its result counts as zero, the
    // column gets a single diagonal entry instead. The row is ended in each case, so that later
    // columns keep their numbers.
    void add_column(Index j, RowBatch& to) {
        laps_.start();
        const std::span<const Index> pattern = pattern_of(j);
        if (!pattern.empty() && !(solve(j, pattern) && add_solution(pattern, to))) to.add(j, inverse_diagonal(j));
        to.end_row();
    }

private:
    std::span<const Index> pattern_of(Index j) {
        // The column's own index list serves as the pattern, without a copy.
        if (!rule_.half_band) return {a_.columns + a_.starts[j], a_.length(j)};
        // The distance is cut before it is subtracted or added, so neither end leaves the matrix.
        // With 10 rows and a half band of 2, column 1 gets rows 0 to 3 and column 9 gets rows 7 to
        // 9.
        const Index first = j - std::min(j, *rule_.half_band), last = j + std::min(a_.rows - 1 - j, *rule_.half_band);
        band_.resize(last - first + 1);
        std::iota(band_.begin(), band_.end(), first);
        return band_;
    }

    // On an early return x_ still holds the previous column; add_column then skips add_solution,
    // so the old values are not used.
    bool solve(Index j, std::span<const Index> pattern) {
        problem_.pose(pattern, 0, a_.cols);
        const bool reachable = problem_.aim_at_unit_vector(j);
        laps_.end(Laps::building);
        if (!reachable) return false;
        x_.resize(pattern.size());
        const bool solved =
            rule_.lsqr_steps > 0 ? problem_.solve_by_lsqr(x_, rule_.lsqr_steps, 1e-3) : problem_.solve_by_qr(x_);
        laps_.end(Laps::solving);
        return solved;
    }

    // False, and nothing is added, if the column would be zero.
    bool add_solution(std::span<const Index> pattern, RowBatch& to) const {
        // On a band, entries up to 1e-16 are left out. On the pattern of A the threshold is zero
        // and merely tells whether the column has a nonzero at all; if so, its zeros are stored
        // too and the pattern stays that of A.
        const auto counts = [&](double entry) { return std::abs(entry) > (rule_.half_band ? 1e-16 : 0); };
        if (std::ranges::none_of(x_, counts)) return false;
        for (size_t k = 0; k < pattern.size(); ++k)
            if (!rule_.half_band || counts(x_[k])) to.add(pattern[k], x_[k]);
        return true;
    }

    // A diagonal of 4 gives 0.25. A missing or zero diagonal gives an infinite quotient, which is
    // replaced by 1.
    double inverse_diagonal(Index j) const {
        const double inverse = 1 / a_.value_or_zero(a_.find(j, j));
        return is_finite(inverse) ? inverse : 1;
    }

    Csr<double> a_;
    const ColumnRule& rule_;
    Laps& laps_;
    SmallProblem problem_;
    Scratch<Index> band_;
    Scratch<double> x_;
};

// Symmetric storage is expanded to both triangles; the rows of the result are then its columns as
// well, so no transposition is needed.
Owned<smat> by_columns(const smat& a) { return a.sym ? expanded(a) : transposed(a); }

// The laps are those of the calling thread.
Owned<smat> approximate_inverse(const smat& a_by_columns, const ColumnRule& rule, Laps& laps) {
    RowsInPieces columns(a_by_columns.m);
    const ExpectedWork work(seconds_for_rows(a_by_columns));
    in_parallel(threads_for_rows(a_by_columns, rule.lsqr_steps == 0), [&](int slot) {
        Laps unused(false);
        // Each thread has a maker of its own, because the maker's buffers are reused from column
        // to column. Only slot 0 gets the real laps, so two threads do not write to the same ones.
        ColumnMaker maker(view<double>(a_by_columns), rule, slot == 0 ? laps : unused);
        RowBatch made;
        while (const auto piece = columns.next()) {
            made.clear();
            // The columns of a piece are made in increasing order and handed in together with the
            // piece they belong to.
            for (Index j = piece->begin; j < piece->end; ++j) maker.add_column(j, made);
            columns.hand_in(*piece, made);
        }
    });
    // The joined matrix has the columns of M as its rows; transposing it gives M by rows.
    return transposed(*columns.joined());
}

Owned<smat> on_own_pattern(const smat& a, bool by_lsqr) {
    spaione_source.debug("Setting up SPAIONE preconditioner...\n");
    const Timer timer;
    if (by_lsqr && !a.sym) log_warning("Use spaione with really symmetric matrices only.");
    const Owned<smat> columns = by_columns(a);
    Index longest = 0;
    for (Index j = 0; j < a.n; ++j) longest = std::max(longest, pattern(*columns).length(j));
    log_statistics("Max. dim J: %d", int(longest));

    Laps laps(true);
    // LSQR gets half as many steps as the longest column has entries, so 4 for a length of 9. The
    // lower bound of 1 matters: a length of 1 would give 0, which selects QR.
    Owned<smat> m = approximate_inverse(*columns, {{}, by_lsqr ? std::max(int(longest / 2), 1) : 0}, laps);
    log_statistics("matrix building and condensation time: %e secs.", laps[Laps::building]);
    log_statistics("least sqares solution time:            %e secs.", laps[Laps::solving]);
    log_statistics("SPAIONE took %f secs.", timer.seconds());
    return m;
}

Owned<smat> on_band(const smat& a, int n_diag) {
    // Tested before the conversion to uint64_t below, which would turn a negative number into a
    // huge one. Doubling in 64 bits cannot overflow; n_diag = 2 needs at least 5 columns.
    if (n_diag < 0) refuse("SPAINDIAG: n_diag is %d.", n_diag);
    spaindiag_source.require(a.n >= 2 * uint64_t(n_diag) + 1, "n >= 2*n_diag + 1");
    spaindiag_source.debug("Setting up SPAINDIAG (%d) preconditioner...\n", n_diag);
    const Timer timer;
    Laps unused(false);
    Owned<smat> m = approximate_inverse(*by_columns(a), {n_diag}, unused);
    log_statistics("SPAINDIAG took %f secs.", timer.seconds());
    return m;
}

// The field is emptied as the matrix is taken out, so no pointer to a discarded matrix stays
// behind.
void drop_inverse(precon& p) { discard(static_cast<smat*>(std::exchange(p.M, nullptr))); }

// The old inverse goes first, so after a refusal both M and A are null and apply_inverse stops at
// its own check. `make` runs only once the matrix is admitted, and A is recorded only once M
// exists. Returns 1 on success.
template <class Make>
int set_up(const Source& source, precon* p, smat* a, Make make) {
    source.require(p, "precon");
    source.require(a, "A");
    drop_inverse(*p);
    p->A = nullptr;
    return unless_refused([&] {
        admit_matrix(*a, p->name, Admitted::real_and_finite);
        p->M = make().release();
        p->A = a;
        return 1;
    });
}

vec* apply_inverse(const Source& source, vec* dst, const precon* p, const vec* b, bool transposed) {
    source.require(p, "M");
    source.require(p->M, "precon->M != NULL");
    source.require(b, "b != NULL");
    // The result is returned because `dst` may have been replaced by a new vector.
    dst = given_or_new(dst, b->n, false);
    const smat& m = *static_cast<const smat*>(p->M);
    transposed ? multiply_transposed(*dst, m, *b) : multiply(*dst, m, *b);
    return dst;
}

// M is reachable only through the record, so it has to go first. The int is there to fit the
// `free` entry of the class record.
void free_inverse(precon* p, int) {
    spaione_source.require(p, "precon");
    drop_inverse(*p);
    free_record(p);
}

}  // namespace
}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

// A set-up through the class record means LSQR; QR is used only if precon_spaione_setup_dense is
// called by name.
constinit const precon spaione_class = class_record("SPAIONE", {.create = precon_spaione_create,
                                                                .setup = precon_spaione_setup_sparse,
                                                                .apply = precon_spaione_apply,
                                                                .apply_trans = precon_spaione_apply_trans,
                                                                .free = free_inverse});

precon* precon_spaione_create() { return new_precon(spaione_class).release(); }
void precon_spaione_free(precon* P) { free_inverse(P, -1); }

// The lambda reads *A only after set_up has checked both pointers.
int precon_spaione_setup_sparse(precon* P, smat* A) {
    return set_up(spaione_source, P, A, [&] { return on_own_pattern(*A, true); });
}

// Same pattern as the sparse set-up, but with each column solved by QR.
int precon_spaione_setup_dense(precon* P, smat* A) {
    return set_up(spaione_source, P, A, [&] { return on_own_pattern(*A, false); });
}

vec* precon_spaione_apply(vec* dst, precon* P, const vec* b) { return apply_inverse(spaione_source, dst, P, b, false); }
vec* precon_spaione_apply_trans(vec* dst, precon* P, const vec* b) {
    return apply_inverse(spaione_source, dst, P, b, true);
}

// No transposed product is registered for this kind.
constinit const precon spaindiag_class = class_record("SPAINDIAG",
                                                      {.create = precon_spaindiag_create,
                                                       .setup = precon_spaindiag_setup,
                                                       .apply = precon_spaindiag,
                                                       .free = free_inverse},
                                                      {}, {1});

precon* precon_spaindiag_create() { return new_precon(spaindiag_class).release(); }
void precon_spaindiag_free(precon* P) { free_inverse(P, -1); }

// n_diag is stored as given; a negative one is refused at set-up.
precon* precon_spaindiag_create_param(int n_diag) {
    Owned<precon> p = new_precon(spaindiag_class);
    p->ipar[n_diag_slot] = n_diag;
    return p.release();
}

int precon_spaindiag_setup(precon* P, smat* A) {
    // The slot is read inside the lambda, and so after the check of P.
    return set_up(spaindiag_source, P, A, [&] { return on_band(*A, P->ipar[n_diag_slot]); });
}

vec* precon_spaindiag(vec* dst, precon* P, const vec* b) { return apply_inverse(spaindiag_source, dst, P, b, false); }
