/* Orderings of a square matrix. Unless said otherwise, p has the matrix's order and becomes old to new: p->p[i] is the
 * new position of variable i, as smat_permute takes it. */
#ifndef ZEPH_ORDERINGS_H
#define ZEPH_ORDERINGS_H

#include "zeph/perm.h"
#include "zeph/smat.h"

VELDRIS_BEGIN_C

/* ---- Of the graph of A + A'. Values are not read. Missing diagonal entries give a warning, except with AMD. The
 * result is the same for any number of threads, and threads may call these at once. ---- */

/* The neighbours of i, ascending and without i, are (*adjncy)[(*xadj)[i]] up to (*xadj)[i + 1] - 1. A pointer that is
 * NULL gets a new array; a given array must be large enough. Returns the largest degree. */
uint32_t smat_build_adjacency(const smat* A, int32_t** xadj, int32_t** adjncy);
/* Nested dissection: the library's own, as for iparam(2) = 2, on all OpenMP threads. */
void smat_reordering_metis(const smat* A, perm* p);
/* The same with domains: stretches of the new order that no edge joins. ddist->n / 2 asks for their number, which is
 * rounded down to a power of two, to 128 and to one for 200 variables. ddist receives the pairs (first, last) of
 * positions, and ddist->n twice their number. */
void smat_reordering_metis_ddist(const smat* A, perm* p, perm* ddist);
/* NEW TO OLD: p lists the variables of nparts parts with few edges between them, each part ascending from its
 * part_start, which has nparts + 1 entries. Parts may be empty. For nparts < 1 only part_start[0] = 0 is written. */
void smat_reordering_metis_PartGraphKway(const smat* A, perm* p, int32_t nparts, int32_t* part_start);
void smat_reordering_amd(const smat* A, perm* p);     /* approximate minimum degree */
void smat_reordering_rcm(const smat* A, perm* p);     /* reverse Cuthill-McKee, for a narrow band */
int smat_reordering_identity(const smat* A, perm* p); /* returns 1 */

/* ---- By the structure, of the entries as they are stored ---- */

/* An independent set, taken greedily from variable 0 on, comes first. No row of it has an entry in a later one; nor the
 * reverse, if the pattern is symmetric. Returns how many variables lie OUTSIDE it. */
uint32_t smat_reordering_indset_greedy(const smat* A, perm* p);
/* Blocks of up to bs variables come first: a variable, its free neighbours, and theirs. No row of a block has an entry
 * in a later one. Returns how many variables lie INSIDE the blocks. */
uint32_t smat_reordering_block_indset(const smat* A, perm* p, uint32_t bs);
/* For k = m / neq nodes of neq >= 1 equations: variable b neq + e, or b neq + order[e], moves to e k + b. The last
 * m % neq variables stay. Both return m. */
uint32_t smat_reordering_equations(const smat* A, perm* p, uint32_t neq);
uint32_t smat_reordering_equations_expl(const smat* A, perm* p, uint32_t neq, const uint32_t* order);
/* For consecutive blocks whose sizes add up to m: a variable moves to the end of the first earlier block that has an
 * entry above tol in its column. *counts becomes a new array of the new sizes. */
void smat_reordering_block_coupling(const smat* A, uint32_t nblocks, const uint32_t* bsizes, uint32_t** counts, perm* p,
                                    double tol);
/* The same for three blocks. With r[K] and c[K] the 1-norms of a variable's row and column within block K, it moves one
 * block forward if r[1] or c[1] exceeds tol1, and r[2] + c[2] + 1 - factor (r[0] + c[0] + r[1] + c[1] - 2) > tol2. */
void smat_reordering_blocknorm_coupling(const smat* A, uint32_t num_blocks, const uint32_t* bsizes, uint32_t** counts,
                                        perm* p, double tol1, double tol2, double factor);
/* Takes the variables `vars`, ascending and none below nr, out of the real matrix A and out of b, and prints the new
 * numbers on standard output. If *R is not NULL on entry, it is overwritten by a new matrix: the removed columns of the
 * first nr rows. */
void smat_remove_vars(smat* A, vec* b, uint32_t nr, const jdxlist* vars, smat** R);

/* ---- Not available. Each logs an error; the first returns, the others end the process with status 1. ---- */

void smat_reordering_mc13(const smat* A, perm* p);
void smat_reordering_metis_partinf(const smat* A, perm* p);
void smat_reordering_metis_partinf2(const smat* A, perm* p);
uint32_t smat_reordering_indset_decreasing(const smat* A, perm* p);

/* ---- For real matrices in compressed rows that count from 1. ia and ja are only read; perm (old to new) and blocks
 * count from 0. All but the last take an upper triangle. All return 1. ---- */

/* smat_symmetrize_combine_2x2_frr with the dissection; if skip is not 0, perm and scale are given instead. The scaled
 * and permuted matrix is written to the three arrays *_out. blocks numbers the pivots by position, in the order after
 * the pairing, not in the final one. */
int smat_reordering_veldris_wsmp_(const int32_t* n, const int32_t* ia, const int32_t* ja, const double* a,
                                  int32_t* ia_out, int32_t* ja_out, double* a_out, int32_t* perm, double* scale,
                                  int32_t* blocks, int32_t skip);
/* The same with reverse Cuthill-McKee, but it prints five lines on standard output and DISCARDS order and scaling: perm
 * becomes the identity, scale 1, and the output a copy of the matrix. Only blocks tells of the pairing. */
int smat_reordering_match_rcm_(const int32_t* n, const int32_t* ia, const int32_t* ja, const double* a, int32_t* ia_out,
                               int32_t* ja_out, double* a_out, int32_t* perm, double* scale, int32_t* blocks);
/* smat_symmetrize_scaling_frr; a is scaled in place, but not permuted. */
int smat_reordering_scaling_(const int32_t* n, const int32_t* ia, const int32_t* ja, double* a, int32_t* perm,
                             double* scale);
/* smat_reordering_rcm; a is not read. */
int smat_reordering_spikercm_(const int32_t* n, const int32_t* ia, const int32_t* ja, const double* a, int32_t* perm);

/* ---- George and Liu's orderings by level structures. Everything counts from 1, and perm is NEW TO OLD. The graph is
 * symmetric and without loops. Only nodes whose mask is not 0 take part, and a node that is numbered gets the mask 0.
 * Entries of xadj are negated for a while, so no other thread may read it. ls lists a component level by level, level k
 * from xls[k] on. xls has n + 1 entries, every other array of nodes n. ---- */

/* Of the whole graph, with mask, xls and ls as work arrays: reverse Cuthill-McKee, and nested dissection. */
void genrcmveldris_(const int32_t* neqns, int32_t* xadj, const int32_t* adjncy, int32_t* perm, int32_t* mask,
                    int32_t* xls);
void genndveldris_(const int32_t* neqns, int32_t* xadj, const int32_t* adjncy, int32_t* mask, int32_t* perm,
                   int32_t* xls, int32_t* ls);
/* Reverse Cuthill-McKee of the ccsize nodes in root's component; deg is a work array. */
void rcmveldris_(const int32_t* root, int32_t* xadj, const int32_t* adjncy, int32_t* mask, int32_t* perm,
                 int32_t* ccsize, int32_t* deg);
/* The degrees of the component's nodes, by node. */
void degreeveldris_(const int32_t* root, int32_t* xadj, const int32_t* adjncy, const int32_t* mask, int32_t* deg,
                    int32_t* ccsize, int32_t* ls);
/* The nlvl levels of the component; its masks become 1. The second first moves root to a pseudo-peripheral node. */
void rootlsveldris_(const int32_t* root, const int32_t* xadj, const int32_t* adjncy, int32_t* mask, int32_t* nlvl,
                    int32_t* xls, int32_t* ls);
void fnrootveldris_(int32_t* root, const int32_t* xadj, const int32_t* adjncy, int32_t* mask, int32_t* nlvl,
                    int32_t* xls, int32_t* ls);
/* Numbers a separator of nsep nodes from the middle level; the whole component if it has fewer than three levels. */
void fndsepveldris_(int32_t* root, int32_t* xadj, const int32_t* adjncy, int32_t* mask, int32_t* nsep, int32_t* sep,
                    int32_t* xls, int32_t* ls);
void revrseveldris_(const int32_t* n, int32_t* perm); /* reverses the entries */

VELDRIS_END_C
#endif
