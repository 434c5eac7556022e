#include "ZEPH/corelib/precons/inverses/fsai.hpp"

#include "ZEPH/corelib/basics/numbers.hpp"
#include "ZEPH/corelib/matrices/smat_utils.hpp"
#include "ZEPH/corelib/precons/inverses/fsai_coefficients.hpp"
#include "ZEPH/corelib/precons/inverses/fsai_pattern.hpp"
#include "common/team_size.hpp"
#include "common/threads.hpp"

namespace veldris::zeph {
namespace {

// The patterns, the least squares and the threshold compare entries as they are. So a matrix with rows in different
// units is scaled first, by powers of 2, which round nothing: they bring its diagonal near the largest entry there.
// A row tells its unit by its diagonal entry, unless it stands alone. The result is empty if there is nothing to scale,
// or if an entry is larger than a definite matrix could have it: then the diagonal does not show the units.
Scratch<double> factors_to_one_unit(Csr<double> a) {
    Scratch<double> roots(a.rows), factors(a.rows);
    for (Index i = 0; i < a.rows; ++i) roots[i] = std::sqrt(std::abs(a.value_or_zero(a.find(i, i))));
    bool shows_units = true;
    a.for_each([&](Index i, Index j, Index k) {
        if (i == j || a.values[k] == 0) return;
        shows_units &= std::abs(a.values[k]) <= 1.01 * roots[i] * roots[j];
        factors[i] = roots[i];
    });
    if (!shows_units || a.rows == 0) return {};

    const double largest = std::ranges::max(factors);
    for (double& factor : factors) factor = factor > 0 ? std::exp2(std::round(std::log2(largest / factor))) : 1;
    return std::ranges::count(factors, 1) < a.rows ? std::move(factors) : Scratch<double>();
}

// A row of D.
struct InversePivot {
    double own, beside;
    bool perturbed;
};

// What all threads work on.
struct Setup {
    Csr<double> a;
    const FsaiOptions& options;
    Owned<smat> symbolic;
    Pairing pairing{a.rows, options.blocks};
    RowsInPieces l{a.rows};
    Scratch<InversePivot> d = Scratch<InversePivot>(a.rows);
};

// The two rows of D for the pivot (d11 d21; d21 d22). It is perturbed if its determinant is below the threshold, and
// has then no larger an inverse than a single pivot that is raised to the threshold.
std::array<InversePivot, 2> invert_pair(double d11, double d21, double d22, double threshold) {
    const auto determinant = [&] { return d11 * d22 - d21 * d21; };
    const auto replace = [&](double& entry) { entry = entry > 0 ? std::sqrt(threshold) : -std::sqrt(threshold); };
    const bool perturbed = !(std::abs(determinant()) >= threshold);
    if (perturbed) replace(std::abs(d22) > std::abs(d11) ? d11 : d22);
    const double largest = std::max({std::abs(d11), std::abs(d21), std::abs(d22)});
    if (perturbed && !(std::abs(determinant()) >= threshold * largest)) {
        replace(d11);
        replace(d22);
        d21 = 0;
    }
    if (std::abs(d21) > threshold) {  // relative to d21, so that no square overflows
        d11 /= d21;
        d22 /= d21;
        const double t = (d11 * d22 - 1) * d21;
        return {{{d22 / t, -1 / t, perturbed}, {d11 / t, -1 / t, perturbed}}};
    }
    const double t = determinant();
    return {{{d22 / t, -d21 / t, perturbed}, {d11 / t, -d21 / t, perturbed}}};
}

// One thread's way from the number of a row to its entries in L and D.
class RowMaker {
public:
    RowMaker(Setup& setup, Laps& laps)
        : setup_(setup),
          laps_(laps),
          patterns_(setup.a, setup.symbolic.get(), setup.options, setup.pairing),
          coefficients_(setup.a, setup.options, laps) {}

    // The pivots that begin in the rows from `i` to `end` - 1, up to a small one. Returns the first row that is
    // missing.
    Index add_rows(Index i, Index end, RowBatch& l) {
        for (; i < end; i = setup_.pairing.partner(i) + 1) {
            if (setup_.pairing.partner(i) != i)
                add_pair(i, l);
            else if (!add_single(i, l))
                break;
        }
        return i;
    }

    // The row with the small pivot at which add_rows has just stopped.
    void add_perturbed(Index i, RowBatch& l) {
        append(i, l);
        setup_.d[i] = {1 / setup_.options.pivot_threshold, 0, true};
    }

    ProblemSize largest_problem() const { return coefficients_.largest(); }

private:
    void compute(Index row, Index pivot) {
        laps_.start();
        pattern_ = patterns_.of(row, pivot);
        laps_.end(Laps::pattern);
        g_ = coefficients_.of(row, pivot, pattern_);
    }

    // Row i of A times the row of L that was computed last, which is row j.
    double entry_of_pivot(Index i, Index j) const {
        double sum = setup_.a.value_or_zero(setup_.a.find(i, j));
        for_each_on_pattern(setup_.a, i, pattern_, [&](Index place, double value) { sum += value * g_[place]; });
        return sum;
    }

    void append(Index row, RowBatch& l) const {
        for (size_t k = 0; k < pattern_.size(); ++k) l.add(pattern_[k], g_[k]);
        l.add(row, 1);
        l.end_row();
    }

    bool add_single(Index i, RowBatch& l) {
        compute(i, i);
        const double pivot = entry_of_pivot(i, i), threshold = setup_.options.pivot_threshold;
        if (!(std::abs(pivot) >= threshold) || pivot == threshold) return false;
        append(i, l);
        setup_.d[i] = {1 / pivot, 0, false};
        return true;
    }

    void add_pair(Index i, RowBatch& l) {
        compute(i, i);
        append(i, l);
        const double d11 = entry_of_pivot(i, i);
        compute(i + 1, i);
        append(i + 1, l);
        const double d21 = entry_of_pivot(i, i + 1), d22 = entry_of_pivot(i + 1, i + 1);
        std::ranges::copy(invert_pair(d11, d21, d22, setup_.options.pivot_threshold), &setup_.d[i]);
    }

    Setup& setup_;
    Laps& laps_;
    RowPatterns patterns_;
    RowCoefficients coefficients_;
    std::span<const Index> pattern_;
    std::span<const double> g_;
};

// Returns the row of the first small pivot, or n. What is made beyond it does not count.
Index make_rows_in_parallel(Setup& setup, int threads, Laps& laps, ProblemSize& largest) {
    struct Outcome {
        Index small_pivot;
        ProblemSize largest;
    };
    Scratch<Outcome> outcomes(threads, {setup.a.rows, {}});
    std::atomic<bool> stopped{false};  // pieces are taken in order: those before the one that stops are all finished
    in_parallel(threads, [&](int slot) {
        Laps unused(false);
        RowMaker maker(setup, slot == 0 ? laps : unused);
        RowBatch made;
        while (const auto piece = stopped ? std::nullopt : setup.l.next()) {
            made.clear();
            const bool ends_a_pair = setup.pairing.partner(piece->begin) < piece->begin;
            const Index reached = maker.add_rows(piece->begin + ends_a_pair, piece->end, made);
            setup.l.hand_in(*piece, made);
            if (reached >= piece->end) continue;
            outcomes[slot].small_pivot = reached;
            stopped = true;
        }
        outcomes[slot].largest = maker.largest_problem();
    });
    for (const Outcome& outcome : outcomes) largest.include(outcome.largest);
    return std::ranges::min(outcomes, {}, &Outcome::small_pivot).small_pivot;
}

void make_rows_in_turn(const Source& source, Setup& setup, Index first, Laps& laps, ProblemSize& largest) {
    RowMaker maker(setup, laps);
    RowBatch made;
    for (Index i = first; (i = maker.add_rows(i, setup.a.rows, made)) < setup.a.rows;) {
        if (setup.pairing.convert(i)) continue;
        source.debug("1x1 perturbation!!!\n");
        maker.add_perturbed(i++, made);
    }
    setup.l.replace_from(first, std::move(made));
    largest.include(maker.largest_problem());
}

Owned<smat> block_diagonal(const Setup& setup) {
    CsrBuilder<double> d(setup.a.rows, setup.a.rows, false, setup.a.rows);
    for (Index i = 0; i < setup.a.rows; ++i) {
        const auto [own, beside, perturbed] = setup.d[i];
        if (!is_finite(own) || !is_finite(beside)) refuse("The pivot in row %d has no finite inverse.", int(i));
        const Index partner = setup.pairing.partner(i);
        if (partner < i) d.add(partner, beside);
        d.add(i, own);
        if (partner > i) d.add(partner, beside);
        d.end_row();
    }
    return as_smat(d.finish());
}

void log_sizes(const FsaiOptions& options, ProblemSize largest) {
    log_statistics("New J_prealloc: %d", int(largest.unknowns));
    if (options.solution != XFSAI_QR) return;
    const uint64_t bytes = uint64_t(largest.unknowns) * largest.equations * sizeof(double);
    log_statistics("Allocate %d (%d * %d * 8) bytes for B_dense_mem.", saturated(bytes), int(largest.unknowns),
                   int(largest.equations));
    log_statistics("new B_dense_j_prealloc: %d", int(largest.unknowns));
}

void log_results(const Setup& setup, const smat& l, const Laps& laps) {
    if (!logs(1)) return;
    int pairs = 0, bad_pairs = 0, perturbed = 0;
    for (Index i = 0; i < setup.a.rows; i = setup.pairing.partner(i) + 1) {
        const bool paired = setup.pairing.partner(i) != i;
        pairs += paired;
        (paired ? bad_pairs : perturbed) += setup.d[i].perturbed;
    }
    const Index beside_diagonal = (setup.a.entries() - std::min(setup.a.entries(), setup.a.rows)) / 2;
    log_blank_line();
    log_statistics("Ls nonzero elements:          %d (%.2f%%)", int(l.nnz), 100.0 * l.nnz / beside_diagonal);
    log_blank_line();
    log_statistics("Number of 2x2 pivots:         %d", pairs);
    log_statistics("Number of bad 2x2 pivots:     %d", bad_pairs);
    log_statistics("Number of perturbed 1x1:      %d", perturbed);
    log_blank_line();
    log_statistics("Time to generate pattern:     %f secs", laps[Laps::pattern]);
    log_statistics("Time to build subsystems:     %f secs", laps[Laps::building]);
    log_statistics("Time to solve subsystems:     %f secs", laps[Laps::solving]);
    log_blank_line();
}

FsaiFactors invert(const Source& source, const smat& a, const FsaiOptions& options) {
    Laps laps(true);
    Setup setup{view<double>(a), options, symbolic_pattern(a, options.pattern)};
    laps.end(Laps::pattern);

    const ExpectedWork work(seconds_for_rows(a));
    // The modes after these write to the log, or end the process.
    const bool in_teams = options.solution <= XFSAI_LSQR;
    ProblemSize largest;
    const Index rest =
        in_teams ? make_rows_in_parallel(setup, threads_for_rows(a, options.solution == XFSAI_QR), laps, largest) : 0;
    if (rest < a.m) make_rows_in_turn(source, setup, rest, laps, largest);
    log_sizes(options, largest);

    FsaiFactors factors{setup.l.joined(), block_diagonal(setup)};
    source.debug("Checking Ls...\n");
    source.require(is_consistent(*factors.l), "factors_ok");
    source.debug("Checking Ds...\n");
    source.require(is_consistent(*factors.d), "factors_ok");
    log_results(setup, *factors.l, laps);
    return factors;
}

}  // namespace

FsaiFactors factorized_inverse(const Source& source, const smat& a, const FsaiOptions& options) {
    const Scratch<double> s = factors_to_one_unit(view<double>(a));
    if (s.empty()) return invert(source, a, options);

    const Owned<smat> scaled = copy(a);
    scale_entries(*scaled, [&](Index i, Index j) { return s[i] * s[j]; });
    FsaiFactors factors = invert(source, *scaled, options);
    scale_entries(*factors.l, [&](Index i, Index j) { return s[j] / s[i]; });
    scale_entries(*factors.d, [&](Index i, Index j) { return s[i] * s[j]; });
    for (const smat* factor : {factors.l.get(), factors.d.get()})
        if (!all_finite({factor->a, factor->nnz})) refuse("The approximate inverse is not finite.");
    return factors;
}

}  // namespace veldris::zeph
