// The direct_factorization as callers see it: solvers by name, and calls through the object's operations.
#include <strings.h>

#include "ZEPH/corelib/solvers/sub_solver.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source here{"src/ZEPH/corelib/solvers_direct"};

// Upper and lower case are the same here. A null name is refused like an unknown one.
bool is_available(const char* name) {
    if (name && strcasecmp(name, "VELDRIS") == 0) return true;
    log_error("Direct solver %s not available!", name ? name : "");
    return false;
}

}  // namespace

direct_factorization* direct_factorization_new() { return new_record<direct_factorization>().release(); }

// Gives -1 for a null record and for one whose operation is not set, so it can't be told from a
// solver's own -1.
int direct_solve(direct_factorization* F, vec* x, const vec* b) { return F && F->solve ? F->solve(F, x, b) : -1; }

int direct_solve_multiple_rhs(direct_factorization* F, int nrhs, double* x, const double* b) {
    return F && F->solve_multiple_rhs ? F->solve_multiple_rhs(F, nrhs, x, b) : -1;
}

void direct_free(direct_factorization* F) { discard(F); }

// Runs the analysis too, with default options. The record keeps a pointer to A, so A has to
// outlive it. Zeros replaced in a diagonal matrix are not written back to A, unlike in
// zeph_veldris_factorize.
direct_factorization* direct_factorize(smat* A) {
    here.require(A, "A != NULL");
    Owned<direct_factorization> direct = SubSolver::create(*A);
    stop_unless_done(SubSolver::of(*direct).factorize(*A));
    return direct.release();
}

direct_factorization* direct_factorize_using(smat* A, const char* solver_name) {
    here.require(A, "A != NULL");
    return is_available(solver_name) ? direct_factorize(A) : nullptr;
}

int direct_fact_solve(smat* A, vec* x, const vec* b) {
    // Owned releases the factorization after the solve, also when the solve leaves by an
    // exception.
    const Owned<direct_factorization> direct(direct_factorize(A));
    return direct_solve(direct.get(), x, b);
}

// An unknown solver gives -1 before anything is factorized, and x is left alone.
int direct_fact_solve_using(smat* A, vec* x, const vec* b, const char* solver_name) {
    here.require(A, "A != NULL");
    return is_available(solver_name) ? direct_fact_solve(A, x, b) : -1;
}

void direct_analyze_veldris(precon* P, smat* A, int32_t* iparam, double* dparam) {
    here.require(A, "A != NULL");
    if (!PhaseSteps(P->phase).analyses) return;
    // An earlier factorization goes first, so direct_of below makes a new record with none of its
    // options or pattern.
    release_direct(*P);
    stop_unless_done(direct_of(*P, *A).analyse(*A, {iparam, dparam}));
}

void direct_factorize_veldris(precon* P, smat* A, int32_t* iparam, double* dparam) {
    here.require(A, "A != NULL");
    if (!PhaseSteps(P->phase).factorizes) return;
    // Called for its effect: it creates the record if there is none and sets P->direct_state, both
    // of which the next line passes on. A phase without analysis still works, because factorize
    // analyses when the pattern is not the one it knows.
    direct_of(*P, *A);
    zeph_veldris_factorize_2(P->direct, P->direct_state, A, iparam, dparam);
}
