// The exported functions of bit vectors.
#include <bit>

#include "common/records.hpp"
#include "zeph/perm.h"

using namespace veldris;

namespace {

constexpr Contracts here{"src/ZEPH/corelib/bitvec"};

Index inside(const bitvec& bits, Index i, const char* function = __builtin_FUNCTION()) {
    here.require(i < bits.size, "bit < bv->size", function);
    return i;
}

// f(word, mask) for the words that hold the bits from `first` to `last`.
template <class F>
void for_each_word(const bitvec& bits, Index first, Index last, F f) {
    for (Index w = first / word_bits; w <= last / word_bits; ++w) {
        uint32_t mask = ~0u;
        if (w == first / word_bits) mask <<= first % word_bits;
        if (w == last / word_bits) mask &= ~0u >> (word_bits - 1 - last % word_bits);
        f(bits.words[w], mask);
    }
}

}  // namespace

bitvec* bitvec_new(uint32_t size) { return new_bits(size).release(); }
bitvec* bitvec_new_from(uint32_t size, uint32_t* array) { return borrow_bits(size, array).release(); }
void bitvec_release(bitvec* bv) { discard(bv); }

bitvec* bitvec_copy(const bitvec* src) {
    Owned<bitvec> copy = new_bits(src->size);
    std::ranges::copy(words(*src), copy->words);
    return copy.release();
}

void bitvec_copy_to(bitvec* to, const bitvec* src) {
    here.require(to, "dst != NULL");
    here.require(to->size == src->size, "dst->size == src->size");
    std::ranges::copy(words(*src), to->words);
}

void bitvec_clear(bitvec* bv) { clear_bits(*bv); }
void bitvec_invert(bitvec* bv) { invert_bits(*bv); }

int bitvec_is_zero(const bitvec* bv) {
    uint32_t any = 0;
    if (bv->size > 0) for_each_word(*bv, 0, bv->size - 1, [&](uint32_t word, uint32_t mask) { any |= word & mask; });
    return any == 0;
}

void bitvec_set(bitvec* bv, uint32_t i) { set_bit(*bv, inside(*bv, i)); }
void bitvec_unset(bitvec* bv, uint32_t i) { clear_bit(*bv, inside(*bv, i)); }
void bitvec_unset_sloppily(bitvec* bv, uint32_t i) { clear_word_of(*bv, inside(*bv, i)); }
int bitvec_is_set(const bitvec* bv, uint32_t i) { return bit(*bv, inside(*bv, i)); }

uint32_t bitvec_first_zero(const bitvec* bv, uint32_t start) {
    while (start < bv->size && bit(*bv, start)) ++start;
    return start;
}

void bitvec_set_range(bitvec* bv, uint32_t from, uint32_t to) {
    for_each_word(*bv, from, to, [](uint32_t& word, uint32_t mask) { word |= mask; });
}

uint32_t bitvec_add_range(bitvec* bv, uint32_t from, uint32_t to) {
    uint32_t added = 0;
    for_each_word(*bv, from, to, [&](uint32_t& word, uint32_t mask) {
        added += std::popcount(~word & mask);
        word |= mask;
    });
    return added;
}

void bitvec_unset_range_sloppily(bitvec* bv, uint32_t from, uint32_t to) {
    for_each_word(*bv, from, to, [](uint32_t& word, uint32_t) { word = 0; });
}

void bitvec_print(const bitvec* bv) { print_bits(*bv); }
