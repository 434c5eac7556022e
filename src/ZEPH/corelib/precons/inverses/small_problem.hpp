// The least-squares problem behind one row or column of an approximate inverse:
//
//     minimise | B' x - r |,      B = some rows of a sparse matrix.
//
// Each row of B belongs to an unknown, and each column that these rows touch to an equation. A thread keeps one object
// for all its problems, so that a problem costs time in proportion to its entries, whatever the order of the matrix.
#pragma once

#include "ZEPH/corelib/solvers/solver_lsqr.hpp"

namespace veldris::zeph {

class SmallProblem {
public:
    explicit SmallProblem(Csr<double> a) : a_(a), equation_of_(a.cols, none) {}

    // B = the entries of these rows in the columns from `first` to `end` - 1, and r = 0.
    void pose(std::span<const Index> rows, Index first, Index end);
    // False if B has only zeros in that column. The solution is 0 then, where QR would leave its rounding errors.
    bool aim_at_unit_vector(Index column);
    void aim_against_row(Index row);  // r = minus that row of the matrix, in the columns that are equations

    Index unknowns() const { return Index(starts_.size() - 1); }
    Index equations() const { return Index(columns_.size()); }

    // Both return whether x is finite and no failure was noticed.
    bool solve_by_qr(std::span<double> x);  // of least norm, if the equations are fewer
    bool solve_by_lsqr(std::span<double> x, int most_steps, double tolerance);

private:
    static constexpr Index none = ~Index(0);

    Index equation_for(Index column);
    static vec* times_b(void* self, const vec* in, vec* out, double alpha, double beta);
    static vec* times_b_transposed(void* self, const vec* in, vec* out, double alpha, double beta);

    Csr<double> a_;
    Scratch<Index> equation_of_;  // by column of the matrix
    Scratch<Index> columns_;      // by equation
    Scratch<Index> starts_{0}, equations_;
    Scratch<double> values_;  // these three: B in compressed rows
    Scratch<double> r_, dense_, lapack_work_;
    LsqrWorkspace lsqr_work_;
};

}  // namespace veldris::zeph
