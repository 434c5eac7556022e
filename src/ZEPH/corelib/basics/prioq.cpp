// The exported functions of the indexed priority queue (common/records.hpp).
#include "common/records.hpp"
#include "zeph/perm.h"

using namespace veldris;

namespace {

constexpr Contracts here{"src/ZEPH/corelib/prioq"};

void require_item(const prioq& queue, Index item, const char* function = __builtin_FUNCTION()) {
    here.require(item < queue.elems_prealloc, "idx < (pq_idx_t) pq->elems_prealloc", function);
}

void require_room(const prioq& queue, const char* function = __builtin_FUNCTION()) {
    here.require(queue.size < queue.elems_prealloc, "pq->size < pq->elems_prealloc", function);
}

}  // namespace

prioq* prioq_new(uint32_t capacity) { return new_queue(capacity).release(); }
prioq* pq_new_from_array(const pq_prio_t* priorities, uint32_t n) { return queue_of(priorities, n).release(); }
void pq_free(prioq* pq) { discard(pq); }

void prioq_insert(prioq* pq, pq_idx_t item, pq_prio_t priority) {
    require_room(*pq);
    require_item(*pq, item);
    enqueue(*pq, item, priority);
}

int prioq_insert_replace_larger(prioq* pq, pq_idx_t item, pq_prio_t priority) {
    require_item(*pq, item);
    if (!is_queued(*pq, item)) require_room(*pq);
    return enqueue_or_raise(*pq, item, priority);
}

pq_idx_t pq_remove_max(prioq* pq) {
    here.require(pq->size > 0, "pq->size > 0");
    return dequeue(*pq);
}

pq_idx_t pq_get_max_index(const prioq* pq) { return pq->oind[0]; }
pq_prio_t pq_get_max_priority(const prioq* pq) { return pq->prio[pq->oind[0]]; }
void pq_heap_shiftup(prioq* pq, pq_idx_t position) { sift_up(*pq, position); }
void pq_inc1(prioq* pq, pq_idx_t item) { change_priority(*pq, item, 1); }

void pq_dec1(prioq* pq, pq_idx_t item) {
    here.require(pq->prio[item] >= 0, "pq->prio[pq->oind[p_idx]] >= (pq_prio_t) 0");
    change_priority(*pq, item, -1);
}

void prioq_clear(prioq* pq) { clear_queue(*pq); }
void pq_print(const prioq* pq) { print_queue(*pq); }
void pq_heap_sort(vec* v) { heap_sort({v->v, v->n}); }
