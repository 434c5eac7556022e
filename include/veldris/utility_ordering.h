/* The orderings of veldris/ordering.h and the minimum degrees for the matrices of veldris/utility.h. They take the
 * pattern of A + A' and set p->p[v] to the position of row v, counted from 0; p->n must equal A->m.
 *
 * All return 1, or 0 if memory runs out or an index is out of range; the results are then not written. */
#ifndef VELDRIS_UTILITY_ORDERING_H
#define VELDRIS_UTILITY_ORDERING_H

#include "utility.h"

VELDRIS_BEGIN_C

/* The graph of A + A' without the diagonal. A pointer that is NULL is first set to an array from malloc. */
int ZEPHVELD_smat_build_adjacency(const ZEPHVELD_smat* A, pint** xadj, pint** adjncy);
/* The same for a pattern that is symmetric and stored in full; the rows keep their order. */
int ZEPHVELD_smat_build_sym_adjacency(const ZEPHVELD_smat* A, pint** xadj, pint** adjncy);

int ZEPHVELD_smat_reordering_amd(const ZEPHVELD_smat* A, perm* p);
int ZEPHVELD_smat_reordering_gepmmd(const ZEPHVELD_smat* A, perm* p); /* multiple minimum degree */
/* Minimum degree, with the interface between so many parts last. */
int ZEPHVELD_smat_reordering_gepcmd(const ZEPHVELD_smat* A, perm* p, int parts);

/* Nested dissection, the parallel one if `parallel` is 1. ddist receives the domains as pairs (first, last): ddist->n
 * is its even length on entry, which limits their number, and the length used on return. `nodes` and the m `marks` are
 * those of METIS41VELDRIS_NodeND_veldris_sep, but nothing is marked for one node or in parallel.
 * Fewer than 9 rows keep their order, with the pairs (0, m - 1), (m, m) and ddist->n = 1. */
int ZEPHVELD_smat_reordering_metis_ddist(const ZEPHVELD_smat* A, perm* p, int domains, perm* ddist, int parallel,
                                         int* nodes, pint* marks);
/* The same, but always serial and for one node. */
int smat_reordering_metis51_ddist(const ZEPHVELD_smat* A, perm* p, int domains, perm* ddist, int parallel, int* nodes,
                                  pint* marks);

VELDRIS_END_C

#endif
