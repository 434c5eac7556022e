// Permutations, their cycles, and the heaps and lists of indices.
#include <cstdio>

#include "analysis/exported/utility.hpp"

using namespace veldris;

namespace {

// Makes permutations, their cycles, priority queues and index lists available to C callers. The
// functions check some of their arguments and pass the work to helpers; those that create a record
// go through record_or_null. For copying and inverting, a null destination asks for a new
// permutation. A queue keeps its priorities by item in prio and its heap of items in oind, so the
// item of highest priority is in slot 0.
constexpr Contracts here{"src/perm"};

void fill(perm* p, pint value) {
    // The name is fixed, so a null passed to ZEPHVELD_perm_clear is also reported as an error of
    // ZEPHVELD_perm_set.
    here.require(p, "perm != NULL", "ZEPHVELD_perm_set");
    std::ranges::fill(items(*p), value);
}

}  // namespace

perm* ZEPHVELD_perm_new(uint32_t n) {
    return record_or_null([&] { return new_perm(n); });
}

perm* ZEPHVELD_perm_new_from(uint32_t n, pint* array) {
    return record_or_null([&] { return wrap_perm(n, array); });
}

perm* ZEPHVELD_perm_new_copy_from(uint32_t n, const pint* array) {
    // The const_cast only serves to form a temporary perm around the array, from which copy_perm
    // makes the new one.
    return record_or_null([&] { return copy_perm({n, const_cast<pint*>(array)}); });
}

void ZEPHVELD_perm_free(perm* p) { discard(p); }
void ZEPHVELD_perm_set(perm* p, pint value) { fill(p, value); }
void ZEPHVELD_perm_clear(perm* p) { fill(p, 0); }

void ZEPHVELD_perm_ident(perm* p) {
    here.require(p, "perm");
    set_identity(*p);
}

perm* ZEPHVELD_perm_copy(perm* dst, const perm* src) {
    here.require(src, "src != NULL");
    if (!dst) return record_or_null([&] { return copy_perm(*src); });
    // dst needs room for src->n entries; its own n is neither compared nor changed here.
    std::ranges::copy(items(*src), dst->p);
    return dst;
}

perm* ZEPHVELD_perm_copy_invert(perm* dst, const perm* src) {
    here.require(src, "src != NULL");
    if (!dst) return record_or_null([&] { return inverse_perm(*src); });
    // Null here means that memory ran out. dst still belongs to the caller, who must not lose the
    // pointer by assigning the result to it.
    return completes([&] { invert_perm(*dst, *src); }) ? dst : nullptr;
}

int ZEPHVELD_perm_invert(perm* p) {
    here.require(p, "src != NULL");
    // Source and target are the same record, so invert_perm must cope with overwriting what it
    // reads.
    return completes([&] { invert_perm(*p, *p); });
}

void ZEPHVELD_perm_permute(perm* p1, const perm* p2) {
    here.require(p1, "src != NULL");
    here.require(p1->n == p2->n, "p1->n == p2->n");
    compose(*p1, *p2);
}

void ZEPHVELD_perm_mirror(perm* p) { std::ranges::reverse(items(*p)); }

int ZEPHVELD_perm_equal(const perm* p1, const perm* p2) {
    // Permutations of different lengths break the contract; they do not count as merely unequal.
    here.require(p1->n == p2->n, "perm1->n == perm2->n");
    return std::ranges::equal(items(*p1), items(*p2));
}

int ZEPHVELD_perm_is_consistent(const perm* p) {
    // What is_permutation has to say about a fault goes to standard output, while the caller gets
    // the result as a number.
    return unless_out_of_memory([&] { return is_permutation(*p, [](const char* text) { std::fputs(text, stdout); }); });
}

void ZEPHVELD_perm_print(const perm* p) { print_perm(*p); }

void ZEPHVELD_vec_copy_permute_dstsrc(double* dst, const double* src, const perm* p) {
    // p names the target: with p = {2, 0, 1}, src[0] goes to dst[2], src[1] to dst[0] and src[2]
    // to dst[1]. dst and src must not overlap, or values would be overwritten before they are
    // read.
    for (Index i = 0; i < p->n; ++i) dst[p->p[i]] = src[i];
}

permcycle* ZEPHVELD_permcycle_new(uint32_t n) {
    return record_or_null([&] { return new_cycles(n); });
}

permcycle* ZEPHVELD_permcycle_new_copy_from(uint32_t n, uint32_t ncycles, const uint32_t* elems,
                                            const uint32_t* starts) {
    return record_or_null([&] { return copy_cycles(n, ncycles, elems, starts); });
}

permcycle* ZEPHVELD_permcycle_new_from(const perm* p) {
    return record_or_null([&] { return cycles_of(*p); });
}

perm* ZEPHVELD_permcycle_to_new_perm(const permcycle* pc) {
    return record_or_null([&] { return perm_of(*pc); });
}

permcycle* ZEPHVELD_permcycle_split_2(const permcycle* pc) {
    return record_or_null([&] { return split_into_pairs(*pc); });
}

void ZEPHVELD_permcycle_print(const permcycle* pc) { print_cycles(*pc); }

void ZEPHVELD_permcycle_print_hist(const permcycle* pc) {
    // Building the text can run out of memory. completes keeps the exception from the C caller,
    // and its result is dropped, so in that case nothing is printed.
    completes([&] { std::puts(cycle_histogram(*pc).c_str()); });
}

void ZEPHVELD_permcycle_free(permcycle* pc) { discard(pc); }

prioq* ZEPHVELD_prioq_new(uint32_t capacity) {
    return record_or_null([&] { return new_queue(capacity); });
}

prioq* ZEPHVELD_pq_new_from_array(const double* priorities, uint32_t n) {
    return record_or_null([&] { return queue_of(priorities, n); });
}

void ZEPHVELD_pq_free(prioq* pq) { discard(pq); }

double ZEPHVELD_prioq_insert(prioq* pq, pint item, double priority) {
    enqueue(*pq, item, priority);
    return priority;
}

int ZEPHVELD_prioq_insert_replace_larger(prioq* pq, pint item, double priority) {
    return enqueue_or_raise(*pq, item, priority);
}

double ZEPHVELD_pq_heap_shiftup(prioq* pq, pint slot) {
    // The priority is read first, because after the sift another item may be in this slot.
    const double priority = pq->prio[pq->oind[slot]];
    sift_up(*pq, slot);
    return priority;
}

// Slot 0 is read without a look at the length, so the queue must not be empty. The same holds for
// the priority below.
pint ZEPHVELD_pq_get_max_index(const prioq* pq) { return pq->oind[0]; }
double ZEPHVELD_pq_get_max_priority(const prioq* pq) { return pq->prio[pq->oind[0]]; }
pint ZEPHVELD_pq_remove_max(prioq* pq) { return dequeue(*pq); }
void ZEPHVELD_pq_inc1(prioq* pq, pint item) { change_priority(*pq, item, 1); }
void ZEPHVELD_pq_dec1(prioq* pq, pint item) { change_priority(*pq, item, -1); }
void ZEPHVELD_prioq_clear(prioq* pq) { clear_queue(*pq); }
void ZEPHVELD_pq_print(const prioq* pq) { print_queue(*pq); }

int ZEPHVELD_pq_heap_sort(ZEPHVELD_vec* v) {
    return completes([&] { heap_sort({v->v, v->n}); });
}

jdxlist* ZEPHVELD_jdxlist_new(uint32_t capacity) {
    return record_or_null([&] { return new_list(capacity); });
}

void ZEPHVELD_jdxlist_free(jdxlist* list) { discard(list); }
int ZEPHVELD_jdxlist_contains(const jdxlist* list, pint index) { return list_contains(*list, index); }
int ZEPHVELD_jdxlist_contains_remove(jdxlist* list, pint index) { return remove_from_list(*list, index); }
void ZEPHVELD_jdxlist_print_as_int(const jdxlist* list) { print_list(list); }
