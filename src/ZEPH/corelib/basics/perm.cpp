// The exported functions of permutations and index arrays.
#include "ZEPH/corelib/basics/perm.hpp"

#include <cstdio>
#include <numeric>
#include <utility>

#include "ZEPH/corelib/basics/log.hpp"

namespace veldris::zeph {
namespace {

constexpr Source here{"src/ZEPH/corelib/perm"};

perm& given(perm* p, const char* function = __builtin_FUNCTION()) {
    here.require(p, "perm != NULL", function);
    return *p;
}

perm* like_source(perm* dst, const perm* src, const char* function = __builtin_FUNCTION()) {
    here.require(src, "src != NULL", function);
    here.require(!dst || src->n <= dst->n, "src->n <= dst->n", function);
    return dst ? dst : new_perm(src->n).release();
}

void require_in_range(const perm& p, const char* text, const char* function = __builtin_FUNCTION()) {
    for (int32_t entry : items(p)) {
        if (Index(entry) < p.n) continue;
        std::printf("%d >= %d ", entry, p.n);
        here.broken(text, function);
    }
}

}  // namespace

Owned<perm> group_by_part(perm& labels, Index parts) {
    Owned<perm> starts = filled_perm(parts + 1, 0);
    for (Index part : items(labels)) {
        if (part >= parts) give_up(Ending::contract, "perm is not consistent in build_permutation.");
        ++starts->p[part + 1];
    }
    std::partial_sum(starts->p, starts->p + starts->n, starts->p);
    const Owned<perm> part_of = copy_perm(labels), next = copy_perm(*starts);
    for (Index i = 0; i < labels.n; ++i) labels.p[next->p[part_of->p[i]]++] = int32_t(i);
    return starts;
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

perm* perm_new(uint32_t n) { return new_perm(n).release(); }
perm* perm_new_from(uint32_t n, int32_t* array) { return wrap_perm(n, array).release(); }
perm* perm_new_copy_from(uint32_t n, const int32_t* array) { return wrap_perm(n, new_copy(array, n)).release(); }
void perm_free(perm* p) { discard(p); }
void perm_set(perm* p, int32_t value) { std::ranges::fill(items(given(p)), value); }
void perm_clear(perm* p) { std::ranges::fill(items(given(p)), 0); }

void perm_ident(perm* p) {
    here.require(p, "perm");
    set_identity(*p);
}

perm* perm_copy(perm* dst, const perm* src) {
    dst = like_source(dst, src);
    std::ranges::copy(items(*src), dst->p);
    return dst;
}

perm* perm_copy_invert(perm* dst, const perm* src) {
    dst = like_source(dst, src);
    require_in_range(*src, "((unsigned) src->p[i]) < (src->n)");
    invert_perm(*dst, *src);
    return dst;
}

void perm_invert(perm* p) {
    here.require(p, "src != NULL");
    require_in_range(*p, "((unsigned int) tmp_perm->p[i]) < (perm->n)");
    invert_perm(*p, *p);
}

void perm_permute(perm* p1, const perm* p2) {
    here.require(p1, "src != NULL");
    here.require(p1->n == p2->n, "p1->n == p2->n");
    compose(*p1, *p2);
}

void perm_mirror(perm* p) { std::ranges::reverse(items(*p)); }

int perm_is_ident(const perm* p) {
    here.require(p, "perm");
    return is_identity(*p);
}

int perm_equal(const perm* p1, const perm* p2) {
    here.require(p1->n == p2->n, "perm1->n == perm2->n");
    return std::ranges::equal(items(*p1), items(*p2));
}

int perm_is_consistent(const perm* p) {
    return is_permutation(*p, [](const char* text) { log_error("%s", text); });
}

void perm_range(const perm* p, int32_t* min, int32_t* max) {
    *min = INT32_MAX;
    *max = INT32_MIN;
    for (int32_t entry : items(*p)) {
        *min = std::min(*min, entry);
        *max = std::max(*max, entry);
    }
}

void perm_print(const perm* p) { print_perm(*p); }

perm* perm_copy_condense(const perm* p, uint32_t bs) {
    here.require(bs > 0 && p->n % bs == 0, "po->n * bs == pi->n");
    Owned<perm> blocks = new_perm(p->n / bs);
    for (Index i = 0; i < p->n; ++i) {
        if (i % bs == 0)
            blocks->p[i / bs] = p->p[i] / int32_t(bs);
        else if (p->p[i] != int64_t(p->p[i - 1]) + 1)
            give_up(Ending::contract, "perm is not really blocked.");
    }
    return blocks.release();
}

void build_permutation(int nparts, perm* p, int32_t** starts) {
    here.require(p, "src != NULL");
    *starts = std::exchange(group_by_part(*p, std::max(nparts, 0))->p, nullptr);
}
