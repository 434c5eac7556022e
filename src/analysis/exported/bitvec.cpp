// The bit vectors of the direct solver's utility interface.
#include "analysis/exported/utility.hpp"

using namespace veldris;

namespace {

// Offers bit vectors as C functions that hand their work to the helpers of utility.hpp. Those that
// take a bit number pass it through inside() first, and those that create a vector do so within
// record_or_null.
constexpr Contracts here{"src/bitvec"};

// The default argument is evaluated at the call, so a failed check names the exported function and
// not this helper.
Index inside(const bitvec& bits, Index i, const char* function = __builtin_FUNCTION()) {
    here.require(i < bits.size, "bit < bv->size", function);
    return i;
}

}  // namespace

bitvec* ZEPHVELD_bitvec_new(uint32_t size) {
    return record_or_null([&] { return new_bits(size); });
}

bitvec* ZEPHVELD_bitvec_new_from(uint32_t size, uint32_t* array) {
    return record_or_null([&] { return borrow_bits(size, array); });
}

void ZEPHVELD_bitvec_free(bitvec* bv) { discard(bv); }
void ZEPHVELD_bitvec_clear(bitvec* bv) { clear_bits(*bv); }
void ZEPHVELD_bitvec_invert(bitvec* bv) { invert_bits(*bv); }
void ZEPHVELD_bitvec_set(bitvec* bv, uint32_t i) { set_bit(*bv, inside(*bv, i)); }
void ZEPHVELD_bitvec_unset(bitvec* bv, uint32_t i) { clear_bit(*bv, inside(*bv, i)); }
void ZEPHVELD_bitvec_unset_sloppily(bitvec* bv, uint32_t i) { clear_word_of(*bv, inside(*bv, i)); }
int ZEPHVELD_bitvec_is_set(const bitvec* bv, uint32_t i) { return bit(*bv, inside(*bv, i)); }
void ZEPHVELD_bitvec_print(const bitvec* bv) { print_bits(*bv); }

bitvec* ZEPHVELD_bitvec_copy_permute(const bitvec* bv, const perm* p) {
    here.require(bv->size == p->n, "src->size == perm->n");
    return record_or_null([&] { return permuted_bits(*bv, *p); });
}

int ZEPHVELD_bitvec_permute(bitvec* bv, const perm* p) {
    here.require(bv->size == p->n, "src->size == perm->n");
    // The permuted vector is built in full before any word is copied back. If memory runs out, bv
    // keeps its old bits and the result is 0.
    return completes([&] { std::ranges::copy(words(*permuted_bits(*bv, *p)), bv->words); });
}
