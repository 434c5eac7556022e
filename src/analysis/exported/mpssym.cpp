// The exported operations on symmetric matrices: orders that keep pivots of order 2 together, and scalings.
#include <veldris/matching.h>
#include <veldris/utility_ordering.h>

#include <array>
#include <queue>

#include "analysis/bunch_scaling.hpp"
#include "analysis/exported/utility.hpp"
#include "analysis/matching.hpp"
#include "analysis/pivot_pairs.hpp"

using namespace veldris;

namespace {

// Combines the pairs in the cycles of a matching with a fill-reducing order.
// ZEPHVELD_mps_sym_veldris joins the pairs first, orders the contracted graph and expands the
// groups again; ZEPHVELD_mps_sym_2 orders the rows first and then brings partners together in that
// order. Both find the matching in order and write their result over it, so the cycles have to be
// read before. The other functions pad, transpose or equilibrate a symmetric matrix, or shift its
// scaling from rows to columns.
constexpr Contracts here{"src/mpssym"};
// Success of the functions built on result_of, and also the status that order_rows expects from an
// ordering.
constexpr int done = 1;
constexpr double usable_pivot = 1e-4;

// Only to be read.
ZEPHVELD_smat upper_triangle(int n, const int* ia, const int* ja, const double* a) {
    // The number of entries is read from ia[n], so ia has to count from 0. The 1 marks the matrix
    // as symmetric.
    return {Index(n), Index(n), Index(ia[n]), 1, 0, const_cast<int*>(ia), const_cast<int*>(ja), const_cast<double*>(a),
            nullptr};
}

template <class Work>
int result_of(Work work) {
    return completes(work) ? done : int(Error::memory);
}

// First the fixed points, then the pairs of the longer cycles, and from the end what the odd ones leave over.
Groups pivots_of(const Matrix& matrix, const permcycle& cycles) {
    Groups pivots(matrix.pattern.n);
    auto single = [&](int v) { pivots.add(v), pivots.end_group(); };
    for (Index c = 0; c < cycles.ncycles; ++c)
        if (cycle(cycles, c).size() == 1) single(cycle(cycles, c)[0]);
    for (Index c = 0; c < cycles.ncycles; ++c) {
        const std::span<const Index> members = cycle(cycles, c);
        // An odd cycle skips its member 0: of 5 members, (1, 2) and (3, 4) are paired, and of 4,
        // (0, 1) and (2, 3). A fixed point yields no pair, since k starts at its size.
        for (size_t k = members.size() % 2; k < members.size(); k += 2) {
            pivots.add(members[k]);
            // Closing the group here makes two single pivots of the two members. Otherwise
            // single() adds the second one to the group that is still open and then closes it.
            if (!need_each_other(matrix, members[k], members[k + 1])) pivots.end_group();
            single(members[k + 1]);
        }
    }
    // Member 0 has no group yet just where an odd cycle of three or more left it over. The test
    // c-- > 0 also ends the count properly if Index is unsigned.
    for (Index c = cycles.ncycles; c-- > 0;)
        if (const int first = cycle(cycles, c)[0]; pivots.of(first) < 0) single(first);
    return pivots;
}

// nodes is a pointer because an ordering may change the caller's number:
// smat_reordering_metis51_ddist sets it to 1, and ZEPHVELD_mps_sym_veldris reads it again
// afterwards.
struct OrderRequest {
    OrderingMethod method;
    int domains, parallel;
    int* nodes;
};

struct OrderedRows {
    Owned<perm> position;  // by row
    Array<int> marks;      // by row
    Array<int> ranges;     // empty if the method finds no domains

    // Two numbers in ranges count for one domain, and an empty table for a single domain.
    int domains() const { return std::max(1, int(ranges.size()) / 2); }
};

OrderedRows order_rows(const ZEPHVELD_smat& a, const OrderRequest& request) {
    OrderedRows rows{new_perm(a.m), Array<int>(a.m), {}};
    perm* const p = rows.position.get();
    auto dissect = [&](auto adapter) {
        // Room for two numbers per domain, and at least 4, which is the length of the table that a
        // very small matrix gets.
        rows.ranges.resize(2 * size_t(std::max(request.domains, 2)));
        perm table{Index(rows.ranges.size()), rows.ranges.data()};
        const int status = adapter(&a, p, request.domains, &table, request.parallel, request.nodes, rows.marks.data());
        // The adapter has put the used length into table.n. Rounding to whole pairs turns the 1
        // that a very small matrix reports into 0, so ranges is empty and counts as no domains
        // found. The shrinking has to wait until here because table points into ranges.
        rows.ranges.resize(table.n / 2 * 2);
        return status;
    };
    auto run = [&] {
        // The method arrives as a cast int, so a number without a case of its own ends in the
        // default dissection.
        switch (request.method) {
            case OrderingMethod::minimum_degree: return ZEPHVELD_smat_reordering_gepmmd(&a, p);
            case OrderingMethod::constrained_minimum_degree:
                return ZEPHVELD_smat_reordering_gepcmd(&a, p, request.domains);
            case OrderingMethod::nested_dissection_metis5: return dissect(smat_reordering_metis51_ddist);
            case OrderingMethod::approximate_minimum_degree: return ZEPHVELD_smat_reordering_amd(&a, p);
            default: return dissect(ZEPHVELD_smat_reordering_metis_ddist);
        }
    };
    // Whatever the reason, a status other than done becomes bad_alloc, which result_of reports as
    // Error::memory.
    if (run() != done) throw std::bad_alloc();
    return rows;
}

// The record only points into the arrays of graph, which is taken by value and so lives until the
// order is found. sym is cleared because the lists are full rows and not an upper triangle.
OrderedRows order_vertices(Graph graph, const OrderRequest& request) {
    ZEPHVELD_smat a = upper_triangle(graph.size(), graph.start.data(), graph.adjacent.data(), nullptr);
    a.sym = 0;
    return order_rows(a, request);
}

// One domain of all n positions and an empty separator, counted from `base`, unless domains were found.
void hand_back_ranges(const OrderedRows& rows, int n, int base, int* domains, int* ranges) {
    *domains = rows.domains();
    // For n = 10 and base 1 the default is 1, 10, 11, 11: the last position of the domain is
    // included, and the separator begins and ends behind it.
    if (rows.ranges.empty())
        std::ranges::copy(std::array{base, base + n - 1, base + n, base + n}, ranges);
    else
        std::ranges::copy(rows.ranges, ranges);
}

// Raises the factor of a row and lowers that of its column alike. Where this lifts another entry of the row above 1,
// that entry's column has to fall and its row to rise, the largest rise first so that each is final.
void raise_row(const ZEPHVELD_smat& a, const perm& row_of, const perm& column_of, double* u, double* v, int first,
               double factor) {
    // The weights act as logarithms, so the products of scaling become sums and an entry of
    // modulus 1 stands at 0.
    const Weights weights = weights_of(matrix_of(a), int(a.m), 1);
    Array<double> rise(a.m);
    Array<char> settled(a.m);
    std::priority_queue<std::pair<double, int>, Array<std::pair<double, int>>> waiting;
    const auto raise = [&](int row, double log) {
        rise[row] = log;
        waiting.emplace(log, row);
    };
    raise(first, std::log(factor));
    while (!waiting.empty()) {
        const int i = waiting.top().second;
        waiting.pop();
        // A row can wait several times with growing rises. The largest is popped first, and the
        // later ones are dropped here.
        if (std::exchange(settled[i], true)) continue;
        for (const Weights::Entry& e : weights.row(i)) {
            // The scaled entry after row i has risen. If it stood at -0.2 and the row rises by
            // 0.5, the excess is 0.3: the row matched to that column rises by 0.3, its column
            // falls by as much, and the entry is back at 0. If the scaled entries are at most 1
            // beforehand, no excess is above rise[i], which makes a settled row final.
            const double excess = e.weight + std::log(u[i]) + rise[i] + std::log(v[e.column]);
            if (const int next = row_of.p[e.column]; !settled[next] && excess > rise[next]) raise(next, excess);
        }
    }
    // u and v change only now, because each excess above is computed from the old factors. A row
    // and its matched column change by inverse factors, so the matched entries keep their scaled
    // size.
    for (Index i = 0; i < a.m; ++i) {
        u[i] *= std::exp(rise[i]);
        v[column_of.p[i]] /= std::exp(rise[i]);
    }
}

}  // namespace

int ZEPHVELD_mps_sym_veldris(int n, const int* ia, const int* ja, const double* a, int method, int domains, int* order,
                             bitvec* pivots, int* domains_found, int* ranges, int parallel, int* nodes, int* marks) {
    here.require(pivots != nullptr, "sym_perm_1x1_pivots != NULL", "ZEPHVELD_reordering_matching_sym2x2");
    return result_of([&] {
        const Matrix matrix = matrix_of(upper_triangle(n, ia, ja, a));
        // On entry order holds the matching as a permutation. Its cycles must be read before the
        // loop below writes the new order into the same array.
        const Groups groups = pivots_of(matrix, *cycles_of({Index(n), order}));
        OrderedRows rows = order_vertices(contracted(graph_of(matrix.pattern), groups),
                                          {OrderingMethod(method), domains, parallel, nodes});
        // position tells where each group goes; its inverse lists the groups in the order in which
        // they are eliminated.
        const Owned<perm> sequence = inverse_perm(*rows.position);
        // Group sizes 1, 2, 1 give the starts 0, 1, 3, 4. Bits 0 and 3 are then set in pivots, and
        // both positions of the pair, 1 and 2, stay clear.
        Array<int> start{0};  // of each group, in their new order
        clear_bits(*pivots);
        for (int g : items(*sequence)) {
            const int first = start.back(), size = int(groups[g].size());
            std::ranges::copy(groups[g], order + first);
            if (size == 1) set_bit(*pivots, first);
            // nodes is read after the ordering, which may have changed it. Below 2 the caller's
            // marks are not touched; otherwise both members of a pair get the mark of their group.
            if (*nodes >= 2) std::fill_n(marks + first, size, rows.marks[g] != 0 ? -1 : 0);
            start.push_back(first + size);
        }
        // Translates places among the groups into positions. Even entries are beginnings and odd
        // ones are inclusive ends: with the starts 0, 1, 3, 4, the groups 1 to 2 become the
        // positions 1 to 3.
        for (size_t k = 0; k < rows.ranges.size(); ++k)
            if (int& place = rows.ranges[k]; place >= 0 && place < groups.size())
                place = k % 2 == 0 ? start[place] : start[place + 1] - 1;
        hand_back_ranges(rows, n, 0, domains_found, ranges);
    });
}

int ZEPHVELD_mps_sym_2(int n, const int* ia, const int* ja, const double* a, int method, int domains, int* order,
                       bitvec* pivots, int* domains_found, int* ranges, int parallel, int* nodes) {
    return result_of([&] {
        const ZEPHVELD_smat matrix = upper_triangle(n, ia, ja, a);
        const OrderedRows rows = order_rows(matrix, {OrderingMethod(method), domains, parallel, nodes});
        const Owned<permcycle> cycles = cycles_of({Index(n), order}), pairs = split_into_pairs(*cycles);
        // Both histograms go to standard output on each call.
        ZEPHVELD_permcycle_print_hist(cycles.get());
        ZEPHVELD_permcycle_print_hist(pairs.get());
        // Moves the partners together within rows.position, so the order may be written out only
        // after this.
        if (!ZEPHVELD_enforce_2x2_blocking_order(&matrix, rows.position.get(), pairs.get())) throw std::bad_alloc();
        const Array<int> partner = partners_in(*pairs);
        const int* const position = rows.position->p;
        if (pivots) clear_bits(*pivots);
        for (int v = 0; v < n; ++v) {
            order[position[v]] = v;
            // Only neighbours count as a pair. Partners at 4 and 5 leave both bits clear; partners
            // at 4 and 7 are two pivots of order 1, and both bits are set.
            const bool paired = partner[v] >= 0 && std::abs(position[partner[v]] - position[v]) == 1;
            if (pivots && !paired) set_bit(*pivots, position[v]);
        }
        hand_back_ranges(rows, n, 1, domains_found, ranges);
    });
}

int ZEPHVELD_enforce_2x2_blocking_order(const ZEPHVELD_smat* A, perm* p, const permcycle* pairs) {
    here.require(A->sym, "A->sym");
    Index placed = 0;
    const bool finished = completes([&] {
        Array<double> beginnings(A->m);
        // The first stored entry of a row stands for its diagonal, which holds for a sorted upper
        // triangle with a full diagonal. An empty row counts as 0.
        for (Index i = 0; i < A->m; ++i)
            if (A->ia[i] < A->ia[i + 1]) beginnings[i] = std::abs(A->a[A->ia[i]]);
        placed = join_weak_pairs(*p, *pairs, beginnings, usable_pivot).placed();
    });
    // If memory ran out, placed is still 0 and says nothing, so the count is checked only after a
    // finished run.
    here.require(!finished || placed == A->m, "mod_cnt == A->m");
    return finished;
}

int ZEPHVELD_put_zero_1x1s_to_end() { return 0; }

ZEPHVELD_smat* ZEPHVELD_build_padded_2x2_mat(const ZEPHVELD_smat* A, const perm* order, bitvec* pivots, perm* map) {
    here.require(A != nullptr, "A != NULL");
    here.require(A->sym, "A->sym");
    // map takes one number for each stored entry of A.
    here.require(map->n == A->nnz, "map_o2f->n == A->nnz");
    const Csr<NoValue> given = pattern(*A);
    // Each row needs a stored diagonal. A missing one gives null, just as a lack of memory does.
    for (Index i = 0; i < A->m; ++i)
        if (given.find(i, i) == given.absent) return nullptr;
    ZEPHVELD_smat* const padded =
        matrix_or_null([&] { return padded_pattern(pattern_of(*A), pivots_marked(*order, *pivots), map->p); });
    if (!padded) return nullptr;
    // The pairs were read from pivots to build the padding, so they may be overwritten only now.
    // Afterwards each position counts as a pivot of order 1.
    for (Index k = 0; k < A->m; ++k) set_bit(*pivots, k);
    return padded;
}

ZEPHVELD_smat* ZEPHVELD_smat_sym_trans_pta(const ZEPHVELD_smat* A) {
    here.require(A != nullptr, "A != NULL");
    here.require(A->sym, "A->sym");
    ZEPHVELD_smat* const lower = matrix_or_null([&] { return transpose_strict_upper(pattern(*A)); });
    // Leaving out the diagonal removes one entry per row: 7 entries in 3 rows leave 4. The sum
    // holds only if each row stores its diagonal once.
    here.require(!lower || lower->nnz == A->nnz - A->m, "(pint) AT->nnz == AT->ia[AT->m]");
    return lower;
}

void ZEPHVELD_smat_equilibrate_ts(const ZEPHVELD_smat* A, double* d) {
    const Csr<double> a = view<double>(*A);
    // Each row has to begin with its diagonal entry. The length is tested first so that an empty
    // row is not read.
    for (Index i = 0; i < a.rows; ++i) here.require(a.length(i) > 0 && a.columns[a.starts[i]] == i, "A->ja[j] == i");
    equilibrate_in_one_pass(a, d, [](Index, Index) {});
}

int ZEPHVELD_adapt_symscaling_greater(const ZEPHVELD_smat* A, const perm* match, double* u, double* v, int index,
                                      double x) {
    // For x = 4, u[index] doubles and the v of its matched column is halved; other rows follow
    // only where an entry would exceed 1.
    return completes([&] { raise_row(*A, *match, *inverse_perm(*match), u, v, index, std::sqrt(x)); });
}

// To lower a row is to raise its column, which is a row of the transpose.
int adapt_symscaling_smaller(const ZEPHVELD_smat* A, const perm* match, double* u, double* v, int index, double x) {
    return completes([&] {
        const Owned<perm> column_of = inverse_perm(*match);
        // u and v trade places, and so do match and its inverse. A stands in for its own
        // transpose, which needs it to be symmetric.
        raise_row(*A, *column_of, *match, v, u, column_of->p[index], std::sqrt(x));
    });
}
