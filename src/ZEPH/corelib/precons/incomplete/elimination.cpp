/*
 * Factors a symmetric matrix into L D L' pivot by pivot, computing a column from the matrix and
 * the finished columns when its row reaches the front of the queue. form_column and form_partner
 * fill two accumulators that accept then reads, so forming must come first. accept thins the
 * column, mends the diagonal, retires the pivot rows and stores L; leave_the_rest turns what still
 * waits into the Schur complement. State is kept by label until finish renumbers it and gives the
 * factor away, which ends the use of the object.
 */
#include "ZEPH/corelib/precons/incomplete/elimination.hpp"

namespace veldris::zeph {
namespace {

[[noreturn]] void refuse_infinite() {
    refuse(Refusal{"the factor is finite"}, "The incomplete LDL^T factor is singular or not finite.");
}

// E starts as zero and is written for pairs alone, so a single pivot has no coupling. The order is
// copied because finish overwrites it.
Owned<ildlt_info> new_factor_record(const smat& a, const perm* start) {
    if (start && (start->n != a.m || !is_permutation(*start, [](const char* text) { log_error("%s", text); })))
        refuse(Refusal{"perm_is_consistent (perm) && perm->n == A->m"},
               "The given order is no permutation of the rows.");
    Owned<ildlt_info> factor = new_record<ildlt_info>();
    factor->D = new_vec(a.m, a.is_complex).release();
    factor->E = zero_vec(a.m, a.is_complex).release();
    factor->piv2x2 = new_bits(a.m).release();
    factor->perm = (start ? copy_perm(*start) : identity_perm(a.m)).release();
    factor->owns_perm = 1;
    return factor;
}

template <class V>
NewCsr both_triangles_by_label(Csr<V> a, const int32_t* labels) {
    return collect<V>(a.rows, a.rows, false, [&](auto put) {
        a.for_each_full([&](Index i, Index j, Index k) { put(labels[i], labels[j], a.values[k]); });
    });
}

template <class V>
Scratch<V> target_by_label(const vec& target, const perm& labels) {
    Scratch<V> by_label(labels.n);
    visit_entries(target, [&]<class T>(std::span<T> values) {
        if constexpr (std::is_convertible_v<T, V>)
            for (Index i = 0; i < labels.n; ++i) by_label[labels.p[i]] = values[i];
    });
    return by_label;
}

}  // namespace

void admit_target(const vec* target, const smat& a) {
    if (!target) refuse(Refusal{"compens_target != NULL"}, "Compensation needs a target vector.");
    if (target->n != a.m) refuse(Refusal{"compens_target->n == A->m"}, "The target vector has the wrong length.");
    if (target->is_complex && !a.is_complex)
        refuse(Refusal{"compens_target->is_complex == 0"}, "A real matrix needs a real target vector.");
    // compensated() divides by target entries. Written as a negation, the test also refuses a norm
    // that is NaN.
    if (a.m > 0 && !(min_norm(*target) > 0))
        refuse(Refusal{"compens_target->v[i] != 0"}, "The target vector has a zero.");
}

Index completed_length(const smat& a, Index i) {
    const Csr<NoValue> rows = pattern(a);
    return rows.length(i) + (rows.find(i, i) == rows.absent);
}

uint64_t completed_entries(const smat& a) {
    uint64_t stored = 0;
    for (Index i = 0; i < a.m; ++i) stored += completed_length(a, i);
    // One triangle is stored, and doubling it counts the diagonal twice: 3 rows with 2 entries
    // beside the diagonal store 5, and the whole matrix has 2 * 5 - 3 = 7.
    return a.sym ? 2 * stored - a.m : stored;
}

Index announce_fill_limit(const Source& source, int strategy, const smat& a, double fill) {
    const Index limit = fill_limit(completed_entries(a), a.m, fill, a.m);
    if (strategy == ZEPH_FILL_MAX_AVERAGE)
        source.debug(" - Determine max_fill on avg. row length (max: %d).\n", saturated(limit));
    else if (strategy == ZEPH_FILL_MAX_PER_COLUMN)
        source.debug(" - Determine max_fill per col.\n");
    else
        unknown_fill_strategy(strategy);
    return limit;
}

// The order of the members matters: factor_ must hold the permutation before matrix_ and target_
// are relabelled by it, and compensation_ takes its size from target_. d_ and e_ point into
// vectors that factor_ owns.
template <class V>
Elimination<V>::Elimination(const smat& a, const perm* start, const vec* target)
    : factor_(new_factor_record(a, start)),
      matrix_(as_smat(both_triangles_by_label(view<V>(a), factor_->perm->p))),
      noise_(rounding_on_diagonal(*matrix_)),
      target_(target ? target_by_label<V>(*target, *factor_->perm) : Scratch<V>()),
      compensation_(target_.size()),
      l_(a.m, a.m, false, uint64_t(a.nnz) * 2),
      d_(entries<V>(*factor_->D).data()),
      e_(entries<V>(*factor_->E).data()),
      first_waiting_(a.m),
      positions_(a.m, waits),
      queue_(a.m),
      columns_of_rows_(a.m),
      column_(a.m),
      partner_column_(a.m),
      survivors_(a.m) {}

template <class V>
Index Elimination<V>::find_entry(Csr<V> l, Index column, Index row) const {
    // The search has no bound, so the row must still wait in this column. In a paired column it
    // steps over the marks and returns the first slot of the two.
    Index at = first_waiting_[column];
    while (l.columns[at] != row) ++at;
    return at;
}

// column = A(:, row) - L D L(row, :)', in the waiting rows. The row itself is listed first.
template <class V>
void Elimination<V>::form(SparseAccumulator<V>& column, Index row) {
    const Csr<V> a = view<V>(*matrix_), l = l_.so_far();
    column.clear();
    // Listing the row first, even where the matrix stores no diagonal entry, lets rows() skip it
    // by leaving out the first element.
    column.add(row, V());
    for (Index at : a.row(row))
        if (positions_[a.columns[at]] == waits) column.add(a.columns[at], a.values[at]);

    const bitvec pairs = *factor_->piv2x2;
    columns_of_rows_.for_each(row, [&](Index j) {
        const V* own = l.values + find_entry(l, j, row);
        if (!bit(pairs, j)) return column.add_row(-(d_[j] * own[0]), l, j, first_waiting_[j]);
        // The two entries of this row go through the 2x2 block of D, without conjugation. With d =
        // 2 and 3, e = 1 and own = (1, 2), first is 4 and second is 7, so a row with L entries (1,
        // 1) loses 11.
        const V first = d_[j] * own[0] + e_[j] * own[1];
        const V second = e_[j] * own[0] + d_[j + 1] * own[1];
        for (size_t at = first_waiting_[j], end = l.starts[j + 1]; at < end; at += 2)
            column.add(l.columns[at], -(l.values[at] * first + l.values[at + 1] * second));
    });
}

// Where the diagonal entry has cancelled but for rounding, all that is only rounding becomes 0: no pivot must stand on
// it. Beside a larger pivot it does no harm.
template <class V>
V Elimination<V>::form_column() {
    const Index row = queue_.front();
    form(column_, row);
    const double* noise = noise_->v;
    // The bound for an entry is the geometric mean of two diagonal bounds: 1e-16 and 1e-14 give
    // 1e-15. Taking the roots first keeps the product of tiny bounds from underflowing.
    if (modulus(column_[row]) <= noise[row])
        for (Index i : column_.listed())
            if (modulus(column_[i]) <= std::sqrt(noise[i]) * std::sqrt(noise[row])) column_[i] = V();
    return column_[row];
}

template <class V>
PairPivot<V> Elimination<V>::form_partner(Index row) {
    partner_ = row;
    form(partner_column_, row);
    // Joins both patterns without the pivot rows, each row once. If the front row 0 lists 0, 2, 3
    // and the partner 2 lists 2, 0, 3, 5, the result is 5, 3. The front row needs no test of its
    // own, as column_ lists it.
    pair_rows_.clear();
    for (Index i : partner_column_.listed())
        if (!column_.is_listed(i) && i != partner_) pair_rows_.push_back(i);
    for (Index i : rows())
        if (i != partner_) pair_rows_.push_back(i);
    return {column_[queue_.front()], column_[partner_], partner_column_[partner_]};
}

template <class V>
double Elimination<V>::largest_below() const {
    double largest = 0;
    for (Index i : rows()) largest = std::max(largest, modulus(column()[i]));
    return largest;
}

// The front row takes the next position, and the finished columns leave it behind.
template <class V>
void Elimination<V>::retire_front(V diagonal) {
    if (!is_finite(diagonal)) refuse_infinite();
    const Index row = queue_.pop();
    const Csr<V> l = l_.so_far();
    const bitvec pairs = *factor_->piv2x2;
    columns_of_rows_.drain(row, [&](Index j) {
        // In a pair each row takes two slots, its label and pair_mark, so a swap moves two values
        // but one label. Waiting rows 5, 7, 9 become 7, 5, 9 when row 7 retires, and the waiting
        // part then begins at 5.
        const Index front = first_waiting_[j], at = find_entry(l, j, row), width = 1 + bit(pairs, j);
        if (at != front) {
            std::swap(l.columns[at], l.columns[front]);
            std::swap_ranges(l.values + at, l.values + at + width, l.values + front);
        }
        first_waiting_[j] = front + width;
    });
    first_waiting_[position_] = l.starts[position_];
    d_[position_] = diagonal;
    positions_[row] = position_++;
}

// The rows that a pivot with so many columns keeps, sorted.
template <class V>
template <class Size>
std::span<const Index> Elimination<V>::thin(std::span<const Index> rows, Size size, Thinning thinning, int columns) {
    for (Index i : rows) {
        const double merit = size(i);
        survivors_.add_if(exceeds(merit, thinning.threshold), i, merit);
    }
    const Index passed = survivors_.count();
    EliminationCounts::Rows& counted = columns == 1 ? counts_.below_singles : counts_.below_pairs;
    counted.passed += passed;
    counted.dropped += rows.size() - passed;
    if (passed > thinning.limit) {
        ++counts_.clipped_columns;
        counts_.clipped_entries += uint64_t(columns) * (passed - thinning.limit);
    }
    return survivors_.take_largest(thinning.limit);
}

// A lost entry w(i, j) adds w t(i) / t(j) to the diagonal entry j, and w t(j) / t(i) to the later entry i.
template <class V>
V Elimination<V>::compensated(V diagonal, Index row, const V* column, std::span<const Index> rows,
                              std::span<const Index> kept) {
    // With w = 6, t(j) = 1 and t(i) = 2, diagonal j gains 12 and diagonal i gains 3, so both rows
    // times t come out as before. `kept` must be sorted for the binary search. The result includes
    // what earlier columns have left for this row.
    if (target_.empty()) return diagonal;
    for (Index i : rows) {
        if (std::ranges::binary_search(kept, i)) continue;
        compensation_[row] += column[i] * target_[i] / target_[row];
        compensation_[i] += column[i] * target_[row] / target_[i];
    }
    return diagonal + compensation_[row];
}

template <class V>
void Elimination<V>::store(Index row, V value) {
    if (!is_finite(value)) refuse_infinite();
    l_.add(row, value);
}

template <class V>
void Elimination<V>::accept(V pivot, Thinning thinning) {
    // Rows are judged by w before the division, so the threshold is on the scale of the remaining
    // matrix. A pivot of 0 has an infinite reciprocal and is refused.
    const V* w = column();
    const auto kept = thin(
        rows(), [w](Index i) { return modulus(w[i]); }, thinning, 1);
    pivot = compensated(pivot, queue_.front(), w, rows(), kept);
    const V reciprocal = 1.0 / pivot;
    if (!is_finite(reciprocal)) refuse_infinite();

    const Index k = position_;
    retire_front(pivot);
    for (Index i : kept) {
        store(i, w[i] * reciprocal);
        columns_of_rows_.add(i, k);
    }
    l_.end_row();
}

template <class V>
void Elimination<V>::accept(PairPivot<V> pivot, Thinning thinning) {
    const V *w1 = column(), *w2 = partner_column();
    // A row is judged by the larger of its two entries, and both stay or go together, as the
    // paired storage needs.
    const auto kept = thin(
        pair_rows_, [=](Index i) { return larger(modulus(w1[i]), modulus(w2[i])); }, thinning, 2);
    pivot.first = compensated(pivot.first, queue_.front(), w1, pair_rows_, kept);
    pivot.second = compensated(pivot.second, partner_, w2, pair_rows_, kept);
    const InverseOfPair inverse(pivot);
    for (V entry : inverse.times({V(1), V(1)}))
        if (!is_finite(entry) || !is_finite(pivot.beside)) refuse_infinite();

    ++counts_.pairs;
    counts_.interchanges += partner_ != queue_.second();
    queue_.exchange_with_second(partner_);
    const Index k = position_;
    e_[k] = pivot.beside;
    // Both bits are set because a backward sweep meets the pair at its second column and a forward
    // sweep at its first.
    set_bit(*factor_->piv2x2, k);
    set_bit(*factor_->piv2x2, k + 1);
    retire_front(pivot.first);
    retire_front(pivot.second);
    for (Index i : kept) {
        const auto [l1, l2] = inverse.times({w1[i], w2[i]});
        store(i, l1);
        store(pair_mark, l2);
        columns_of_rows_.add(i, k);
    }
    // The entries of the pair all lie in column k; this also closes column k + 1, which stays
    // empty.
    l_.end_rows_before(position_);
}

// These columns update no others, so they join no list.
template <class V>
void Elimination<V>::leave_the_rest(std::optional<double> tolerance) {
    factor_->schur_size = queue_.waiting();
    while (queue_.waiting()) {
        const V diagonal = form_column();
        // With no rows given, this adds just what earlier columns have left for the row. The
        // entries stored below are not divided by the pivot, since they belong to the Schur
        // complement itself.
        retire_front(compensated(diagonal, queue_.front(), column(), {}, {}));
        for (Index i : rows())
            if (!tolerance || exceeds(modulus(column_[i]), *tolerance * modulus(diagonal))) store(i, column_[i]);
        l_.end_row();
    }
}

template <class V>
Owned<ildlt_info> Elimination<V>::finish() {
    const Index n = position_;
    factor_->L = as_smat(l_.finish()).release();
    const Csr<V> l = view<V>(*factor_->L);
    // Once all rows are retired, sorted positions mean that each label equals its position and
    // nothing needs renaming. Otherwise perm is carried on from label to position.
    if (!std::ranges::is_sorted(positions_)) {
        for (int32_t& label : items(*factor_->perm)) label = positions_[label];
        for (Index& label : std::span(l.columns, l.entries()))
            if (label != pair_mark) label = positions_[label];
    }
    // The swaps in retire_front have put the earlier columns in order of position; the Schur
    // columns are still in the order in which they were formed.
    for (Index k = n - factor_->schur_size; k < n; ++k) sort_row(l, k);
    factor_->work_x = new_vec(n, is_complex<V>).release();
    factor_->work_y = new_vec(n, is_complex<V>).release();
    return std::move(factor_);
}

template class Elimination<double>;
template class Elimination<Complex>;

}  // namespace veldris::zeph
