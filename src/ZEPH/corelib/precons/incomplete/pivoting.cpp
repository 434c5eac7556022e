/*
 * Carries the settings of a delaying factorization between their struct and the parameter arrays
 * of a preconditioner, checks and logs them before the elimination, and logs its counts
 * afterwards. announce_setup is the entry for kinds with 2x2 pivots: it goes through thinning,
 * pair mode, compensation and drop style in turn, and hands back the fill limit that the
 * elimination then works with. A setting that cannot be used ends the run there, before a column
 * is formed. log_factorization comes last and reads the finished factor, so L has to exist by
 * then.
 */
#include "ZEPH/corelib/precons/incomplete/pivoting.hpp"

namespace veldris::zeph {
namespace {

using Settings = PivotingSettings;

// The place in the table is the slot number: drop_style is ipar[0] and compensation ipar[4].
// Reading and writing share the table and so cannot disagree, but a new order here would change
// what the parameters of existing callers mean.
constexpr int Settings::*int_slots[] = {&Settings::drop_style, &Settings::fill_strategy, &Settings::small_pivots,
                                        &Settings::pair_mode, &Settings::compensation};
// Slots dpar[0] to dpar[3] in the same way. The defaults in PIVOTING_KIND are listed in this order
// too, so there the drop tolerance is 0.001, the fill 10, the small pivot 1e-8 and alpha 0.1.
constexpr double Settings::*double_slots[] = {&Settings::drop, &Settings::fill, &Settings::small_pivot,
                                              &Settings::alpha};

// The range is tested first, so that a number outside 0 to 3 is reported as unknown, and a known
// mode that the kind lacks as not supported. Where other_pair_mode is column_pairs, for example, 1
// and 2 pass and 3 ends the setup.
void announce_pair_mode(const PivotingNames& kind, const Settings& settings) {
    const int mode = settings.pair_mode;
    if (mode < no_pairs || mode > dominant_pairs) give_up(Ending::unavailable, "Unknown pivoting option: %d!", mode);
    if (mode == neighbour_pairs)
        kind.source.debug(" - Tri-diagonal 2x2 pivoting (%.2e) \n", settings.alpha);
    else if (mode != kind.other_pair_mode)
        give_up(Ending::unavailable, "Pivoting option not supported!");
    else if (mode == column_pairs)
        kind.source.debug(" - Column 2x2 pivoting (%.2e) \n", settings.alpha);
    else
        kind.source.debug(" - Maximum DOMINANCE 2x2 pivoting.\n");
}

// Modes 1 and 2 differ only in their message here, since compensates() treats them alike.
void announce_compensation(const PivotingNames& kind, const Settings& settings) {
    if (settings.compensation == 0) kind.source.debug(" - NO diagonal compensation.\n");
    if (settings.compensation == 1) kind.source.debug(" - COMPENSATE diagonal for target vector.\n");
    if (settings.compensation == 2)
        kind.source.debug(" - COMPENSATE diagonal for %s target vector.\n", kind.eigenvector);
}

void log_pivots(const EliminationCounts& thinned, const PivotCounts& pivots) {
    log_statistics("Number of 2x2 pivots:        %8d", thinned.pairs);
    log_statistics("Perms for 2x2 pivoting:      %8d    (%6.2f%%)", thinned.interchanges,
                   percent(thinned.interchanges, thinned.pairs));
    log_blank_line();
    log_statistics("Perturbed scalar pivots:     %8d    (first: %d)", pivots.perturbed.count,
                   first_row(pivots.perturbed));
    log_statistics("%s scalar pivots:       %8d    (first: %d)", pivots.word_for_delayed, pivots.delayed.count,
                   first_row(pivots.delayed));
    // This asks whether the kind has set the count, not whether it is above zero: a count set to 0
    // is still printed, and one never set leaves no line. The other optional figures work the same
    // way.
    if (pivots.delayed_pairs) log_statistics("Delayed  2x2   pivots:       %8d", *pivots.delayed_pairs);
    // Without a bad pivot the smallest one is still DBL_MAX, so the line ends in 1.80e+308.
    log_statistics("Bad delayed scalar pivots:   %8d    (smallest: %.2e)", pivots.bad, pivots.smallest_bad);
    if (pivots.weak_singles) log_statistics("Delayed 1x1 eigenvalues:     %8d", *pivots.weak_singles);
    if (pivots.weak_pair_eigenvalues) log_statistics("Delayed 2x2 eigenvalues:     %8d", *pivots.weak_pair_eigenvalues);
    log_blank_line();
}

void log_thinning(const EliminationCounts& thinned, Index stored) {
    log_loss("Dropped 1x1 entries:         ", thinned.below_singles.dropped, stored);
    log_loss("Dropped 2x1 entries:         ", thinned.below_pairs.dropped, thinned.below_pairs.passed);
    log_blank_line();
    log_loss("Number of clipped entries:   ", thinned.clipped_entries, stored);
    log_statistics("Number of clipped rows:      %8d", thinned.clipped_columns);
    log_blank_line();
}

}  // namespace

// Only the nine slots are read. The target, kappa, the estimator and leaves_schur keep their
// defaults, so a kind that uses them has to set them afterwards. With the default kappa of -1,
// bound() is infinite.
Settings PivotingSettings::of(const precon& p) {
    Settings settings;
    for (size_t k = 0; k < std::size(int_slots); ++k) settings.*int_slots[k] = p.ipar[k];
    for (size_t k = 0; k < std::size(double_slots); ++k) settings.*double_slots[k] = p.dpar[k];
    return settings;
}

void PivotingSettings::write_to(precon& p) const {
    for (size_t k = 0; k < std::size(int_slots); ++k) p.ipar[k] = this->*int_slots[k];
    for (size_t k = 0; k < std::size(double_slots); ++k) p.dpar[k] = this->*double_slots[k];
}

Index announce_thinning(const Source& source, const Settings& settings, const smat& a) {
    // The limit below is computed for this one strategy whatever the setting says, so another one
    // has to be refused first.
    if (settings.fill_strategy != ZEPH_FILL_MAX_AVERAGE)
        refuse(Refusal{"max_fill_strategy == ZEPH_FILL_MAX_AVERAGE"},
               "This incomplete LDL^T needs max fill strategy 1.");
    if (!a.sym) log_warning(symmetric_only);
    const Index limit = announce_fill_limit(source, ZEPH_FILL_MAX_AVERAGE, a, settings.fill);
    // An unknown style passes without a message at this point, and the range test keeps it away
    // from drop_style_name. check_drop_style ends the setup for it later.
    if (settings.drop_style >= ZEPH_DROP_BY_DIAGONAL && settings.drop_style <= ZEPH_DROP_BY_NORM)
        source.debug(" - Use %s dropping.\n", drop_style_name(settings.drop_style));
    if (settings.small_pivots == ignore_small) source.debug(" - Ignore small scalar pivots\n");
    if (settings.small_pivots == perturb_small)
        source.debug(" - Perturb scalar pivots smaller than %.2e \n", settings.small_pivot);
    if (settings.small_pivots == delay_small)
        source.debug(" - Delay scalar pivots smaller than %.2e\n", settings.small_pivot);
    return limit;
}

// Returns only for dropping by diagonal or by inverse. The norm is a known style that is not
// available here, hence its own message.
void check_drop_style(int style) {
    if (style == ZEPH_DROP_BY_DIAGONAL || style == ZEPH_DROP_BY_INVERSE) return;
    if (style != ZEPH_DROP_BY_NORM) give_up(Ending::unavailable, "Unknown dropping style.");
    give_up(Ending::unavailable, "Dropping style `%d' not supported.", style);
}

Index announce_setup(const PivotingNames& kind, const Settings& settings, const smat& a) {
    log_statistics("Setting up incomplete LDL^T %s (drop: %4.1e, %4.1e;  1x1: %4.1e;  2x2: %4.1e) ...", kind.name,
                   settings.drop, settings.fill, settings.small_pivot, settings.alpha);
    const Index limit = announce_thinning(kind.source, settings, a);
    announce_pair_mode(kind, settings);
    announce_compensation(kind, settings);
    // A target is checked only if it will be used. With compensation 0 one may stay in the
    // settings, and PivotingRun then passes none to the elimination.
    if (settings.compensates()) admit_target(settings.target, a);
    if (settings.kappa > 0) kind.source.debug(" - Postponing for |L^(-1)(k,:)| > kappa (%.2e).\n", settings.kappa);
    // Comes last, so that the other settings are already in the log when a wrong style ends the
    // setup.
    check_drop_style(settings.drop_style);
    return limit;
}

void log_factorization(const PivotingNames& kind, const smat& a, const ildlt_info& factor, double seconds,
                       const EliminationCounts& thinned, const PivotCounts& pivots) {
    const Index stored = factor.L->nnz;
    log_statistics("[ILDLT_%s finished.  nnz(L): %d,  mat: %d  (%7.2f%%).]", kind.name, saturated(stored), a.nnz,
                   percent(stored, a.nnz));
    log_statistics("ILDLT_%s took %f secs.", kind.name, seconds);
    log_blank_line();
    log_pivots(thinned, pivots);
    log_thinning(thinned, stored);
    if (pivots.estimate) {
        log_statistics("Est. norm ||L^(-1)||:        %8.2e", *pivots.estimate);
        log_blank_line();
    }
    if (pivots.inertia) {
        log_statistics("Number of positive eig.:     %8d", pivots.inertia->positive);
        log_statistics("Number of negative eig.:     %8d", pivots.inertia->negative);
        log_statistics("Log of determinate (ILDT_STPIV): %12.7e", pivots.inertia->log_determinant);
        log_blank_line();
    }
    log_statistics("Size of SCHUR complement:    %8d    (%6.2f%%)", factor.schur_size, percent(factor.schur_size, a.m));
}

}  // namespace veldris::zeph
