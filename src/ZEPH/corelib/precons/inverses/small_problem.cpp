/*
 * Sets up and solves one small least-squares problem after the other in buffers that are kept.
 * pose() comes first: it numbers the touched columns as equations and clears the right-hand side,
 * which an aim function then fills. Either solver follows, a dense one by LAPACK or an iterative
 * one that only multiplies by B and its transpose.
 */
#include "ZEPH/corelib/precons/inverses/small_problem.hpp"

#include "ZEPH/corelib/basics/numbers.hpp"
#include "ZEPH/corelib/matrices/dense.hpp"

namespace veldris::zeph {

// Numbers come in the order of first touch: rows with columns 5, 9 and then 9, 2 give the
// equations 0, 1, 1, 2.
Index SmallProblem::equation_for(Index column) {
    if (equation_of_[column] == none) {
        equation_of_[column] = equations();
        columns_.push_back(column);
    }
    return equation_of_[column];
}

void SmallProblem::pose(std::span<const Index> rows, Index first, Index end) {
    // Undoes only the marks of the previous problem, for which columns_ must still be intact.
    // Clearing the whole map would cost time in proportion to the order of the matrix.
    for (Index column : columns_) equation_of_[column] = none;
    columns_.clear();
    starts_.resize(1);
    size_t most = 0;
    for (Index i : rows) most += a_.length(i);
    // These two only grow, so their size says nothing about B. Its number of entries is
    // starts_.back().
    if (values_.size() < most) {
        equations_.resize(most);
        values_.resize(most);
    }
    Index count = 0;
    for (Index i : rows) {
        for (Index k : a_.row(i)) {
            if (a_.columns[k] < first || a_.columns[k] >= end) continue;
            equations_[count] = equation_for(a_.columns[k]);
            values_[count++] = a_.values[k];
        }
        starts_.push_back(count);
    }
    r_.assign(equations(), 0);
}

bool SmallProblem::aim_at_unit_vector(Index column) {
    const Index equation = equation_of_[column];
    if (equation != none) r_[equation] = 1;
    // A column outside the problem has the number `none`, which no entry carries, so the search
    // then fails too. Stored zeros do not count.
    for (Index k = 0; k < starts_.back(); ++k)
        if (equations_[k] == equation && values_[k] != 0) return true;
    return false;
}

void SmallProblem::aim_against_row(Index row) {
    for (Index k : a_.row(row))
        if (const Index equation = equation_of_[a_.columns[k]]; equation != none) r_[equation] -= a_.values[k];
}

bool SmallProblem::solve_by_qr(std::span<double> x) {
    const Index m = equations(), n = unknowns();
    dense_.assign(size_t(m) * n, 0);
    // The unknowns are the columns here, so this lays out B' row by row. Adding rather than
    // assigning lets repeated entries sum up, as they do in the products for LSQR.
    for (Index j = 0; j < n; ++j)
        for (Index k = starts_[j]; k < starts_[j + 1]; ++k) dense_[size_t(equations_[k]) * n + j] += values_[k];
    // The solution comes back in r_, and its n values need room even if there are fewer equations.
    // The right-hand side is lost by this, so another solution needs a new pose().
    r_.resize(std::max(m, n));
    constexpr size_t block = 32;  // the columns that LAPACK takes at once
    lapack_work_.resize(std::max(lapack_work_.size(), (block + 1) * n));
    dmat matrix{m, n, dense_.data(), nullptr};
    vec r = borrow(r_.data(), r_.size());
    const int info = solve_least_squares(matrix, r, lapack_work_.data(), lapack_work_.size());
    std::copy_n(r.v, n, x.begin());
    return info == 0 && all_finite(x);
}

vec* SmallProblem::times_b(void* self, const vec* in, vec* out, double alpha, double beta) {
    const SmallProblem& b = *static_cast<const SmallProblem*>(self);
    for (Index j = 0; j < out->n; ++j) {
        double sum = 0;
        for (size_t k = b.starts_[j]; k < b.starts_[j + 1]; ++k) sum += b.values_[k] * in->v[b.equations_[k]];
        out->v[j] = alpha * sum + beta * out->v[j];
    }
    return out;
}

vec* SmallProblem::times_b_transposed(void* self, const vec* in, vec* out, double alpha, double beta) {
    const SmallProblem& b = *static_cast<const SmallProblem*>(self);
    // The entries of B are scattered over `out`, so beta has to be applied to all of it before the
    // first one is added.
    for (double& entry : doubles(*out)) entry *= beta;
    for (Index j = 0; j < in->n; ++j) {
        const double factor = alpha * in->v[j];
        for (size_t k = b.starts_[j]; k < b.starts_[j + 1]; ++k) out->v[b.equations_[k]] += b.values_[k] * factor;
    }
    return out;
}

bool SmallProblem::solve_by_lsqr(std::span<double> x, int most_steps, double tolerance) {
    const linop b{unknowns(), equations(), this, "B", times_b, times_b_transposed};
    const LsqrOptions options{
        .damp = 0, .atol = tolerance, .btol = tolerance, .conlim = 0, .itnlim = most_steps, .printing = 0};
    LsqrResults results{};
    vec solution = borrow(x.data(), x.size());
    least_squares(b, true, solution, borrow(r_.data(), r_.size()), options, results, lsqr_work_);
    return all_finite(x);
}

}  // namespace veldris::zeph
