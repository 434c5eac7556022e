#include "ZEPH/corelib/orderings/symbolic.hpp"

#include <numeric>

#include "ZEPH/corelib/basics/loops.hpp"
#include "ZEPH/corelib/orderings/bridge.hpp"
#include "ordering/elimination_tree.hpp"
#include "zeph/symbolic.h"

namespace veldris::zeph {
namespace {

constexpr OrderingSource here{"src/ZEPH/corelib/smat_symbolic"};

Owned<smat> of_same_kind(const smat& a, NewCsr arrays) {
    arrays->sym = a.sym;
    arrays->is_complex = a.is_complex;
    return as_smat(std::move(arrays));
}

// Factors

// Of the entries that the order p leaves above the diagonal.
OrderedGraph graph_of_upper_part(Csr<NoValue> a, const perm& p) {
    const Owned<smat> upper = as_smat(collect<NoValue>(a.rows, a.cols, true, [&](auto put) {
        a.for_each([&](Index i, Index j, Index) {
            if (a.symmetric ? j > i : p.p[j] > p.p[i]) put(i, j, no_value);
        });
    }));
    return {graph_of(pattern_of(*upper)), items(*inverse_perm(p)), items(p), threads_for(upper->nnz)};
}

// Column j of U holds the rows on the paths of the tree from its earlier neighbours up to j. Walking them column after
// column leaves every row sorted.
NewCsr upper_factor(const OrderedGraph& graph) {
    const int n = graph.size();
    const Array<int> parent = elimination_tree(graph), lengths = column_counts(graph, parent);
    NewCsr u = empty_csr(n, n, true, false);
    set_room(*u, checked_count(std::accumulate(lengths.begin(), lengths.end(), uint64_t(0))), false);
    Index* const next = u->ia + 1;  // where a row goes on, at last its end
    std::exclusive_scan(lengths.begin(), lengths.end(), next, Index(0));
    Scratch<int> last_column(n);
    for (int j = 0; j < n; ++j) {
        const auto append_to = [&](int i) {
            u->ja[next[i]++] = j;
            last_column[i] = j;
        };
        append_to(j);
        for (int neighbour : graph.earlier(j))
            for (int i = neighbour; last_column[i] != j; i = parent[i]) append_to(i);
    }
    return u;
}

Owned<smat> ordered_factor(const smat& a, const perm& p, const char* function = __builtin_FUNCTION()) {
    here.require_square(a, function);
    here.require(a.m == p.n, "A->m == perm->n", function);
    here.require_permutation(p, "perm_is_consistent (perm)", function);
    return of_same_kind(a, stop_on_failure([&] { return upper_factor(graph_of_upper_part(pattern(a), p)); }));
}

Owned<smat> factor_and_report(const smat& a, const perm& p) {
    here.debug("Symbolic factorization ...\n");
    const Timer timer;
    Owned<smat> u = ordered_factor(a, p);
    log_statistics("Symbolic factorization took %f secs.", timer.seconds());
    return u;
}

// Of the consecutive columns with which a row begins, only the last stays.
void shorten_leading_runs(smat& matrix) {
    const Csr<NoValue> u = pattern(matrix);
    Scratch<Index> run_end(u.rows);
    std::iota(run_end.begin(), run_end.end(), 0);
    u.for_each([&](Index i, Index j, Index) { run_end[i] += j == run_end[i] + 1; });
    set_room(matrix, rebuild_rows(u, [&](Index i, Index j, NoValue) { return j >= run_end[i]; }), false);
}

// Inverses

// Builds a pattern each of whose rows is a union of other rows.
class RowUnions {
public:
    explicit RowUnions(Csr<NoValue> like) : builder_(like.rows, like.cols, false, like.entries()), held_(like.cols) {}

    bool holds(Index j) const { return held_[j]; }
    Csr<NoValue> ended_rows() const { return builder_.so_far(); }

    void add_row(Csr<NoValue> from, Index i) {
        for (Index k : from.row(i))
            if (!std::exchange(held_[from.columns[k]], true)) row_.push_back(from.columns[k]);
    }

    void end_row() {
        std::ranges::sort(row_);
        for (Index j : row_) {
            builder_.add(j, no_value);
            held_[j] = false;
        }
        builder_.end_row();
        row_.clear();
    }

    NewCsr finish() { return builder_.finish(); }

private:
    CsrBuilder<NoValue> builder_;
    Scratch<char> held_;
    Scratch<Index> row_;
};

bool is_lower_triangle(Csr<NoValue> a) {
    bool lower = true;
    a.for_each([&](Index i, Index j, Index) { lower &= j <= i; });
    return lower;
}

}  // namespace

Owned<smat> factor_pattern(const smat& a) { return factor_and_report(a, *identity_perm(a.m)); }

// A row of the inverse of a triangle contains all the rows that it names. So the latest are merged first, and those
// that came with them not again: for a factor that leaves one merge for each child in its tree.
Owned<smat> inverse_pattern(const smat& lower) {
    here.require_square(lower);
    const Csr<NoValue> a = pattern(lower);
    const bool triangle = is_lower_triangle(a);
    RowUnions inverse(a);
    for (Index i = 0; i < a.rows; ++i) {
        for (Index k = a.starts[i + 1]; k-- > a.starts[i];)
            if (const Index j = a.columns[k]; j < i && !(triangle && inverse.holds(j)))
                inverse.add_row(inverse.ended_rows(), j);
        inverse.add_row(a, i);
        inverse.end_row();
    }
    return of_same_kind(lower, inverse.finish());
}

Owned<smat> approximate_inverse_pattern(const smat& matrix) {
    here.require_square(matrix);
    const Csr<NoValue> a = pattern(matrix);
    RowUnions inverse(a);
    for (Index i = 0; i < a.rows; ++i) {
        inverse.add_row(a, i);
        for (Index k : a.row(i)) inverse.add_row(a, a.columns[k]);
        inverse.end_row();
    }
    return of_same_kind(matrix, inverse.finish());
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

smat* gen_symbolic_fact(const smat* A) { return factor_pattern(*A).release(); }
smat* gen_symbolic_inv(const smat* A) { return inverse_pattern(*A).release(); }
smat* gen_symbolic_inv_approx(const smat* A) { return approximate_inverse_pattern(*A).release(); }
smat* smat_symbolic_fact(const smat* A, const perm* p) { return factor_and_report(*A, *p).release(); }

smat* smat_symbolic_fact_rc(const smat* A, const perm* p) {
    here.debug("Symbolic RC factorization ...\n");
    const Timer timer;
    Owned<smat> u = ordered_factor(*A, *p);
    u->sym = 1;
    log_statistics("Symbolic RC factorization took %f secs.", timer.seconds());
    return u.release();
}

smat* smat_symbolic_fact_dbc(const smat* A, const perm* p) {
    here.debug("Symbolic factorization (DBC) ...\n");
    const Timer timer;
    Owned<smat> u = ordered_factor(*A, *p);
    shorten_leading_runs(*u);
    here.debug("Symbolic factorization (DBC) took %f secs.\n", timer.seconds());
    return u.release();
}
