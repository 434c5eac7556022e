/* The direct solver for matrices of the iterative library: exact solves of sub-systems.
 *
 *     direct_factorization* F = direct_factorize(A);
 *     direct_solve(F, x, b);
 *     direct_free(F);
 *
 * A is square, real or complex, in either storage, with sorted rows; diagonal entries may be missing. It is only read,
 * unless a function is said to change it, and has to live as long as the object. Unless a function is said to return
 * it, an error of the direct solver is logged and ends the process with status 9. */
#ifndef ZEPH_DIRECT_H
#define ZEPH_DIRECT_H

#include "zeph/precon.h"

/* The arguments of the main entry (veldris.h) that last from call to call. Only the library makes one for an object. */
struct veldris_state {
    void* handle[64];
    int32_t iparam[64];
    double dparam[64];
    int32_t mtype; /* -2, 6, 11 or 13 */
    int32_t message_level;
};

VELDRIS_BEGIN_C

/* ---- With the defaults ---- */

direct_factorization* direct_factorize(smat* A);
int direct_fact_solve(smat* A, vec* x, const vec* b); /* factorizes, solves and releases; returns 0 */
/* The same for the solver "VELDRIS", in any case. Any other name is logged, and gives NULL or -1. */
direct_factorization* direct_factorize_using(smat* A, const char* solver_name);
int direct_fact_solve_using(smat* A, vec* x, const vec* b, const char* solver_name);

/* These call the object's own operations. Without one the solves return -1. */
direct_factorization* direct_factorization_new(void); /* all zero */
int direct_solve(direct_factorization* F, vec* x, const vec* b);
int direct_solve_multiple_rhs(direct_factorization* F, int nrhs, double* x, const double* b);
void direct_free(direct_factorization* F); /* NULL is ignored */

/* ---- Step by step ----
 *
 * The analysis and each factorization start from the defaults. If `iparam` is given and iparam(1) is 1, it and `dparam`
 * take their place, and receive the results: iparam(14) to (20), (22), (23) and (39), dparam(32) and (33). Nothing else
 * in them changes. iparam(6), (32) and (41) always count as 0, and iparam(18) as -1. */

/* Nested dissection, matching and scaling, OpenMP's number of threads. Symmetric storage: Bunch-Kaufman pivots,
 * iparam(10) = 8. General storage: two steps of refinement, iparam(10) = 13. */
void veldris_set_default(const smat* A, int32_t* iparam, double* dparam, int32_t* mtype);
/* Applies items such as "1:4,9:12", whose indices count from 0. An index outside the array is skipped, and a malformed
 * item ends the list; both give a warning. */
void veldris_set_custom_iparam(int32_t* iparam, const char* text);

/* The items of `text`, which may be NULL, hold for all later steps too. */
direct_factorization* zeph_veldris_analyse_iparam(smat* A, const char* text, int message_level, int32_t* iparam,
                                                  double* dparam);
direct_factorization* zeph_veldris_analyse(smat* A, int32_t* iparam, double* dparam);
/* The same, with the new object and its state as outputs. */
void zeph_veldris_analyse_iparam_2(direct_factorization** F, veldris_state** state, smat* A, const char* text,
                                   int message_level, int32_t* iparam, double* dparam);
void zeph_veldris_analyse_2(direct_factorization** F, veldris_state** state, smat* A, int32_t* iparam, double* dparam);
/* The other way to begin: an object with the defaults, whose state may be adjusted, and then its analysis, which
 * returns 1. Unless p is NULL, unknown i is eliminated as number p[i]. */
direct_factorization* zeph_veldris_setup(smat* A, const perm* p);
int zeph_veldris_analyse_fct(direct_factorization* F, smat* A);

/* Returns 0. Analyses first if A has another pattern than the analysed one. Sets the counts of eigenvalues and of
 * perturbed pivots in A, to 0 unless it is real symmetric. In a diagonal matrix, 10^-iparam(10) stands for
 * each zero, AND THESE TWO FUNCTIONS STORE IT IN A. The second form also logs iparam before and after. */
int zeph_veldris_factorize(direct_factorization* F, smat* A, int32_t* iparam, double* dparam);
int zeph_veldris_factorize_2(direct_factorization* F, veldris_state* state, smat* A, int32_t* iparam, double* dparam);

/* x may be b. The first never refines, the second as iparam(8) says; both return 0. The third iterates by CGS to six
 * digits, on the values that A has by now, and returns the direct solver's error code. */
int zeph_veldris_solve(direct_factorization* F, vec* x, const vec* b);
int zeph_veldris_solve_multiple_rhs(direct_factorization* F, int nrhs, double* x, const double* b);
int zeph_veldris_solve_iterative(direct_factorization* F, vec* x, const vec* b);
void zeph_veldris_free(direct_factorization* F);

int zeph_veldris_fact_solve(smat* A, vec* x, int32_t* iparam, double* dparam); /* all steps; x holds b on entry */
void veldris_print_solv_stats(const veldris_state* state);                     /* logs the steps of refinement */

/* ---- On the fields `direct` and `direct_state` of a preconditioner, as its field `phase` says ---- */

/* Phases 11, 12 and 13: a new analysed object, which replaces and releases the one that is there. */
void direct_analyze_veldris(precon* P, smat* A, int32_t* iparam, double* dparam);
/* Phases 12, 13, 22 and 23: zeph_veldris_factorize_2, on a new object if there is none. */
void direct_factorize_veldris(precon* P, smat* A, int32_t* iparam, double* dparam);

VELDRIS_END_C
#endif
