/* Orderings of a graph, apart from any matrix.
 *
 * A graph has n vertices; the neighbours of vertex v are adjncy[xadj[v]] to adjncy[xadj[v + 1] - 1]. It is only read,
 * and an edge that stands at one end only counts for both. perm[k] receives the vertex placed k-th, iperm[v] the
 * position of vertex v. Where `numflag` is 1, vertices, positions and xadj count from 1; otherwise from 0.
 *
 * A dissection also returns its domains: the stretches of the order, as pairs (first, last), that remain when the top
 * levels of separators are taken out. No edge joins two of them. `ranges` needs room for as many pairs as `domains`
 * rounded up to a power of two; a small or dense graph yields fewer, and the unused pairs are (-1, -1).
 *
 * The eight `options` are those of METIS 4; a word out of range asks for the default:
 *   [0] 0: defaults for all that follow       [4] bits for what to print: see below
 *   [1] matching: 1 random, 2 or 3 heavy edge [5] 1 merge vertices with equal neighbours, 2 order components apart
 *   [2] first separator: 1 edge, 2 node based [6] f > 0: vertices above f / 10 times the mean degree come last
 *   [3] refinement: 1 two-sided, 2 one-sided  [7] separators tried for each cut, up to 100
 * The bits: 1 times, 4 coarse graphs, 16 their separators, 128 the size of every separator; all as METIS prints them.
 *
 * Threads may call these entries at once. The stream of rand() is left as it was. */
#ifndef VELDRIS_ORDERING_H
#define VELDRIS_ORDERING_H

#include "records.h"

VELDRIS_BEGIN_C

/* Nested dissection. With `nodes` of 2 or more, the separators that part the graph into so many pieces are marked; so
 * are the vertices that option 6 sets aside. Counting from 1, a marked vertex at position k makes perm[k] and iperm[k]
 * negative. If `nodes` is above 1 and the domains found are not as many as asked, `nodes` becomes 1 and `domains` is
 * lowered to a power of two that one node can use. Returns `error`: 0, or 1 for an index out of range or lack of
 * memory. Also exported in lower and in upper case with no, one or two trailing underscores, and as
 * METIS41VELDRIS_NODEND_veldris. */
int METIS41VELDRIS_NodeND_veldris(const int* n, const int* xadj, const int* adjncy, const int* numflag,
                                  const int* options, int* perm, int* iperm, int* domains, int* ranges,
                                  int* range_count, int* error, int* nodes);

/* The same; marks[v] becomes -1 for a marked vertex and 0 for any other. */
int METIS41VELDRIS_NodeND_veldris_sep(const int* n, const int* xadj, const int* adjncy, const int* numflag,
                                      const int* options, int* perm, int* iperm, int* domains, int* ranges,
                                      int* range_count, int* error, int* nodes, int* marks);

/* Nested dissection with the 2^(levels + 1) - 1 top parts of its tree, the halves of part k being 2k + 1 and 2k + 2.
 * info[4k] to info[4k + 3] are the first position of the left half, of the right half and of the separator, and the
 * last of the separator, always counted from 0; they are -1 for a part too small to be split. Returns 0, or 1 on
 * failure. Also exported in lower and in upper case with no, one or two trailing underscores. */
int METIS41VELDRIS_NodeND_partinf2(const int* n, const int* xadj, const int* adjncy, const int* numflag,
                                   const int* options, int* perm, int* iperm, int* info, int levels);

/* Nested dissection with the 40 options of METIS 5 (or null), whose numbering option takes the place of `numflag`. It
 * marks nothing and sets `nodes` to 1; `weights` and `error` are not used. Returns 1, or -2 for invalid options or an
 * index out of range, -3 for lack of memory, -4 for any other failure. Also exported in upper case, and in lower case
 * with no, one or two trailing underscores. */
int METIS51VELDRIS_NodeND_veldris(const int* n, const int* xadj, const int* adjncy, const int* weights,
                                  const int* options, int* perm, int* iperm, const int* domains, int* ranges,
                                  int* range_count, int* error, int* nodes);

/* METIS41VELDRIS_NodeND_veldris for 64-bit integers, counting from 1 and with the default options; `mode` 1 takes the
 * parallel dissection instead. At most `capacity` integers of `ranges` are written, and the first five `options` become
 * 0. Returns `error`, which is also 1 if the graph does not fit 32 bits. */
int i8metis_(const int64_t* n, const int64_t* adjncy_length, const int64_t* xadj, const int64_t* adjncy,
             int64_t* options, int64_t* perm, int64_t* invp, const int64_t* domains, const int64_t* capacity,
             int64_t* ranges, int64_t* range_count, int64_t* error, const int64_t* mode, const int64_t* nodes);

/* Domain decomposition, counting from 0: first the interior of each part, then the interface, without which no edge
 * joins two parts. pstart (parts + 1 integers) receives where each interior and then the interface begins, `edge_cut`
 * the number of edges between parts, or -1 on failure. */
void METIS41VELDRIS_ddecomp_(const int* n, const int* xadj, const int* adjncy, const int* parts, int* perm, int* invp,
                             int* pstart, int* edge_cut);

/* The same counting from 1. `held_back` becomes the size of the interface plus 2; on failure, and with fewer than two
 * parts, it becomes 0 and no order is written. */
void ixddecomp_(const int* parts, const int* n, int* held_back, const int* xadj, const int* adjncy, int* perm,
                int* invp, void* unused, int* edge_cut);

VELDRIS_END_C

#endif
