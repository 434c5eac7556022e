// AML: multilevel elimination of independent sets. With the set first, and D the diagonal of its block,
//
//     A = [A_ff A_fc]      W_r = -A_cf inv(D)      R = [W_r, I]      A_c = R A P, or W_r A_fc + A_cc,
//         [A_cf A_cc]      W_p = -inv(D) A_fc      P = [W_p; I]      without its weak entries.
//
// Where A_ff is D and nothing is dropped, A_c is the Schur complement and a cycle is an exact block LU solve. A level's
// matrix is kept in the split order, so its cycle works on permuted copies of x and b.
#include "ZEPH/corelib/orderings/independent_sets.hpp"
#include "ZEPH/corelib/precons/multilevel/grid_hierarchy.hpp"
#include "ZEPH/corelib/solvers/solver_gs.hpp"
#include "common/export.hpp"
#include "zeph/ilu.h"

using namespace veldris;
using namespace veldris::zeph;

// The library reads its tables under hidden names: a host's variable of the exported name would take their place.
extern "C" {
extern const char* const own_projection_str[2] = {"PROJECTION_GALERKIN", "PROJECTION_LEFT_SCHUR"};
extern const char* const own_coarsening_str[2] = {"COARSENING_IS_GREEDY", "COARSENING_BLOCK_IS"};
extern const char* const own_aff_inversion_str[1] = {"AFF_INVERSION_DIAG"};
extern const char* const own_smoothing_str[3] = {"SMOOTHING_NONE", "SMOOTHING_ILUT", "SMOOTHING_GS"};
extern const char* const own_correction_str[2] = {"CORRECTION_AMG", "CORRECTION_ML_LU"};
}
VELDRIS_ALIAS(projection_str, own_projection_str)
VELDRIS_ALIAS(coarsening_str, own_coarsening_str)
VELDRIS_ALIAS(aff_inversion_str, own_aff_inversion_str)
VELDRIS_ALIAS(smoothing_str, own_smoothing_str)
VELDRIS_ALIAS(correction_str, own_correction_str)

namespace {

constexpr Source here{"src/ZEPH/corelib/solver_aml"};
constexpr Source kind_source{"src/ZEPH/corelib/precon_aml"};

// The cycle

void smooth(const aml_level& level, vec& x, const vec& b, int method, int steps) {
    if (steps <= 0 || method == SMOOTHING_NONE) return;
    if (method == SMOOTHING_GS) {
        for (int step = 0; step < steps; ++step) sweep_forward(*level.A, x, b, 0, level.A->m);
    } else if (method == SMOOTHING_ILUT) {
        here.require(level.smoother, "level->smoother");
        const Owned<vec> r = new_vec(b.n), change = new_vec(b.n);
        residual(*r, *level.A, x, b);
        precondition(*change, level.smoother, *r);
        axpby(x, 1.0, *change, 1.0, x);
    } else {
        log_error("Smoothing method unknown: %d", method);
    }
}

class AmlSteps final : public CycleSteps {
public:
    explicit AmlSteps(const GridLevel& level) : level_(level), x_(new_vec(level.A->m)), b_(new_vec(level.A->m)) {}

    void pre_smooth(vec& x, const vec& b, vec& r) override {
        scatter(*x_, x, *level_.perm);
        scatter(*b_, b, *level_.perm);
        smooth(level_, *x_, *b_, level_.param->smoothing_method, level_.param->pre_smooth);
        if (is_zero(*x_))
            copy(r, *b_);
        else
            residual(r, *level_.A, *x_, *b_);
    }

    void correct(vec&, const vec& r, const vec& coarse_x) override {
        const int method = level_.param->correction_method;
        if (method == CORRECTION_AMG || method == CORRECTION_ML_LU) multiply(*x_, *level_.P, coarse_x, 1, 1);
        if (method == CORRECTION_ML_LU) {
            vec fine_x = part(*x_, 0, level_.inv->m);
            multiply(fine_x, *level_.inv, part(r, 0, fine_x.n), 1, 1);
        }
    }

    void post_smooth(vec& x, const vec&) override {
        smooth(level_, *x_, *b_, level_.param->smoothing_method, level_.param->pst_smooth);
        gather(x, *x_, *level_.perm);
    }

private:
    const GridLevel& level_;
    Owned<vec> x_, b_;  // in the split order
};

// The setup

// Fills perm and coarse_size.
void choose_fine_points(GridLevel& level) {
    const smat& a = *level.A;
    const aml_param& param = *level.param;
    level.perm = new_perm(a.m).release();
    if (param.coarsening_method == COARSENING_IS_GREEDY)
        level.coarse_size = order_independent_set(a, *level.perm, longest_sparse_row);
    else if (param.coarsening_method == COARSENING_BLOCK_IS)
        level.coarse_size =
            a.m - order_independent_blocks(a, *level.perm, std::max(param.coarsening_bis_bsize, 0), longest_sparse_row);
    else
        refuse("Coarsening method unknown: %d", param.coarsening_method);
}

void set_up_smoother(GridLevel& level) {
    const aml_param& param = *level.param;
    here.debug("Setting up smoother ... \n");
    switch (param.smoothing_method) {
        case SMOOTHING_ILUT:
            level.smoother = precon_ilut_create_param(param.ilut_fill, param.ilut_thresh);
            here.debug("Setting up ILUT smoothing.\n");
            if (!precon_setup(level.smoother, level.A)) throw Refusal();
            return;
        case SMOOTHING_GS: return log_error("GS smoothing setup (=nothing).");
        case SMOOTHING_NONE: return here.debug("No smoothing ... \n");
        default: return log_error("Smoothing method unknown: %d", param.smoothing_method);
    }
}

void split_into_blocks(GridLevel& level) {
    here.debug("Splitting matrix ... \n");
    const smat& a = *level.A;
    const Index fine_size = a.m - level.coarse_size;
    level.A_ff = sub_matrix(a, 0, fine_size, 0, fine_size).release();
    level.A_fc = sub_matrix(a, 0, fine_size, fine_size, a.n).release();
    level.A_cf = sub_matrix(a, fine_size, a.m, 0, fine_size).release();
    level.A_cc = sub_matrix(a, fine_size, a.m, fine_size, a.n).release();
}

void invert_fine_block(GridLevel& level) {
    const int method = level.param->aff_inversion_method;
    if (method != AFF_INVERSION_DIAG) refuse("Inversion method unknown: %d", method);
    const Owned<vec> inverse = diagonal(*level.A_ff);
    for (double& value : doubles(*inverse)) value = 1 / value;
    if (!is_finite(inf_norm(*inverse))) refuse("AML cannot divide by the diagonal entry of a fine point.");
    level.inv = diagonal_matrix(*inverse).release();
}

// Fills W_p, P and R, and returns W_r.
Owned<smat> build_transfers(GridLevel& level) {
    const double* inverse = level.inv->a;
    Owned<smat> w_r = copy(*level.A_cf);
    scale_entries(*w_r, [&](Index, Index j) { return -inverse[j]; });
    level.W_p = copy(*level.A_fc).release();
    scale_entries(*level.W_p, [&](Index i, Index) { return -inverse[i]; });
    level.R = beside_identity(*w_r).release();
    level.P = above_identity(*level.W_p).release();
    return w_r;
}

Owned<smat> project(const GridLevel& level, const smat& w_r) {
    const int method = level.param->projection_method;
    if (method == PROJECTION_LEFT_SCHUR) return sum(*product(w_r, *level.A_fc), *level.A_cc);
    if (method != PROJECTION_GALERKIN) refuse("Projection method unknown: %d", method);
    const Timer timer;
    Owned<smat> coarse = galerkin_product(level);
    log_statistics("Calculating coarse level matrix took %f secs.", timer.seconds());
    return coarse;
}

void drop_weak_entries(smat& coarse, int l, double threshold) {
    log_statistics("Sparsifying matrix, threshold: %e ... ", threshold);
    const Index before = coarse.nnz;
    sparsify(coarse, threshold);
    log_statistics("Sparsified nnz: %d  (%.2f%%) ... ", coarse.nnz, 100.0 * coarse.nnz / before);
    log_statistics("Coarse grid level %d: (%dx%d), nnz: %d (%f%%).", l, coarse.m, coarse.n, coarse.nnz,
                   filled_share(coarse));
}

Owned<smat> coarsen(GridLevel& level, int l) {
    const Timer timer;
    choose_fine_points(level);
    if (level.coarse_size == 0 || Index(level.coarse_size) >= level.A->m) return nullptr;
    log_new_level(l + 1, level.coarse_size);
    level.adopt(permuted(*level.A, *level.perm));
    set_up_smoother(level);
    split_into_blocks(level);
    invert_fine_block(level);
    const Owned<smat> w_r = build_transfers(level);
    Owned<smat> coarse = project(level, *w_r);
    drop_weak_entries(*coarse, l + 1, level.param->sparsify_fact);
    level.steps = std::make_unique<AmlSteps>(level);
    log_statistics("Coarse level (%d) setup took %f secs.", l + 1, timer.seconds());
    return coarse;
}

void log_level(int l, const smat& a, double percent_of_order, double percent_filled) {
    log_statistics(" Level %d: %6d x%6d (%3.0f%%),  nnz:%8d (%.2e%%).", l, a.m, a.n, percent_of_order, a.nnz,
                   percent_filled);
}

void build(GridHierarchy& hierarchy, smat& a) {
    hierarchy.build(a, {.name = "AML", .announce = announce_hierarchy, .coarsen = coarsen, .log_level = log_level});
}

void log_parameters(const aml_param& param) {
    log_statistics("\t");
    log_statistics("\tprojection_method:\t%s", name_in(own_projection_str, param.projection_method));
    log_statistics("\t");
    log_statistics("\tsparsify_fact:\t\t%.2e", param.sparsify_fact);
    log_statistics("\tsparsify_base:\t\t%.2e", param.sparsify_base);
    log_statistics("\t");
    log_statistics("\tomega:\t\t\t%.2e", param.omega);
    log_statistics("\t");
    log_statistics("\tstrong_pos:\t\t%.2e", param.strong_pos);
    log_statistics("\tstrong_neg:\t\t%.2e", param.strong_neg);
    log_statistics("\t");
    log_statistics("\tcoarsening_method:\t%s", name_in(own_coarsening_str, param.coarsening_method));
    log_statistics("\tcoarsening_bis_bsize:\t%d", param.coarsening_bis_bsize);
    log_statistics("\t");
    log_statistics("\taff_inversion_method:\t%s", name_in(own_aff_inversion_str, param.aff_inversion_method));
    log_statistics("\t");
    log_statistics("\tsmoothing_method:\t%s", name_in(own_smoothing_str, param.smoothing_method));
    log_statistics("\tpre_smooth:\t\t%d", param.pre_smooth);
    log_statistics("\tpst_smooth:\t\t%d", param.pst_smooth);
    log_statistics("\tilut_thresh:\t\t%.2e", param.ilut_thresh);
    log_statistics("\tilut_fill:\t\t%d", param.ilut_fill);
    log_statistics("\t");
    log_statistics("\tcorrection_method:\t%s", name_in(own_correction_str, param.correction_method));
    log_statistics("\t");
}

// It adds no data, since callers read the field M as an aml.
struct Aml : GridHierarchy {
    void set_up(precon&, smat& a) {
        log_parameters(*param);
        ::build(*this, a);
    }
    void apply(vec& out, const vec& in) { cycle(0, out, in); }
};

}  // namespace

aml* aml_new() { return new Aml; }
void aml_free(aml* M) { delete static_cast<Aml*>(M); }
void aml_param_print(const aml* M) { log_parameters(*M->param); }
void aml_solve(aml* M, vec* x, const vec* b) { GridHierarchy::of(M).cycle(0, *x, *b); }
void aml_solve_rec(aml* M, int level, vec* x, const vec* b) { GridHierarchy::of(M).cycle(level, *x, *b); }

int aml_setup(aml* M, smat* A) {
    here.require(A, "A");
    return unless_refused([&] {
        build(GridHierarchy::of(M), *A);
        return 1;
    });
}

void smoothing(aml_level* level, vec* x, const vec* b, int method, int steps) {
    here.require(level, "level");
    smooth(*level, *x, *b, method, steps);
}

int solve_aml(smat* A, vec* x, const vec* b) {
    Aml hierarchy;
    hierarchy.param->sparsify_fact = 0.005;
    hierarchy.param->smoothing_method = SMOOTHING_GS;
    hierarchy.param->pre_smooth = hierarchy.param->pst_smooth = 1;
    if (!aml_setup(&hierarchy, A)) return 0;
    hierarchy.cycle(0, *x, *b);
    return 1;
}

constinit const precon aml_class = class_record(
    "AML", {.create = precon_aml_create, .setup = precon_aml_setup, .apply = precon_aml, .free = Kind<Aml>::free});

precon* precon_aml_create() { return precon_aml_create_param(1, 1, 1, 1, 0.005); }

precon* precon_aml_create_param(int max_levels, int min_level_size, int pre_smooth, int pst_smooth,
                                double sparsify_fact) {
    Owned<precon> p = Kind<Aml>::create(aml_class);
    aml& hierarchy = Kind<Aml>::object(p.get());
    hierarchy.max_levels = max_levels;
    hierarchy.min_level_size = min_level_size;
    hierarchy.param->smoothing_method = SMOOTHING_NONE;
    hierarchy.param->pre_smooth = pre_smooth;
    hierarchy.param->pst_smooth = pst_smooth;
    hierarchy.param->sparsify_fact = sparsify_fact;
    return p.release();
}

int precon_aml_setup(precon* P, smat* A) { return Kind<Aml>::setup(P, A); }
void precon_aml_free(precon* P) { Kind<Aml>::free(P, -1); }

vec* precon_aml(vec* dst, precon* P, const vec* b) {
    kind_source.require(b, "x != NULL");
    kind_source.require(P, "precon != NULL");
    return Kind<Aml>::apply(dst, P, b);
}
