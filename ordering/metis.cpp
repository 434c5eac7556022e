#include "ordering/metis.hpp"

#include <metis.h>
#include <signal.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <limits>
#include <numeric>
#include <type_traits>

#include "common/failure.hpp"
#include "common/process_lock.hpp"

namespace veldris {
namespace {

static_assert(std::is_same_v<idx_t, int>, "METIS must be built with 32-bit indices");
static_assert(std::tuple_size_v<MetisOptions> == METIS_NOPTIONS);

constexpr int smallest_split = 200;  // a part with no more vertices is not shown as split

// The memory that METIS takes for each vertex and neighbour. Meshes were seen to take 12 to 30 bytes. Random graphs
// keep their edges from one coarser level to the next and take more the larger they are: 50 bytes at 100,000 vertices.
constexpr size_t usual_bytes = 20, ample_bytes = 32;
size_t worst_bytes(const Graph& graph) { return 24 + 4 * std::bit_width(unsigned(graph.size())); }

size_t memory_for(const Graph& graph, size_t bytes_each) {
    return bytes_each * (graph.size() + graph.adjacent.size()) + (64 << 10);
}

bool can_allocate(size_t bytes) {
    void* volatile memory = std::malloc(bytes);
    const bool granted = memory != nullptr;
    std::free(memory);
    return granted;
}

// While it lives, this thread may call METIS on the graph. The child of a fork that came during another thread's turn
// still hangs here one time in a hundred: METIS draws random numbers, and the C library does not renew their lock.
class MetisTurn {
public:
    explicit MetisTurn(const Graph& graph) {
        if (!can_allocate(memory_for(graph, ample_bytes))) throw OutOfMemory(memory_for(graph, ample_bytes));
        Ledger::book_passing(memory_for(graph, usual_bytes));
        callers_stream_ = initstate(1, own_stream_, sizeof own_stream_);
        for (Handler& handler : handlers_) sigaction(handler.signal, nullptr, &handler.action);
    }
    ~MetisTurn() {
        // METIS puts the handlers back itself, but without their flags and masks.
        for (const Handler& handler : handlers_) sigaction(handler.signal, &handler.action, nullptr);
        setstate(callers_stream_);
    }

private:
    struct Handler {
        int signal;
        struct sigaction action {};
    };

    const ProcessLock<MetisTurn> lock_;
    alignas(int) static inline char own_stream_[128];  // as long as the C library's own, so it gives the same numbers
    char* callers_stream_;
    Handler handlers_[2] = {{SIGABRT}, {SIGTERM}};
};

// METIS asks for arrays that it may write, but leaves those that count from 0 alone.
int* unwritten(const Array<int>& array) { return const_cast<int*>(array.data()); }

void check(int status, const Graph& graph) {
    if (status == METIS_ERROR_MEMORY) throw OutOfMemory(memory_for(graph, worst_bytes(graph)));
    if (status != METIS_OK) throw ordering_failed;
}

// About how many vertices are left when those with the same neighbours (themselves included) are merged.
int distinct_vertices(const Graph& graph) {
    Array<unsigned> sum(graph.size());
    int distinct = 0;
    for (int v = 0; v < graph.size(); ++v) {
        const std::span<const int> neighbours = graph.neighbours(v);
        sum[v] = std::accumulate(neighbours.begin(), neighbours.end(), unsigned(v));
        distinct += std::ranges::none_of(
            neighbours, [&](int w) { return w < v && sum[w] == sum[v] && graph.degree(w) == graph.degree(v); });
    }
    return distinct;
}

// METIS stores its tree backwards, with the right half before the left. A part that was split holds the size of its
// separator, any other its whole size.
Array<SeparatorTree::Split> splits_from(const Array<int>& sizes) {
    const int parts = int(sizes.size()), inner = parts / 2;
    Array<int> whole(parts);
    for (int level_begin = 0; level_begin < parts; level_begin = 2 * level_begin + 1)
        std::copy_n(sizes.begin() + (parts - 1 - 2 * level_begin), level_begin + 1, whole.begin() + level_begin);
    for (int k = inner - 1; k >= 0; --k) whole[k] += whole[2 * k + 1] + whole[2 * k + 2];

    Array<SeparatorTree::Split> splits(inner);
    for (int k = 0; k < inner; ++k) {
        const int left = whole[2 * k + 1], right = whole[2 * k + 2];
        if (left + right == 0 || (k > 0 && whole[k] <= smallest_split)) continue;
        const SeparatorTree::Split& parent = splits[(k - 1) / 2];
        const int first = k == 0 ? 0 : k % 2 ? parent.left : parent.right;
        splits[k] = {first, first + left, first + left + right, first + whole[k]};
    }
    return splits;
}

SeparatorTree dissect_whole(const Graph& graph, MetisOptions options) {
    int n = graph.size();
    SeparatorTree tree;
    tree.perm.resize(n);
    if (graph.adjacent.empty()) {
        std::iota(tree.perm.begin(), tree.perm.end(), 0);
        return tree;
    }
    options[METIS_OPTION_NUMBERING] = options[METIS_OPTION_PFACTOR] = 0;
    const int distinct = options[METIS_OPTION_COMPRESS] != 0 ? distinct_vertices(graph) : n;
    // A graph that shrinks so much is cheap enough to cut twice.
    if (distinct < n / 2) options[METIS_OPTION_NSEPS] = std::max(options[METIS_OPTION_NSEPS], 2);

    // The depth of the tree has a small effect on the order, so it depends on the graph alone.
    const int leaves = int(std::bit_ceil(unsigned(std::max(2, (distinct - 1) / smallest_split + 1))));
    Array<int> invp(n), sizes(2 * leaves - 1);
    int *start = unwritten(graph.start), *adjacent = unwritten(graph.adjacent), *perm = tree.perm.data();

    const MetisTurn turn(graph);
    // Only METIS_NodeNDP shows its tree. Only METIS_NodeND orders components apart, and survives a failed allocation.
    const bool with_tree = options[METIS_OPTION_CCORDER] != 1 && can_allocate(memory_for(graph, worst_bytes(graph)));
    check(with_tree
              ? METIS_NodeNDP(n, start, adjacent, nullptr, leaves, options.data(), perm, invp.data(), sizes.data())
              : METIS_NodeND(&n, start, adjacent, nullptr, options.data(), perm, invp.data()),
          graph);
    if (with_tree) tree.splits = splits_from(sizes);
    return tree;
}

// METIS 5 has moved the bits of METIS 4 for the times and for the separators.
int debug_level_from(int word) {
    constexpr int kept = METIS_DBG_COARSEN | METIS_DBG_IPART;
    return (word & 1 ? METIS_DBG_TIME : 0) | (word & kept) | (word & 128 ? METIS_DBG_SEPINFO : 0);
}

void collect_parts(const SeparatorTree& tree, size_t part, Range range, int levels, Array<Range>& parts) {
    if (levels > 0 && part < tree.splits.size() && tree.splits[part].left >= 0) {
        const SeparatorTree::Split& split = tree.splits[part];
        collect_parts(tree, 2 * part + 1, {split.left, split.right}, levels - 1, parts);
        collect_parts(tree, 2 * part + 2, {split.right, split.separator}, levels - 1, parts);
    } else if (!range.empty()) {
        parts.push_back(range);
    }
}

}  // namespace

MetisOptions default_metis_options() {
    MetisOptions options;
    METIS_SetDefaultOptions(options.data());
    return options;
}

MetisOptions metis_options_for(const Graph& graph) {
    MetisOptions options = default_metis_options();
    if (graph.largest_degree() >= graph.size() / 8) options[METIS_OPTION_PFACTOR] = 200;
    return options;
}

MetisOptions metis_options_from(std::span<const int, 8> words) {
    MetisOptions options = default_metis_options();
    if (words[0] == 0) return options;
    const int matching = words[1], first_separator = words[2], refinement = words[3], debug = words[4],
              flags = words[5], prune_factor = words[6], separators = words[7];
    if (matching == 1) options[METIS_OPTION_CTYPE] = METIS_CTYPE_RM;
    if (first_separator == 2) options[METIS_OPTION_IPTYPE] = METIS_IPTYPE_NODE;
    if (refinement == 1) options[METIS_OPTION_RTYPE] = METIS_RTYPE_SEP2SIDED;
    if (debug > 0) options[METIS_OPTION_DBGLVL] = debug_level_from(debug);
    if (flags >= 0 && flags <= 3) {
        options[METIS_OPTION_COMPRESS] = flags & 1;
        options[METIS_OPTION_CCORDER] = flags >> 1;
    }
    if (prune_factor > 0) options[METIS_OPTION_PFACTOR] = prune_factor;
    // Each try takes as long as a whole ordering: a word left uninitialised must not look like a hang.
    if (separators >= 1 && separators <= 100) options[METIS_OPTION_NSEPS] = separators;
    return options;
}

bool are_valid(const MetisOptions& options) {
    constexpr int any = std::numeric_limits<int>::max();
    constexpr struct {
        int slot, least, most;
    } limits[] = {
        {METIS_OPTION_OBJTYPE, METIS_OBJTYPE_NODE, METIS_OBJTYPE_NODE},
        {METIS_OPTION_CTYPE, METIS_CTYPE_RM, METIS_CTYPE_SHEM},
        {METIS_OPTION_IPTYPE, METIS_IPTYPE_EDGE, METIS_IPTYPE_NODE},
        {METIS_OPTION_RTYPE, METIS_RTYPE_SEP2SIDED, METIS_RTYPE_SEP1SIDED},
        {METIS_OPTION_DBGLVL, 0, any},
        {METIS_OPTION_NITER, 1, any},
        {METIS_OPTION_COMPRESS, 0, 1},
        {METIS_OPTION_CCORDER, 0, 1},
        {METIS_OPTION_PFACTOR, 0, any},
        {METIS_OPTION_NSEPS, 1, any},
        {METIS_OPTION_UFACTOR, 1, any},
        {METIS_OPTION_NUMBERING, 0, 1},
    };
    return std::ranges::all_of(limits, [&](auto limit) {
        const int value = options[limit.slot];
        return value == -1 || (value >= limit.least && value <= limit.most);
    });
}

Array<Range> SeparatorTree::parts(int wanted) const {
    const int levels = std::bit_width(unsigned(std::max(wanted, 1)) - 1);
    Array<Range> found;
    collect_parts(*this, 0, {0, int(perm.size()) - pruned}, levels, found);
    return found;
}

// The call of METIS that shows its tree does not prune, so that is done here.
SeparatorTree dissect_with_metis(const Graph& graph, const MetisOptions& options) {
    const int n = graph.size(), prune_factor = options[METIS_OPTION_PFACTOR];
    if (prune_factor <= 0 || n == 0) return dissect_whole(graph, options);
    const double most_neighbours = 0.1 * prune_factor * double(graph.adjacent.size()) / n;
    Array<int> kept, dense;
    for (int v = 0; v < n; ++v) (graph.degree(v) > most_neighbours ? dense : kept).push_back(v);
    if (dense.empty() || kept.empty()) return dissect_whole(graph, options);

    SeparatorTree tree = dissect_whole(subgraph(graph, kept), options);
    for (int& v : tree.perm) v = kept[v];
    tree.perm.insert(tree.perm.end(), dense.begin(), dense.end());
    tree.pruned = int(dense.size());
    return tree;
}

GraphPartition partition_with_metis(const Graph& graph, int parts) {
    int n = graph.size(), constraints = 1;
    GraphPartition partition{Array<int>(n)};
    // METIS divides by zero for one part, and prints when a part comes out empty on its way down.
    parts = std::min(parts, n / 2);
    if (parts < 2) return partition;
    const MetisTurn turn(graph);
    const int status =
        METIS_PartGraphKway(&n, &constraints, unwritten(graph.start), unwritten(graph.adjacent), nullptr, nullptr,
                            nullptr, &parts, nullptr, nullptr, nullptr, &partition.cut, partition.part.data());
    // A lack of memory while it cuts the coarsest graph comes back as an error of no particular kind.
    check(status == METIS_ERROR ? METIS_ERROR_MEMORY : status, graph);
    return partition;
}

}  // namespace veldris
