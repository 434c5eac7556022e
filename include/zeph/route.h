/* The iterative route on its own: what the main entry (veldris.h) runs for iparam(32) = 1, with a free choice of method
 * and preconditioner.
 *
 *     zeph_pars pars;
 *     InitZephPars(0, &pars);
 *     pars.solver = ZEPH_SOLVER_GMRES;
 *     pars.preconditioner = ZEPH_PRECON_ILUT;
 *     status = IterativeZephScalar(3, &pars, n, 0, 11, ia, ja, a, b, 13, 0, x, NULL, ...);
 */
#ifndef ZEPH_ROUTE_H
#define ZEPH_ROUTE_H

#include "zeph/precon.h"

enum {
    ZEPH_SOLVER_PCG = 0,
    ZEPH_SOLVER_BICGSTAB = 1,
    ZEPH_SOLVER_GMRES = 2,
    ZEPH_SOLVER_GMRESDR = 3,
    ZEPH_SOLVER_QMR = 4, /* needs a preconditioner with a transposed apply */
    ZEPH_SOLVER_SQMR = 5 /* the only one for complex values */
};

enum {
    ZEPH_PRECON_NONE = 0, /* phases 22 and 23 go on with the one that is kept */
    ZEPH_PRECON_DIAG = 1,
    ZEPH_PRECON_ILDLT_BK = 2,
    ZEPH_PRECON_ILDLT_PM = 3,
    ZEPH_PRECON_MILDLT = 5,
    ZEPH_PRECON_AUGBLOCK = 6,
    ZEPH_PRECON_ILUT = 8,
    ZEPH_PRECON_ILUC = 9,
    ZEPH_PRECON_MPS_DIAG = 11
};

/* In brackets: what InitZephPars sets in mode 0 and, if that differs, in any other mode. */
typedef struct zeph_pars {
    int32_t solver;              /* [ZEPH_SOLVER_SQMR] */
    int32_t maxiter;             /* [190] */
    int32_t max_no_improve;      /* [25]; a solve with BiCGSTAB sets it to 20000 */
    int32_t restart;             /* [100] of both forms of GMRES */
    double tolerance;            /* [1e-6, 1e-11] */
    int32_t criterion;           /* [0] `sc` of zeph/solver.h */
    int32_t spare, reserved;     /* [0] without effect */
    int32_t preconditioner;      /* [ZEPH_PRECON_MILDLT, 4: none has this number, so choose one] */
    double drop_tolerance;       /* [0.01, 0] */
    int32_t estimate_strategy;   /* [3, left as it is] of MILDLT */
    double pivot2x2;             /* [1] of ILDLT_BK */
    double kappa;                /* [50] of MILDLT, like the next two */
    int32_t max_levels;          /* [10] at most 32 are used */
    int32_t min_level_size;      /* [5000] */
    double fill;                 /* [4] times the mean length of a row; for ILUT, entries in a row */
    double schur_drop_tolerance; /* [0.01, 0] of MILDLT, like the next two */
    double threshold1x1;         /* [1e-8] */
    double threshold2x2;         /* [0.616] */
    int32_t fill_max_mode;       /* [0] has to be 0 */
    int32_t message_level;       /* [2] above 0 everything is logged, else nothing */
    struct perm* owned_perm;     /* [NULL] these two are only there to be freed by FreeZephPars */
    void* owned_array;
    int32_t* caller_iparam; /* [NULL] only read: iparam(3) bounds the threads, and MILDLT's coarse level gets both */
    double* caller_dparam;
    int32_t preorder_style; /* [3] of MILDLT */
} zeph_pars;

typedef struct zeph_info {
    int32_t iterations;
    double relative_residual;
    int64_t reserved_1;
    int64_t fill; /* written for ILDLT_PM only: the entries of its factor */
    int64_t reserved_2;
    double memory; /* an estimate in kilobytes */
} zeph_info;

VELDRIS_BEGIN_C

/* The main entry leaves copies of the parameters and results of its latest iterative call here, and never reads them.
 */
extern zeph_pars zephPars;
extern zeph_info zephInfo;

/* What IterativeZephScalar keeps between calls, or NULL. Its symbol is `precon`, which in C names the type. */
extern precon* zeph_kept_precon __asm__("precon");

/* All three return 1. */
int InitZephPars(int mode, zeph_pars* pars);
int SetZephPars(zeph_pars* pars, int solver, int maxiter, int max_no_improve, int restart, int criterion, int spare,
                int reserved, int preconditioner, int fill, int fill_max_mode, int message_level, double tolerance,
                double drop_tolerance);
int FreeZephPars(zeph_pars* pars);

/* One phase, as veldris.h describes it for the iterative solver, with one right-hand side and indices from 1. The types
 * 1 and 11 store all entries; 2, -2 and 6 the upper triangle. One thread of the process may call it at a time.
 *
 * Pointers from `info` on may be NULL, and what a call does not produce is left as it is. The setup of MILDLT produces
 * the five from `perturbed_pivots` on, that of ILUC `factor_entries`; a solve produces the last two and `info`.
 *
 * Returns 0; -1 for wrong input, which a line on standard output names; -4 if the preconditioner failed; 3 for a lack
 * of memory; or -100 to -103 (zeph/solver.h) if the true residual of x misses the criterion. */
int IterativeZephScalar(int unused, zeph_pars* pars, int n, int is_complex, int mtype, const int32_t* ia,
                        const int32_t* ja, const double* a, double* b, int phase, int solution_in_b, double* x,
                        zeph_info* info, const int32_t* expected_negative, int32_t* perturbed_pivots, int32_t* positive,
                        int32_t* negative, double* log_determinant, int32_t* factor_entries, double* relative_residual,
                        int32_t* iterations);

VELDRIS_END_C
#endif
