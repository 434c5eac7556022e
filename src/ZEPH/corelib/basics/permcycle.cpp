// The cycles of a permutation, and index lists.
#include "ZEPH/corelib/basics/log.hpp"
#include "common/records.hpp"
#include "zeph/perm.h"

using namespace veldris;

namespace {
constexpr zeph::Source here{"src/ZEPH/corelib/permcycle"};
}

permcycle* permcycle_new(uint32_t n) { return new_cycles(n).release(); }

permcycle* permcycle_new_copy_from(uint32_t n, uint32_t ncycles, const uint32_t* elems, const uint32_t* starts) {
    return copy_cycles(n, ncycles, elems, starts).release();
}

permcycle* permcycle_new_from(const perm* p) { return cycles_of(*p).release(); }
void permcycle_free(permcycle* pc) { discard(pc); }
perm* permcycle_to_new_perm(const permcycle* pc) { return perm_of(*pc).release(); }
permcycle* permcycle_split_2(const permcycle* pc) { return split_into_pairs(*pc).release(); }

void permcycle_map_2_cycles(const permcycle* pc, perm* map, bitvec* mark_1x1) {
    here.require(pc, "pc");
    here.require(map, "map");
    here.require(mark_1x1, "mark_1x1");
    for (Index c = 0; c < pc->ncycles; ++c) {
        const auto members = cycle(*pc, c);
        if (members.size() == 1) {
            here.require(members[0] < mark_1x1->size, "bit < bv->size");
            set_bit(*mark_1x1, members[0]);
        } else {
            map->p[members[0]] = int32_t(members[1]);
            map->p[members[1]] = int32_t(members[0]);
        }
    }
}

void permcycle_print(const permcycle* pc) { print_cycles(*pc); }
void permcycle_print_hist(const permcycle* pc) { zeph::log_statistics("%s", cycle_histogram(*pc).c_str()); }

jdxlist* jdxlist_new(uint32_t capacity) { return new_list(capacity).release(); }
void jdxlist_free(jdxlist* list) { discard(list); }
int jdxlist_contains(const jdxlist* list, int32_t value) { return list_contains(*list, value); }
int jdxlist_contains_remove(jdxlist* list, int32_t value) { return remove_from_list(*list, value); }
void jdxlist_print_as_int(const jdxlist* list) { print_list(list); }
