// The exported orderings of a ZEPHVELD_smat.
#include <veldris/utility_ordering.h>

#include <algorithm>
#include <bit>
#include <numeric>

#include "analysis/exported/utility.hpp"
#include "ordering/exported/entries.hpp"

using namespace veldris;

namespace {

// Orders the rows of a matrix by minimum degree or nested dissection, and builds adjacency lists
// from its pattern. Each ordering checks that the permutation fits, makes a Graph of the pattern
// and stores the new position of each row in p. The minimum degree methods share order_rows; the
// dissections share dissect_rows, which also fills the table of domains and, if wanted, the marks.
// The functions return 1 on success and 0 on failure.
constexpr Contracts here{"src/smat"};
// Matrices with fewer rows than this keep their natural order and form a single domain.
constexpr int smallest_dissected = 9;

void require_fit(const ZEPHVELD_smat* a, const perm* p, const char* function = __builtin_FUNCTION()) {
    // This has to come before the next check, which reads p. function is the name of the exported
    // caller, taken at its call.
    here.require(p != nullptr, "perm != NULL", function);
    here.require(p->n == a->m, "perm->n == A->m", function);
}

// Makes the arrays that are missing: both or none.
bool provide(pint** xadj, size_t starts, pint** adjncy, size_t neighbours) {
    auto given_or_new = [](pint* given, size_t count) {
        // The spare element keeps the request above 0 bytes. malloc may answer such a request with
        // null, and a graph without edges would then look like a lack of memory.
        return given ? given : static_cast<pint*>(std::malloc((count + 1) * sizeof(pint)));
    };
    pint *start = given_or_new(*xadj, starts), *adjacent = given_or_new(*adjncy, neighbours);
    if (start && adjacent) {
        *xadj = start;
        *adjncy = adjacent;
        return true;
    }
    // *xadj and *adjncy are still unchanged, so a null there shows that the array was made here.
    // An array of the caller is not freed.
    if (!*xadj) std::free(start);
    if (!*adjncy) std::free(adjacent);
    return false;
}

int order_rows(const ZEPHVELD_smat& a, const OrderingOptions& options, perm& p) {
    // invp gives the position of each row, which is the form that the callers of p expect.
    return !fails([&] { std::ranges::copy(order(callers_graph(pattern_of(a)), options).invp, p.p); });
}

int dissect_rows(const ZEPHVELD_smat* a, perm* p, int domains, perm* ddist, bool parallel, int& nodes, pint* marks,
                 const char* function = __builtin_FUNCTION()) {
    require_fit(a, p, function);
    here.require(ddist != nullptr, "ddist != NULL", function);
    here.require(ddist->n % 2 == 0, "(ddist->n & 1) == 0", function);
    const int m = int(a->m);
    if (m < smallest_dissected) {
        std::iota(p->p, p->p + m, 0);
        if (marks) std::fill_n(marks, m, 0);
        // For m = 5 the table is 0, 4, 5, 5: one domain with the rows 0 to 4, and an empty
        // separator behind it. A shorter ddist gets only as much as fits.
        const pint table[] = {0, m - 1, m, m};
        std::copy_n(table, std::min(ddist->n, 4u), ddist->p);
        // Not a length but a sign that there are no domains: halved, it gives 0 pairs.
        ddist->n = 1;
        return 1;
    }
    return !fails([&] {
        const Graph graph = callers_graph(pattern_of(*a));
        // Only a sequential dissection with nodes other than 1 yields marks; in the other cases
        // the caller's marks are filled with 0.
        const bool marking = !parallel && nodes != 1;
        const uint32_t room = ddist->n / 2;
        // The number of domains is limited to a power of 2 that fits the table: ddist->n = 12
        // gives room for 6, so at most 4 domains are asked for.
        domains = std::min(domains, int(std::bit_floor(room)));
        const MarkedDissection dissection = parallel
                                                ? unmarked_dissection(graph, domains)
                                                : marked_dissection(graph, metis_options_for(graph), domains, nodes);
        // Inverts the order: a perm of {2, 0, 1} puts row 2 at position 0, row 0 at 1 and row 1 at
        // 2.
        for (int k = 0; k < m; ++k) p->p[dissection.perm[k]] = k;
        for (int v = 0; marks && v < m; ++v) marks[v] = marking ? dissection.marks[v] : 0;
        // ddist->n comes in as the room of the table and goes out as twice the number that
        // hand_back reports.
        ddist->n = 2 * hand_back(dissection.domains, 0, room, ddist->p);
    });
}

}  // namespace

int ZEPHVELD_smat_build_sym_adjacency(const ZEPHVELD_smat* A, pint** xadj, pint** adjncy) {
    if (!provide(xadj, A->m + 1, adjncy, A->nnz)) return 0;
    pint *start = *xadj, *next = *adjncy;
    start[0] = 0;
    for (int v = 0; v < int(A->m); ++v) {
        // Copies the row without its diagonal. Nothing is added, so A->nnz places suffice. The
        // rows are taken as they stand, so the full symmetric pattern has to be stored: two full
        // rows of {0, 1} give the starts 0, 1, 2 and the neighbours 1, 0.
        next = std::remove_copy(A->ja + A->ia[v], A->ja + A->ia[v + 1], next, v);
        start[v + 1] = pint(next - *adjncy);
    }
    return 1;
}

int ZEPHVELD_smat_build_adjacency(const ZEPHVELD_smat* A, pint** xadj, pint** adjncy) {
    return !fails([&] {
        const Graph graph = callers_graph(pattern_of(*A));
        // The sizes are known only once the graph exists. Throwing turns a failed allocation into
        // the result 0.
        if (!provide(xadj, graph.start.size(), adjncy, graph.adjacent.size())) throw std::bad_alloc();
        std::ranges::copy(graph.start, *xadj);
        std::ranges::copy(graph.adjacent, *adjncy);
    });
}

int ZEPHVELD_smat_reordering_amd(const ZEPHVELD_smat* A, perm* p) {
    require_fit(A, p);
    return order_rows(*A, {.method = OrderingMethod::approximate_minimum_degree}, *p);
}

int ZEPHVELD_smat_reordering_gepmmd(const ZEPHVELD_smat* A, perm* p) {
    require_fit(A, p);
    return order_rows(*A, {.method = OrderingMethod::minimum_degree}, *p);
}

int ZEPHVELD_smat_reordering_gepcmd(const ZEPHVELD_smat* A, perm* p, int parts) {
    require_fit(A, p);
    // The number of parts travels in the threads field of the options.
    return order_rows(*A, {.method = OrderingMethod::constrained_minimum_degree, .threads = parts}, *p);
}

int ZEPHVELD_smat_reordering_metis_ddist(const ZEPHVELD_smat* A, perm* p, int domains, perm* ddist, int parallel,
                                         int* nodes, pint* marks) {
    // Only the value 1 selects the parallel dissection; other numbers mean the sequential one.
    return dissect_rows(A, p, domains, ddist, parallel == 1, *nodes, marks);
}

int smat_reordering_metis51_ddist(const ZEPHVELD_smat* A, perm* p, int domains, perm* ddist, int, int* nodes,
                                  pint* marks) {
    *nodes = 1;
    // With nodes at 1, dissect_rows fills marks with 0, and the caller sees the changed number.
    // The argument for parallel work has no effect.
    return dissect_rows(A, p, domains, ddist, false, *nodes, marks);
}
