// The solver object, the table of methods, and the optimizer's hook.
#include "ZEPH/corelib/solvers/solvers.hpp"

#include "common/export.hpp"

using namespace veldris;
using namespace veldris::zeph;

// The order has to match that of methods, since select_method uses one index for both tables.
extern "C" const method_entry own_methods[std::size(methods)] = {
    {"GS", solve_gs},           {"BICGSTAB", solve_bicgstab}, {"QMR", solve_qmr},       {"SQMR", solve_sqmr},
    {"QMRPACK", solve_qmrpack}, {"PCG", solve_pcg},           {"PCG2", solve_pcg2},     {"GMRES", solve_gmres},
    {"GMRESDR", solve_gmresdr}, {"SYMMLQ", solve_symmlq},     {"MINRES", solve_minres},
};
VELDRIS_ALIAS(methods, own_methods)

namespace {

constexpr Source here{"src/ZEPH/corelib/solvers"};

// Returns the place in the table counted from one, so "BICGSTAB" gives 2. An unknown name gives 0
// and leaves the solver as it was.
int select_method(solver& s, const char* name) {
    const int k = find_name(own_methods, name);
    if (k >= 0) {
        s.solve = own_methods[k].solve;
        s.method = &methods[k];
    }
    return k + 1;
}

}  // namespace

// The record starts as zeros, so there is no preconditioner or history until one is set. An
// unknown or null name is logged and does not make the call fail.
solver* solver_new(const char* name) {
    solver* s = new_zeros<solver>(1);
    s->eps = 1e-8;
    s->maxiter = 100;
    if (!select_method(*s, name)) {
        log_error("Solver `%s' unknown, using BICGSTAB!", name ? name : "");
        select_method(*s, "BICGSTAB");
    }
    return s;
}

// The history goes with the solver. The preconditioner and the parameter stay with the caller.
void solver_free(solver* S) {
    if (S) discard(S->history);
    std::free(S);
}

int solver_set_method_by_name(solver* S, const char* name) { return select_method(*S, name); }
void solver_set_maxiter(solver* S, int maxiter) { S->maxiter = maxiter; }
void solver_set_epsilon(solver* S, double eps) { S->eps = eps; }
void solver_set_precon(solver* S, precon* P) { S->precon = P; }
void solver_set_param(solver* S, void* param) { S->param = param; }

// An earlier history is not released: its caller may still read it.
vec* solver_set_residual_history(solver* S) { return S->history = zero_vec(std::max(S->maxiter, 0)).release(); }

int solver_solve(solver* S, const smat* A, vec* x, const vec* b) {
    const int count = S->solve(A, x, b, S->precon, S->maxiter, S, S->eps);
    // The history was made with one entry for each allowed step, so it is cut to S->iters. That
    // number may differ from the count that the method returns.
    if (S->history) resize(*S->history, std::max(S->iters, 0));
    return count;
}

ipopt_function IpoptFunction = nullptr;

void SetIpoptCallbackFunction(ipopt_function function) { IpoptFunction = function; }

int ipopt_test_function_(int* is_set) {
    *is_set = IpoptFunction != nullptr;
    // The answer is in *is_set. The returned 1 says nothing about the hook.
    return 1;
}

int ipopt_terminate_(const int* n, double* x, double* r, const int* iteration, const double* b_norm,
                     const double* r_norm, int* result) {
    // A hook has to be installed before this call, which ipopt_test_function_ can tell.
    here.require(IpoptFunction, "IpoptFunction != NULL");
    *result = IpoptFunction(*n, x, r, *iteration, *b_norm, *r_norm);
    return 1;
}
