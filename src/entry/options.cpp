#include "entry/options.hpp"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "common/failure.hpp"
#include "common/threads.hpp"
#include "entry/entry.hpp"
#include "ordering/dissection/dissection.hpp"

namespace veldris {
namespace {

struct PivotDefaults {
    int perturbation, scaling, matching, pivoting;
};

// The initialisation and the driver have their own defaults each, and callers rely on both.
struct TypeDefaults {
    int mtype;
    PivotDefaults initial, driver;
};

// clang-format off
constexpr TypeDefaults type_defaults[] = {
    {-2, { 8, 0, 0, 0}, { 8, 0, 0, 1}},
    {-4, { 8, 1, 0, 1}, { 8, 0, 0, 1}},
    { 6, { 8, 1, 0, 1}, { 8, 0, 0, 1}},
    { 1, {13, 0, 0, 0}, {13, 0, 0, 0}},
    { 3, {13, 0, 0, 0}, {13, 0, 0, 0}},
    {11, {12, 1, 1, 0}, {13, 1, 1, 0}},
    {13, {12, 1, 1, 0}, {13, 1, 1, 0}},
};
// clang-format on

constexpr int driver_metis_options[] = {0, 3, 1, 2, 0, 1, 0, 1};
constexpr float iterative_defaults[] = {300, 1e-6f, 5000, 10, 0.01f, 0.005f, 10, 500, 25};  // single on purpose
constexpr int many_threads = 5;  // the reported pivot blocks are narrower from here on

// iparam(first) to iparam(last)
void clear_entries(int* iparam, int first, int last) { std::fill(iparam + first - 1, iparam + last, 0); }

void fill_common_defaults(int* iparam, int mtype, PivotDefaults TypeDefaults::*set) {
    const TypeDefaults* row = std::ranges::find(type_defaults, mtype, &TypeDefaults::mtype);
    const PivotDefaults defaults = row == std::end(type_defaults) ? PivotDefaults{} : row->*set;
    iparam[VELDRIS_IPARAM_ORDERING] = VELDRIS_NESTED_DISSECTION;
    iparam[VELDRIS_IPARAM_PERTURBATION] = defaults.perturbation;
    iparam[VELDRIS_IPARAM_SCALING] = defaults.scaling;
    iparam[VELDRIS_IPARAM_MATCHING] = defaults.matching;
    iparam[VELDRIS_IPARAM_PIVOTING] = defaults.pivoting;
    iparam[VELDRIS_IPARAM_FACTOR_ENTRIES] = iparam[VELDRIS_IPARAM_GIGAFLOPS] = -1;
}

bool uses_entries(const int* iparam) { return iparam[VELDRIS_IPARAM_USE_ENTRIES] == 1; }

void complete_entries(int* iparam) {
    int &threads = iparam[VELDRIS_IPARAM_THREADS], &mode = iparam[VELDRIS_IPARAM_TWO_LEVEL];
    if (uses_entries(iparam)) {
        if (threads == 1 && iparam[VELDRIS_IPARAM_NODES] == 1) mode = 0;
        if (mode == 1) mode = 2;
    }
    if (mode == 0) iparam[VELDRIS_IPARAM_NODES] = 1;
    if (threads < 1) threads = usable_threads(threads);
}

int within(int value, int most) { return value > 0 && value <= most ? value : 0; }

// Whole numbers of the caller's blocks. The threads have no say: other widths give other bits.
PivotWidths pivot_widths(const Call& call) {
    PivotWidths widths = stores_triangle(call.type()) ? PivotWidths{64, 80} : PivotWidths{112, 128};
    for (int* width : {&widths.divided, &widths.undivided}) {
        if (const int wanted = call.iparam[VELDRIS_IPARAM_PANEL_WIDTH]; wanted > 0) *width = wanted;
        if (const int block = within(call.iparam[VELDRIS_IPARAM_BLOCK_SIZE], *width)) *width -= *width % block;
    }
    return widths;
}

void read_guarded_analysis_settings(const Call& call, AnalysisSettings& settings) {
    const int* iparam = call.iparam;
    settings.options.constraints.schur = within(iparam[VELDRIS_IPARAM_SCHUR_SIZE], call.n);
    if (call.type() == MatrixType::real_indefinite) {
        settings.two_level = iparam[VELDRIS_IPARAM_TWO_LEVEL];
        settings.nodes = std::max(iparam[VELDRIS_IPARAM_NODES], 1);
    }
    if (settings.asks_two_levels()) return;
    settings.options.ordering.parallel_dissection = iparam[VELDRIS_IPARAM_PARALLEL_ORDERING];
    settings.marks = iparam[VELDRIS_IPARAM_PARTIAL_SOLVE] > 0;
}

bool allows_files(const Call& call, const AnalysisSettings& settings) {
    if (settings.marks || settings.options.constraints.schur) return false;
    const bool single =
        uses_entries(call.iparam) && call.iparam[VELDRIS_IPARAM_SINGLE_PRECISION] && !settings.asks_two_levels();
    return call.type() == MatrixType::complex_symmetric || (call.type() == MatrixType::real_indefinite && !single);
}

// Out of core goes before two levels. Only the default dissection serves several nodes.
void choose_scheme(const Call& call, AnalysisSettings& settings) {
    OrderingOptions& ordering = settings.options.ordering;
    if (allows_files(call, settings)) settings.out_of_core = std::max(call.iparam[VELDRIS_IPARAM_OUT_OF_CORE], 0);
    if (settings.out_of_core) {
        settings.options.out_of_core = true;
        const int wanted = std::max(1 << std::min(settings.out_of_core, 30), ordering.domains);
        ordering.domains = std::min(wanted, most_dissection_domains);
    } else if (settings.asks_two_levels() && !settings.options.constraints.schur &&
               (ordering.method == OrderingMethod::nested_dissection || settings.nodes == 1)) {
        ordering.two_level = true;
        ordering.domains = int(std::bit_ceil(unsigned(std::min(settings.nodes, 1 << 30))));
    }
}

AnalysisSettings read_analysis_settings(const Call& call, int threads) {
    const int* iparam = call.iparam;
    const MatrixType type = call.type();
    AnalysisSettings settings;
    AnalysisOptions& options = settings.options;

    const int method = iparam[VELDRIS_IPARAM_ORDERING];
    const bool limited = iparam[VELDRIS_IPARAM_PANEL_WIDTH] == 1 && (method < 0 || method > VELDRIS_NESTED_DISSECTION);
    options.ordering.method = limited ? OrderingMethod::nested_dissection : OrderingMethod(method);
    options.ordering.threads = threads;
    options.ordering.domains = std::min(call.n, int(std::bit_ceil(unsigned(threads))));
    std::copy_n(iparam + VELDRIS_IPARAM_METIS_OPTIONS, options.ordering.metis.size(), options.ordering.metis.begin());
    settings.user_perm = iparam[VELDRIS_IPARAM_USER_PERM];

    if (is_indefinite(type) || is_unsymmetric(type)) options.matching = std::max(iparam[VELDRIS_IPARAM_MATCHING], 0);
    const int scaling = iparam[VELDRIS_IPARAM_SCALING];
    options.scaling = options.matching && (scaling == 1 || (scaling == 2 && iparam[VELDRIS_IPARAM_PANEL_WIDTH] > 0));

    const PivotWidths widths = options.pivot_widths = pivot_widths(call);
    settings.pivot_width = iparam[VELDRIS_IPARAM_THREADS] < many_threads ? widths.undivided : widths.divided;
    options.block_size = within(iparam[VELDRIS_IPARAM_BLOCK_SIZE], options.pivot_widths.undivided);
    options.dense_columns = within(iparam[VELDRIS_IPARAM_DENSE_COLUMNS], call.n - 1);

    if (uses_entries(iparam)) read_guarded_analysis_settings(call, settings);
    choose_scheme(call, settings);
    return settings;
}

void read_guarded_entries(const int* iparam, const AnalysisSettings& analysis, GuardedEntries& entries) {
    const int factorization = iparam[VELDRIS_IPARAM_PARALLEL_FACTORIZATION];
    const int solve = iparam[VELDRIS_IPARAM_PARALLEL_SOLVE];
    if (factorization == 1 && solve == 1 && iparam[VELDRIS_IPARAM_ORDERING] >= VELDRIS_NESTED_DISSECTION)
        entries.fixed_order = iparam[VELDRIS_IPARAM_FIXED_ORDER];
    entries.determinant = iparam[VELDRIS_IPARAM_DETERMINANT];
    if (analysis.asks_two_levels()) {
        entries.parallel_factorization = entries.parallel_solve = 1;
        return;
    }
    entries.single_precision = iparam[VELDRIS_IPARAM_SINGLE_PRECISION];
    entries.partial = analysis.marks ? std::max(iparam[VELDRIS_IPARAM_PARTIAL_SOLVE], 0) : 0;
    entries.parallel_factorization = entries.partial ? 0 : factorization;
    entries.parallel_solve = entries.partial ? 0 : solve;
}

FactorSettings read_factor_settings(const Call& call, const GuardedEntries& guarded, int threads) {
    FactorSettings settings;
    settings.pivoting = call.iparam[VELDRIS_IPARAM_PIVOTING];
    // The `ja` of a definite matrix may end after its column indices.
    settings.changed_values = call.iparam[VELDRIS_IPARAM_CHANGED_VALUES] > 0 && !is_definite(call.type());
    settings.return_order = call.iparam[VELDRIS_IPARAM_RETURN_ORDER];
    FactorOptions& options = settings.options;
    options.threads = threads;
    options.bunch_kaufman = settings.pivoting != 0;
    options.single_precision = guarded.single_precision && is_real(call.type()) && !is_definite(call.type());
    options.perturbation_exponent = call.iparam[VELDRIS_IPARAM_PERTURBATION];
    options.determinant = guarded.determinant == 1;
    return settings;
}

SolveSettings read_solve_settings(const Call& call, const Settings& fixed, int threads) {
    const int* iparam = call.iparam;
    SolveSettings settings;
    settings.options.threads = threads;
    settings.options.transposed = call.transposes();
    settings.options.stage = iparam[VELDRIS_IPARAM_STAGE];
    settings.options.partial = fixed.guarded.partial;
    settings.solution_in_b = iparam[VELDRIS_IPARAM_SOLUTION_IN_B] == 1;

    // Only a solution of the whole system can be held against the matrix.
    if (settings.options.stage || settings.options.partial || fixed.analysis.options.constraints.schur) return settings;
    settings.correction_steps = iparam[VELDRIS_IPARAM_REFINEMENT];
    settings.may_correct = settings.correction_steps != VELDRIS_NEVER_REFINE && iparam[VELDRIS_IPARAM_FIXED_ORDER] == 0;
    settings.krylov = iparam[VELDRIS_IPARAM_KRYLOV];
    if (uses_entries(iparam)) {
        if (const int digits = std::abs(settings.krylov / 10)) settings.tolerance = std::pow(10., -digits);
        settings.krylov %= 10;
    }
    return settings;
}

}  // namespace

void fill_driver_defaults(int* iparam, int mtype) {
    for (const auto& [first, last] : {std::pair{4, 14}, {18, 25}, {28, 29}, {31, 31}, {33, 33}, {38, 38}, {50, 51}})
        clear_entries(iparam, first, last);
    fill_common_defaults(iparam, mtype, &TypeDefaults::driver);
    iparam[VELDRIS_IPARAM_NODES] = 1;
    std::ranges::copy(driver_metis_options, iparam + VELDRIS_IPARAM_METIS_OPTIONS);
}

Settings read_settings(const Call& call, const Settings* earlier) {
    complete_entries(call.iparam);
    const int threads = usable_threads(call.iparam[VELDRIS_IPARAM_THREADS]);
    Settings settings;
    if (earlier) {
        settings = *earlier;
    } else {
        settings.analysis = read_analysis_settings(call, threads);
        settings.guarded.determinant = call.iparam[VELDRIS_IPARAM_DETERMINANT];
    }
    if (uses_entries(call.iparam)) read_guarded_entries(call.iparam, settings.analysis, settings.guarded);
    settings.factor = read_factor_settings(call, settings.guarded, threads);
    settings.solve = read_solve_settings(call, settings, threads);
    return settings;
}

void store_settings(const Call& call, const Settings& settings, ControlRecord& record) {
    record.neqns = call.n;
    record.neqns1 = int(call.n + 1u);
    record.mtype = call.mtype;
    record.val_width = call.doubles_per_value();
    record.sym_storage = stores_triangle(call.type());
    record.msg_flag = call.message_level != 0;

    const AnalysisOptions& analysis = settings.analysis.options;
    record.ordering = int(analysis.ordering.method);
    record.par_metis = analysis.ordering.parallel_dissection;
    record.metis_opts = analysis.ordering.metis;
    record.matching = analysis.matching;
    record.scaling = analysis.scaling;
    record.panel_width = settings.analysis.pivot_width;
    record.ndense = analysis.dense_columns;
    record.nschur = analysis.constraints.schur;
    record.user_perm = settings.analysis.user_perm;
    record.ooc_mode = settings.analysis.out_of_core;
    record.tl_mode = settings.analysis.asks_two_levels() ? record.two_level : settings.analysis.two_level;
    record.tl_nodes = settings.analysis.nodes;

    record.par_two_phase = settings.guarded.parallel_factorization;
    record.par_solve = settings.guarded.parallel_solve;
    record.exact_mode = settings.guarded.fixed_order;
    record.want_det = settings.guarded.determinant;

    const SolveSettings& solve = settings.solve;
    record.nthreads = call.iparam[VELDRIS_IPARAM_THREADS];
    record.seq_mode = record.nthreads == 1 && record.tl_nodes == 1;
    record.transposed = solve.options.transposed ? call.iparam[VELDRIS_IPARAM_TRANSPOSED] : 0;
    record.iparam41 = call.iparam[VELDRIS_IPARAM_CHANGED_VALUES];
    record.iparam26 = solve.options.stage;
    record.partial = solve.options.partial;
    record.sol_in_b = solve.solution_in_b;
    record.cgs_ctl = solve.krylov;
    record.timing.tolerance = solve.tolerance;

    if (call.phase == VELDRIS_SOLVE) return;
    record.pivoting = settings.factor.pivoting;
    record.single_prec = settings.factor.options.single_precision;
    record.pert_exp = settings.factor.options.perturbation_exponent;
}

}  // namespace veldris

using namespace veldris;

void veldrisinit_f_(void* handle, const int* mtype, const int* solver, int* iparam, double* dparam, int* error) {
    const bool iterative = mtype && solver && (*solver == VELDRIS_ITERATIVE || *solver == 10 + VELDRIS_ITERATIVE) &&
                           (*mtype == VELDRIS_REAL_INDEFINITE || *mtype == VELDRIS_COMPLEX_SYMMETRIC ||
                            *mtype == VELDRIS_REAL_UNSYMMETRIC);
    const bool complete = handle && mtype && iparam && (dparam || !iterative);
    if (error) *error = int(complete ? Error::none : Error::input);
    if (!complete) return;

    std::fill_n(static_cast<void**>(handle), VELDRIS_HANDLE_WORDS, nullptr);
    clear_entries(iparam, 4, VELDRIS_PARAMETERS);
    fill_common_defaults(iparam, *mtype, &TypeDefaults::initial);
    iparam[VELDRIS_IPARAM_USE_ENTRIES] = 1;
    iparam[VELDRIS_IPARAM_PARALLEL_FACTORIZATION] = iparam[VELDRIS_IPARAM_PARALLEL_SOLVE] = 1;
    if (!iterative) return;

    iparam[VELDRIS_IPARAM_ITERATIVE] = 1;
    veldrisloginit_c_();
    std::fill_n(dparam, VELDRIS_PARAMETERS, 0.);
    std::ranges::copy(iterative_defaults, dparam);
}
