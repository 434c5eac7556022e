// SMAGGR: smoothed aggregation (Vanek, Mandel and Brezina 1996) with symmetric Gauss-Seidel. All levels keep the order
// of their points. With equal smoothing before and after, the cycle of a symmetric matrix is symmetric.
#include "ZEPH/corelib/precons/multilevel/grid_coarsening.hpp"
#include "ZEPH/corelib/precons/multilevel/grid_hierarchy.hpp"
#include "ZEPH/corelib/solvers/solver_gs.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source here{"src/ZEPH/corelib/solver_smaggr"};
constexpr Source kind_source{"src/ZEPH/corelib/precon_smaggr"};

constexpr int block_size_slot = 0;  // of ipar

class SmaggrSteps final : public CycleSteps {
public:
    explicit SmaggrSteps(const GridLevel& level) : level_(level), sweeps_(*level.A) { refuse_runaway(); }

    void pre_smooth(vec& x, const vec& b, vec& r) override {
        if (level_.param->pre_smooth > 0)
            sweeps_.run(x, b, level_.param->pre_smooth, &r);
        else
            residual(r, *level_.A, x, b);
    }

    void correct(vec& x, const vec&, const vec& coarse_x) override { multiply(x, *level_.P, coarse_x, 1, 1); }

    void post_smooth(vec& x, const vec& b) override {
        if (level_.param->pst_smooth > 0) sweeps_.run(x, b, level_.param->pst_smooth);
    }

private:
    // On an indefinite matrix the sweeps may grow from row to row. On a definite one, a sweep from 0 takes the diagonal
    // to a vector that is at most 4 times as long as that of ones, in the norm of the diagonal.
    void refuse_runaway() {
        constexpr double runaway = 1e8;  // costs half of the digits
        const Owned<vec> x = zero_vec(level_.A->m), d = diagonal(*level_.A);
        sweeps_.run(*x, *d, 1);
        for (double& entry : doubles(*d)) entry = std::sqrt(std::abs(entry));
        multiply_entries(*x, *x, *d);
        if (!(norm(*x) <= runaway * norm(*d))) refuse("SMAGGR: Gauss-Seidel diverges on this matrix.");
    }

    const GridLevel& level_;
    SymmetricSweeps sweeps_;
};

Owned<smat> coarsen(GridLevel& level, int l, Index block_size) {
    const Timer timer;
    const smat& a = *level.A;
    level.agg_threshold = level.param->sparsify_fact * std::pow(level.param->sparsify_base, l);
    const double eps = level.agg_threshold * level.agg_threshold;  // the test of strength compares squares

    const Aggregates aggregates = block_size == 1 ? aggregate(a, eps) : aggregate(*block_maxima(a, block_size), eps);
    if (aggregates.count == aggregates.of_point->n) return nullptr;
    level.steps = std::make_unique<SmaggrSteps>(level);  // first, since it refuses a zero on the diagonal
    const Owned<smat> tentative = tentative_prolongation(items(*aggregates.of_point), aggregates.count, block_size);
    level.P = smoothed_prolongation(a, *tentative, eps, level.param->omega).release();
    level.R = transposed(*level.P).release();
    Owned<smat> coarse = galerkin_product(level);
    log_statistics("Coarse level (%d) setup took %f secs.", l, timer.seconds());
    return coarse;
}

void announce(const smat& a, Index block_size) {
    log_statistics("Setting up SMAGGR hierarchy,  bs: %d,  dim (%dx%d),  nnz: %d (%.2f%%)...", block_size, a.m, a.n,
                   a.nnz, 100 * filled_share(a));
    log_blank_line();
}

void log_level(int l, const smat& a, double percent_of_order, double percent_filled) {
    log_statistics(" Level %d: %6d x%6d (%3.0f%%),  nnz:%8d (%6.2f%%).", l, a.m, a.n, percent_of_order, a.nnz,
                   percent_filled);
}

std::unique_ptr<GridHierarchy> new_smaggr() {
    auto hierarchy = std::make_unique<GridHierarchy>();
    hierarchy->min_level_size = 10'000;
    aml_param& param = *hierarchy->param;
    param.sparsify_fact = 0.08;
    param.sparsify_base = 0.5;
    param.omega = 2.0 / 3;
    param.pre_smooth = param.pst_smooth = 2;
    return hierarchy;
}

void build(GridHierarchy& hierarchy, smat& a, int wanted_block_size) {
    const Timer timer;
    const Index block_size = usable_block_size(a, wanted_block_size);
    hierarchy.build(a, {.name = "SMAGGR",
                        .announce = announce,
                        .coarsen = [&](GridLevel& level, int l) { return coarsen(level, l, block_size); },
                        .log_level = log_level,
                        .block_size = block_size});
    log_statistics("Coarse level setup took %f secs.", timer.seconds());
}

// Nothing but a pointer to the hierarchy, since callers read the field M as one.
class Smaggr {
public:
    Smaggr() : record_(new_smaggr().release()) {}
    Smaggr(const Smaggr&) = delete;
    ~Smaggr() { delete &hierarchy(); }

    GridHierarchy& hierarchy() const { return GridHierarchy::of(record_); }
    void set_up(precon& p, smat& a) { build(hierarchy(), a, p.ipar[block_size_slot]); }
    bool is_set_up() const { return hierarchy().is_set_up(); }
    void apply(vec& out, const vec& in) { hierarchy().cycle(0, out, in); }

private:
    aml* record_;
};

}  // namespace

aml* smaggr_new() { return new_smaggr().release(); }
void smaggr_free(aml* M) { delete static_cast<GridHierarchy*>(M); }

int smaggr_setup_matrix(aml* M, smat* A, int bs) {
    here.require(A, "A");
    return unless_refused([&] {
        build(GridHierarchy::of(M), *A, bs);
        return 1;
    });
}

double smaggr_solve_rec(aml* M, int level, vec* x, const vec* b) {
    return GridHierarchy::of(M).cycle_with_norm(level, *x, *b);
}

int smaggr_solve(aml* M, vec* x, const vec* b, precon*, int maxiter, solver*, double eps) {
    here.debug("Start solving with SMOOTHED AGGREGATION ... \n");
    const Timer timer;
    const int cycles = GridHierarchy::of(M).iterate("SMAGGR", *x, *b, maxiter, eps);
    log_statistics("[SMAGGR took %f secs.]", timer.seconds());
    return cycles;
}

constinit const precon smaggr_class = class_record("SMAGGR",
                                                   {.create = precon_smaggr_create,
                                                    .setup = precon_smaggr_setup,
                                                    .apply = precon_smaggr_apply,
                                                    .apply_trans = precon_smaggr_apply,
                                                    .free = Kind<Smaggr>::free},
                                                   {}, {5});

precon* precon_smaggr_create() { return Kind<Smaggr>::create(smaggr_class).release(); }

precon* precon_smaggr_create_param(int bs, int max_levels, int min_level_size, int pre_smooth, int pst_smooth,
                                   double eps, double base, double omega) {
    Owned<precon> p = Kind<Smaggr>::create(smaggr_class);
    p->ipar[block_size_slot] = bs;
    aml& hierarchy = Kind<Smaggr>::object(p.get()).hierarchy();
    hierarchy.max_levels = max_levels;
    hierarchy.min_level_size = min_level_size;
    hierarchy.param->pre_smooth = pre_smooth;
    hierarchy.param->pst_smooth = pst_smooth;
    hierarchy.param->sparsify_fact = eps;
    hierarchy.param->sparsify_base = base;
    hierarchy.param->omega = omega;
    return p.release();
}

int precon_smaggr_setup(precon* P, smat* A) { return Kind<Smaggr>::setup(P, A); }
vec* precon_smaggr_apply(vec* dst, precon* P, const vec* b) { return Kind<Smaggr>::apply(dst, P, b); }

void precon_smaggr_free(precon* P) {
    kind_source.require(P, "precon != NULL");
    Kind<Smaggr>::free(P, -1);
}
