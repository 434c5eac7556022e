// The exported forms of the library's own nested dissection.
#include "ordering/exported/entries.hpp"

#include <veldris/dissection.h>

#include <algorithm>
#include <bit>
#include <cstdio>

#include "common/export.hpp"
#include "common/threads.hpp"
#include "ordering/dissection/dissection.hpp"

namespace veldris {
namespace {

enum Status { done, failed, unknown_matching };
enum Word { given, matching, debug = 4, flags, prune_factor, separators, detection };
constexpr int merge_vertices = 1, one_range = 2;  // in the flags

// The arguments that all entries share.
struct DissectionCall {
    Pattern lists;
    const int* words;
    int *perm, *iperm;
    DissectionOptions options{};

    void choose_leaves(int leaf_order, int leaf_size, float imbalance) {
        options.leaf_order = leaf_order != 0 ? LeafOrder::minimum_degree : LeafOrder::reverse_cuthill_mckee;
        options.leaf_size = leaf_size;
        options.imbalance = imbalance > 1 ? imbalance : 1;
    }

    Status with_ranges(int threads, int* ranges, int* range_count) {
        const int room = int(std::bit_ceil(unsigned(std::clamp(threads, 1, most_dissection_domains))));
        options.threads = usable_threads(std::max(threads, 1));
        options.domains = words[given] && words[flags] & one_range ? 1 : room;
        return run([&](const Array<Range>& domains) { *range_count = hand_back(domains, lists.base, room, ranges); });
    }

    Status without_ranges() {
        if (words[given]) options.dense_factor = 0.1 * words[prune_factor];
        return run([](const Array<Range>&) {});
    }

private:
    template <class TakeDomains>
    Status run(TakeDomains take_domains) {
        if (words[given]) {
            if (words[matching] < 1 || words[matching] > 4) {
                std::printf("Error! Unknown CType: %d\n", words[matching]);
                return unknown_matching;
            }
            options.trace = words[debug];
            options.compress = options.compress && words[flags] & merge_vertices;
            options.trials = std::clamp(words[separators], 1, 100);
        }
        const bool failure = fails([&] {
            const Dissection dissection = dissect(callers_graph(lists), options);
            hand_back(dissection.perm, lists.base, perm, iperm);
            take_domains(dissection.domains);
        });
        return failure ? failed : done;
    }
};

}  // namespace
}  // namespace veldris

using namespace veldris;

int METIS41PARALLELVELDRIS_NodeND_veldris(const int* n, const int* xadj, const int* adjncy, const int* numflag,
                                          const int* options, int* perm, int* iperm, const int* threads, int* ranges,
                                          int* range_count, int* error) {
    DissectionCall call{{*n, xadj, adjncy, *numflag == 1}, options, perm, iperm};
    return *error = call.with_ranges(*threads, ranges, range_count);
}
VELDRIS_ALIAS(METIS41PARALLELVELDRIS_NODEND_VELDRIS, METIS41PARALLELVELDRIS_NodeND_veldris)
VELDRIS_ALIAS(METIS41PARALLELVELDRIS_NODEND_veldris, METIS41PARALLELVELDRIS_NodeND_veldris)
VELDRIS_ALIAS(metis41parallelveldris_nodend_veldris, METIS41PARALLELVELDRIS_NodeND_veldris)
VELDRIS_ALIAS(metis41parallelveldris_nodend_veldris_, METIS41PARALLELVELDRIS_NodeND_veldris)
VELDRIS_ALIAS(metis41parallelveldris_nodend_veldris__, METIS41PARALLELVELDRIS_NodeND_veldris)

int METIS41PARALLELVELDRIS_NodeND_veldris_ord(const int* n, const int* xadj, const int* adjncy, const int* numflag,
                                              const int* options, int* perm, int* iperm, const int* threads,
                                              int* ranges, int* range_count, const int* leaf_order,
                                              const int* leaf_size, int* error, const float* imbalance) {
    DissectionCall call{{*n, xadj, adjncy, *numflag == 1}, options, perm, iperm};
    call.options.compress = options[detection] != 0;
    call.choose_leaves(*leaf_order, *leaf_size, *imbalance);
    return *error = call.with_ranges(*threads, ranges, range_count);
}
VELDRIS_ALIAS(METIS41PARALLELVELDRIS_NODEND_veldris_ord, METIS41PARALLELVELDRIS_NodeND_veldris_ord)
VELDRIS_ALIAS(metis41parallelveldris_nodend_veldris_ord, METIS41PARALLELVELDRIS_NodeND_veldris_ord)
VELDRIS_ALIAS(metis41parallelveldris_nodend_veldris_ord_, METIS41PARALLELVELDRIS_NodeND_veldris_ord)
VELDRIS_ALIAS(metis41parallelveldris_nodend_veldris_ord__, METIS41PARALLELVELDRIS_NodeND_veldris_ord)

int METIS41PARALLELVELDRIS_NodeND(const int* n, const int* xadj, const int* adjncy, const int* numflag,
                                  const int* options, int* perm, int* iperm) {
    return DissectionCall{{*n, xadj, adjncy, *numflag == 1}, options, perm, iperm}.without_ranges();
}

int METIS41PARALLELVELDRIS_NodeND_ord(const int* n, const int* xadj, const int* adjncy, const int* numflag,
                                      const int* options, int* perm, int* iperm, int leaf_order, int leaf_size,
                                      float imbalance) {
    DissectionCall call{{*n, xadj, adjncy, *numflag == 1}, options, perm, iperm};
    call.choose_leaves(leaf_order, leaf_size, imbalance);
    return call.without_ranges();
}
