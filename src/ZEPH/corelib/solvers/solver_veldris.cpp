// The exported steps of the sub-solver, which end the process where it fails, and the options that come as text.
#include "ZEPH/corelib/solvers/sub_solver.hpp"
#include "common/records.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source here{"src/ZEPH/corelib/solver_veldris"};

// A message shows the end of the text as a blank.
void complain(const char* expected, char found) {
    log_warning("Invalid IPARM string.  Expected %s, found `%c'.", expected, found ? found : ' ');
}

// set(index, value) for the items "index:value", separated by commas, up to the first malformed one.
template <class Set>
void for_each_item(const char* text, Set set) {
    // A null or empty text sets nothing. Items take effect as they are read, so "2:1,5:x" sets
    // entry 2 to 1 before it complains about the missing value.
    while (text && *text) {
        char *colon, *end;
        const long index = std::strtol(text, &colon, 10);
        if (*colon != ':') return complain("`:'", *colon);
        // Clamped because a long may be wider than 32 bits: 3000000000 becomes 2147483647 instead
        // of wrapping to a negative number.
        const int32_t value = int32_t(std::clamp<long>(std::strtol(colon + 1, &end, 10), INT32_MIN, INT32_MAX));
        // strtol leaves end where it began if it finds no digits, which tells a missing value from
        // a zero.
        if (end == colon + 1) return complain("value", *end);
        if (*end && *end != ',') return complain("`,'", *end);
        // A bad index only skips its own item, and the loop goes on. Bad syntax ends the reading,
        // since the start of the next item is then unknown.
        if (index < 0 || index >= VELDRIS_PARAMETERS) {
            log_warning("Invalid IPARM string.  Index %ld is out of range.", index);
        } else {
            log_statistics("Setting  iparam[%2d] = %d", int(index), value);
            set(int(index), value);
        }
        // Steps over the comma, or stays on the end of the text so that the loop stops. A trailing
        // comma is therefore accepted.
        text = *end ? end + 1 : end;
    }
}

// An error does not come back to the caller as a code, so 0 is the only value returned.
int done(int error) {
    stop_unless_done(error);
    return 0;
}

// Values go back only after a successful factorization. For a diagonal matrix this writes the
// replacements of its zeros into the caller's matrix.
int factorize_for_caller(direct_factorization& direct, smat& a, Controls controls, SubSolver::Listing listing) {
    SubSolver& solver = SubSolver::of(direct);
    stop_unless_done(solver.factorize(a, controls, listing));
    solver.return_values(a);
    return 0;
}

}  // namespace

// Indices count from zero here, and iparam must have room for VELDRIS_PARAMETERS entries. Entries
// that the text does not name keep their values.
void veldris_set_custom_iparam(int32_t* iparam, const char* text) {
    for_each_item(text, [&](int index, int32_t value) { iparam[index] = value; });
}

// The options of the text are handed over before the analysis, because choose_options lays them
// over the defaults and over the caller's iparam. The caller owns the result and gives it back
// with zeph_veldris_free.
direct_factorization* zeph_veldris_analyse_iparam(smat* A, const char* text, int message_level, int32_t* iparam,
                                                  double* dparam) {
    Owned<direct_factorization> direct = SubSolver::create(*A);
    SubSolver& solver = SubSolver::of(*direct);
    solver.message_level = message_level;
    for_each_item(text, [&](int index, int32_t value) { solver.insist_on(index, value); });
    stop_unless_done(solver.analyse(*A, {iparam, dparam}));
    return direct.release();
}

direct_factorization* zeph_veldris_analyse(smat* A, int32_t* iparam, double* dparam) {
    return zeph_veldris_analyse_iparam(A, nullptr, 0, iparam, dparam);
}

void zeph_veldris_analyse_iparam_2(direct_factorization** F, veldris_state** state, smat* A, const char* text,
                                   int message_level, int32_t* iparam, double* dparam) {
    *F = zeph_veldris_analyse_iparam(A, text, message_level, iparam, dparam);
    *state = (*F)->state;
}

// The state is borrowed from F and goes away with it, so it must not be freed by itself.
void zeph_veldris_analyse_2(direct_factorization** F, veldris_state** state, smat* A, int32_t* iparam, double* dparam) {
    zeph_veldris_analyse_iparam_2(F, state, A, nullptr, 0, iparam, dparam);
}

// Creates the record without an analysis. The caller keeps p, since the record holds its own
// inverted copy.
direct_factorization* zeph_veldris_setup(smat* A, const perm* p) {
    Owned<direct_factorization> direct = SubSolver::create(*A);
    if (p) {
        here.require(A->m == p->n, "A->m == perm->n");
        direct->perm = inverse_perm(*p).release();
        // The direct solver counts from one. For p = (2, 0, 1) the inverse is (1, 2, 0), and (2,
        // 3, 1) is stored.
        for (int32_t& index : items(*direct->perm)) ++index;
        // analyse_as_set takes iparam as it stands, without choose_options, so the flag has to be
        // set here already.
        direct->state->iparam[VELDRIS_IPARAM_USER_PERM] = 1;
    }
    return direct.release();
}

// Success is 1 here, while the other steps return 0.
int zeph_veldris_analyse_fct(direct_factorization* F, smat* A) {
    stop_unless_done(SubSolver::of(*F).analyse_as_set(*A));
    return 1;
}

int zeph_veldris_factorize(direct_factorization* F, smat* A, int32_t* iparam, double* dparam) {
    return factorize_for_caller(*F, *A, {iparam, dparam}, SubSolver::Listing::off);
}

// The state argument is ignored: the one that belongs to F is used.
int zeph_veldris_factorize_2(direct_factorization* F, veldris_state*, smat* A, int32_t* iparam, double* dparam) {
    return factorize_for_caller(*F, *A, {iparam, dparam}, SubSolver::Listing::on);
}

int zeph_veldris_solve(direct_factorization* F, vec* x, const vec* b) { return done(SubSolver::of(*F).solve(*x, *b)); }

int zeph_veldris_solve_multiple_rhs(direct_factorization* F, int nrhs, double* x, const double* b) {
    return done(SubSolver::of(*F).solve_refined(nrhs, x, b));
}

// Unlike the two solves above, this one hands the error code back instead of stopping.
int zeph_veldris_solve_iterative(direct_factorization* F, vec* x, const vec* b) {
    return SubSolver::of(*F).iterate(*x, *b);
}

// x goes in as the right-hand side and receives the solution. No analysis is needed before,
// because factorize runs one when it finds none for the pattern.
int zeph_veldris_fact_solve(smat* A, vec* x, int32_t* iparam, double* dparam) {
    const Owned<direct_factorization> direct = SubSolver::create(*A);
    zeph_veldris_factorize(direct.get(), A, iparam, dparam);
    return zeph_veldris_solve(direct.get(), x, x);
}

void zeph_veldris_free(direct_factorization* F) {
    if (!F) return;
    if (SubSolver* solver = static_cast<SubSolver*>(F->state)) {
        // The solver was built by construct_at in plain memory, so its destructor and the release
        // of the memory are separate steps. It refers to F, so F has to go last.
        std::destroy_at(solver);
        std::free(solver);
    }
    discard(F->perm);
    std::free(F);
}

void veldris_print_solv_stats(const veldris_state* state) {
    log_blank_line();
    if (const int steps = state->iparam[VELDRIS_IPARAM_REFINEMENT_STEPS]; steps >= 1)
        log_statistics("   Iter. ref. steps:    %10d", steps);
}
