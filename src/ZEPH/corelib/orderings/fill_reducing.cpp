/*
 * Computes permutations of a square matrix from the graph of its pattern, by nested dissection,
 * k-way partitioning, minimum degree or reverse Cuthill-McKee. Most paths check p, build the graph
 * with adjacency_of and run the algorithm inside stop_on_failure; minimum degree calls
 * callers_graph itself and sorts out its failures on its own. Dissection and Cuthill-McKee yield
 * lists from new to old, which store_positions inverts into p. The functions with C names check
 * the caller's pointers before they dereference them, then forward.
 */
#include "ZEPH/corelib/orderings/fill_reducing.hpp"

#include <bit>

#include "ZEPH/corelib/basics/loops.hpp"
#include "ZEPH/corelib/basics/perm.hpp"
#include "ZEPH/corelib/orderings/bridge.hpp"
#include "ordering/dissection/dissection.hpp"
#include "ordering/hand_back.hpp"
#include "ordering/metis.hpp"
#include "zeph/orderings.h"

namespace veldris::zeph {
namespace {

constexpr const OrderingSource& here = reorder_ext_source;
constexpr uint64_t dissection_passes = 100;  // its work, in passes over the graph

// Takes a pointer so that the C functions can pass on what they were given, and hands back a
// reference. The null check has to precede the read of p->n. The default argument is evaluated at
// the call, so a message names the calling function.
perm& checked(const smat& a, perm* p, const char* function = __builtin_FUNCTION()) {
    here.require(p, "perm != NULL", function);
    here.require(p->n == a.m, "perm->n == A->m", function);
    here.require_square(a, function);
    return *p;
}

// The count needs a search in each row and serves the warning alone, so it is skipped when that
// would not be logged. A zero stored on the diagonal counts as present, since the pattern carries
// no values.
void warn_of_missing_diagonal(Csr<NoValue> a) {
    if (!logs(1)) return;
    Index missing = 0;
    for (Index i = 0; i < a.rows; ++i) missing += a.find(i, i) == a.absent;
    if (missing > 0) log_warning("Matrix has %d missing diagonal elements.", missing);
}

Graph adjacency_of(const smat& a) {
    here.debug("Building adjacency structure ...\n");
    const Timer timer;
    Graph graph = callers_graph(pattern_of(a));
    warn_of_missing_diagonal(pattern(a));
    here.debug("Building adjacency structure took %f secs.\n", timer.seconds());
    return graph;
}

// `sequence` is new to old.
void store_positions(std::span<const int> sequence, perm& p) {
    // Inverts while it writes: the sequence {2, 0, 1} gives p[2] = 0, p[0] = 1, p[1] = 2.
    for (int k = 0; int v : sequence) p.p[v] = k++;
}

// Returns the domains.
Array<Range> dissect_into(perm& p, const Graph& graph, int domains) {
    // A graph with 1000 nodes and 5000 adjacent entries counts as 600000 units of work.
    const int threads = threads_for(dissection_passes * (graph.size() + graph.adjacent.size()));
    Dissection dissection = dissect(graph, usual_dissection(threads, domains));
    store_positions(dissection.perm, p);
    // A member of a local object is not moved implicitly on return, so without std::move the array
    // would be copied.
    return std::move(dissection.domains);
}

void order_with_domains(const smat& a, perm& p, perm& ranges) {
    here.debug("METIS Nested Dissection reordering ...\n");
    const Timer timer;
    // Each domain takes two entries of ranges. With ranges.n = 20 there is space for 10, which is
    // rounded down to the power of two 8 and then held to the most that dissection allows.
    const Index room = std::min<Index>(std::bit_floor(ranges.n / 2), most_dissection_domains);
    stop_on_failure([&] {
        const Graph graph = adjacency_of(a);
        here.debug("Calling METIS (ddist) ...\n");
        // ranges.n is the capacity on entry and the used length on return, so room has to be
        // computed before this line.
        ranges.n = 2 * hand_back(dissect_into(p, graph, int(room)), 0, room, ranges.p);
    });
    log_statistics("METIS (ddist) reordering took %f secs.", timer.seconds());
}

void list_by_parts(const smat& a, perm& p, int parts, int32_t* starts) {
    here.debug("METIS PartGraphKway reordering ...\n");
    const Timer timer;
    const GraphPartition partition = stop_on_failure([&] {
        const Graph graph = adjacency_of(a);
        here.debug("Calling METIS PartGraphKway ...\n");
        return partition_with_metis(graph, parts);
    });
    log_statistics("METIS PartGraphKway edge cut %d edgecut", partition.cut);
    starts[0] = 0;
    // Without parts p stays as it was, and starts has just its first entry set.
    if (parts > 0) {
        // p carries the part number of each row into group_by_part, whose result supplies the
        // starts.
        std::ranges::copy(partition.part, p.p);
        const Owned<perm> found = group_by_part(p, parts);
        std::ranges::copy(items(*found), starts);
    }
    log_statistics("METIS PartGraphKway reordering took %f secs.", timer.seconds());
}

// AMD has messages of its own for its failures.
Ordering run_amd(const smat& a) {
    try {
        return order(callers_graph(pattern_of(a)), {.method = OrderingMethod::approximate_minimum_degree});
    } catch (const Failure& failure) {
        // Overflow is treated as a lack of memory: it leaves the handler and reaches the message
        // below, as bad_alloc does. Other failures end here.
        if (failure.error != Error::overflow) give_up(Ending::contract, "Input parameters to AMDVELDRIS are invalid.");
    } catch (const std::bad_alloc&) {
    }
    log_error("AMDVELDRIS is out of memory.");
    stop_without_memory();
}

// New to old, counted from 1.
Array<int> reverse_cuthill_mckee(Graph graph) {
    const int n = graph.size();
    // The graph is taken by value because genrcmveldris_ wants it counted from 1 and also flips
    // signs in the starts while it works.
    for (int& start : graph.start) ++start;
    for (int& neighbour : graph.adjacent) ++neighbour;
    // A path of n nodes has n levels, whose starts need n + 1 entries: for 3 nodes 1, 2, 3, 4.
    Array<int> sequence(n), mask(n), level_starts(size_t(n) + 1);
    genrcmveldris_(&n, graph.start.data(), graph.adjacent.data(), sequence.data(), mask.data(), level_starts.data());
    return sequence;
}

// A copy in the caller's array, or in a new one with room for `spare` more.
void copy_for_caller(const Array<int>& from, int32_t*& to, size_t spare) {
    // A new array belongs to the caller, who gets it through the reference. An array that is
    // already there must hold all of `from`; `spare` has no effect on it.
    if (!to) to = new_array<int32_t>(from.size() + spare);
    std::ranges::copy(from, to);
}

}  // namespace

void order_by_dissection(const smat& a, perm& p) {
    checked(a, &p);
    here.debug("METIS Nested Dissection reordering ...\n");
    const Timer timer;
    stop_on_failure([&] {
        const Graph graph = adjacency_of(a);
        // The factor goes into the message only. With n = 1000 a degree of 101 prints 20.0, and
        // 100 prints 0.0.
        here.debug("Calling METIS (libveldris, %.1f*afg) ...\n", graph.largest_degree() > 0.1 * a.n ? 20.0 : 0.0);
        dissect_into(p, graph, 1);
    });
    log_statistics("METIS reordering took %f secs.", timer.seconds());
}

void order_by_amd(const smat& a, perm& p) {
    checked(a, &p);
    here.debug("AMDVELDRIS reordering ...\n");
    const Timer timer;
    // invp already runs from old to new, so it is copied and not inverted.
    std::ranges::copy(run_amd(a).invp, p.p);
    log_statistics("AMDVELDRIS reordering took %f secs.", timer.seconds());
}

void order_by_rcm(const smat& a, perm& p) {
    checked(a, &p);
    here.debug("Reverse Cuthill-Mckee reordering ...\n");
    const Timer timer;
    Array<int> sequence = stop_on_failure([&] { return reverse_cuthill_mckee(adjacency_of(a)); });
    // store_positions uses these numbers as indices from 0; left as they are, n would be written
    // past the end of p.
    for (int& v : sequence) --v;
    store_positions(sequence, p);
    log_statistics("RCM reordering took %f secs.", timer.seconds());
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

uint32_t smat_build_adjacency(const smat* A, int32_t** xadj, int32_t** adjncy) {
    here.require_square(*A);
    const Graph graph = stop_on_failure([&] { return adjacency_of(*A); });
    copy_for_caller(graph.start, *xadj, 0);
    copy_for_caller(graph.adjacent, *adjncy, A->m);
    return graph.largest_degree();
}

void smat_reordering_metis(const smat* A, perm* p) { order_by_dissection(*A, checked(*A, p)); }
void smat_reordering_amd(const smat* A, perm* p) { order_by_amd(*A, checked(*A, p)); }
void smat_reordering_rcm(const smat* A, perm* p) { order_by_rcm(*A, checked(*A, p)); }

void smat_reordering_metis_ddist(const smat* A, perm* p, perm* ddist) {
    checked(*A, p);
    here.require(ddist, "ddist != NULL");
    // Domains are handed back as pairs of entries, so an odd length cannot be filled.
    here.require(ddist->n % 2 == 0, "(ddist->n & 1) == 0");
    order_with_domains(*A, *p, *ddist);
}

void smat_reordering_metis_PartGraphKway(const smat* A, perm* p, int32_t nparts, int32_t* part_start) {
    list_by_parts(*A, checked(*A, p), nparts, part_start);
}

int smat_reordering_identity(const smat* A, perm* p) {
    reorder_source.require(p, "perm");
    // Only the number of rows has to fit: unlike the other orderings, this one accepts a matrix
    // that is not square.
    reorder_source.require(A->m == p->n, "A->m == perm->n");
    reorder_source.debug("Returning IDENTITY reordering ...\n");
    set_identity(*p);
    return 1;
}

// Logs and returns with p untouched, whereas the two functions below end in give_up.
void smat_reordering_mc13(const smat*, perm*) { log_error("MC13 reordering not available!"); }
void smat_reordering_metis_partinf(const smat*, perm*) { give_up(Ending::unavailable, "metis_partinf not available."); }

void smat_reordering_metis_partinf2(const smat*, perm*) {
    give_up(Ending::unavailable, "metis_partinf2 not available.");
}
