// The splitting into fine and coarse points (the first pass of Ruge and Stueben 1987), and the order that follows from
// it. The sequence in which the queue hands out the points defines the result, so this runs on one thread.
#include "ZEPH/corelib/precons/multilevel/grid_coarsening.hpp"
#include "common/heap.hpp"

namespace veldris::zeph {
namespace {

constexpr Source here{"src/ZEPH/corelib/aml_coarsen"};

// For each line, the largest of -a over the entries a with line_of(i, j) equal to it, or 0.
template <class LineOf>
Owned<vec> negative_norms(const smat& matrix, Index lines, LineOf line_of) {
    const Csr<double> a = real_view(matrix);
    Owned<vec> norms = zero_vec(lines);
    a.for_each([&](Index i, Index j, Index k) {
        double& norm = norms->v[line_of(i, j)];
        norm = std::max(norm, -a.values[k]);
    });
    return norms;
}

// Hands out the points in the order in which a prioq would. It keeps each priority in the heap itself, which saves a
// cache miss at every step through it.
class PointQueue {
public:
    struct Entry {
        int32_t priority;
        Index point;
    };

    explicit PointQueue(Csr<NoValue> strong) : entries_(strong.rows), position_(strong.rows) {
        for (Index i = 0; i < strong.rows; ++i) put(i, {int32_t(strong.length(i)) - 1, i});
        order_heap(*this);
    }

    Index take() {
        const Entry first = entries_.front(), last = entries_.back();
        entries_.pop_back();
        if (!entries_.empty()) sink_in_heap(*this, 0, last);
        return first.point;
    }
    void raise(Index point) { rise_in_heap(*this, position_[point], changed(point, +1)); }
    void lower(Index point) { sink_in_heap(*this, position_[point], changed(point, -1)); }

    size_t size() const { return entries_.size(); }
    Entry at(size_t position) const { return entries_[position]; }
    void put(size_t position, Entry entry) {
        entries_[position] = entry;
        position_[entry.point] = position;
    }

private:
    Entry changed(Index point, int step) const { return {entries_[position_[point]].priority + step, point}; }

    Scratch<Entry> entries_;
    Scratch<Index> position_;
};

}  // namespace

Owned<vec> negative_row_norms(const smat& a) {
    return negative_norms(a, a.m, [](Index i, Index) { return i; });
}

// The point of the highest priority becomes coarse, and those that depend on it fine. What these depend on besides is
// then of more use as a coarse point, and rises.
Owned<perm> split_points(Csr<NoValue> strong, double theta, Index longest_row) {
    here.require(strong.rows == strong.cols, "A->m == A->n");
    here.debug("Ruge-Stueben coarsening (%.2e) ...\n", theta);
    const Timer timer;
    const NewCsr by_columns = transpose(strong);
    const Csr<NoValue> dependents = pattern(*by_columns);
    PointQueue queue(strong);
    enum class Mark : int8_t { undecided = ZEPH_POINT_UNDECIDED, fine = ZEPH_POINT_FINE, coarse = ZEPH_POINT_COARSE };
    Scratch<Mark> marks(strong.rows, Mark::undecided);
    Index undecided = strong.rows;

    const auto decide = [&](Index i, Mark mark) {
        marks[i] = mark;
        --undecided;
    };
    const auto for_each_undecided_in_row = [&](Index i, auto use) {
        for (Index k : strong.row(i))
            if (marks[strong.columns[k]] == Mark::undecided) use(strong.columns[k]);
    };
    while (undecided > 0) {
        const Index i = queue.take();
        if (marks[i] != Mark::undecided) continue;
        decide(i, Mark::coarse);
        for_each_undecided_in_row(i, [&](Index j) { queue.lower(j); });
        for (Index k : dependents.row(i)) {
            const Index dependent = dependents.columns[k];
            if (marks[dependent] == Mark::undecided) decide(dependent, Mark::fine);
            if (strong.length(dependent) > longest_row) continue;
            for_each_undecided_in_row(dependent, [&](Index j) { queue.raise(j); });
        }
    }
    log_statistics("Ruge-Stueben coarsening took %f secs.", timer.seconds());
    Owned<perm> splitting = new_perm(strong.rows);
    std::ranges::transform(marks, splitting->p, [](Mark mark) { return int32_t(mark); });
    return splitting;
}

SplitOrder split_order(const perm& marks, Index block_size) {
    const Index order = checked_count(uint64_t(marks.n) * block_size);
    const Index fine_size = std::ranges::count(items(marks), ZEPH_POINT_FINE) * block_size;
    Owned<perm> places = filled_perm(order, 0);
    Index unknown = 0, next_fine = 0, next_coarse = fine_size;
    for (const int32_t mark : items(marks)) {
        if (mark != ZEPH_POINT_FINE && mark != ZEPH_POINT_COARSE) {
            log_error("Encountered something neither a C- nor a F-point!");
            break;
        }
        Index& next = mark == ZEPH_POINT_FINE ? next_fine : next_coarse;
        for (Index member = 0; member < block_size; ++member) places->p[unknown++] = next++;
    }
    return {std::move(places), order - fine_size};
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

vec* neg_row_inf_norms(const smat* A) { return negative_row_norms(*A).release(); }

vec* neg_col_inf_norms(const smat* A) {
    return negative_norms(*A, A->n, [](Index, Index j) { return j; }).release();
}

perm* aml_coarsen_rs(const smat* A, double theta) { return split_points(pattern(*A), theta, A->nnz).release(); }

perm* aml_get_coarsening_permutation(const perm* cf, int32_t* nc) {
    return aml_get_block_coarsening_permutation(cf, nc, 1);
}

perm* aml_get_block_coarsening_permutation(const perm* cf, int32_t* nc, int bs) {
    here.require(bs > 0, "bs > 0");
    SplitOrder order = split_order(*cf, bs);
    *nc = order.coarse_size;
    return order.places.release();
}

perm* aml_get_coarse_set(const perm* cf) {
    Owned<perm> points = new_perm(std::ranges::count(items(*cf), ZEPH_POINT_COARSE));
    for (Index i = 0, found = 0; i < cf->n; ++i)
        if (cf->p[i] == ZEPH_POINT_COARSE) points->p[found++] = i;
    return points.release();
}
