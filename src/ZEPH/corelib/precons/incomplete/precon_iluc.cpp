// ILUC: the incomplete L U in Crout's order of Li, Saad and Chow, on the matched and dissected matrix. Step k forms
//
//     row k of U      from row k of A      minus l(k, i) times row i of U,     for the earlier i with an l(k, i)
//     column k of L   from column k of A   minus u(i, k) times column i of L,  for the earlier i with a u(i, k)
//
// The two mirror each other, so both are a CroutTriangle, whose "lines" are the rows of U or the columns of L.
#include "ZEPH/corelib/matrices/ldu.hpp"
#include "ZEPH/corelib/precons/incomplete/dropping.hpp"
#include "ZEPH/corelib/precons/incomplete/incomplete_lu.hpp"
#include "ZEPH/corelib/precons/incomplete/survivors.hpp"
#include "ZEPH/corelib/solvers/precons.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source here{"src/ZEPH/corelib/precon_iluc"};

enum DoubleSlot { drop_slot = 0, fill_slot = 1, pivot_threshold_slot = 2 };
enum IntSlot { drop_style_slot = 0, fill_strategy_slot = 1, levels_slot = 5, entries_slot = 7 };

constexpr double default_pivot_threshold = 1e-8;

struct CroutRules {
    int drop_style;
    double drop, pivot_threshold;
    Index fill_limit;
};

struct CroutStatistics {
    double largest_lower_reference = 0, largest_upper_reference = 0;
    uint64_t dropped = 0, clipped = 0, clipped_lines = 0;
    Finding perturbed;
};

// The finished lines of a factor. Each has a front: its first entry that the steps have not passed yet. The lines whose
// front lies at the same place are linked, so that step k finds those that cross it without a search.
class CroutTriangle {
public:
    CroutTriangle(Index n, uint64_t expected_entries)
        : lines(n, n, false, expected_entries), fronts_(n), links_(n, none) {}

    CsrBuilder<double> lines;

    Index front(Index i) const { return fronts_[i]; }
    void link_new_line(Index k) { set_front(k, lines.so_far().starts[k]); }

    // use(i, value) for each line i with an entry at place k, whose front then moves on.
    template <class Use>
    void pass(Index k, Use use) {
        for (Index i = std::exchange(links_[k], none); i != none;) {
            const Index next = links_[i];
            use(i, lines.so_far().values[fronts_[i]]);
            set_front(i, fronts_[i] + 1);
            i = next;
        }
    }

private:
    static constexpr Index none = ~Index(0);

    void set_front(Index i, Index position) {
        const Csr<double> stored = lines.so_far();
        fronts_[i] = position;
        if (position < stored.starts[i + 1]) links_[i] = std::exchange(links_[stored.columns[position]], i);
    }

    Scratch<Index> fronts_;
    Scratch<Index> links_;  // of a finished line: the next one in its list; of a later place: the first in its list
};

class CroutElimination {
public:
    CroutElimination(const smat& a, CroutRules rules, CroutStatistics& statistics)
        : a_(view<double>(a)),
          split_(split_triangles(a, true)),
          rules_(rules),
          statistics_(statistics),
          lower_(a.n, room_for_triangle(a.nnz)),
          upper_(a.n, room_for_triangle(a.nnz)),
          pivots_(a.n),
          line_(a.n),
          survivors_(a.n) {}

    LuFactors run() {
        for (Index k = 0; k < a_.rows; ++k) {
            form_row(k);
            form_column(k);
            upper_.link_new_line(k);
            lower_.link_new_line(k);
        }
        return {transpose(view<double>(*lower_.lines.finish())), upper_.lines.finish(), std::move(pivots_)};
    }

private:
    // The fronts of U are still at k, so this updates the pivot too.
    void form_row(Index k) {
        for (Index position : a_.row(k))
            if (a_.columns[position] >= k) line_.add(a_.columns[position], a_.values[position]);
        subtract_earlier_lines(k, lower_, upper_);
        pivots_[k] = line_[k];
        drop_small_entries(k, statistics_.largest_upper_reference);
        store(upper_, 1);
    }

    // The fronts of L have passed k.
    void form_column(Index k) {
        line_.add_row(1, view<double>(*split_->L), k);
        subtract_earlier_lines(k, upper_, lower_);
        drop_small_entries(k, statistics_.largest_lower_reference);
        guard_pivot(k);
        store(lower_, 1 / pivots_[k]);
    }

    // A small pivot is raised to the threshold, and a 0 to the default if the threshold is nothing but rounding. Where
    // the entries beside it have grown beyond 1, on an earlier raised pivot, it takes more: the growth of both would
    // multiply, and leave nothing of the later rows.
    void guard_pivot(Index k) {
        double& pivot = pivots_[k];
        const double in_row = largest_in_row(upper_.lines.so_far(), k);
        if (!exceeds(pivot, rounding_in(std::max(in_row, largest_in_row(a_, k))))) pivot = 0;
        if (!(std::abs(pivot) < rules_.pivot_threshold)) return;
        const bool drowns_the_rest = pivot == 0 && rules_.pivot_threshold <= rounding_in(1);
        const double threshold = drowns_the_rest ? default_pivot_threshold : rules_.pivot_threshold;
        const double least = threshold * std::sqrt(std::max(in_row, 1.0)) * std::sqrt(largest_in_line(1));
        pivot = pivot > 0 ? least : -least;
        statistics_.perturbed.note(k);
    }

    void subtract_earlier_lines(Index k, CroutTriangle& crossing, const CroutTriangle& own) {
        const Csr<double> lines = own.lines.so_far();
        crossing.pass(k, [&](Index i, double factor) { line_.add_row(-factor, lines, i, own.front(i)); });
    }

    double drop_reference(Index k) {
        if (rules_.drop_style == ZEPH_DROP_BY_DIAGONAL) return std::abs(pivots_[k]);
        if (rules_.drop_style != ZEPH_DROP_BY_NORM) return 0;
        return largest_in_line(std::abs(pivots_[k]));
    }

    // But at least `largest`.
    double largest_in_line(double largest) {
        for (Index j : line_.listed()) largest = std::max(largest, std::abs(line_[j]));
        return largest;
    }

    void drop_small_entries(Index k, double& largest_reference) {
        const double reference = drop_reference(k), threshold = rules_.drop * reference;
        largest_reference = std::max(largest_reference, reference);
        size_t candidates = 0;
        for (Index j : line_.listed()) {
            candidates += j != k;
            survivors_.add_if((j != k) & exceeds(line_[j], threshold), j, line_[j]);
        }
        statistics_.dropped += candidates - survivors_.count();
    }

    void store(CroutTriangle& triangle, double scale) {
        if (survivors_.count() > rules_.fill_limit) {
            statistics_.clipped += survivors_.count() - rules_.fill_limit;
            ++statistics_.clipped_lines;
        }
        survivors_.store_largest(rules_.fill_limit, line_, triangle.lines, scale);
        line_.clear();
    }

    const Csr<double> a_;
    const Owned<ldu> split_;  // the columns of A below its diagonal
    const CroutRules rules_;
    CroutStatistics& statistics_;
    CroutTriangle lower_, upper_;
    Scratch<double> pivots_;
    SparseAccumulator<double> line_;
    Survivors survivors_;
};

CroutRules rules_for(const precon& p, const smat& a) {
    if (p.ipar[fill_strategy_slot] != ZEPH_FILL_MAX_AVERAGE) unknown_fill_strategy(p.ipar[fill_strategy_slot]);
    const Index limit = fill_limit(a.nnz, a.m, p.dpar[fill_slot], a.m);
    here.debug(" - Determine max_fill on avg. row length (max: %d).\n", limit);
    const int style = p.ipar[drop_style_slot];
    if (style != ZEPH_DROP_BY_DIAGONAL && style != ZEPH_DROP_BY_NORM) log_error("Unknown dropping style.");
    return {style, p.dpar[drop_slot], p.dpar[pivot_threshold_slot], limit};
}

void report(const CroutStatistics& statistics, const LuFactors& factors, const smat& a, double seconds) {
    const uint64_t lower = factors.lower->nnz;
    log_statistics("[ILUC finished.  L: %d,  U: %d,  mat: %d  (%6.2f%%).]", saturated(lower),
                   saturated(factors.upper->nnz), saturated(a.nnz), percent(factors.entries(), a.nnz));
    log_statistics("ILUC took %f secs.", seconds);
    log_blank_line();
    log_statistics("Max norm L:                  %8.2e", statistics.largest_lower_reference);
    log_statistics("Max norm U:                  %8.2e", statistics.largest_upper_reference);
    log_blank_line();
    log_statistics("Perturbed entries:           %8d  (first: %d)", statistics.perturbed.count,
                   first_row(statistics.perturbed));
    log_blank_line();
    log_loss("Number of dropped entries:   ", statistics.dropped, lower);
    log_blank_line();
    log_loss("Number of clipped entries:   ", statistics.clipped, lower);
    log_statistics("Number of clipped rows:      %8d", saturated(statistics.clipped_lines));
}

LuFactors factorize(precon& p, const smat& matrix) {
    p.ipar[entries_slot] = 0;
    if (matrix.sym) log_warning("ILUC needs full matrix structure!");
    here.require(matrix.sym || !matrix.is_complex, "is_complex == 0");
    admit_to_lu(matrix, "ILUC");
    log_statistics("Setting up ILUC (%s dropping, %.2e, %.1f, %.1e) ...", drop_style_name(p.ipar[drop_style_slot]),
                   p.dpar[drop_slot], p.dpar[fill_slot], p.dpar[pivot_threshold_slot]);
    log_statistics(" - max. # levels:      %d", p.ipar[levels_slot]);
    if (p.ipar[drop_style_slot] == ZEPH_DROP_BY_INVERSE) refuse("ILUC has no inverse-based dropping.");

    const Timer timer;
    const Owned<smat> a = preordered_for_lu(matrix, *p.options);
    CroutStatistics statistics;
    LuFactors factors = CroutElimination(*a, rules_for(p, *a), statistics).run();
    report(statistics, factors, *a, timer.seconds());
    return factors;
}

struct Iluc : LuSweeps {
    Iluc(precon& p, const smat& a) : LuSweeps(here, "ILUC", factorize(p, a), p.options) {
        p.ipar[entries_slot] = saturated(entries());
    }
};

}  // namespace

constinit const precon iluc_class = class_record(
    "ILUC", {.create = precon_iluc_create, .setup = precon_iluc_setup, .apply = precon_iluc, .free = Kind<Iluc>::free},
    {0.005, 10, default_pivot_threshold}, {ZEPH_DROP_BY_DIAGONAL, ZEPH_FILL_MAX_AVERAGE});

precon* precon_iluc_create() { return with_options(new_precon(iluc_class)).release(); }

precon* precon_iluc_create_param(int drop_style, int max_fill_strategy, double drop, double fill,
                                 double pivot_threshold) {
    Owned<precon> p = with_options(new_precon(iluc_class));
    p->ipar[drop_style_slot] = drop_style;
    p->ipar[fill_strategy_slot] = max_fill_strategy;
    p->dpar[drop_slot] = drop;
    p->dpar[fill_slot] = fill;
    p->dpar[pivot_threshold_slot] = pivot_threshold;
    return p.release();
}

int precon_iluc_setup(precon* P, smat* A) { return Kind<Iluc>::setup(P, A); }
vec* precon_iluc(vec* dst, precon* P, const vec* b) { return Kind<Iluc>::apply(dst, P, b); }
void precon_iluc_free(precon* P) { Kind<Iluc>::free(P, -1); }
