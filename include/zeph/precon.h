/* Preconditioners. Create one, adjust its parameters, set it up for a matrix, apply it any number of times, free it:
 *
 *     precon* P = precon_new_by_name("DIAG");
 *     if (precon_setup(P, A)) solve_pcg(A, x, b, P, 500, NULL, 1e-8);
 *     precon_free(P, -1);
 */
#ifndef ZEPH_PRECON_H
#define ZEPH_PRECON_H

#include "zeph/smat.h"

typedef struct precon precon;
typedef struct veldris_state veldris_state;

/* The orderings and scalings of the kinds that begin with a matching. It owns all four. */
typedef struct precon_options {
    perm* col_perm;
    vec* row_scale;
    vec* col_scale;
    perm* row_perm;
    int32_t use_mps; /* 1: scale as well as permute */
} precon_options;

/* An exact solver for a sub-system. */
typedef struct direct_factorization {
    char method[8];
    char solver[32];
    smat* matrix; /* not owned */
    veldris_state* state;
    struct perm* perm;
    int (*solve)(struct direct_factorization* self, vec* x, const vec* b);
    int (*solve_multiple_rhs)(struct direct_factorization* self, int nrhs, double* x, const double* b);
    void (*free)(struct direct_factorization* self);
} direct_factorization;

/* A new preconditioner is a copy of its kind's class record. */
struct precon {
    char name[32];
    vec* (*apply)(vec* dst, precon* P, const vec* b);       /* inv(M) b */
    vec* (*apply_trans)(vec* dst, precon* P, const vec* b); /* inv(M') b; NULL in many kinds */
    precon* (*create)(void);
    int (*setup)(precon* P, smat* A); /* 0: failed */
    void (*free)(precon* P, int phase);
    smat* A;         /* the matrix of the setup; it has to live as long as the preconditioner is applied */
    void* M;         /* the kind's own data */
    double dpar[64]; /* parameters and results; each kind has its own meanings */
    int32_t ipar[64];
    int32_t is_complex;
    int32_t phase; /* of the direct solver's call that drives it */
    precon_options* options;
    int32_t* caller_iparam; /* the control arrays of that call; not owned */
    double* caller_dparam;
    direct_factorization* direct;
    veldris_state* direct_state; /* owned by `direct` */
};

typedef struct precon_entry {
    char name[32];
    precon* (*create)(void);
} precon_entry;

/* Each kind has a class record `KIND_class` and a constructor `precon_KIND_create` that gives it the defaults. */
#define ZEPH_PRECON_KIND(kind)        \
    extern const precon kind##_class; \
    precon* precon_##kind##_create(void)

VELDRIS_BEGIN_C

/* The names that precon_new_by_name knows. Their order is part of the interface: BLOCKGS takes an index into it. */
extern const precon_entry preconditioners[30];

precon* precon_new_by_name(const char* name); /* in any case; NULL if no kind has that name */
int precon_setup(precon* P, smat* A);         /* 0 if it failed; a second setup replaces the first */
/* inv(M) b, where no P is the identity. dst may be b. Relaxation kinds start from what dst holds. */
vec* precon_solve(vec* dst, precon* P, const vec* b);
vec* precon_solve_trans(vec* dst, precon* P, const vec* b); /* inv(M') b; aborts if the kind has no apply_trans */
void precon_free(precon* P, int phase);                     /* phase -1: for good. NULL is ignored */

/* DUMMY: the identity. It needs no setup. */
ZEPH_PRECON_KIND(dummy);
vec* precon_dummy(vec* dst, precon* P, const vec* b);
void precon_dummy_free(precon* P);

/* DIAG: the diagonal, with 1 where it is zero or missing. The field M points to its inverse as a vec. */
ZEPH_PRECON_KIND(diag);
int precon_diag_setup(precon* P, smat* A);
vec* precon_diag(vec* dst, precon* P, const vec* b);
void precon_diag_free(precon* P);

/* MPS_DIAG: a maximum-product matching moves large entries to the diagonal, and only these are kept. The field M points
 * to their inverses as a vec; the options hold the new place of each row and, unless use_mps is 0, the scalings. For a
 * square matrix of any kind, which it does not keep. */
ZEPH_PRECON_KIND(mps_diag);
int precon_mps_diag_setup(precon* P, smat* A);
vec* precon_mps_diag(vec* dst, precon* P, const vec* b);
void precon_mps_diag_free(precon* P);

/* SOR: ipar[0] sweeps (2) forward and back over the whole matrix in either storage, relaxed by dpar[0] (1). */
ZEPH_PRECON_KIND(sor);
precon* precon_sor_create_param(int sweeps, double omega);
int precon_sor_setup(precon* P, smat* A);
vec* precon_sor(vec* dst, precon* P, const vec* b);
void precon_sor_free(precon* P);

/* LU: the matrix itself, factorized by the direct solver (zeph/direct.h). The field M is the direct_factorization. */
ZEPH_PRECON_KIND(lu);
int precon_lu_setup(precon* P, smat* A);
vec* precon_lu(vec* dst, precon* P, const vec* b);
void precon_lu_free(precon* P);

/* SAINV and BAINV are not available: they say so, and leave dst as it is. */
ZEPH_PRECON_KIND(sainv);
int precon_sainv_setup(precon* P, smat* A);
vec* precon_sainv(vec* dst, precon* P, const vec* b);
void precon_sainv_free(precon* P);
ZEPH_PRECON_KIND(bainv);
int precon_bainv_setup(precon* P, smat* A);
vec* precon_bainv(vec* dst, precon* P, const vec* b);
void precon_bainv_free(precon* P);

VELDRIS_END_C
#endif
