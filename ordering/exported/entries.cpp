// The exported serial dissections and the domain decomposition.
#include "ordering/exported/entries.hpp"

#include <metis.h>
#include <veldris/ordering.h>

#include <algorithm>
#include <bit>
#include <utility>

#include "common/export.hpp"
#include "common/failure.hpp"
#include "common/threads.hpp"
#include "ordering/decomposition.hpp"
#include "ordering/dissection/dissection.hpp"

namespace veldris {
namespace {

// In the table of domains.
size_t room_for(int domains) { return std::bit_ceil(unsigned(std::max(domains, 1))); }

template <class Work>
int metis_status_of(Work work) {
    try {
        work();
        return METIS_OK;
    } catch (const std::bad_alloc&) {
        return METIS_ERROR_MEMORY;
    } catch (const Failure& failure) {
        return failure.error == Error::input ? METIS_ERROR_INPUT : METIS_ERROR;
    }
}

MetisOptions from_metis4(const int* words) { return metis_options_from(std::span<const int, 8>(words, 8)); }

int narrowed(int64_t value) {
    if (!std::in_range<int>(value)) throw bad_graph;
    return int(value);
}

Array<int> narrowed(const int64_t* values, int64_t count) {
    if (count < 0) throw bad_graph;
    Array<int> copy(narrowed(count));
    std::transform(values, values + count, copy.begin(), [](int64_t value) { return narrowed(value); });
    return copy;
}

// Counted from 1, both arrays show by a sign at index k that the vertex at position k is marked.
void hand_back_signed(const MarkedDissection& dissection, int base, int* perm, int* iperm) {
    hand_back(dissection.perm, base, perm, iperm);
    for (size_t k = 0; base == 1 && k < dissection.perm.size(); ++k) {
        if (dissection.marks[dissection.perm[k]] == 0) continue;
        perm[k] = -perm[k];
        iperm[k] = -iperm[k];
    }
}

}  // namespace

MarkedDissection marked_dissection(const Graph& graph, const MetisOptions& options, int& domains, int& nodes) {
    SeparatorTree tree = dissect_with_metis(graph, options);
    Array<Range> parts = tree.parts(domains);
    if (nodes > 1 && std::ssize(parts) != domains) {
        domains = int(std::bit_floor(unsigned(std::clamp(std::min(int(parts.size()), domains / nodes), 1, 64))));
        nodes = 1;
        parts = tree.parts(domains);
    }
    Array<int> marks(graph.size(), -1);
    for (const Range& node : tree.parts(int(std::bit_floor(unsigned(std::max(nodes, 1))))))
        for (int k = node.begin; k < node.end; ++k) marks[tree.perm[k]] = 0;
    return {std::move(tree.perm), std::move(parts), std::move(marks)};
}

MarkedDissection unmarked_dissection(const Graph& graph, int domains) {
    Dissection dissection = dissect(graph, {.threads = usable_threads(std::max(domains, 1)), .domains = domains});
    return {std::move(dissection.perm), std::move(dissection.domains), Array<int>(graph.size())};
}

}  // namespace veldris

using namespace veldris;

int METIS41VELDRIS_NodeND_veldris_sep(const int* n, const int* xadj, const int* adjncy, const int* numflag,
                                      const int* options, int* perm, int* iperm, int* domains, int* ranges,
                                      int* range_count, int* error, int* nodes, int* marks) {
    return *error = fails([&] {
        const int base = *numflag == 1;
        const size_t room = room_for(*domains);
        const MarkedDissection dissection =
            marked_dissection(callers_graph({*n, xadj, adjncy, base}), from_metis4(options), *domains, *nodes);
        hand_back_signed(dissection, base, perm, iperm);
        *range_count = hand_back(dissection.domains, base, room, ranges);
        if (marks) std::ranges::copy(dissection.marks, marks);
    });
}

int METIS41VELDRIS_NodeND_veldris(const int* n, const int* xadj, const int* adjncy, const int* numflag,
                                  const int* options, int* perm, int* iperm, int* domains, int* ranges,
                                  int* range_count, int* error, int* nodes) {
    return METIS41VELDRIS_NodeND_veldris_sep(n, xadj, adjncy, numflag, options, perm, iperm, domains, ranges,
                                             range_count, error, nodes, nullptr);
}
VELDRIS_ALIAS(METIS41VELDRIS_NODEND_veldris, METIS41VELDRIS_NodeND_veldris)
VELDRIS_ALIAS(metis41veldris_nodend_veldris, METIS41VELDRIS_NodeND_veldris)
VELDRIS_ALIAS(metis41veldris_nodend_veldris_, METIS41VELDRIS_NodeND_veldris)
VELDRIS_ALIAS(metis41veldris_nodend_veldris__, METIS41VELDRIS_NodeND_veldris)
VELDRIS_ALIAS(METIS41VELDRIS_NODEND_VELDRIS, METIS41VELDRIS_NodeND_veldris)
VELDRIS_ALIAS(METIS41VELDRIS_NODEND_VELDRIS_, METIS41VELDRIS_NodeND_veldris)
VELDRIS_ALIAS(METIS41VELDRIS_NODEND_VELDRIS__, METIS41VELDRIS_NodeND_veldris)

int METIS41VELDRIS_NodeND_partinf2(const int* n, const int* xadj, const int* adjncy, const int* numflag,
                                   const int* options, int* perm, int* iperm, int* info, int levels) {
    if (levels < 0 || levels > 30) return 1;
    const size_t parts = (size_t(2) << levels) - 1;
    std::fill_n(info, 4 * parts, -1);
    return fails([&] {
        const int base = *numflag == 1;
        MetisOptions chosen = from_metis4(options);
        chosen[METIS_OPTION_CCORDER] = 0;
        const SeparatorTree tree = dissect_with_metis(callers_graph({*n, xadj, adjncy, base}), chosen);
        hand_back(tree.perm, base, perm, iperm);
        for (size_t k = 0; k < std::min(parts, tree.splits.size()); ++k)
            if (const auto [left, right, separator, end] = tree.splits[k]; left >= 0)
                std::ranges::copy(std::array{left, right, separator, end - 1}, info + 4 * k);
    });
}
VELDRIS_ALIAS(METIS41VELDRIS_NODEND_PARTINF2, METIS41VELDRIS_NodeND_partinf2)
VELDRIS_ALIAS(METIS41VELDRIS_NODEND_PARTINF2_, METIS41VELDRIS_NodeND_partinf2)
VELDRIS_ALIAS(METIS41VELDRIS_NODEND_PARTINF2__, METIS41VELDRIS_NodeND_partinf2)
VELDRIS_ALIAS(metis41veldris_nodend_partinf2, METIS41VELDRIS_NodeND_partinf2)
VELDRIS_ALIAS(metis41veldris_nodend_partinf2_, METIS41VELDRIS_NodeND_partinf2)
VELDRIS_ALIAS(metis41veldris_nodend_partinf2__, METIS41VELDRIS_NodeND_partinf2)

int METIS51VELDRIS_NodeND_veldris(const int* n, const int* xadj, const int* adjncy, const int*, const int* options,
                                  int* perm, int* iperm, const int* domains, int* ranges, int* range_count, int*,
                                  int* nodes) {
    *nodes = 1;
    MetisOptions chosen = default_metis_options();
    if (options) std::copy_n(options, chosen.size(), chosen.begin());
    if (!are_valid(chosen)) return METIS_ERROR_INPUT;
    return metis_status_of([&] {
        const int base = chosen[METIS_OPTION_NUMBERING] == 1;
        const SeparatorTree tree = dissect_with_metis(callers_graph({*n, xadj, adjncy, base}), chosen);
        hand_back(tree.perm, base, perm, iperm);
        const Array<Range> parts = chosen[METIS_OPTION_CCORDER] == 1 ? Array<Range>() : tree.parts(*domains);
        *range_count = hand_back(parts, base, room_for(*domains), ranges);
    });
}
VELDRIS_ALIAS(METIS51VELDRIS_NODEND_VELDRIS, METIS51VELDRIS_NodeND_veldris)
VELDRIS_ALIAS(metis51veldris_nodend_veldris, METIS51VELDRIS_NodeND_veldris)
VELDRIS_ALIAS(metis51veldris_nodend_veldris_, METIS51VELDRIS_NodeND_veldris)
VELDRIS_ALIAS(metis51veldris_nodend_veldris__, METIS51VELDRIS_NodeND_veldris)

int i8metis_(const int64_t* n, const int64_t* adjncy_length, const int64_t* xadj, const int64_t* adjncy,
             int64_t* options, int64_t* perm, int64_t* invp, const int64_t* domains, const int64_t* capacity,
             int64_t* ranges, int64_t* range_count, int64_t* error, const int64_t* mode, const int64_t* nodes) {
    std::fill_n(options, 5, 0);
    *error = fails([&] {
        const int size = narrowed(*n);
        if (size < 0 || xadj[size] > *adjncy_length + 1) throw bad_graph;
        const Graph graph =
            callers_graph({size, narrowed(xadj, *n + 1).data(), narrowed(adjncy, *adjncy_length).data(), 1});
        int wanted = narrowed(*domains), node_count = *mode == 1 ? 1 : narrowed(*nodes);
        const MarkedDissection dissection = *mode == 1
                                                ? unmarked_dissection(graph, wanted)
                                                : marked_dissection(graph, default_metis_options(), wanted, node_count);
        Array<int> order(size), positions(size), pairs(std::max(narrowed(*capacity), 0));
        hand_back_signed(dissection, 1, order.data(), positions.data());
        const size_t room = std::min(pairs.size() / 2, room_for(int(*domains)));
        *range_count = hand_back(dissection.domains, 1, room, pairs.data());
        std::ranges::copy(order, perm);
        std::ranges::copy(positions, invp);
        std::ranges::copy(pairs, ranges);
    });
    return int(*error);
}

void METIS41VELDRIS_ddecomp_(const int* n, const int* xadj, const int* adjncy, const int* parts, int* perm, int* invp,
                             int* pstart, int* edge_cut) {
    const bool failed = *parts < 1 || fails([&] {
        const Decomposition decomposition = decompose(callers_graph({*n, xadj, adjncy, 0}), *parts);
        hand_back(decomposition.perm, 0, perm, invp);
        std::ranges::copy(decomposition.interior_start, pstart);
        *edge_cut = decomposition.cut;
    });
    if (failed) *edge_cut = -1;
}

void ixddecomp_(const int* parts, const int* n, int* held_back, const int* xadj, const int* adjncy, int* perm,
                int* invp, void*, int* edge_cut) {
    *held_back = 0;
    if (*parts < 2) return;
    const bool failed = fails([&] {
        const Decomposition decomposition = decompose(callers_graph({*n, xadj, adjncy, 1}), *parts);
        hand_back(decomposition.perm, 1, perm, invp);
        *held_back = int(decomposition.interface().size()) + 2;
        *edge_cut = decomposition.cut;
    });
    if (failed) *edge_cut = -1;
}
