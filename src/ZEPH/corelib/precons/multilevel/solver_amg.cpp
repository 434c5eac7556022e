// AMG: classical algebraic multigrid (Ruge and Stueben 1987), smoothed by a few steps of GMRES. A level's matrix and
// iterate keep their order; R and P are in the split order, so the residual and the correction are permuted.
#include "ZEPH/corelib/matrices/row_products.hpp"
#include "ZEPH/corelib/precons/multilevel/grid_coarsening.hpp"
#include "ZEPH/corelib/precons/multilevel/grid_hierarchy.hpp"
#include "ZEPH/corelib/solvers/arnoldi.hpp"
#include "ZEPH/corelib/solvers/solver_gs.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source setup_source{"src/ZEPH/corelib/amg_setup"};
constexpr Source solution_source{"src/ZEPH/corelib/amg_solution"};
constexpr Source kind_source{"src/ZEPH/corelib/precon_amg"};

constexpr int block_size_slot = 0;  // of ipar

// The first steps of GMRES on inv(D) A x = inv(D) b.
class GmresSmoother {
public:
    explicit GmresSmoother(const smat& a) : a_(a), inverse_diagonal_(inverse_diagonal(a)), basis_(a.m) {}

    void smooth(vec& x, const vec& b) {
        const Csr<double> a = view<double>(a_);
        const double* inverse = inverse_diagonal_->v;
        const Task task = plain_task(&a_, &x, &b, nullptr, steps, nullptr, tolerance);
        Run run(solution_source, task);
        Arnoldi arnoldi{run, std::exchange(basis_, Basis(a.rows))};
        arnoldi.basis.clear();

        vec& r = arnoldi.basis.next();
        multiply_entries(r, b, *inverse_diagonal_);
        run.set_reference(norm(r));
        if (!is_zero(x)) for_each_row_product(a, x.v, [=, r = r.v](Index i, double sum) { r[i] -= inverse[i] * sum; });
        arnoldi.start(r);
        run.start(arnoldi.problem.residual_norm());
        if (usable(run.residual_norm())) {
            const auto apply = [&](vec& w, const vec& v) {
                for_each_row_product(a, v.v, [=, w = w.v](Index i, double sum) { w[i] = inverse[i] * sum; });
            };
            arnoldi.cycle(steps, "GMRES", apply, [] { return false; });
            arnoldi.basis.add_to(x, arnoldi.problem.solve());
        }
        basis_ = std::move(arnoldi.basis);
    }

    static constexpr Index steps = 5;

private:
    static constexpr double tolerance = 1e-8;  // ends them early

    const smat& a_;
    Owned<vec> inverse_diagonal_;
    Basis basis_;  // kept for its memory
};

class AmgSteps final : public CycleSteps {
public:
    AmgSteps(const GridHierarchy& hierarchy, int l)
        : hierarchy_(hierarchy), level_(hierarchy.level(l)), number_(l + 1), smoother_(*level_.A) {}

    void pre_smooth(vec& x, const vec& b, vec& r) override {
        log_statistics("GMRES pre-smoothing on level %d of %d ...", number_, hierarchy_.nlevels);
        smoother_.smooth(x, b);
        for_each_row_product(
            view<double>(*level_.A), x.v,
            [r = r.v, b = b.v, place = level_.perm->p](Index i, double sum) { r[place[i]] = b[i] - sum; });
    }

    void correct(vec& x, const vec&, const vec& coarse_x) override {
        for_each_index(x.n, [x = x.v, p = view<double>(*level_.P), place = level_.perm->p,
                             from = coarse_x.v](size_t i) { x[i] += row_product(p, place[i], from); });
    }

    void post_smooth(vec& x, const vec& b) override {
        log_statistics("GMRES  post-smoothing on level %d of %d ...", number_, hierarchy_.nlevels);
        smoother_.smooth(x, b);
    }

private:
    const GridHierarchy& hierarchy_;
    const GridLevel& level_;
    int number_;  // from 1
    GmresSmoother smoother_;
};

// The matrix of the points: `a` itself, or minus the largest magnitude in each block. Either way a coupling is the
// stronger the more negative it is.
class PointMatrix {
public:
    PointMatrix(const smat& a, Index block_size)
        : condensed_(block_size > 1 ? block_maxima(a, block_size) : nullptr),
          points_(view<double>(condensed_ ? *condensed_ : a)) {
        if (condensed_)
            for (double& value : std::span(points_.values, points_.entries())) value = -std::abs(value);
    }

    // The largest -a(i, j) beside the diagonal, or 0.
    double strongest(Index i) const {
        double largest = 0;
        for (Index k : points_.row(i))
            if (points_.columns[k] != i) largest = std::max(largest, -points_.values[k]);
        return largest;
    }

    // The diagonal, and the couplings above theta times the strongest of their row.
    NewCsr strong_pattern(double theta) const {
        CsrBuilder<NoValue> strong(points_.rows, points_.cols, false, points_.entries());
        for (Index i = 0; i < points_.rows; ++i) {
            const double bound = theta * strongest(i);
            for (Index k : points_.row(i))
                if (points_.columns[k] == i || -points_.values[k] > bound) strong.add(points_.columns[k], no_value);
            strong.end_row();
        }
        return strong.finish();
    }

private:
    Owned<smat> condensed_;
    Csr<double> points_;
};

// value(i) for the fine points i, in their order.
template <class Value>
Owned<vec> at_fine_points(const perm& marks, Value value) {
    Owned<vec> values = new_vec(std::ranges::count(items(marks), ZEPH_POINT_FINE));
    for (Index i = 0, fine = 0; i < marks.n; ++i)
        if (marks.p[i] == ZEPH_POINT_FINE) values->v[fine++] = value(i);
    return values;
}

// Fills A_ff and A_fc. Their rows come out sorted, since the split order keeps the order within each kind of point.
void split_fine_rows(GridLevel& level) {
    setup_source.debug("Splitting matrix ... \n");
    const Csr<double> a = view<double>(*level.A);
    const Index fine_size = a.rows - level.coarse_size;
    const auto place = [&](Index i) { return Index(level.perm->p[i]); };
    CsrBuilder<double> ff(fine_size, fine_size, false, a.entries()),
        fc(fine_size, level.coarse_size, false, a.entries());
    for (Index i = 0; i < a.rows; ++i) {
        if (place(i) >= fine_size) continue;
        for (Index k : a.row(i)) {
            if (const Index j = place(a.columns[k]); j < fine_size)
                ff.add(j, a.values[k]);
            else
                fc.add(j - fine_size, a.values[k]);
        }
        ff.end_row();
        fc.end_row();
    }
    level.A_ff = as_smat(ff.finish()).release();
    level.A_fc = as_smat(fc.finish()).release();
}

Owned<smat> interpolate(const GridLevel& level, const PointMatrix& points, const perm& marks, Index block_size) {
    const aml_param& param = *level.param;
    if (block_size > 1) {
        const Owned<vec> norms = at_fine_points(marks, [&](Index i) { return points.strongest(i); });
        return block_interpolation(*level.A_ff, *level.A_fc, *norms, block_size, param.strong_neg);
    }
    const Owned<vec> norms = at_fine_points(marks, [all = negative_row_norms(*level.A)](Index i) { return all->v[i]; });
    return standard_interpolation(*level.A_ff, *level.A_fc, *norms, param.strong_neg, param.strong_pos);
}

// The product of `left`, whose column j becomes column to[j], with `right`.
Owned<smat> product_through(const smat& left, const perm& to, const smat& right, ColumnOrder order) {
    const Owned<perm> columns = new_perm(left.ia[left.m]);
    for_each_index(columns->n, [&](size_t k) { columns->p[k] = to.p[left.ja[k]]; });
    smat renumbered = left;
    renumbered.ja = reinterpret_cast<Index*>(columns->p);
    return product(renumbered, right, order);
}

// R A P with A in the split order, which need not be formed.
Owned<smat> coarse_matrix(const GridLevel& level) {
    const Owned<smat> ap = product_through(*level.A, *level.perm, *level.P, ColumnOrder::any);
    return product_through(*level.R, *inverse_perm(*level.perm), *ap, ColumnOrder::increasing);
}

Owned<smat> coarsen(GridHierarchy& hierarchy, int l, Index block_size) {
    const Timer timer;
    log_blank_line();
    GridLevel& level = hierarchy.level(l);
    const aml_param& param = *level.param;
    const Index order = level.A->m;
    // The steps of the smoother could span the whole space, or with blocks the part of each of their unknowns. Without
    // a boundary condition, that adds a null vector of any size to x, since the restriction of a consistent b need not
    // be consistent.
    if (l > 0 && order <= GmresSmoother::steps * block_size) return nullptr;

    const PointMatrix points(*level.A, block_size);
    const Owned<perm> marks =
        split_points(pattern(*points.strong_pattern(param.strong_neg)), param.strong_neg, longest_sparse_row);
    auto [places, coarse_size] = split_order(*marks, block_size);
    level.perm = places.release();
    level.coarse_size = coarse_size;
    log_statistics("Coarsening perm (coarse_size: %d, rl: %d, rh: %d):", coarse_size, 0, order - 1);
    if (coarse_size == 0 || coarse_size == order) return nullptr;
    log_new_level(l + 1, coarse_size);

    split_fine_rows(level);
    level.P = above_identity(*interpolate(level, points, *marks, block_size)).release();
    level.R = transposed(*level.P).release();
    Owned<smat> coarse = coarse_matrix(level);
    level.steps = std::make_unique<AmgSteps>(hierarchy, l);
    log_statistics("Coarse level (%d) setup took %f secs.", l, timer.seconds());
    return coarse;
}

void log_level(int l, const smat& a, double percent_of_order, double percent_filled) {
    log_statistics(" Level %d: %7d x%7d (%3.0f%%),  nnz:%9d (%6.2f%%).", l, a.m, a.n, percent_of_order, a.nnz,
                   percent_filled);
}

void build(GridHierarchy& hierarchy, smat& a, int wanted_block_size) {
    const Timer timer;
    const Index block_size = usable_block_size(a, wanted_block_size);
    hierarchy.build(a, {.name = "AMG",
                        .announce = announce_hierarchy,
                        .coarsen = [&](GridLevel&, int l) { return coarsen(hierarchy, l, block_size); },
                        .log_level = log_level,
                        .block_size = block_size,
                        .counts_blocks = true,
                        .announces_factorization = true});
    log_statistics("Coarse level setup took %f secs.", timer.seconds());
}

// It adds no data, since callers read the field M as an amg.
struct Amg : GridHierarchy {
    Amg() : GridHierarchy({.room = 64, .max_levels = 4, .min_level_size = 200}, 1, {}) {
        param->strong_pos = 0.5;
        param->strong_neg = 0.25;
        param->pre_smooth = param->pst_smooth = 2;
    }

    void set_up(precon& p, smat& a) { ::build(*this, a, p.ipar[block_size_slot]); }
    void apply(vec& out, const vec& in) { cycle(0, out, in); }
};

}  // namespace

amg* amg_new() { return new Amg; }
void amg_free(amg* M) { delete static_cast<Amg*>(M); }
void save_level_mat(const smat*, const char*, int) {}

int amg_setup_matrix(amg* M, smat* A, int bs) {
    setup_source.require(A, "A");
    return unless_refused([&] {
        build(GridHierarchy::of(M), *A, bs);
        return 1;
    });
}

double amg_solve_rec(amg* M, int level, vec* x, const vec* b, int) {
    return GridHierarchy::of(M).cycle_with_norm(level, *x, *b);
}

int amg_solve(amg* M, vec* x, const vec* b, precon*, int maxiter, solver*, double eps) {
    solution_source.debug("Start solving AMG ... \n");
    const Timer timer;
    const int cycles = GridHierarchy::of(M).iterate("AMG", *x, *b, maxiter, eps);
    log_statistics("[AMG iteration took %f secs.]", timer.seconds());
    return cycles;
}

constinit const precon amg_class = class_record(
    "AMG", {.create = precon_amg_create, .setup = precon_amg_setup, .apply = precon_amg, .free = Kind<Amg>::free}, {},
    {1});

precon* precon_amg_create() { return precon_amg_create_param(3, 3, 1, 1, 1, 0.5); }

precon* precon_amg_create_param(int max_levels, int min_level_size, int pre_smooth, int pst_smooth, int bs,
                                double theta) {
    Owned<precon> p = Kind<Amg>::create(amg_class);
    p->ipar[block_size_slot] = bs;
    amg& hierarchy = Kind<Amg>::object(p.get());
    hierarchy.max_levels = max_levels;
    hierarchy.min_level_size = min_level_size;
    hierarchy.param->pre_smooth = pre_smooth;
    hierarchy.param->pst_smooth = pst_smooth;
    hierarchy.param->strong_pos = theta;
    hierarchy.param->strong_neg = 0.5 * theta;
    return p.release();
}

int precon_amg_setup(precon* P, smat* A) { return Kind<Amg>::setup(P, A); }
void precon_amg_free(precon* P) { Kind<Amg>::free(P, -1); }

vec* precon_amg(vec* dst, precon* P, const vec* b) {
    kind_source.require(b, "x != NULL");
    kind_source.require(P, "precon != NULL");
    return Kind<Amg>::apply(dst, P, b);
}
