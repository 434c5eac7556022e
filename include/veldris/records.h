/* The small records that the iterative library (zeph.h) and the direct solver's utilities (veldris/utility.h) share.
 * They and their arrays come from malloc, indices count from 0, and callers read and write the fields directly. */
#ifndef VELDRIS_RECORDS_H
#define VELDRIS_RECORDS_H

#include <stddef.h>
#include <stdint.h>

/* Around declarations that the library exports with C linkage. */
#ifdef __cplusplus
#define VELDRIS_BEGIN_C _Pragma("GCC visibility push(default)") extern "C" {
#define VELDRIS_END_C \
    }                 \
    _Pragma("GCC visibility pop")
#else
#define VELDRIS_BEGIN_C _Pragma("GCC visibility push(default)")
#define VELDRIS_END_C _Pragma("GCC visibility pop")
#endif

/* A permutation, where p[i] is the new place of i, or any other array of integers. */
typedef struct perm {
    uint32_t n;
    int32_t* p;
} perm;

/* The cycles of a permutation: cycle c is elems[cycle_start[c]] to elems[cycle_start[c + 1] - 1]. */
typedef struct permcycle {
    uint32_t n;
    uint32_t ncycles;
    uint32_t* elems;
    uint32_t* cycle_start; /* room for n + 1 */
} permcycle;

/* Flag i is bit i % 32 of words[i / 32]. */
typedef struct bitvec {
    uint32_t size;
    uint32_t nwords;
    uint32_t owns; /* whether the words are freed with the record */
    uint32_t* words;
} bitvec;

typedef int32_t pq_idx_t;
typedef double pq_prio_t;

/* A binary max-heap over the items 0 to elems_prealloc - 1. Equal priorities never pass each other. */
typedef struct prioq {
    uint32_t* oind;  /* the item at each heap position */
    pq_prio_t* prio; /* by item */
    perm* invperm;   /* the heap position of each item, -1 if it is absent */
    uint32_t elems_prealloc;
    uint32_t owns; /* whether oind and prio are freed with the record */
    uint32_t size;
} prioq;

/* A list of indices. Its users append with items[count++], and reallocate items when capacity is reached. */
typedef struct jdxlist {
    uint32_t capacity;
    int32_t count;
    int32_t* items;
} jdxlist;

#endif
