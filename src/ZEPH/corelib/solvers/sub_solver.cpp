/*
 * Drives the direct solver behind veldris_ for one matrix at a time, and keeps its handle, options
 * and one-based pattern between calls. An analysis copies the pattern, a factorization reuses it
 * as long as the matrix still fits, and the solves need both. Calls to the solver's phases pass
 * through run, except the release of its memory. Options are put together afresh for each analysis
 * by analyse and for each factorization, and only results go back to the caller's arrays. Errors
 * travel as codes up to refuse_unless_done or stop_unless_done, which turn them into exceptions or
 * an end.
 */
#include "ZEPH/corelib/solvers/sub_solver.hpp"

#include <numeric>

#include "ZEPH/corelib/basics/numbers.hpp"
#include "common/export.hpp"
#include "common/inherited.hpp"
#include "common/records.hpp"
#include "common/threads.hpp"

// The header of the main entry declares a function with the name of our namespace.
VELDRIS_EXPORT void veldris_(void* handle, const int* max_fac_store, const int* matrix_number, const int* mtype,
                             const int* phase, const int* neqns, void* a, const int* ia, int* ja, int* perm,
                             const int* nb, int* iparam, const int* message_level, void* b, void* x, int* error,
                             double* dparam);

template <>
void veldris::destroy(direct_factorization* direct) noexcept {
    // The record's own operation knows what hangs on it. Without one, only the record itself is
    // released.
    direct->free ? direct->free(direct) : std::free(direct);
}

namespace veldris::zeph {
namespace {

constexpr Source here{"src/ZEPH/corelib/solver_veldris"};

constexpr int cgs_to_six_digits = -61;

// The entries that return_results copies to the caller. The others are inputs, which stay as the
// caller set them.
constexpr int integer_results[] = {VELDRIS_IPARAM_PERTURBED_PIVOTS,     VELDRIS_IPARAM_PEAK_MEMORY,
                                   VELDRIS_IPARAM_KEPT_MEMORY,          VELDRIS_IPARAM_FACTOR_MEMORY,
                                   VELDRIS_IPARAM_FACTOR_ENTRIES,       VELDRIS_IPARAM_GIGAFLOPS,
                                   VELDRIS_IPARAM_DIAGNOSTIC,           VELDRIS_IPARAM_POSITIVE_EIGENVALUES,
                                   VELDRIS_IPARAM_NEGATIVE_EIGENVALUES, VELDRIS_IPARAM_SCHUR_ENTRIES};

// A real symmetric matrix is taken as indefinite, since nothing here tells whether it is positive
// definite.
int matrix_type(const smat& a) {
    if (a.sym) return a.is_complex ? VELDRIS_COMPLEX_SYMMETRIC : VELDRIS_REAL_INDEFINITE;
    return a.is_complex ? VELDRIS_COMPLEX_UNSYMMETRIC : VELDRIS_REAL_UNSYMMETRIC;
}

// f(i, j, k) for the entries that the direct solver gets; k is `absent` for a diagonal entry that is not stored.
template <class F>
void for_each_entry(Csr<NoValue> a, F f) {
    for (Index i = 0; i < a.rows; ++i) {
        // Relies on a symmetric matrix storing only its upper triangle, with ascending columns, so
        // the first column shows whether the diagonal is there. Row 2 with columns 3 and 5 gives
        // (2, 2, absent), (2, 3) and (2, 5).
        if (a.symmetric && (a.length(i) == 0 || a.columns[a.starts[i]] > i)) f(i, i, a.absent);
        for (Index k : a.row(i)) f(i, a.columns[k], k);
    }
}

// A matrix without values passes.
bool has_finite_values(const smat& a) { return !a.a || all_finite({a.a, doubles_for(a, a.ia[a.m])}); }

int logged(const char* step, int error) {
    if (error) log_error("VELDRIS error in %s: %d", step, error);
    return error;
}

void throw_lack_of_memory(int error) {
    // Throws only where something is set to catch it. Otherwise the error stays a code and the
    // caller deals with it.
    if (error == VELDRIS_ERROR_MEMORY && inherited.catches != StopGuard::Catches::nothing) throw std::bad_alloc();
}

void log_method(const veldris_state& state) {
    if (state.mtype == VELDRIS_REAL_INDEFINITE)
        log_statistics("    - Using Veldris  LDL^T  factorization.");
    else if (state.mtype == VELDRIS_COMPLEX_SYMMETRIC)
        log_statistics("    - Using Veldris is_complex LDL^T factorization.");
    else
        return log_statistics("    - Using Veldris  LU  factorization.");
    constexpr const char* pivot_rules[] = {"Diagonal", "Supernodal BK", "BK + Matching"};
    // As an unsigned number, a negative option becomes a large one, so a single comparison keeps
    // it out of the table.
    const unsigned rule = state.iparam[VELDRIS_IPARAM_PIVOTING];
    if (rule < std::size(pivot_rules)) log_statistics("    - Pivoting:  %s.", pivot_rules[rule]);
}

void log_entries(const char* side, const int32_t* iparam) {
    log_statistics(" ");
    // The log counts the entries from one, while the option texts and the code count from zero.
    for (int k = 0; k < VELDRIS_PARAMETERS; ++k)
        log_statistics("VELDRIS %s values iparam[%d] = %d", side, k + 1, iparam[k]);
    log_statistics(" ");
}

}  // namespace

Owned<direct_factorization> SubSolver::create(smat& a) {
    Owned<direct_factorization> direct = new_record<direct_factorization>();
    *direct = {.method = "VELD_LU",
               .solver = "VELDRIS",
               .matrix = &a,
               .state = nullptr,
               .perm = nullptr,
               .solve = zeph_veldris_solve,
               .solve_multiple_rhs = zeph_veldris_solve_multiple_rhs,
               .free = zeph_veldris_free};
    // Comes after the record is filled, because the constructor reads its matrix to choose the
    // defaults.
    direct->state = std::construct_at(new_array<SubSolver>(1), *direct);
    return direct;
}

SubSolver& SubSolver::of(const direct_factorization& direct) {
    here.require(direct.state, "fact->state != NULL");
    return *static_cast<SubSolver*>(direct.state);
}

SubSolver::SubSolver(direct_factorization& record) : veldris_state{}, record_(record) {
    veldris_set_default(record.matrix, iparam, dparam, &mtype);
}

SubSolver::~SubSolver() { release_analysis(); }

// Also runs on a solver that has analysed nothing. The error is dropped, since the destructor has
// no use for it. A type of 0 then marks that there is no analysis.
void SubSolver::release_analysis() {
    const int phase = VELDRIS_RELEASE_ALL;
    int ignored;
    veldris_(handle, nullptr, nullptr, nullptr, &phase, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
             &message_level, nullptr, nullptr, &ignored, dparam);
    analysed_type_ = 0;
}

int SubSolver::run(int phase, int columns, double* x, const double* b) {
    // An empty system succeeds without a call, so results it should report have to be set
    // beforehand by clear_for_step.
    if (order_ == 0) return 0;
    const int one = 1;
    int error = 0;
    // The entry point takes b as writable. clear_for_step turns off the option that would put the
    // solution there.
    veldris_(handle, &one, &one, &mtype, &phase, &order_, values_, starts_.data(), columns_.data(),
             record_.perm ? record_.perm->p : nullptr, &columns, iparam, &message_level, const_cast<double*>(b), x,
             &error, dparam);
    return error;
}

// Later sources win: defaults, then the caller's arrays as a whole, then the entries insisted on.
// If the caller has 0 in an entry and the text insists on 3, the solver gets 3.
void SubSolver::choose_options(const smat& a, Controls controls) {
    veldris_set_default(&a, iparam, dparam, &mtype);
    if (controls.apply()) {
        std::copy_n(controls.iparam, VELDRIS_PARAMETERS, iparam);
        if (controls.dparam) std::copy_n(controls.dparam, VELDRIS_PARAMETERS, dparam);
    }
    for (int k = 0; k < VELDRIS_PARAMETERS; ++k) iparam[k] = insisted_[k].value_or(iparam[k]);
    // Set last, so that no option can make the solver pass over a permutation that the record
    // holds.
    if (record_.perm) iparam[VELDRIS_IPARAM_USER_PERM] = 1;
}

// What no option may ask of a sub-system, and the results that a diagonal matrix and an empty one leave unwritten.
void SubSolver::clear_for_step() {
    for (int entry :
         {VELDRIS_IPARAM_SOLUTION_IN_B, VELDRIS_IPARAM_ITERATIVE, VELDRIS_IPARAM_CHANGED_VALUES,
          VELDRIS_IPARAM_PERTURBED_PIVOTS, VELDRIS_IPARAM_POSITIVE_EIGENVALUES, VELDRIS_IPARAM_NEGATIVE_EIGENVALUES})
        iparam[entry] = 0;
    iparam[VELDRIS_IPARAM_FACTOR_ENTRIES] = order_ > 0 ? -1 : 0;
}

// Copies results only, so the caller does not find its options replaced by those insisted on or
// cleared.
void SubSolver::return_results(Controls controls) const {
    if (!controls.apply()) return;
    for (int entry : integer_results) controls.iparam[entry] = iparam[entry];
    if (!controls.dparam) return;
    for (int entry : {VELDRIS_DPARAM_DETERMINANT_PHASE, VELDRIS_DPARAM_LOG_DETERMINANT})
        controls.dparam[entry] = dparam[entry];
}

void SubSolver::copy_pattern(const smat& a) {
    release_analysis();
    // Stays 0 until the new pattern is complete. If the copying is broken off, run treats the
    // system as empty and does not read half a pattern.
    order_ = 0;
    starts_.assign(size_t(a.m) + 1, 0);
    columns_.clear();
    columns_.reserve(size_t(a.ia[a.m]) + (a.sym ? a.m : 0));
    for_each_entry(pattern(a), [&](Index i, Index j, Index) {
        ++starts_[i + 1];
        columns_.push_back(j + 1);
    });
    // The last start is one more than the number of entries and has to fit in 32 bits too.
    if (columns_.size() >= INT32_MAX) stop(Ending::memory);
    starts_[0] = 1;
    // Turns the counts into one-based starts. Rows of 2, 1 and 3 entries are counted as (0, 2, 1,
    // 3), and with the leading 1 they sum up to (1, 3, 4, 7).
    std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
    order_ = a.m;
}

// Compares type, order and pattern but not values, so a matrix with new numbers in the old places
// keeps its analysis.
bool SubSolver::has_analysed(const smat& a) const {
    if (analysed_type_ != matrix_type(a) || a.m != Index(order_) || a.n != a.m) return false;
    size_t position = 0;
    bool same = true;
    for_each_entry(pattern(a), [&](Index i, Index j, Index) {
        ++position;
        // The row bounds are tested before columns_ is read, which also keeps a longer matrix from
        // reading past its end. With starts (1, 3, 4, 7), the third entry has to be in row 1.
        // Entries missing at the end show in the final count.
        same = same && position >= size_t(starts_[i]) && position < size_t(starts_[i + 1]) &&
               Index(columns_[position - 1]) == j + 1;
    });
    return same && position == columns_.size();
}

// The direct solver keeps no factor of a diagonal matrix: its solves read the values, and refuse a zero.
void SubSolver::read_values() {
    const smat& a = *record_.matrix;
    values_ = a.a;
    // Equal counts mean that no diagonal entry was added, so the caller's array is used directly
    // and has to stay alive as long as the solver reads it. A diagonal matrix is copied in any
    // case, as its zeros are replaced.
    if (order_ == 0 || !a.a || (columns_.size() == a.ia[a.m] && !is_diagonal())) return;
    own_values_.resize(doubles_for(a, columns_.size()));
    values_ = own_values_.data();
    // An option of 8 gives 1e-8 in the place of a zero. Outside diagonal matrices the added
    // entries remain 0.
    const double zero_pivot = is_diagonal() ? std::pow(10., -double(iparam[VELDRIS_IPARAM_PERTURBATION])) : 0;
    visit(a, [&]<class V>(Csr<V> stored) {
        V* next = reinterpret_cast<V*>(values_);
        for_each_entry(pattern(a), [&](Index, Index, Index k) {
            const V value = stored.value_or_zero(k);
            *next++ = value == V() ? V(zero_pivot) : value;
        });
    });
}

void SubSolver::return_values(smat& a) const {
    if (!is_diagonal() || !a.a) return;
    visit(a, [&]<class V>(Csr<V> stored) {
        const V* next = reinterpret_cast<const V*>(values_);
        for_each_entry(pattern(a), [&](Index, Index, Index k) {
            if (k != stored.absent) stored.values[k] = *next;
            // Moves on for absent entries as well, since they have a place in the copy though none
            // in the matrix.
            ++next;
        });
    });
}

void SubSolver::log_replaced_zeros() const {
    const smat& a = *record_.matrix;
    if (!is_diagonal() || !a.a || a.is_complex) return;
    view<double>(a).for_each([&](Index i, Index, Index k) {
        if (a.a[k] == 0)
            log_statistics("Coarse Grid Diagonal Matrix is singularin row %i apply perturbation with %e", int(i),
                           values_[k]);
    });
}

int SubSolver::run_analysis(smat& a) {
    record_.matrix = &a;
    copy_pattern(a);
    // Needs the new order_, so it follows copy_pattern.
    clear_for_step();
    read_values();
    here.debug("Calling VELDRIS ...\n");
    // A matrix that is not square or a permutation of another length is refused without a call.
    // The old analysis is gone by then.
    const bool fits = a.m == a.n && (!record_.perm || record_.perm->n == a.m);
    const int error = fits ? run(VELDRIS_ANALYSE) : VELDRIS_ERROR_INPUT;
    // Set only on success, so that the solves refuse to run after a failed analysis.
    if (!error) analysed_type_ = mtype;
    return logged("analysis", error);
}

// Works with the options already in iparam. Only the type is taken from the matrix again.
int SubSolver::analyse_as_set(smat& a) {
    const Timer timer;
    log_statistics("Analyse with VELDRIS ...");
    mtype = matrix_type(a);
    if (const int error = run_analysis(a)) return error;
    log_statistics("VELDRIS analysis  memory %d", iparam[VELDRIS_IPARAM_PEAK_MEMORY]);
    log_statistics("VELDRIS structure memory %d", iparam[VELDRIS_IPARAM_KEPT_MEMORY]);
    log_statistics("VELDRIS factor    memory %d", iparam[VELDRIS_IPARAM_FACTOR_MEMORY]);
    log_statistics("VELDRIS analysis took %f secs.", timer.seconds());
    return 0;
}

int SubSolver::analyse(smat& a, Controls controls) {
    choose_options(a, controls);
    if (const int error = analyse_as_set(a)) return error;
    return_results(controls);
    return 0;
}

int SubSolver::factorize(smat& a, Controls controls, Listing listing) {
    if (!has_analysed(a))
        if (const int error = analyse(a, controls)) return error;

    const Timer timer;
    log_statistics("Factorization with VELDRIS ...");
    // The analysis may have been made for another matrix of the same pattern, and read_values goes
    // by the recorded one.
    record_.matrix = &a;
    // Chosen again even right after an analysis, because the solver writes its results into the
    // same array.
    choose_options(a, controls);
    clear_for_step();
    read_values();
    log_method(*this);
    log_replaced_zeros();
    if (listing == Listing::on) log_entries("input", iparam);
    // In a diagonal matrix, the direct solver looks for zeros only.
    if (is_diagonal() && !has_finite_values(a)) return logged("factorization", VELDRIS_ERROR_NUMERICAL);
    if (const int error = logged("factorization", run(VELDRIS_FACTORIZE))) return error;
    return_results(controls);
    log_factor();
    log_statistics("VELDRIS factorization took %f secs.", timer.seconds());
    if (listing == Listing::on) log_entries("output", iparam);

    // Only a real symmetric factorization yields signs of eigenvalues. For the other types the
    // fields are set to 0, so no counts of an earlier matrix remain.
    const bool has_inertia = mtype == VELDRIS_REAL_INDEFINITE;
    a.positive_eigenvalues = has_inertia ? iparam[VELDRIS_IPARAM_POSITIVE_EIGENVALUES] : 0;
    a.negative_eigenvalues = has_inertia ? iparam[VELDRIS_IPARAM_NEGATIVE_EIGENVALUES] : 0;
    a.perturbed_pivots = has_inertia ? iparam[VELDRIS_IPARAM_PERTURBED_PIVOTS] : 0;
    return 0;
}

void SubSolver::log_factor() const {
    const int64_t held = int64_t(iparam[VELDRIS_IPARAM_KEPT_MEMORY]) + iparam[VELDRIS_IPARAM_FACTOR_MEMORY];
    // The larger of the reported peak and what is held now, with 32 bits as the limit. With 300
    // kept, 900 for the factor and a peak of 1000, it shows 1200.
    const int peak = int(std::clamp<int64_t>(held, iparam[VELDRIS_IPARAM_PEAK_MEMORY], INT32_MAX));
    log_blank_line();
    log_statistics("   Peak memory usage:   %10d KByte", peak);
    log_statistics("   #nnz L+U:            %10d", iparam[VELDRIS_IPARAM_FACTOR_ENTRIES]);
    log_blank_line();
    if (mtype == VELDRIS_REAL_INDEFINITE) {
        log_statistics("   Positive eigenvals:  %10d", iparam[VELDRIS_IPARAM_POSITIVE_EIGENVALUES]);
        log_statistics("   Negative eigenvals:  %10d", iparam[VELDRIS_IPARAM_NEGATIVE_EIGENVALUES]);
        log_blank_line();
    }
    log_statistics("   Perturbed pivots:    %10d", iparam[VELDRIS_IPARAM_PERTURBED_PIVOTS]);
    log_blank_line();
}

int SubSolver::solve_with(std::initializer_list<Entry> entries, vec& x, const vec& b) {
    const bool complex = mtype == VELDRIS_COMPLEX_SYMMETRIC || mtype == VELDRIS_COMPLEX_UNSYMMETRIC;
    here.require(x.n == b.n, "sol->n == rhs->n");
    if (!analysed_type_) return VELDRIS_ERROR_INPUT;
    here.require(b.n == Index(order_), "rhs->n == A->m");
    here.require(bool(x.is_complex) == complex && bool(b.is_complex) == complex, "rhs->is_complex == A->is_complex");
    const auto before = std::to_array(iparam);
    for (const Entry& entry : entries) iparam[entry.index] = entry.value;
    const int error = run(VELDRIS_SOLVE, 1, x.v, b.v);
    // Restores just the entries it changed, so results that the solver wrote elsewhere in iparam
    // survive.
    for (const Entry& entry : entries) iparam[entry.index] = before[entry.index];
    return error;
}

// Uses the values as the last step left them, while solve_refined and iterate read them again
// first.
int SubSolver::solve(vec& x, const vec& b) {
    return logged("solution", solve_with({{VELDRIS_IPARAM_REFINEMENT, VELDRIS_NEVER_REFINE}}, x, b));
}

int SubSolver::solve_transposed(vec& x, const vec& b) {
    return logged(
        "solution",
        solve_with({{VELDRIS_IPARAM_REFINEMENT, VELDRIS_NEVER_REFINE}, {VELDRIS_IPARAM_TRANSPOSED, 1}}, x, b));
}

// Refines as the chosen options say. No columns means success, even without an analysis.
int SubSolver::solve_refined(int columns, double* x, const double* b) {
    if (columns == 0) return 0;
    read_values();
    return logged("solution", analysed_type_ ? run(VELDRIS_SOLVE, columns, x, b) : VELDRIS_ERROR_INPUT);
}

int SubSolver::iterate(vec& x, const vec& b) {
    const Timer timer;
    here.debug("Solve with CGS and Veldris preconditioner.\n");
    // Takes in the present values of the matrix, which may have changed since the factorization
    // that now serves as the preconditioner.
    read_values();
    const int error = solve_with({{VELDRIS_IPARAM_KRYLOV, cgs_to_six_digits}}, x, b);
    // Cleared whatever it was before, so that later calls do not iterate.
    iparam[VELDRIS_IPARAM_KRYLOV] = 0;
    log_statistics("VELDRIS solve took %f secs.", timer.seconds());
    return error;
}

// For callers that can go on without a factorization: they catch the Refusal, while
// stop_unless_done ends the work.
void refuse_unless_done(int error) {
    throw_lack_of_memory(error);
    if (error) throw Refusal();
}

void stop_unless_done(int error) {
    throw_lack_of_memory(error);
    if (error) stop(Ending::numerical);
}

Owned<direct_factorization> factorize_exactly(smat& a, Controls controls) {
    Owned<direct_factorization> direct = SubSolver::create(a);
    // If this throws, Owned releases the half-made record.
    refuse_unless_done(SubSolver::of(*direct).factorize(a, controls));
    return direct;
}

void solve_exactly(const direct_factorization& direct, vec& x, const vec& b) {
    stop_unless_done(SubSolver::of(direct).solve(x, b));
}

SubSolver& direct_of(precon& p, smat& a) {
    // A record that exists is kept even if a is another matrix, since factorize checks the pattern
    // itself. The preconditioner owns it until release_direct.
    if (!p.direct) p.direct = SubSolver::create(a).release();
    p.direct_state = p.direct->state;
    return SubSolver::of(*p.direct);
}

void release_direct(precon& p) {
    // The pointer is cleared before the record is destroyed, so p does not point to released
    // memory in between.
    discard(std::exchange(p.direct, nullptr));
    p.direct_state = nullptr;
}

}  // namespace veldris::zeph

// Overwrites both arrays completely, each of VELDRIS_PARAMETERS entries, so a caller's own options
// have to be set afterwards. Of the matrix, only its symmetry and whether it is complex matter.
void veldris_set_default(const smat* A, int32_t* iparam, double* dparam, int32_t* mtype) {
    constexpr int reserved = 35 - 1;
    std::fill_n(iparam, VELDRIS_PARAMETERS, 0);
    std::fill_n(dparam, VELDRIS_PARAMETERS, 0.);
    *mtype = veldris::zeph::matrix_type(*A);
    iparam[VELDRIS_IPARAM_USE_ENTRIES] = 1;
    iparam[VELDRIS_IPARAM_ORDERING] = VELDRIS_NESTED_DISSECTION;
    iparam[VELDRIS_IPARAM_THREADS] = veldris::usable_threads(0);
    iparam[VELDRIS_IPARAM_SCALING] = iparam[VELDRIS_IPARAM_MATCHING] = 1;
    iparam[VELDRIS_IPARAM_FACTOR_ENTRIES] = iparam[VELDRIS_IPARAM_GIGAFLOPS] = -1;
    iparam[VELDRIS_IPARAM_PARALLEL_FACTORIZATION] = iparam[VELDRIS_IPARAM_PARALLEL_SOLVE] = 1;
    iparam[reserved] = 10;
    iparam[VELDRIS_IPARAM_REFINEMENT] = A->sym ? 0 : 2;
    // read_values uses this as a negative power of ten: 1e-8 for symmetric matrices and 1e-13 for
    // the others.
    iparam[VELDRIS_IPARAM_PERTURBATION] = A->sym ? 8 : 13;
    iparam[VELDRIS_IPARAM_PIVOTING] = A->sym ? 1 : 0;
}
