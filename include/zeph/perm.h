/* Permutations, their cycles, bit vectors, heaps and index lists; the records are in veldris/records.h. The functions
 * that free accept NULL, and those that print write to standard output. */
#ifndef ZEPH_PERM_H
#define ZEPH_PERM_H

#include "zeph/vec.h"

VELDRIS_BEGIN_C

perm* perm_new(uint32_t n);                      /* entries not set */
perm* perm_new_from(uint32_t n, int32_t* array); /* takes the array over */
perm* perm_new_copy_from(uint32_t n, const int32_t* array);
void perm_free(perm* p);
void perm_set(perm* p, int32_t value); /* every entry */
void perm_clear(perm* p);
void perm_ident(perm* p);
perm* perm_copy(perm* dst, const perm* src);
perm* perm_copy_invert(perm* dst, const perm* src); /* dst[src[i]] = i */
void perm_invert(perm* p);
void perm_permute(perm* p1, const perm* p2); /* p1[i] = p2[p1[i]] */
void perm_mirror(perm* p);                   /* reverses the entries */
int perm_is_ident(const perm* p);
int perm_equal(const perm* p1, const perm* p2);
int perm_is_consistent(const perm* p);                      /* 1 for a permutation; else logs why not */
void perm_range(const perm* p, int32_t* min, int32_t* max); /* INT32_MAX and INT32_MIN without entries */
void perm_print(const perm* p);                             /* the first and the last 20 entries */
/* The permutation of the blocks, for one that moves blocks of bs positions together; aborts for any other. */
perm* perm_copy_condense(const perm* p, uint32_t bs);
/* Replaces the part labels in p by the list of the indices part by part. *starts becomes a new array of nparts + 1. */
void build_permutation(int nparts, perm* p, int32_t** starts);

permcycle* permcycle_new(uint32_t n); /* no cycles yet */
permcycle* permcycle_new_copy_from(uint32_t n, uint32_t ncycles, const uint32_t* elems, const uint32_t* starts);
permcycle* permcycle_new_from(const perm* p); /* each cycle starts with its smallest index */
void permcycle_free(permcycle* pc);
perm* permcycle_to_new_perm(const permcycle* pc);
permcycle* permcycle_split_2(const permcycle* pc); /* into pairs; odd cycles leave their first index single */
/* Sets the bit of each single index, and maps the two indices of each pair to each other. */
void permcycle_map_2_cycles(const permcycle* pc, perm* map, bitvec* mark_1x1);
void permcycle_print(const permcycle* pc);
void permcycle_print_hist(const permcycle* pc); /* logs how many cycles there are of each length */

bitvec* bitvec_new(uint32_t size);                       /* all clear */
bitvec* bitvec_new_from(uint32_t size, uint32_t* words); /* the words stay the caller's */
void bitvec_release(bitvec* bv);
bitvec* bitvec_copy(const bitvec* src);
void bitvec_copy_to(bitvec* to, const bitvec* src); /* of one size */
void bitvec_clear(bitvec* bv);
void bitvec_invert(bitvec* bv); /* whole words, with the spare bits of the last */
int bitvec_is_zero(const bitvec* bv);
void bitvec_set(bitvec* bv, uint32_t bit);
void bitvec_unset(bitvec* bv, uint32_t bit);
void bitvec_unset_sloppily(bitvec* bv, uint32_t bit); /* clears the whole word */
int bitvec_is_set(const bitvec* bv, uint32_t bit);
uint32_t bitvec_first_zero(const bitvec* bv, uint32_t start); /* from start on; the size if there is none */
/* Ranges include both ends, and from <= to < size is not checked. */
void bitvec_set_range(bitvec* bv, uint32_t from, uint32_t to);
uint32_t bitvec_add_range(bitvec* bv, uint32_t from, uint32_t to);        /* and counts the bits that were clear */
void bitvec_unset_range_sloppily(bitvec* bv, uint32_t from, uint32_t to); /* clears whole words */
void bitvec_print(const bitvec* bv);

prioq* prioq_new(uint32_t capacity);
prioq* pq_new_from_array(const pq_prio_t* priorities, uint32_t n); /* holds all n items */
void pq_free(prioq* pq);
void prioq_insert(prioq* pq, pq_idx_t item, pq_prio_t priority); /* an absent item */
/* Inserts the item or raises its priority; 0 if it is there with at least this one. */
int prioq_insert_replace_larger(prioq* pq, pq_idx_t item, pq_prio_t priority);
pq_idx_t pq_remove_max(prioq* pq); /* these three need an item in the heap */
pq_idx_t pq_get_max_index(const prioq* pq);
pq_prio_t pq_get_max_priority(const prioq* pq);
void pq_heap_shiftup(prioq* pq, pq_idx_t position); /* after its item's priority was raised */
void pq_inc1(prioq* pq, pq_idx_t item);             /* priority + 1 */
void pq_dec1(prioq* pq, pq_idx_t item);             /* priority - 1; it must not be negative before */
void prioq_clear(prioq* pq);                        /* the priorities stay */
void pq_print(const prioq* pq);
void pq_heap_sort(vec* v); /* a real vector, ascending */

jdxlist* jdxlist_new(uint32_t capacity);
void jdxlist_free(jdxlist* list);
int jdxlist_contains(const jdxlist* list, int32_t value);
int jdxlist_contains_remove(jdxlist* list, int32_t value); /* 1 if found; the last item takes its place */
void jdxlist_print_as_int(const jdxlist* list);

VELDRIS_END_C
#endif
