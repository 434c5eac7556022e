// The weights W with which a fine point takes the values of the coarse points that it depends on strongly. All three
// rules keep a constant vector where the rows of the matrix add up to zero.
#include "ZEPH/corelib/basics/lapack.hpp"
#include "ZEPH/corelib/basics/numbers.hpp"
#include "ZEPH/corelib/matrices/blocks.hpp"
#include "ZEPH/corelib/precons/multilevel/grid_coarsening.hpp"
#include "common/threads.hpp"

namespace veldris::zeph {
namespace {

constexpr Source here{"src/ZEPH/corelib/amg_interpolation"};

// The default argument is evaluated at the call, so a failed check names the calling function and
// not this one.
void require_operands(const smat& a_ff, const smat& a_fc, uint64_t rows_with_norm,
                      const char* function = __builtin_FUNCTION()) {
    here.require(a_ff.m == a_fc.m, "A_ff->m == A_fc->m", function);
    here.require(a_fc.m <= rows_with_norm, "A_fc->m <= norms->n", function);
}

struct SignedSums {
    double negative = 0, positive = 0;

    void add(double a) { (a < 0 ? negative : positive) += a; }
};

// The weights of one block row after the other.
class BlockWeights {
public:
    BlockWeights(const smat& a_ff, const smat& a_fc, Index size)
        : ff_(in_dense_blocks(a_ff, size)),
          fc_(in_dense_blocks(a_fc, size)),
          size_(size),
          diagonal_(ff_->bn2),
          others_(ff_->bn2),
          pivots_(size),
          weights_(a_fc.m, a_fc.n, false, uint64_t(fc_->nzb) * fc_->bn2) {}

    // Each strong block gets a share of -inv(D) N in proportion to its norm, where D is the
    // diagonal block and N the sum of all others in the row. Norms of 3 and 1 give shares of 3/4
    // and 1/4. The shares add up to one, so if the block row maps a constant to zero, the weights
    // reproduce that constant.
    void add_row(Index i, double least_strong_norm) {
        if (pattern(*fc_).length(i) == 0) log_warning("No interpolation block in row %3d.", i);
        sum_blocks(i);
        divide_by_diagonal(i);
        const double strong_sum = find_strong_blocks(i, least_strong_norm);
        // Without strong blocks strong_sum is 0, but then the loop over them is empty and nothing
        // is divided. The rows are still ended, so that later points keep their row numbers.
        for (int r = 0; r < size_; ++r) {
            for (const auto [column, norm] : strong_)
                for (int c = 0; c < size_; ++c)
                    weights_.add(column * size_ + c, -norm / strong_sum * others_[at(r, c)]);
            weights_.end_row();
        }
    }

    Owned<smat> finish() { return as_smat(weights_.finish()); }

private:
    struct StrongBlock {
        Index column;
        double norm;
    };

    size_t at(int r, int c) const { return size_t(c) * size_ + r; }  // column by column, for LAPACK

    void sum_blocks(Index i) {
        const auto add = [&](Scratch<double>& sum, Dense block) {
            for_each_entry(block, [&](int r, int c, double value) { sum[at(r, c)] += value; });
        };
        std::ranges::fill(diagonal_, 0);
        std::ranges::fill(others_, 0);
        // Couplings to other fine points are lumped into N together with the coarse ones, so their
        // effect is spread over the strong coarse blocks.
        for (Index k : pattern(*ff_).row(i)) add(ff_->ja[k] == i ? diagonal_ : others_, block_at(*ff_, k));
        for (Index k : pattern(*fc_).row(i)) add(others_, block_at(*fc_, k));
    }

    // N = inv(D) N
    void divide_by_diagonal(Index i) {
        // The factors overwrite diagonal_, which sum_blocks() fills anew for the next row. A zero
        // pivot is refused here, before the solution would divide by it.
        int info = 0;
        lapack::dgetrf(size_, size_, diagonal_.data(), size_, pivots_.data(), info);
        if (info != 0) refuse("The diagonal block of fine point %u is singular.", i);
        lapack::dgetrs('N', size_, size_, diagonal_.data(), size_, pivots_.data(), others_.data(), size_, info);
    }

    // Returns the sum of their norms.
    double find_strong_blocks(Index i, double least_norm) {
        strong_.clear();
        double sum = 0;
        for (Index k : pattern(*fc_).row(i)) {
            const double norm = inf_norm(block_at(*fc_, k));
            // Blocks of norm 0 are dropped even if the threshold is 0. Otherwise a row could have
            // strong blocks whose norms add up to 0, and the shares would be 0/0.
            if (norm < least_norm || norm == 0) continue;
            strong_.push_back({fc_->ja[k], norm});
            sum += norm;
        }
        return sum;
    }

    const SerialBlas serial_;
    Owned<bmat> ff_, fc_;
    int size_;
    Scratch<double> diagonal_, others_;
    Scratch<int> pivots_;
    Scratch<StrongBlock> strong_;
    CsrBuilder<double> weights_;
};

}  // namespace

// The strong negative couplings to coarse points stand in for all negative ones. The positive ones go to the diagonal,
// unless one of them is strong.
Owned<smat> standard_interpolation(const smat& a_ff, const smat& a_fc, const vec& norms, double theta_neg,
                                   double theta_pos) {
    require_operands(a_ff, a_fc, norms.n);
    const Csr<double> ff = real_view(a_ff), fc = real_view(a_fc);
    CsrBuilder<double> weights(fc.rows, fc.cols, false, fc.entries());
    for (Index i = 0; i < fc.rows; ++i) {
        // The comparison is strict, so a zero entry is never strong as long as the thresholds are
        // not negative.
        const auto is_strong = [&](double a) { return std::abs(a) > (a < 0 ? theta_neg : theta_pos) * norms.v[i]; };
        SignedSums all, strong;
        double diagonal = 0;
        for (Index k : fc.row(i)) {
            all.add(fc.values[k]);
            if (is_strong(fc.values[k])) strong.add(fc.values[k]);
        }
        for (Index k : ff.row(i)) {
            if (ff.columns[k] == i)
                diagonal += ff.values[k];
            else
                all.add(ff.values[k]);
        }
        // Scales the strong negative couplings up to the sum of all negative ones. With a diagonal
        // of 4, strong couplings -1 and -2 and a weak one of -1, alpha is 4/3 and the weights are
        // 1/3 and 2/3, which add up to 1. The 1 in the other case is never used, as there is no
        // strong negative entry then.
        const double alpha = strong.negative < 0 ? all.negative / strong.negative : 1;
        if (!(strong.positive > 0)) diagonal += all.positive;
        // A diagonal that is mere rounding error counts as zero. The point then gets an empty row
        // instead of huge weights.
        if (std::abs(diagonal) <= rounding_in(norms.v[i])) diagonal = 0;
        for (Index k : fc.row(i)) {
            const double a = fc.values[k];
            if (diagonal != 0 && is_strong(a)) weights.add(fc.columns[k], a < 0 ? -alpha * a / diagonal : 0);
        }
        weights.end_row();
    }
    return as_smat(weights.finish());
}

Owned<smat> block_interpolation(const smat& a_ff, const smat& a_fc, const vec& norms, Index block_size, double theta) {
    // The norms belong to block rows here, not to single rows, hence the factor.
    require_operands(a_ff, a_fc, uint64_t(norms.n) * block_size);
    here.debug("AMG Block Interpolation ...\n");
    BlockWeights weights(a_ff, a_fc, block_size);
    for (Index i = 0; i < a_fc.m / block_size; ++i) weights.add_row(i, theta * norms.v[i]);
    return weights.finish();
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

smat* rs_standard_interpolation(const smat* A_ff, const smat* A_fc, const vec* norms, double theta_neg,
                                double theta_pos) {
    return standard_interpolation(*A_ff, *A_fc, *norms, theta_neg, theta_pos).release();
}

smat* exact_constant_interpolation(const smat*, const smat* A_fc, const vec* norms, double theta) {
    here.require(A_fc->m <= norms->n, "A_fc->m <= norms->n");
    Owned<smat> weights = copy(*A_fc);
    // With theta and the norms not negative, only negative entries pass. The sum of a row that
    // keeps entries is therefore below zero, and the division below gives positive weights: -1 and
    // -3 become 0.25 and 0.75. A row that keeps none is skipped by both loops.
    const auto is_strong = [&](Index i, Index, double a) { return -a > theta * norms->v[i]; };
    resize(*weights, rebuild_rows(real_view(*weights), is_strong));
    const Csr<double> w = view<double>(*weights);
    for (Index i = 0; i < w.rows; ++i) {
        double sum = 0;
        for (Index k : w.row(i)) sum += w.values[k];
        for (Index k : w.row(i)) w.values[k] /= sum;
    }
    return weights.release();
}

smat* amg_block_interpolation(const smat* A_ff, const smat* A_fc, const vec* norms, int bs, double theta) {
    // The refusal of a singular block is turned into stop() here, so it does not reach the caller
    // of this C interface as an exception.
    try {
        return block_interpolation(*A_ff, *A_fc, *norms, bs, theta).release();
    } catch (const Refusal&) {
        stop(Ending::numerical, "Error after DGETRF: a diagonal block is singular.\n");
    }
}
