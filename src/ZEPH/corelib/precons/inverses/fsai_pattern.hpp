// The columns in which a row of the factorized approximate inverse may have entries.
#pragma once

#include "ZEPH/corelib/precons/inverses/fsai.hpp"

namespace veldris::zeph {

// Which rows share a pivot of order 2. They are neighbours.
class Pairing {
public:
    Pairing(Index n, bitvec* marks);  // the caller's, or null

    Index partner(Index row) const { return partner_[row]; }  // the row itself, if it has none
    bool is_converted(Index row) const { return converted_[row]; }
    // Pairs a single row with the next one, if there is such a row and it is single too.
    bool convert(Index row);

private:
    bitvec* marks_;
    Scratch<Index> partner_;
    Scratch<char> converted_;
};

// The pattern of all of L for the two symbolic modes, and null for the third.
Owned<smat> symbolic_pattern(const smat& a, int mode);

// One thread's way from the number of a row to its pattern.
class RowPatterns {
public:
    RowPatterns(Csr<double> a, const smat* symbolic, const FsaiOptions& options, const Pairing& pairing);

    // Increasing, and all before the row's pivot, which begins in row `pivot`. Valid until the next call.
    std::span<const Index> of(Index row, Index pivot);

private:
    struct Reached {
        Index row;
        int walk;  // the last one that came here
        double weight;
    };
    static constexpr Index nowhere = ~Index(0);

    void take_powers(Index i);
    void walk_powers(Index i, Index limit);
    void spread(Index column, double weight, Index first, int walk);
    void take_whole_pairs(Index i);
    void take(Index column, double weight);

    Csr<double> a_;
    const smat* symbolic_;
    const FsaiOptions& options_;
    const Pairing& pairing_;
    Scratch<Index> place_;  // by row of A: where it is in reached_
    Scratch<Reached> reached_, sources_;
    Scratch<Index> columns_;
    Scratch<double> weights_;  // of these columns, until they are sorted
};

}  // namespace veldris::zeph
