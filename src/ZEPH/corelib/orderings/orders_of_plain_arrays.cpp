// The orderings for callers without records, whose compressed rows count from 1. All work is done on a copy.
#include <algorithm>
#include <cstdio>

#include "ZEPH/corelib/orderings/bridge.hpp"
#include "ZEPH/corelib/orderings/fill_reducing.hpp"
#include "ZEPH/corelib/orderings/matchings.hpp"
#include "ZEPH/corelib/orderings/pairs.hpp"
#include "zeph/orderings.h"

namespace veldris::zeph {
namespace {

constexpr const OrderingSource& here = reorder_source;

bool indices_are_in_range(const Pattern& rows) {
    const auto is_column = [&](int column) { return 1 <= column && column <= rows.n; };
    // The starts are tested first because the number of entries follows from them: only if they
    // never decrease does each row have a valid extent. With n = 3 the columns 1, 2 and 3 pass,
    // and 0 and 4 fail.
    return std::is_sorted(rows.ia, rows.ia + rows.n + 1) && std::all_of(rows.ja, rows.ja + rows.entries(), is_column);
}

// Counts from 0. Without values it is a pattern.
Owned<smat> copy_of_rows(const Pattern& rows, const double* values, bool symmetric) {
    // n has to be known as non-negative before the row starts are read up to ia[n].
    here.require(rows.n >= 0, "*n >= 0");
    smat_source.require(rows.ia[0] == 1, "mat->ia[0] == 1");
    if (!indices_are_in_range(rows)) stop_at_bad_index();
    Owned<smat> a = as_smat(empty_csr(rows.n, rows.n, symmetric, false));
    set_room(*a, rows.entries(), values);
    std::copy_n(rows.ia, size_t(rows.n) + 1, a->ia);
    std::copy_n(rows.ja, a->nnz, a->ja);
    if (values) std::copy_n(values, a->nnz, a->a);
    // Shifts the copies of the starts and columns, so the caller's input stays counted from 1.
    count_from_zero(*a);
    return a;
}

// The record refers to the caller's array without owning it: what an ordering writes to p is
// already the output. Those positions count from 0, although the matrix arrays count from 1.
perm borrow_perm(int32_t* entries, Index n, const char* function = __builtin_FUNCTION()) {
    here.require(entries, "perm", function);
    return {n, entries};
}

// `pivot_at` receives the number of the pivot at each position of the order after the pairing.
void order_and_number_pivots(const smat& a, perm& p, vec& factors, const OrderingStep& order, int32_t* pivot_at) {
    const Owned<bitvec> singles = new_bits(a.m);
    // Fills singles, which the loop below reads, and leaves the final order in p.
    order_in_pairs(a, p, factors, match_mps, order, *singles);
    // Bits 1, 0, 0, 1 give the pivot numbers 0, 1, 1, 2. The second position of a pair is stepped
    // over, so its bit is not looked at.
    for (Index k = 0, pivot = 0; k < a.m; ++pivot) {
        const Index size = bit(*singles, k) ? 1 : 2;
        std::fill_n(pivot_at + k, size, pivot);
        k += size;
    }
}

void write_scaled_and_permuted(smat& a, const perm& p, const vec& factors, int32_t* ia, int32_t* ja, double* values) {
    // The factors belong to the old variables, so scaling has to precede the permutation. It
    // changes `a` in place, which is why callers pass their own copy.
    scale(a, factors, factors);
    const Owned<smat> b = permuted(a, p);
    count_from_one(*b);
    std::copy_n(b->ia, size_t(b->m) + 1, ia);
    std::copy_n(b->ja, b->nnz, ja);
    std::copy_n(b->a, b->nnz, values);
}

void print_beginning(const Pattern& rows, const double* values) {
    constexpr char text[] =
        "Returning Symmetric Weighted Matching Ordering + Reverse Cuthill-McKee + Scaling reordering ...";
    // An empty matrix has no first column or value to read, so 0 is printed for both.
    const bool any = rows.entries() > 0;
    for (int number : {rows.n, rows.ia[0], any ? rows.ja[0] : 0}) std::printf("%s %d\n", text, number);
    std::printf("%s %e\n", text, any ? values[0] : 0);
}

}  // namespace
}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

int smat_reordering_veldris_wsmp_(const int32_t* n, const int32_t* ia, const int32_t* ja, const double* a,
                                  int32_t* ia_out, int32_t* ja_out, double* a_out, int32_t* positions, double* scaling,
                                  int32_t* blocks, int32_t skip) {
    const Owned<smat> matrix = copy_of_rows({*n, ia, ja}, a, true);
    perm p = borrow_perm(positions, *n);
    vec factors = borrow(scaling, *n);
    // If skip is not 0, positions and scaling are inputs from an earlier call and blocks is not
    // written; otherwise all three are outputs. A given order is checked because it is about to be
    // used as indices.
    if (skip)
        here.require_permutation(p, "perm_is_consistent (perm)");
    else
        order_and_number_pivots(*matrix, p, factors, order_by_dissection, blocks);
    write_scaled_and_permuted(*matrix, p, factors, ia_out, ja_out, a_out);
    return 1;
}

int smat_reordering_match_rcm_(const int32_t* n, const int32_t* ia, const int32_t* ja, const double* a, int32_t* ia_out,
                               int32_t* ja_out, double* a_out, int32_t* positions, double* scaling, int32_t* blocks) {
    const Owned<smat> matrix = copy_of_rows({*n, ia, ja}, a, true);
    print_beginning({*n, ia, ja}, a);
    perm p = borrow_perm(positions, *n);
    vec factors = borrow(scaling, *n);
    order_and_number_pivots(*matrix, p, factors, order_by_rcm, blocks);
    std::puts("Set scaling to one e");
    // Of the results above only the pivot numbers in blocks are kept. Factors of 1 and the
    // identity make the written matrix equal to the input.
    fill(factors, 1);
    set_identity(p);
    write_scaled_and_permuted(*matrix, p, factors, ia_out, ja_out, a_out);
    return 1;
}

int smat_reordering_scaling_(const int32_t* n, const int32_t* ia, const int32_t* ja, double* a, int32_t* positions,
                             double* scaling) {
    const Owned<smat> matrix = copy_of_rows({*n, ia, ja}, a, true);
    perm p = borrow_perm(positions, *n);
    vec factors = borrow(scaling, *n);
    // The order after pairing goes to positions, but the matrix is not permuted, and the bits for
    // the singles are dropped.
    pair_and_scale(*matrix, p, factors, match_mps, *new_bits(*n));
    scale(*matrix, factors, factors);
    // Overwrites the caller's values. Scaling leaves the entries in their places, so they still
    // match ia and ja.
    std::copy_n(matrix->a, matrix->nnz, a);
    return 1;
}

int smat_reordering_spikercm_(const int32_t* n, const int32_t* ia, const int32_t* ja, const double*,
                              int32_t* positions) {
    // The order needs the pattern alone, so the values are not read and none are allocated.
    const Owned<smat> matrix = copy_of_rows({*n, ia, ja}, nullptr, false);
    perm p = borrow_perm(positions, *n);
    order_by_rcm(*matrix, p);
    return 1;
}
