/* The library's own, parallel nested dissection of a graph.
 *
 * Graphs, `numflag`, `perm`, `iperm` and ranges are as in ordering.h. A graph gets the same order in every run and for
 * every number of threads and domains. Threads may call these entries at once, also on one graph; none waits for
 * another.
 *
 * The eight `options` have the places of those of METIS 4:
 *   [0] 0: defaults for all that follow
 *   [1] matching: must be 1 to 4, which all get the library's own
 *   [2], [3] first separator and refinement: the library's own, whatever they say
 *   [4] bits for lines on standard output, with which one thread does the work: 1 the processor times at the end;
 *       4 vertices, entries and weight of every graph that coarsening meets; 16 the weight of the separator of every
 *       coarsest graph; 128 the size of every separator. Other bits, such as 8 and 32, print nothing
 *   [5] 1 (the default) merge vertices with equal neighbours; 2 return one range only
 *   [6] used by the entries without ranges: f > 0 places vertices above f / 10 times the mean degree last
 *   [7] separators tried for each cut at least, up to 100; large graphs get several anyway
 * Components are always ordered apart, and a few very dense vertices always come last.
 *
 * All entries return 0; 1 for lack of memory or an index out of range; 2 for an unknown matching, which is also
 * reported on standard output. After a failure the results are not written. */
#ifndef VELDRIS_DISSECTION_H
#define VELDRIS_DISSECTION_H

#include "records.h"

VELDRIS_BEGIN_C

/* Runs on `threads` threads, as far as OpenMP grants them, and looks for as many domains: rounded up to a power of
 * two, but at most 128 and at most one for 200 vertices. `ranges` needs room for as many pairs as `threads` rounded up
 * to a power of two, or 128. Returns `error`. Also exported as METIS41PARALLELVELDRIS_NODEND_VELDRIS, as
 * METIS41PARALLELVELDRIS_NODEND_veldris, and in lower case with no, one or two trailing underscores. */
int METIS41PARALLELVELDRIS_NodeND_veldris(const int* n, const int* xadj, const int* adjncy, const int* numflag,
                                          const int* options, int* perm, int* iperm, const int* threads, int* ranges,
                                          int* range_count, int* error);

/* The same with a ninth option, whose value 0 forbids the merging of vertices, and with a choice of
 *   leaf_size   a subgraph of no more vertices is not dissected; 200 above
 *   leaf_order  inside these: 0 reverse Cuthill-McKee, else minimum degree, as in larger ones that have no separator
 *   imbalance   the heavier side of a cut over the mean of both, exceeded only for a much lighter separator; 1.3 above
 * Also exported as METIS41PARALLELVELDRIS_NODEND_veldris_ord, and in lower case with no, one or two trailing
 * underscores. */
int METIS41PARALLELVELDRIS_NodeND_veldris_ord(const int* n, const int* xadj, const int* adjncy, const int* numflag,
                                              const int* options, int* perm, int* iperm, const int* threads,
                                              int* ranges, int* range_count, const int* leaf_order,
                                              const int* leaf_size, int* error, const float* imbalance);

/* The same orders on one thread and without ranges. Both take eight options. */
int METIS41PARALLELVELDRIS_NodeND(const int* n, const int* xadj, const int* adjncy, const int* numflag,
                                  const int* options, int* perm, int* iperm);
int METIS41PARALLELVELDRIS_NodeND_ord(const int* n, const int* xadj, const int* adjncy, const int* numflag,
                                      const int* options, int* perm, int* iperm, int leaf_order, int leaf_size,
                                      float imbalance);

VELDRIS_END_C

#endif
