// Aggregates and their prolongations (Vanek, Mandel and Brezina 1996). The order of the points defines the aggregates,
// so they are formed on one thread.
#include "ZEPH/corelib/precons/multilevel/grid_coarsening.hpp"

namespace veldris::zeph {
namespace {

constexpr Source here{"src/ZEPH/corelib/aml_aggregation"};

class Aggregation {
public:
    Aggregation(const smat& a, double eps)
        : a_(real_view(a)), diagonal_(diagonal(a)), eps_(eps), result_{filled_perm(a.m, none), 0} {}

    // The passes depend on their order. The first opens aggregates only where a whole
    // neighbourhood is free, the second attaches leftover points to them, and the third groups
    // what is still free, so that no point remains without an aggregate. The result is moved out,
    // so an object can run only once.
    Aggregates run() && {
        for_each_free_point([&](Index i) { open_if_row_is_free(i); });
        for_each_free_point([&](Index i) { join_strong_neighbour(i); });
        for_each_free_point([&](Index i) { open_with_free_neighbours(i); });
        return std::move(result_);
    }

private:
    static constexpr int32_t none = -1;

    int32_t& aggregate_of(Index i) const { return result_.of_point->p[i]; }
    bool is_free(Index i) const { return aggregate_of(i) == none; }

    // Compares squares, which saves the root. With eps = 0.08 and both diagonal entries 2 the
    // bound is 0.32, so -1 is strong and -0.5 is not.
    bool is_strong(Index i, Index k) const {
        const Index j = a_.columns[k];
        return j != i && a_.values[k] * a_.values[k] >= std::abs(eps_ * diagonal_->v[i] * diagonal_->v[j]);
    }

    template <class Visit>
    void for_each_free_point(Visit visit) {
        // Whether a point is free is asked just before its visit, so points that an earlier visit
        // of the same pass has taken are passed over.
        for (Index i = 0; i < a_.rows; ++i)
            if (is_free(i)) visit(i);
    }

    // A new aggregate of i and of its neighbours at the positions k with takes(k).
    template <class Takes>
    void open(Index i, Takes takes) {
        // The point itself is marked first, so a test for free neighbours no longer finds it.
        aggregate_of(i) = result_.count++;
        for (Index k : a_.row(i))
            if (takes(k)) aggregate_of(a_.columns[k]) = aggregate_of(i);
    }

    void open_if_row_is_free(Index i) {
        const auto free = [&](Index k) { return is_free(a_.columns[k]); };
        const auto strong = [&](Index k) { return is_strong(i, k); };
        // `strong` need not ask whether a neighbour is free, since all of them are by the first
        // condition. The second one leaves points without strong couplings to the last pass.
        if (std::ranges::all_of(a_.row(i), free) && std::ranges::any_of(a_.row(i), strong)) open(i, strong);
    }

    void join_strong_neighbour(Index i) {
        for (Index k : a_.row(i))
            if (!is_free(a_.columns[k]) && is_strong(i, k)) {
                // The mark counts at once, so a later point of this pass can join through this
                // one, even if it has no coupling to the original aggregate. The first match in
                // the order of the row wins.
                aggregate_of(i) = aggregate_of(a_.columns[k]);
                return;
            }
    }

    // Strength no longer matters here. A point whose neighbours are all taken becomes an aggregate
    // of its own.
    void open_with_free_neighbours(Index i) {
        open(i, [&](Index k) { return is_free(a_.columns[k]); });
    }

    Csr<double> a_;
    Owned<vec> diagonal_;
    double eps_;
    Aggregates result_;
};

// S = I - omega inv(D) S
void turn_into_jacobi_step(smat& matrix, double omega) {
    const Csr<double> s = real_view(matrix);
    for (Index i = 0; i < s.rows; ++i) {
        const Index diagonal = s.find(i, i);
        here.require(diagonal != s.absent, "j < A->ia[i+1]", "build_jacobi_smoother");
        // The factor must be taken before the row is scaled, as that overwrites the diagonal
        // entry. For omega = 2/3 the row -1, 2, -1 has the factor -1/3 and becomes 1/3, 1/3, 1/3.
        const double factor = -omega / s.values[diagonal];
        for (Index k : s.row(i)) s.values[k] *= factor;
        s.values[diagonal] += 1;
    }
}

}  // namespace

Aggregates aggregate(const smat& a, double eps) {
    here.require(a.m == a.n, "A->m == A->n");
    here.debug("Aggregating ...\n");
    return Aggregation(a, eps).run();
}

// Each row gets a single 1, in the column of its aggregate and of its place within the block. With
// blocks of 2, a point in aggregate 3 has its ones in columns 6 and 7.
Owned<smat> tentative_prolongation(std::span<const int32_t> aggregate_of, Index count, Index block_size) {
    const Index rows = checked_count(aggregate_of.size() * block_size);
    CsrBuilder<double> p(rows, checked_count(uint64_t(count) * block_size), false, rows);
    for (const Index aggregate : aggregate_of) {
        here.require(aggregate < count, "agg->p[i] < nagg");
        for (Index member = 0; member < block_size; ++member) {
            p.add(aggregate * block_size + member, 1);
            p.end_row();
        }
    }
    return as_smat(p.finish());
}

Owned<smat> smoothed_prolongation(const smat& a, const smat& tentative, double eps, double omega) {
    // Both sparsify() and the Jacobi step work in place, so they get a copy. The step comes
    // second, and thus divides by the diagonal of the sparsified matrix.
    const Owned<smat> step = copy(a);
    sparsify(*step, eps);
    log_statistics("\tSparsified A:  %.2f%%  (factor:  %.2e)", 100.0 * step->nnz / a.nnz, eps);
    turn_into_jacobi_step(*step, omega);
    return product(*step, tentative);
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

// The caller takes over the returned permutation.
perm* aml_aggregate_vmb(const smat* A, int32_t* nagg, double eps) {
    Aggregates aggregates = aggregate(*A, eps);
    *nagg = aggregates.count;
    return aggregates.of_point.release();
}

smat* aml_build_tentative_prolong(int n, int nagg, const perm* agg) {
    return aml_build_tentative_block_prolong(n, nagg, agg, 1);
}

smat* aml_build_tentative_block_prolong(int n, int nagg, const perm* agg, int bs) {
    here.require(Index(n) <= agg->n, "n <= agg->n");
    // Checked while both are still signed, before they are converted to Index.
    here.require(nagg >= 0 && bs > 0, "nagg >= 0 && bs > 0");
    // Only the first n points are used; `agg` may be longer.
    return tentative_prolongation(items(*agg).first(n), nagg, bs).release();
}

smat* aml_build_aggregate_vmb_prolong(const smat* A, const smat* Pt, double eps, double omega) {
    return smoothed_prolongation(*A, *Pt, eps, omega).release();
}

void build_jacobi_smoother(smat* S, double omega) { turn_into_jacobi_step(*S, omega); }
