/*
 * Chooses the columns in which a row of L may have entries, and keeps the record of which rows
 * form a pair. A symbolic pattern is computed once for the whole matrix and RowPatterns::of merely
 * cuts it off at the pivot; otherwise the object walks through powers of A, keeps the heaviest
 * columns and sorts them. The walk reads the Pairing, so a pair converted in between changes the
 * patterns that follow. Between calls the object keeps its last pattern and its marks in place_,
 * so the first row of a pair has to be asked for before the second.
 */
#include "ZEPH/corelib/precons/inverses/fsai_pattern.hpp"

#include <numeric>

#include "ZEPH/corelib/matrices/utils_sort.hpp"
#include "ZEPH/corelib/orderings/symbolic.hpp"

namespace veldris::zeph {

// The last row of a run of odd length stays single.
Pairing::Pairing(Index n, bitvec* marks) : marks_(marks), partner_(n), converted_(n) {
    // A row that is its own partner is single. Two neighbours with clear bits are paired from the
    // front: with bits 3, 4 and 5 clear between set ones, 3 and 4 pair up and 5 stays single.
    std::iota(partner_.begin(), partner_.end(), 0);
    for (Index i = 1; marks && i < n; ++i)
        if (!bit(*marks, i - 1) && !bit(*marks, i) && partner_[i - 1] == i - 1) std::swap(partner_[i - 1], partner_[i]);
}

// The caller's marks are cleared as well, so they show the new pair like a prescribed one; only
// converted_ tells the two apart.
bool Pairing::convert(Index row) {
    const Index next = row + 1;
    if (next == partner_.size() || partner_[next] != next) return false;
    std::swap(partner_[row], partner_[next]);
    for (Index i : {row, next}) {
        converted_[i] = true;
        if (marks_) clear_bit(*marks_, i);
    }
    return true;
}

Owned<smat> symbolic_pattern(const smat& a, int mode) {
    if (mode == XFSAI_MATRIX_EXPONENT) return nullptr;
    const Owned<smat> lower = transposed(*factor_pattern(a));
    return mode == XFSAI_SYMBOLIC_INVERSE ? inverse_pattern(*lower) : approximate_inverse_pattern(*lower);
}

RowPatterns::RowPatterns(Csr<double> a, const smat* symbolic, const FsaiOptions& options, const Pairing& pairing)
    : a_(a), symbolic_(symbolic), options_(options), pairing_(pairing) {
    if (!symbolic && options.exponent >= 2) place_.assign(a.rows, nowhere);
}

std::span<const Index> RowPatterns::of(Index row, Index pivot) {
    if (symbolic_) {
        const Index *first = symbolic_->ja + symbolic_->ia[row], *last = symbolic_->ja + symbolic_->ia[row + 1];
        // The binary search needs the columns of a symbolic row in increasing order.
        return {first, std::lower_bound(first, last, pivot)};
    }
    if (row == pivot) take_powers(row);  // the second row of a pair shares the pattern of the first
    return columns_;
}

// The largest entries of column i of A^exponent above its diagonal. By symmetry, rows of A stand in for its columns.
void RowPatterns::take_powers(Index i) {
    const Index first = options_.first_column(i);
    if (options_.exponent == 0) {
        columns_.resize(i - first);
        return std::iota(columns_.begin(), columns_.end(), first);
    }
    const double wanted =
        options_.fill_factor *
        (options_.fill_exponent == 0.5 ? std::sqrt(i - first) : std::pow(i - first, options_.fill_exponent));
    // With factor 1 and exponent 0.5, row 100 that begins in column 0 may keep 10 columns. The
    // bound by a_.rows keeps the conversion to Index in range, and a NaN gives 0.
    const Index limit = wanted > 0 ? Index(std::min<double>(wanted, a_.rows)) : 0;
    columns_.clear();
    weights_.clear();
    if (options_.exponent == 1) {
        for (Index k : a_.row(i))
            if (a_.columns[k] < i) take(a_.columns[k], a_.values[k]);
    } else {
        walk_powers(i, limit);
        take_whole_pairs(i);
    }
    if (columns_.size() > limit) {
        select_largest(columns_.data(), weights_.data(), columns_.size(), limit);
        columns_.resize(limit);
    }
    // From here on weights_ no longer matches columns_.
    std::ranges::sort(columns_);
}

// Walk w reaches A^(w + 1) e(i). No walk follows one that has passed the limit.
void RowPatterns::walk_powers(Index i, Index limit) {
    // Only the places touched by the last row are reset, which avoids a sweep over the whole
    // matrix for each row.
    for (const Reached& reached : reached_) place_[reached.row] = nowhere;
    reached_.clear();
    const Index first = options_.first_column(i);
    for (Index k : a_.row(i))
        if (a_.columns[k] >= first) spread(a_.columns[k], a_.values[k], first, 1);
    for (int walk = 2; walk < options_.exponent && reached_.size() <= limit; ++walk) {
        // A copy is needed because spread appends to reached_ and changes its weights while the
        // sources are being read.
        sources_ = reached_;
        for (const Reached& source : sources_) spread(source.row, source.weight, first, walk);
    }
}

void RowPatterns::spread(Index column, double weight, Index first, int walk) {
    for (Index k : a_.row(column)) {
        const Index row = a_.columns[k];
        const double product = a_.values[k] * weight;
        if (row < first || !(std::abs(product) > options_.drop)) continue;
        if (place_[row] == nowhere) {
            place_[row] = reached_.size();
            reached_.push_back({row, walk, product});
        } else {
            Reached& reached = reached_[place_[row]];
            // Products of one walk add up, while the first one of a later walk replaces the old
            // weight: 0.5 from walk 1, then 0.2 and 0.1 in walk 2, give 0.3. A row that a later
            // walk misses keeps its weight.
            reached.weight = std::exchange(reached.walk, walk) == walk ? reached.weight + product : product;
        }
    }
}

// Both rows of a prescribed pair get the weight of the first one that was reached. Converted pairs are left out.
void RowPatterns::take_whole_pairs(Index i) {
    for (const Reached& reached : reached_) {
        if (reached.row >= i || pairing_.is_converted(reached.row)) continue;
        const Index partner = pairing_.partner(reached.row);
        // If both rows were reached, the lower one brings in the pair, and taking it here too
        // would duplicate the columns.
        if (partner < reached.row && place_[partner] != nowhere) continue;
        take(reached.row, reached.weight);
        if (partner != reached.row) take(partner, reached.weight);
    }
}

void RowPatterns::take(Index column, double weight) {
    columns_.push_back(column);
    weights_.push_back(weight);
}

}  // namespace veldris::zeph
