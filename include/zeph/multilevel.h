/* Multilevel and block preconditioners.
 *
 *     AMG      classical algebraic multigrid   for diffusion problems; the steps do not grow with the mesh
 *     SMAGGR   smoothed aggregation            likewise, with a cheaper setup and a symmetric cycle
 *     AML      elimination of independent sets
 *     BLOCKLU, BLOCKGS                         for problems that fall into a few coupled fields
 *
 *     precon* P = precon_amg_create_param(25, 200, 1, 1, 1, 0.5);
 *     if (precon_setup(P, A)) solve_pcg(A, x, b, P, 100, NULL, 1e-8);
 *
 * All take a real square matrix in either storage. A setup logs an error and returns 0 for any other, for values that
 * are not finite, for a zero that it would divide by, and if the direct solver fails on the coarsest level or a block.
 * A second setup replaces the first. The matrix has to live as long as the hierarchy is used.
 *
 * A cycle improves x in place: pass zeros for inv(M) b. x is not b, and one record serves one thread at a time. */
#ifndef ZEPH_MULTILEVEL_H
#define ZEPH_MULTILEVEL_H

#include "zeph/solver.h"

enum { PROJECTION_GALERKIN, PROJECTION_LEFT_SCHUR };
enum { COARSENING_IS_GREEDY, COARSENING_BLOCK_IS };
enum { AFF_INVERSION_DIAG };
enum { SMOOTHING_NONE, SMOOTHING_ILUT, SMOOTHING_GS };
enum { CORRECTION_AMG, CORRECTION_ML_LU };

/* In brackets the defaults of the constructor of the method that reads the field; unmarked fields are AML's. */
typedef struct aml_param {
    int32_t projection_method; /* [PROJECTION_GALERKIN] */
    /* AML [1e-4] drops a coarse entry if a(i, j)^2 < sparsify_fact |a(i, i) a(j, j)|. SMAGGR [0.08, 0.5] takes an entry
     * of level l as strong if |a(i, j)| >= sparsify_fact sparsify_base^l sqrt|a(i, i) a(j, j)|. */
    double sparsify_fact;
    double sparsify_base;
    double omega; /* SMAGGR [2/3]: damps the Jacobi step on the prolongation */
    double strong_pos,
        strong_neg;            /* AMG [0.5, 0.25]: shares of a row's most negative entry that make a coupling strong */
    int32_t coarsening_method; /* [COARSENING_IS_GREEDY] */
    int32_t coarsening_bis_bsize;   /* [5] points in a block of COARSENING_BLOCK_IS */
    int32_t aff_inversion_method;   /* [AFF_INVERSION_DIAG] */
    int32_t smoothing_method;       /* [SMOOTHING_ILUT] */
    int32_t pre_smooth, pst_smooth; /* AML [0, 0], SMAGGR [2, 2]: steps before and after the correction */
    double ilut_thresh;             /* [0.001] */
    int32_t ilut_fill;              /* [30] */
    /* [CORRECTION_ML_LU] x += P x_c + [inv r_f; 0]. CORRECTION_AMG leaves out the last term, and needs a smoother. */
    int32_t correction_method;
} aml_param;

/* One level, for reading. AML and AMG split it into fine and coarse points: in the split order the fine come first.
 * What a method does not use is NULL or 0. */
typedef struct aml_level {
    smat* A;              /* in general storage; AML's in the split order. On level 0 otherwise the caller's own */
    smat *R, *P;          /* to and from the next level; AML's and AMG's in the split order */
    smat* W_p;            /* AML: the fine rows of P */
    precon* smoother;     /* AML with SMOOTHING_ILUT */
    double agg_threshold; /* SMAGGR: sparsify_fact sparsify_base^l */
    int32_t coarse_size;
    struct perm* perm;               /* the place of each point in the split order */
    smat *A_ff, *A_fc, *A_cf, *A_cc; /* the blocks in that order; AMG has the first two */
    smat* inv;                       /* AML: the inverse of the diagonal of A_ff */
    direct_factorization* direct;    /* on the coarsest level */
    aml_param* param;                /* the hierarchy's */
} aml_level;

/* A hierarchy. Only the constructors below make one; set its parameters before the setup. The coarsening ends at
 * max_levels, at min_level_size, or where the next level would be empty or no smaller. The last level is factored;
 * unless it is the only one, its relative pivots below 1e-8 are raised, so that singular consistent systems converge.
 */
typedef struct aml {
    aml_level** levels;
    int32_t nlevels;        /* 0 before a setup and after one that failed */
    int32_t max_levels;     /* more than 5 (AMG: 64) counts as that */
    int32_t min_level_size; /* a level of at most this order (AMG: this many blocks) is the last */
    aml_param* param;
} aml;
typedef struct aml amg;

VELDRIS_BEGIN_C

/* AML: the fine points are an independent set, which is eliminated with its diagonal. */
aml* aml_new(void);                           /* 5 levels, down to order 100 */
int aml_setup(aml* M, smat* A);               /* 0 also for an unknown method of coarsening, inversion or projection */
void aml_solve(aml* M, vec* x, const vec* b); /* one V-cycle */
void aml_solve_rec(aml* M, int level, vec* x, const vec* b); /* the same from this level */
void aml_param_print(const aml* M);                          /* into the log */
void aml_free(aml* M);
/* Setup, ONE cycle with Gauss-Seidel smoothing, and release: not a full solve. Returns what the setup does. */
int solve_aml(smat* A, vec* x, const vec* b);
/* `steps` forward sweeps, or one correction by the level's ILUT if steps > 0. x and b are in the split order. */
void smoothing(aml_level* level, vec* x, const vec* b, int method, int steps);
/* The names of the methods, by their numbers. */
extern const char* const projection_str[2];
extern const char* const coarsening_str[2];
extern const char* const aff_inversion_str[1];
extern const char* const smoothing_str[3];
extern const char* const correction_str[2];

/* AMG (Ruge and Stueben). It smooths by five steps of GMRES with DIAG, whatever pre_smooth and pst_smooth say. So its
 * cycle is no linear operator. Prefer PCG or GMRESDR to GMRES, which relies on a linear one and may end far from the
 * solution; BiCGSTAB and SQMR work with it too, MINRES refuses it as not symmetric.
 * Only negative couplings are strong; a matrix without any is not coarsened, and goes to the direct solver whole. So
 * does a coarse level of at most five points.
 *
 * Here and in SMAGGR, bs consecutive unknowns form a point. If bs is below 1 or does not divide the order, the setup
 * warns and takes 1. */
amg* amg_new(void); /* 4 levels, down to 200 points */
int amg_setup_matrix(amg* M, smat* A, int bs);
/* One V-cycle. Returns |b - A x| after the pre-smoothing, and 0 on the coarsest level. `it` is not used. */
double amg_solve_rec(amg* M, int level, vec* x, const vec* b, int it);
/* Cycles, at least one, until that absolute norm is at most eps; returns their number. P and S are not used. */
int amg_solve(amg* M, vec* x, const vec* b, precon* P, int maxiter, solver* S, double eps);
void amg_free(amg* M);
void save_level_mat(const smat* A, const char* name, int level); /* does nothing */

/* SMAGGR (Vanek, Mandel and Brezina), smoothed by symmetric Gauss-Seidel. Its functions work like those of AMG.
 * The setup refuses an indefinite matrix on which a sweep grows beyond 1e8. */
aml* smaggr_new(void); /* 5 levels, down to order 10,000 */
int smaggr_setup_matrix(aml* M, smat* A, int bs);
double smaggr_solve_rec(aml* M, int level, vec* x, const vec* b);
int smaggr_solve(aml* M, vec* x, const vec* b, precon* P, int maxiter, solver* S, double eps);
void smaggr_free(aml* M);

/* The three as preconditioners: one V-cycle that starts from what dst holds. */

/* M is an aml without smoothing and with sparsify_fact 0.005. By default it has one level: the direct solver. */
ZEPH_PRECON_KIND(aml);
precon* precon_aml_create_param(int max_levels, int min_level_size, int pre_smooth, int pst_smooth,
                                double sparsify_fact);
int precon_aml_setup(precon* P, smat* A);
vec* precon_aml(vec* dst, precon* P, const vec* b);
void precon_aml_free(precon* P);

/* M is an amg, ipar[0] is bs (1). theta is strong_pos and twice strong_neg. The default of 3 levels leaves much to the
 * direct solver: for large problems take (25, 200, 1, 1, 1, 0.5). */
ZEPH_PRECON_KIND(amg);
precon* precon_amg_create_param(int max_levels, int min_level_size, int pre_smooth, int pst_smooth, int bs,
                                double theta);
int precon_amg_setup(precon* P, smat* A);
vec* precon_amg(vec* dst, precon* P, const vec* b);
void precon_amg_free(precon* P);

/* M points to a pointer to the aml of smaggr_new, ipar[0] is bs (5). eps and base are sparsify_fact and sparsify_base.
 * For one unknown in each point take (1, 5, 200, 2, 2, 0.08, 0.5, 2.0 / 3). The transposed apply is the apply. */
ZEPH_PRECON_KIND(smaggr);
precon* precon_smaggr_create_param(int bs, int max_levels, int min_level_size, int pre_smooth, int pst_smooth,
                                   double eps, double base, double omega);
int precon_smaggr_setup(precon* P, smat* A);
vec* precon_smaggr_apply(vec* dst, precon* P, const vec* b);
void precon_smaggr_free(precon* P);

/* The block kinds cut the matrix into ipar[0] (3) consecutive diagonal blocks, of equal sizes unless sizes are given.
 * Blocks of size 0 are skipped. The setup fails without a block, if the sizes do not add up to the order, and if a
 * diagonal block has no entry. */

/* BLOCKLU: forward substitution with ILUT(300, 1e-4) for up to 4 diagonal blocks. Their sizes follow in ipar. */
ZEPH_PRECON_KIND(blocklu);
precon* precon_blocklu_create_param(int num_blocks, const int32_t* sizes);
int precon_blocklu_setup(precon* P, smat* A);
vec* precon_blocklu(vec* dst, precon* P, const vec* b);
void precon_blocklu_free(precon* P);

/* BLOCKGS: one relaxation from y = 0, with the step y_k = inv(M_k) (b_k - the sum of A_kj y_j over j != k).
 *
 *     ipar[1]  the relaxation (0)
 *     ipar[2]  M_k, as an index into `preconditioners`: 10 is LU (default), 7 is ILUT(50, 1e-4); any other logs an
 *              error and is the identity
 *     dpar[0]  omega (1)
 *
 * The setup prints the norms of the blocks on standard output. */
enum {
    ZEPH_RELAX_GS,  /* first to last block */
    ZEPH_RELAX_JAC, /* without the sum */
    ZEPH_RELAX_SGS, /* first to last, and back */
    ZEPH_RELAX_SOR  /* as GS, each y_k times omega */
};
extern const char* const relax_names[4];
ZEPH_PRECON_KIND(block_gs);
precon* precon_block_gs_create_param(int num_blocks, const int32_t* sizes, int relax, double omega);
int precon_block_gs_setup(precon* P, smat* A);
vec* precon_block_gs(vec* dst, precon* P, const vec* b);
void precon_block_gs_free(precon* P);

/* The pieces of AMG and SMAGGR. They read real matrices as they are stored. */

/* The largest magnitude of a negative entry in each row or column, or 0. */
vec* neg_row_inf_norms(const smat* A);
vec* neg_col_inf_norms(const smat* A);

/* A splitting marks each point as one of these. */
enum { ZEPH_POINT_UNDECIDED = -1, ZEPH_POINT_FINE = -2, ZEPH_POINT_COARSE = -3 };
perm* aml_coarsen_rs(const smat* A, double theta); /* every stored entry counts as strong; theta is only logged */
/* The split order, and in *nc the number of coarse unknowns. At an undecided point they log an error and stop. */
perm* aml_get_coarsening_permutation(const perm* cf, int32_t* nc);
perm* aml_get_block_coarsening_permutation(const perm* cf, int32_t* nc, int bs);
perm* aml_get_coarse_set(const perm* cf); /* the coarse points in increasing order */

/* The fine rows of a prolongation. A coupling a in row i of A_fc is strong if -a > theta norms[i]; a row without strong
 * ones is empty. The first stores a zero for each a > theta_pos norms[i]; the rows of the second add up to 1. */
smat* rs_standard_interpolation(const smat* A_ff, const smat* A_fc, const vec* norms, double theta_neg,
                                double theta_pos);
smat* exact_constant_interpolation(const smat* A_ff, const smat* A_fc, const vec* norms, double theta);
/* A block of A_fc is strong if its infinity norm is at least theta norms[block row]. The strong ones share -inv(D) N by
 * their norms, where D is the row's diagonal block and N the sum of all others. A singular D ends the process with
 * status 9. */
smat* amg_block_interpolation(const smat* A_ff, const smat* A_fc, const vec* norms, int bs, double theta);

/* The aggregate of each point, and in *nagg their number. Strong means a(i, j)^2 >= |eps a(i, i) a(j, j)|. */
perm* aml_aggregate_vmb(const smat* A, int32_t* nagg, double eps);
/* A 1 in each row, in the column of its aggregate. */
smat* aml_build_tentative_prolong(int n, int nagg, const perm* agg);
smat* aml_build_tentative_block_prolong(int n, int nagg, const perm* agg, int bs);
/* (I - omega inv(D) S) Pt, where S is A without its weak entries. Both abort if a row stores no diagonal entry. */
smat* aml_build_aggregate_vmb_prolong(const smat* A, const smat* Pt, double eps, double omega);
void build_jacobi_smoother(smat* S, double omega); /* S = I - omega inv(D) S */

VELDRIS_END_C
#endif
