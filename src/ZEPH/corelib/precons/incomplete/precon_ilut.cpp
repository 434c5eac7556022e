// ILUT: Saad's incomplete L U with a threshold and a limit for each row, on the matched and dissected matrix.
#include <queue>

#include "ZEPH/corelib/precons/incomplete/dropping.hpp"
#include "ZEPH/corelib/precons/incomplete/incomplete_lu.hpp"
#include "ZEPH/corelib/precons/incomplete/survivors.hpp"
#include "ZEPH/corelib/solvers/precons.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source here{"src/ZEPH/corelib/precon_ilut"};

enum DoubleSlot { drop_slot = 0 };
enum IntSlot { fill_slot = 0 };

double sum_of_moduli(Csr<double> a, Index i) {
    double sum = 0;
    for (Index k : a.row(i)) sum += std::abs(a.values[k]);
    return sum;
}

class RowElimination {
public:
    RowElimination(Csr<double> a, double drop, Index fill)
        : a_(a),
          drop_(drop),
          fill_(fill),
          lower_(a.rows, a.rows, false, room_for_triangle(a.entries())),
          upper_(a.rows, a.rows, false, room_for_triangle(a.entries())),
          pivots_(a.rows),
          weights_(a.rows),
          bars_(a.rows, HUGE_VAL),
          row_(a.rows),
          survivors_(a.rows) {}

    LuFactors run() {
        for (Index i = 0; i < a_.rows; ++i) {
            eliminate(i);
            survivors_.store_largest(fill_, row_, lower_);
            store_upper_row(i);
            row_.clear();
        }
        return {lower_.finish(), upper_.finish(), std::move(pivots_)};
    }

private:
    // Leaves the multipliers that were used in the row and among the survivors.
    void eliminate(Index i) {
        const Csr<double> u = upper_.so_far();
        add_to_row(1, a_, i);
        while (!pending_.empty()) {
            const Index j = pending_.top();
            pending_.pop();
            set_bar(j);
            if (!exceeds(row_[j], bars_[j])) continue;
            const double multiplier = row_[j] /= pivots_[j];
            survivors_.add_if(true, j, weights_[j] * multiplier);
            add_to_row(-multiplier, u, j);
        }
    }

    void set_bar(Index j) { bars_[j] = drop_ * std::abs(pivots_[j]); }

    // Adds `factor` times row `from` of `rows`. Most fill stays too small to be used, and never enters the queue.
    void add_to_row(double factor, Csr<double> rows, Index from) {
        for (Index k : rows.row(from)) {
            const Index j = rows.columns[k];
            row_.add(j, factor * rows.values[k]);
            if (std::abs(row_[j]) > bars_[j]) {
                bars_[j] = HUGE_VAL;
                pending_.push(j);
            }
        }
    }

    void store_upper_row(Index i) {
        const double pivot = row_[i], threshold = drop_ * std::abs(pivot);
        for (Index j : row_.listed()) survivors_.add_if((j > i) & exceeds(row_[j], threshold), j, row_[j]);
        survivors_.store_largest(fill_ - 1, row_, upper_);

        const Csr<double> u = upper_.so_far();
        weights_[i] = (std::abs(pivot) + sum_of_moduli(u, i)) / (u.length(i) + 2) + drop_;
        const double rounding = rounding_in(std::max(largest_in_row(a_, i), largest_in_row(u, i)));
        pivots_[i] = exceeds(pivot, rounding) ? pivot : sum_of_moduli(a_, i) / a_.length(i) * (1e-4 + drop_);
        set_bar(i);
    }

    const Csr<double> a_;
    const double drop_;
    const Index fill_;
    CsrBuilder<double> lower_, upper_;
    Scratch<double> pivots_;
    Scratch<double> weights_;  // a multiplier matters as much as the row of U that it multiplies is large
    // What an entry has to exceed to enter the queue: infinite for a column that is in it, or has no pivot yet.
    Scratch<double> bars_;
    SparseAccumulator<double> row_;
    Survivors survivors_;
    std::priority_queue<Index, Scratch<Index>, std::greater<>> pending_;  // the columns still to be eliminated
};

LuFactors factorize(precon& p, const smat& matrix) {
    here.require(!matrix.sym, "!A->sym");
    admit_to_lu(matrix, "ILUT");
    const double drop = p.dpar[drop_slot];
    const int fill = p.ipar[fill_slot];
    if (fill < 1) refuse("ILUT: the fill per row is %d, but must be at least 1.", fill);
    for (Index i = 0; i < matrix.m; ++i)
        if (sum_of_moduli(view<double>(matrix), i) == 0) refuse("ILUT: row %u is zero.", i);

    const Owned<smat> a = preordered_for_lu(matrix, *p.options);
    log_statistics("[ILUT init (%e, %d).]", drop, fill);
    const Timer timer;
    LuFactors factors = RowElimination(view<double>(*a), drop, fill).run();
    log_statistics("[ILUT finished.  nnz: %d  (mat: %d).]", saturated(factors.entries()), saturated(a->nnz));
    log_statistics("ILUT took %f secs.", timer.seconds());
    return factors;
}

struct Ilut : LuSweeps {
    Ilut(precon& p, const smat& a) : LuSweeps(here, "ILUT", factorize(p, a), p.options) {}
};

}  // namespace

constinit const precon ilut_class = class_record(
    "ILUT", {.create = precon_ilut_create, .setup = precon_ilut_setup, .apply = precon_ilut, .free = Kind<Ilut>::free},
    {1e-4}, {30});

precon* precon_ilut_create() { return with_options(new_precon(ilut_class)).release(); }

precon* precon_ilut_create_param(int fill, double drop) {
    Owned<precon> p = with_options(new_precon(ilut_class));
    p->ipar[fill_slot] = fill;
    p->dpar[drop_slot] = drop;
    return p.release();
}

int precon_ilut_setup(precon* P, smat* A) { return Kind<Ilut>::setup(P, A); }
vec* precon_ilut(vec* dst, precon* P, const vec* b) { return Kind<Ilut>::apply(dst, P, b); }
void precon_ilut_free(precon* P) { Kind<Ilut>::free(P, -1); }
