// Permutations, their cycles, bit vectors, heaps and index lists: one implementation behind the exported functions of
// the iterative library and those of the direct solver's utilities. Nothing here checks its arguments.
#pragma once

#include <span>
#include <string>

#include "common/owned.hpp"
#include "veldris/records.h"

namespace veldris {

template <>
void destroy(perm* p) noexcept;
template <>
void destroy(permcycle* cycles) noexcept;
template <>
void destroy(bitvec* bits) noexcept;
template <>
void destroy(prioq* queue) noexcept;
template <>
void destroy(jdxlist* list) noexcept;

// Permutations

inline std::span<int32_t> items(const perm& p) { return {p.p, p.n}; }

Owned<perm> wrap_perm(Index n, int32_t* entries);  // takes the array over
Owned<perm> new_perm(Index n);                     // entries not set
Owned<perm> filled_perm(Index n, int32_t value);
Owned<perm> identity_perm(Index n);
Owned<perm> copy_perm(const perm& p);
Owned<perm> inverse_perm(const perm& p);

void set_identity(perm& p);
bool is_identity(const perm& p);
// to[from[i]] = i for the entries that are in range; `to` may be `from`.
void invert_perm(perm& to, const perm& from);
void compose(perm& first, const perm& then);  // first[i] = then[first[i]]
// Whether each of 0 to n - 1 occurs once. If not, `complain` receives up to three texts that say why.
bool is_permutation(const perm& p, void (*complain)(const char* text));
void print_perm(const perm& p);

// Cycles

inline std::span<Index> cycle(const permcycle& cycles, Index c) {
    return {cycles.elems + cycles.cycle_start[c], cycles.elems + cycles.cycle_start[c + 1]};
}

Owned<permcycle> new_cycles(Index n);  // none yet
Owned<permcycle> copy_cycles(Index n, Index count, const Index* elements, const Index* starts);
// Each cycle starts with its smallest index. If p is no permutation, a chain ends where it cannot go on.
Owned<permcycle> cycles_of(const perm& p);
Owned<perm> perm_of(const permcycle& cycles);
// Cycles of length 1 and 2 only; one of odd length leaves its first element single.
Owned<permcycle> split_into_pairs(const permcycle& cycles);
void print_cycles(const permcycle& cycles);
std::string cycle_histogram(const permcycle& cycles);

// Bit vectors

inline constexpr Index word_bits = 32;

inline std::span<uint32_t> words(const bitvec& bits) { return {bits.words, bits.nwords}; }
inline bool bit(const bitvec& bits, Index i) { return bits.words[i / word_bits] >> i % word_bits & 1; }
inline void set_bit(bitvec& bits, Index i) { bits.words[i / word_bits] |= 1u << i % word_bits; }
inline void clear_bit(bitvec& bits, Index i) { bits.words[i / word_bits] &= ~(1u << i % word_bits); }
inline void clear_word_of(bitvec& bits, Index i) { bits.words[i / word_bits] = 0; }

Owned<bitvec> borrow_bits(Index size, uint32_t* words);  // the words stay the caller's
Owned<bitvec> new_bits(Index size);                      // all clear
void clear_bits(bitvec& bits);
void invert_bits(bitvec& bits);                                  // the spare bits of the last word too
Owned<bitvec> permuted_bits(const bitvec& bits, const perm& p);  // bit i moves to p[i]
void print_bits(const bitvec& bits);

// Heaps

Owned<prioq> new_queue(Index capacity);
Owned<prioq> queue_of(const double* priorities, Index n);  // holds all items
inline bool is_queued(const prioq& queue, Index item) { return queue.invperm->p[item] >= 0; }
void sift_up(prioq& queue, Index position);
void enqueue(prioq& queue, Index item, double priority);
// Enqueues the item or raises its priority; false if it is there with at least this one.
bool enqueue_or_raise(prioq& queue, Index item, double priority);
void change_priority(prioq& queue, Index item, double step);
Index dequeue(prioq& queue);  // an item of the largest priority
void clear_queue(prioq& queue);
void print_queue(const prioq& queue);
void heap_sort(std::span<double> values);  // ascending

// Index lists

inline std::span<int32_t> items(const jdxlist& list) { return {list.items, size_t(list.count)}; }

Owned<jdxlist> new_list(Index capacity);
inline bool list_contains(const jdxlist& list, int32_t item) {
    return std::find(list.items, list.items + list.count, item) != list.items + list.count;
}
bool remove_from_list(jdxlist& list, int32_t item);  // the last item takes its place
void print_list(const jdxlist* list);

}  // namespace veldris
