/* Iterative solvers for a square system A x = b, and the object that selects one by name.
 *
 *   x               the start on entry, the last iterate on return
 *   x_best          NULL, or receives x if the run converged, and otherwise the best iterate that the method kept
 *   P               NULL, or a preconditioner that has been set up
 *   sc, eps         stop when the residual's norm is below eps times: 0 the norm of b; 1 one; 2 its first norm
 *   max_no_improve  how much stagnation is tolerated
 *   S               NULL, or receives the count that is returned and the relative residual
 *
 * Judge a run by S->relres: a breakdown ends it early, with the last good iterate and without an error code.
 * A method that has met its own test computes |b - A x| / |b| in twice the precision. If that misses the tolerance by a
 * factor of 100, or by half of its digits (0.1 for 0.01), the method goes on from x until the tolerance itself is met,
 * while steps remain and the residual still falls; here a tolerance below 1e-14 counts as 1e-14. relres is the method's
 * own estimate if that has been borne out at once, and otherwise never less than the true residual; if x meets the
 * tolerance though the method's own test does not, it is the true one. An estimate that is four digits too good is
 * replaced also where the true residual is only above 1e-6. With b = 0 it is not divided by anything.
 *
 * Only the symmetric QMR methods take complex data. Large systems use all OpenMP threads, and give the same bits for
 * any number of them. */
#ifndef ZEPH_SOLVER_H
#define ZEPH_SOLVER_H

#include "zeph/precon.h"

typedef struct solver solver;

typedef int solver_method(const smat* A, vec* x, const vec* b, precon* P, int maxiter, solver* S, double eps);

typedef struct method_entry {
    char name[32];
    solver_method* solve;
} method_entry;

struct solver {
    solver_method* solve;
    void* param; /* the caller's; no method reads it */
    const method_entry* method;
    struct precon* precon; /* not owned */
    double eps;
    int32_t maxiter;
    double relres; /* this and the following: results of the last solve */
    int32_t iters;
    vec* history; /* NULL, or the relative residual after each step */
};

/* The values of `sc`. */
enum { ZEPH_SC_RELATIVE_RESIDUAL = 0, ZEPH_SC_RESIDUAL = 1, ZEPH_SC_RESIDUAL_REDUCTION = 2 };

/* The values of `status` after solve_sqmr_param, besides 0. */
enum { SQMR_STEP_LIMIT = -100, SQMR_STAGNATION = -101, SQMR_SIGMA_ZERO = -102, SQMR_RHO_ZERO = -103 };

/* An optimizer's own test, given the iterate and the residual. A result other than 0 ends the run. */
typedef int (*ipopt_function)(int n, double* x, double* r, int iteration, double b_norm, double r_norm);

VELDRIS_BEGIN_C

/* GS, BICGSTAB, QMR, SQMR, QMRPACK, PCG, PCG2, GMRES, GMRESDR, SYMMLQ, MINRES */
extern const method_entry methods[11];
extern const char* const zeph_sc_names[3];

/* Names are compared in any case. A new solver has eps 1e-8 and maxiter 100; an unknown name gives BICGSTAB. */
solver* solver_new(const char* name);
void solver_free(solver* S);                                /* with its history, without its preconditioner */
int solver_set_method_by_name(solver* S, const char* name); /* 1 + the index in `methods`; 0 if there is none */
void solver_set_maxiter(solver* S, int maxiter);
void solver_set_epsilon(solver* S, double eps);
void solver_set_precon(solver* S, precon* P);
void solver_set_param(solver* S, void* param);
vec* solver_set_residual_history(solver* S); /* S owns it; a solve writes the first `iters` entries */
int solver_solve(solver* S, const smat* A, vec* x, const vec* b);

/* Conjugate gradients, for positive definite A and M. Takes at most maxiter - 1 steps, and then returns maxiter. */
solver_method solve_pcg;
int solve_pcg_param(const smat* A, vec* x, vec* x_best, const vec* b, precon* P, int maxiter, int max_no_improve,
                    int sc, solver* S, double eps);
/* The same iterates; tests the start too, takes up to maxiter steps and returns their number. */
solver_method solve_pcg2;

/* BiCGSTAB with M on the right. Returns maxiter + 1 when the steps run out. */
solver_method solve_bicgstab;
int solve_bicgstab_param(const smat* A, vec* x, vec* x_best, const vec* b, precon* P, int maxiter, int max_no_improve,
                         int sc, solver* S, double eps);

/* QMR without look-ahead. Returns maxiter + 1 when the steps run out, and 0 if P has no transposed apply. */
solver_method solve_qmr;
int solve_qmr_param(const smat* A, vec* x, vec* x_best, const vec* b, precon* P, int maxiter, int max_no_improve,
                    int sc, solver* S, double eps);
solver_method solve_qmrpack; /* not available: ends the process with status 1 */

/* GMRES restarted after m steps (100), with M on the left: all its norms are those of inv(M) r and inv(M) b. It has
 * stagnated when max_no_improve of the last 5 steps left the residual nearly as it was. */
solver_method solve_gmres;
int solve_gmres_param(const smat* A, vec* x, vec* x_best, const vec* b, precon* P, int maxiter, int max_no_improve,
                      int sc, int m, solver* S, double eps);

/* GMRES with M on the right whose restarts keep 20 approximate eigenvectors (m / 2 if m is not above 20). It never
 * stops for stagnation. Only do_gmresdr heeds sc and m; the other two use 0 and 50. */
solver_method solve_gmresdr;
int solve_gmresdr_param(const smat* A, vec* x, vec* x_best, const vec* b, precon* P, int maxiter, int max_no_improve,
                        int sc, int m, solver* S, double eps);
int do_gmresdr(const smat* A, precon* P, const vec* b, vec* x, vec* x_best, int maxiter, int max_no_improve, int sc,
               int m, solver* S, double eps);

/* Symmetric QMR, for symmetric A and M, real or complex, definite or not. Returns 0 with x = inv(M) b if that is good
 * enough or maxiter is 0, and maxiter + 1 when the steps run out. A start that is worse than zero is replaced by zero.
 * It has stagnated when max_no_improve (5) of the last 25 steps left the residual nearly as it was, or all of them
 * exactly so. */
solver_method solve_sqmr;
int solve_sqmr_param(const smat* A, vec* x, vec* x_best, const vec* b, precon* P, int maxiter, int max_no_improve,
                     int* status, int sc, solver* S, double eps);
/* Starts from inv(M) (b - A x) and takes at most maxiter - 1 steps. status: 0 converged, 2 rho is zero, 1 otherwise. */
int solve_sqmr_param_tarn(const smat* A, vec* x, vec* x_best, const vec* b, precon* P, int maxiter, int max_no_improve,
                          int* status, int sc, solver* S, double eps);
/* With M on the right; real data. */
int solve_sqmr_right_param(const smat* A, vec* x, vec* x_best, const vec* b, precon* P, int maxiter, int max_no_improve,
                           int sc, solver* S, double eps);
/* On an operator, whose own products also judge the result; real data. x_best and max_no_improve are ignored. */
int solve_sqmr_lo_param(const linop* A, vec* x, vec* x_best, const vec* b, precon* P, int maxiter, int max_no_improve,
                        int sc, solver* S, double eps);

/* SYMMLQ and MINRES, for symmetric A and positive definite M. They start from zero whatever x holds, divide the
 * residual by an estimate of the norm of x, and log why they stopped in the words of their table. A claim
 * that going on could not make true ends with "The residual no longer falls". */
solver_method solve_symmlq;
int solve_symmlq_shift(const smat* A, vec* x, const vec* b, precon* P, int maxiter, solver* S, double eps,
                       double shift); /* (A - shift I) x = b */
solver_method solve_minres;
extern const char* const symmlq_msg[10];
extern const char* const minres_msg[10];

/* Gauss-Seidel on general storage, until the residual's norm itself is at most eps. Makes at least one sweep, but none
 * if the diagonal has a zero; prints each on standard output and ignores P. */
solver_method solve_gs;
/* Single sweeps. They pass over rows whose diagonal is zero. */
void gs_iter(const smat* A, vec* x, const vec* b);                                     /* forward; general storage */
void gs_iter_from_to(const smat* A, vec* x, const vec* b, uint32_t from, uint32_t to); /* rows from to to - 1 */
void sgs_iter(const smat* A, vec* x, const vec* b);                                    /* and back; either storage */

/* While it is set, this function replaces the stopping criterion of BiCGSTAB and of solve_sqmr(_param). */
extern ipopt_function IpoptFunction;
void SetIpoptCallbackFunction(ipopt_function function); /* NULL: none */
/* By reference: whether it is set, and its answer. Both return 1. */
int ipopt_test_function_(int* is_set);
int ipopt_terminate_(const int* n, double* x, double* r, const int* iteration, const double* b_norm,
                     const double* r_norm, int* result);

/* Writes v as text, one value on a line; with is_complex the real parts, then the imaginary ones. Returns 1. */
int vec_save_debug(const vec* v, int is_complex, const char* path);

VELDRIS_END_C
#endif
