#include "entry/check.hpp"

#include <cmath>
#include <cstdlib>

#include "common/threads.hpp"
#include "entry/index_checks.hpp"

namespace veldris {
namespace {

// clang-format off
constexpr Complaint phase_outside     {   1, "[VELDRIS ]*** Input check: ido_new %d (out of bounds)"};
constexpr Complaint store_grew        {   2, "[VELDRIS] *** Input check: max_fac_store_new %d _old %d are incompatible"};
constexpr Complaint number_too_high   {   3, "[VELDRIS] *** Input check: max_fac_store_in %d matrix_number_in %d"};
constexpr Complaint number_too_low    {   4, "[VELDRIS] *** Input check: matrix_number_new %d ido %d are incompatible"};
constexpr Complaint type_changed      {   5, "[VELDRIS] *** Input check: matrix_type_new %d _old %d are incompatible"};
constexpr Complaint size_changed      {   6, "[VELDRIS] *** Input check: neqns_new %d _old %d are incompatible"};
constexpr Complaint no_equations      {   7, "[VELDRIS] *** Input check: neqns_new %d"};
constexpr Complaint wrong_entry_count {   8, "[VELDRIS] *** Input check: ia(neqns+1)_new %d _old %d are incompatible"};
constexpr Complaint no_right_sides    {   9, "[VELDRIS] *** Input check: nb_new  %d  ido %d are incompatible"};
constexpr Complaint bad_solution_place{  10, "[VELDRIS] *** Input check: iparam(6) %d (out of bounds)"};
constexpr Complaint unknown_ordering  {  11, "[VELDRIS] *** Input check: preprocessing %d (out of bounds)"};
constexpr Complaint unknown_type      {  15, "[VELDRIS] *** Input check: matrix_type_new %d (out of bounds)"};
constexpr Complaint unknown_phase     {  20, "*** wrong controlstep parameter ido %d"};
constexpr Complaint no_such_factor    { 100, "[VELDRIS] *** error veldris: wrong matrix number, clean %d"};
constexpr Complaint late_first_row    {1100, "CSR pointer array must begin with 1, not %d"};
constexpr Complaint pattern_changed   {1203, "ia and ja are not those of the analysis; a new pattern needs phase 11"};
constexpr Complaint not_a_permutation {1300, "perm is not a permutation; first error at position %d (index: %d)"};
constexpr Complaint marks_beside_schur{1301, "A partial solve with a Schur block must mark exactly the last %d indices"};
constexpr Complaint cannot_rescale    {1400, "[VELDRIS] *** Input check: iparam(21) %d matrix_type %d are incompatible"};
constexpr Complaint factor_inverted   {1500, "Phase -22 has overwritten the factor of matrix_number %d; factorize again"};
constexpr Complaint not_factorized    {1501, "Phase -22 needs a factor, and matrix_number %d has none"};
constexpr Complaint no_such_number    {1502, "Phase -22 needs a matrix_number from 1 to %d, not %d"};
constexpr Complaint factor_is_stale   {1503, "The factor of matrix_number %d is of older values; factorize with iparam(4) 0"};
constexpr Complaint factor_in_files   {1504, "Phase -22 cannot invert a factor out of core; analyse with iparam(50) 0"};
constexpr Complaint inverse_with_schur{1505, "Phase -22 cannot invert a factor with a Schur block; analyse with iparam(38) 0"};
constexpr Complaint not_iterative     {1600, "[VELDRIS] *** Input check: iparam(32) 1 matrix_type %d are incompatible"};
constexpr Complaint not_when_iterating{1601, "[VELDRIS] *** Input check: iparam(32) 1 iparam(%d) %d are incompatible"};
constexpr Complaint not_a_number      {1602, "[VELDRIS] *** Input check: dparam(%d) is not a number"};
constexpr Complaint out_of_sequence {100000, "[VELDRIS] *** error veldris: clean impossible (ido?)"};
// clang-format on

constexpr int pattern_codes = 1000;  // added to the codes of the exported checks

[[noreturn]] void reject_array(Complaint complaint) {
    complaint.code += pattern_codes;
    throw complaint;
}

// The sign may change, and 2 and 3 count as one type here; the factorization finds out that they are not.
bool may_follow(int mtype, int earlier) { return std::abs(mtype) / 2 == std::abs(earlier) / 2; }

int stored_entries(const Call& call) { return int(call.ia[call.n] - 1u); }

void check_options(const int* iparam) {
    const int place = iparam[VELDRIS_IPARAM_SOLUTION_IN_B], method = iparam[VELDRIS_IPARAM_ORDERING];
    if (place != 0 && place != 1) throw bad_solution_place.with(place);
    const bool known = method >= VELDRIS_MINIMUM_DEGREE && method <= VELDRIS_APPROXIMATE_MINIMUM_DEGREE;
    if (!known && iparam[VELDRIS_IPARAM_PANEL_WIDTH] != 1) throw unknown_ordering.with(method);
}

void check_permutation(const int* perm, int n) {
    Ledger::book_as(Allocation::local_integers);
    if (const int k = first_clash(perm, n)) throw not_a_permutation.with(k, perm[k - 1]);
}

}  // namespace

void require_pointers(bool present) {
    if (!present) reject_array(null_argument);
}

void check_presence(const Call& call) {
    const bool known = call.phase >= VELDRIS_RELEASE_ALL || call.phase == VELDRIS_SELECTED_INVERSE;
    if (!known || call.phase > VELDRIS_SOLVE) throw phase_outside.with(call.phase);
    require_pointers(call.handle && !call.lacks_scalar && (call.iparam || call.phase <= 0));
}

void check_scalars(const Call& call, const Solver* solver) {
    if (solver && call.max_fac_store > solver->capacity())
        throw store_grew.with(call.max_fac_store, solver->capacity());
    if (call.matrix_number > call.max_fac_store) throw number_too_high.with(call.max_fac_store, call.matrix_number);
    if (call.matrix_number < 1 && (call.factorizes() || call.phase >= VELDRIS_FACTORIZE))
        throw number_too_low.with(call.matrix_number, call.phase);
    if (!is_matrix_type(call.mtype)) throw unknown_type.with(call.mtype);

    const Analysis* analysis = analysis_of(call.handle);
    if (analysis && !may_follow(call.mtype, int(analysis->type)))
        throw type_changed.with(call.mtype, int(analysis->type));
    if (call.n < 1) throw no_equations.with(call.n);
    if (analysis) check_same_order(call, analysis->n);
    if (call.analyses() || call.factorizes()) {
        require_pointers(call.ia);
        if (stored_entries(call) < call.n) throw wrong_entry_count.with(stored_entries(call), 0);
    }
    if (call.solves() && call.columns < 1) throw no_right_sides.with(call.columns, call.phase);
    check_options(call.iparam);
}

void check_phase_has_steps(const Call& call) {
    if (!call.has_steps()) throw unknown_phase.with(call.phase);
}

void check_sequence(const Call& call, const Solver& solver) {
    check_phase_has_steps(call);
    if (!call.analyses() && !solver.structure()) throw out_of_sequence;
}

void check_arrays(const Call& call, const Settings& settings) {
    if (call.solves()) require_pointers(call.b && call.x);
    if (!call.analyses()) return;

    const AnalysisSettings& analysis = settings.analysis;
    if (call.factorizes() || analysis.options.matching) require_pointers(call.a);
    if (analysis.user_perm != 0 || analysis.marks) require_pointers(call.perm);
    check_whole_pattern(call, analysis.options.ordering.threads);
    if (analysis.user_perm > 0) check_permutation(call.perm, call.n);
}

void check_matrix_is_analysed(const Call& call, const Structure& structure) {
    require_pointers(call.a && call.ia && call.ja);
    const int entries = structure.analysis.entries, threads = usable_threads(call.iparam[VELDRIS_IPARAM_THREADS]);
    if (stored_entries(call) != entries) throw wrong_entry_count.with(stored_entries(call), entries);
    if (fingerprint(call.pattern(), threads) != structure.fingerprint) throw pattern_changed;
}

void check_factorization(const Call& call, const FactorSettings& settings, bool later) {
    if (settings.return_order > 0) require_pointers(call.perm);
    const bool can_rescale = call.type() == MatrixType::real_indefinite || call.type() == MatrixType::real_unsymmetric;
    if (later && settings.rescales() && !can_rescale) throw cannot_rescale.with(settings.pivoting, call.mtype);
}

void check_not_inverted(const Call& call, const Slot& slot) {
    const Factor::State state = slot.factor.state;
    if (state == Factor::State::inverse || state == Factor::State::lost) throw factor_inverted.with(call.matrix_number);
}

void check_partial_solve(const Structure& structure) {
    if (!structure.marks_fit_schur_block) throw marks_beside_schur.with(structure.analysis.schur);
}

void check_factor_number(const Call& call, const Solver& solver) {
    if (call.matrix_number < 1 || call.matrix_number > solver.capacity()) throw no_such_factor.with(call.matrix_number);
}

void check_inversion(const Call& call, const Solver* solver) {
    if (!is_matrix_type(call.mtype)) throw unknown_type.with(call.mtype);
    if (!solver) throw not_factorized.with(call.matrix_number);
    if (call.matrix_number < 1 || call.matrix_number > solver->capacity())
        throw no_such_number.with(solver->capacity(), call.matrix_number);
    const Slot& slot = solver->slot(call.matrix_number);
    check_not_inverted(call, slot);
    if (!slot.valid()) throw not_factorized.with(call.matrix_number);
    if (slot.stale) throw factor_is_stale.with(call.matrix_number);
    if (slot.factor.in_files()) throw factor_in_files;

    const Analysis& analysis = solver->structure()->analysis;
    if (analysis.schur > 0) throw inverse_with_schur;
    if (std::abs(call.mtype) != std::abs(int(slot.type))) throw type_changed.with(call.mtype, int(slot.type));
    if (call.n != analysis.n) throw size_changed.with(call.n, analysis.n);
    require_pointers(call.iparam);
    check_matrix_is_analysed(call, *solver->structure());
}

void check_iterative_call(const Call& call) {
    require_pointers(call.handle && !call.lacks_scalar && call.dparam && call.a && call.ia && call.ja);
    if (!is_matrix_type(call.mtype)) throw unknown_type.with(call.mtype);
    const bool complex_symmetric = call.type() == MatrixType::complex_symmetric;
    if (!is_real(call.type()) && !complex_symmetric) throw not_iterative.with(call.mtype);
    if (call.n < 1) throw no_equations.with(call.n);
    for (int k = 0; k <= VELDRIS_DPARAM_STEPS_WITHOUT_PROGRESS; ++k)
        if (std::isnan(call.dparam[k])) throw not_a_number.with(k + 1);

    const auto reject_entry = [&](int index) { throw not_when_iterating.with(index + 1, call.iparam[index]); };
    const int method = call.iparam[VELDRIS_IPARAM_KRYLOV_METHOD];
    if (complex_symmetric && (method == VELDRIS_BICGSTAB || method == VELDRIS_GMRES))
        reject_entry(VELDRIS_IPARAM_KRYLOV_METHOD);
    if (!call.solves()) return;
    if (call.transposes()) reject_entry(VELDRIS_IPARAM_TRANSPOSED);
    if (call.columns < 1) throw no_right_sides.with(call.columns, call.phase);
    require_pointers(call.b && call.x);
}

void check_same_order(const Call& call, int earlier) {
    if (call.n != earlier) throw size_changed.with(call.n, earlier);
}

void check_whole_pattern(const Call& call, int threads) {
    if (call.ia[0] > 1) throw late_first_row.with(call.ia[0]);
    if (const Complaint fault = check_pattern(call.mtype, call.pattern(), threads)) reject_array(fault);
}

Complaint unusable_diagonal(int code) {
    return {-std::abs(code), "*** something wrong with diagonal matrix row %d", std::abs(code)};
}

}  // namespace veldris
