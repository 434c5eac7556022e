// The left-looking incomplete L D L' behind all symmetric kinds. It forms columns and stores them; a kind is a loop
// around it that decides which pivots to take and what to drop:
//
//     while (elimination.queue().waiting()) {
//         const V d = elimination.form_column();
//         elimination.delay();                                         // one of these three
//         elimination.accept(d, thinning);
//         elimination.accept(elimination.form_partner(row), thinning);
//     }
//     factor = elimination.finish();
//
// Until the end, rows are known by their labels (pivot_queue.hpp), so a delay or an interchange moves nothing in L. A
// column is stored sorted by label. When a row is done, its entry moves to the front of those that still wait, where it
// nearly always is already; the finished column is therefore sorted by position.
#pragma once

#include <optional>

#include "ZEPH/corelib/matrices/pair_pivot.hpp"
#include "ZEPH/corelib/precons/admission.hpp"
#include "ZEPH/corelib/precons/incomplete/dropping.hpp"
#include "ZEPH/corelib/precons/incomplete/ldlt_factor.hpp"
#include "ZEPH/corelib/precons/incomplete/pivot_queue.hpp"
#include "ZEPH/corelib/precons/incomplete/survivors.hpp"

namespace veldris::zeph {

inline constexpr char this_ldlt[] = "This incomplete LDL^T";  // in refusals
inline constexpr char symmetric_only[] = "Use ILDL^T only with really symmetric matrices!";

// Refuses a target that an Elimination cannot take.
void admit_target(const vec* target, const smat& a);

// The entries that row i stores, and the whole matrix has, once the diagonal is complete.
Index completed_length(const smat& a, Index i);
uint64_t completed_entries(const smat& a);

// Logs the fill strategy, and aborts for an unknown one. Returns the limit that goes by the mean row.
Index announce_fill_limit(const Source& source, int strategy, const smat& a, double fill);

// A pivot of this size in the direction of d, where 0 counts as negative.
template <class V>
V raised_to(double size, V d) {
    return d == V() ? V(-size) : size * (d / modulus(d));
}

// Such a 2x2 pivot is worse than its first column alone.
template <class V>
bool is_singular(const PairPivot<V>& pair) {
    return modulus(pair.relative_determinant()) < 1e-8;
}

template <class V>
double largest_entry(const PairPivot<V>& pair) {
    return std::max({modulus(pair.first), modulus(pair.beside), modulus(pair.second)});
}

// A column keeps the rows above the threshold, and of those the `limit` largest.
struct Thinning {
    double threshold;
    Index limit;
};

struct EliminationCounts {
    struct Rows {
        uint64_t dropped = 0, passed = 0;  // by the threshold
    };
    Rows below_singles, below_pairs;
    uint64_t clipped_entries = 0;  // by the limit
    int32_t clipped_columns = 0, pairs = 0, interchanges = 0;
};

template <class V>
class Elimination {
public:
    // `start` takes an index of `a` to its label, and is refused if it is no permutation. With a target t, all that is
    // dropped is made up for in D, so that the factor times t is A t.
    explicit Elimination(const smat& a, const perm* start = nullptr, const vec* target = nullptr);

    // The queue starts empty: the rows up to this label join it.
    void admit(Index end) { queue_.admit(end); }
    const PivotQueue& queue() const { return queue_; }
    Index position() const { return position_; }  // of the next pivot

    // The column of the front row in the remaining matrix. Returns its diagonal entry.
    V form_column();
    // After that, the column of another waiting row as well. Returns the pivot that the two would make.
    PairPivot<V> form_partner(Index row);

    // The formed columns by label, and where they have entries outside the pivot.
    const V* column() const { return column_.values(); }
    const V* partner_column() const { return partner_column_.values(); }
    std::span<const Index> rows() const { return column_.listed().subspan(1); }
    std::span<const Index> pair_rows() const { return pair_rows_; }
    Index partner() const { return partner_; }

    V below_diagonal() const { return queue_.waiting() > 1 ? column()[queue_.second()] : V(); }
    double largest_below() const;

    // Accepting refuses the setup if the factor would not be finite. The pivot may differ from what was formed.
    void delay() { queue_.delay_front(); }
    void accept(V pivot, Thinning thinning);
    void accept(PairPivot<V> pivot, Thinning thinning);
    // All that wait become the Schur complement. With a tolerance, it drops entries of at most that times their
    // diagonal.
    void leave_the_rest(std::optional<double> tolerance);

    const EliminationCounts& counts() const { return counts_; }
    Owned<ildlt_info> finish();  // its own `perm` takes an index of `a` to its position

private:
    void form(SparseAccumulator<V>& column, Index row);
    Index find_entry(Csr<V> l, Index column, Index row) const;
    void retire_front(V diagonal);
    template <class Size>
    std::span<const Index> thin(std::span<const Index> rows, Size size, Thinning thinning, int columns);
    V compensated(V diagonal, Index row, const V* column, std::span<const Index> rows, std::span<const Index> kept);
    void store(Index row, V value);

    static constexpr Index waits = ~Index(0);

    Owned<ildlt_info> factor_;          // `perm` leads to the labels until the end
    Owned<smat> matrix_;                // both triangles, by label
    Owned<vec> noise_;                  // on the diagonal, by label
    Scratch<V> target_, compensation_;  // by label; empty without a target
    CsrBuilder<V> l_;
    V *d_, *e_;
    Scratch<Index> first_waiting_;  // for each finished column, where its entries in waiting rows begin
    Scratch<Index> positions_;      // for each label, or `waits`
    Index position_ = 0;
    PivotQueue queue_;
    ColumnsOfRows columns_of_rows_;

    SparseAccumulator<V> column_, partner_column_;
    Index partner_ = 0;
    Scratch<Index> pair_rows_;
    Survivors survivors_;
    EliminationCounts counts_;
};

// What the drop tolerance is multiplied by for the formed column, in the kinds without an estimate of the inverse.
inline double drop_reference(int style, double diagonal, const Elimination<double>& elimination) {
    if (style == ZEPH_DROP_BY_NORM) return std::max(std::abs(diagonal), elimination.largest_below());
    return style == ZEPH_DROP_BY_DIAGONAL ? std::abs(diagonal) : 0;
}

}  // namespace veldris::zeph
