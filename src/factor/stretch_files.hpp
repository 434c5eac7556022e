// The files of a real or complex symmetric L D L' out of core. With d the number of a stretch:
//
//                     a domain, the last stretch    separators between domains
//     all rows        veldris-ooc-domain-d.mat      veldris-sep-domain-d.mat      read by each sweep of a solve
//     boundary rows   small-ooc-domain-d.mat        small-ooc-sep-d.mat           read by the stretches that it updates
//
// They hold column after column, each from the first row of its pivot block down, or from its first row beyond the
// stretch. On the diagonal, and below it in a pivot of order 2, stands D; above it 0. A stretch that has no boundary
// rows has no file for them. D is written once more, and never read: veldris-factor-diag.mat has its diagonal, and
// with Bunch-Kaufman pivots veldris-factor-diag2.mat has the entries below that.
//
// A line is one value, as printf prints it with "%24.16e\n" or "%24.16e %24.16e\n"; complex boundary files have a blank
// before the newline. So all lines of a file are equally long, and threads print and parse its pieces side by side.
// Seventeen digits give back every bit.
#pragma once

#include "factor/factor.hpp"

namespace veldris {

// A stretch in memory is the excerpt with this origin and length, both multiples of a vector, slack included.
int64_t origin_of(const Analysis& analysis, const Stretch& stretch);
int64_t length_of(const Analysis& analysis, const Stretch& stretch);

// For stretches: kernels read past the values that they need, and must find finite ones there.
Buffer cleared_buffer(size_t bytes, int threads);

enum class Rows { all, boundary };

// The factor must have its D for the stretch. All three throw FileFailure or OutOfMemory.
class StretchFiles {
public:
    StretchFiles(const Analysis& analysis, const Factor& factor, int threads)
        : analysis_(analysis), factor_(factor), threads_(threads) {}

    // Creates the file. Returns false if a value is not finite: the factorization would fail at a later pivot.
    bool write(ScratchFile& file, const Stretch& stretch, Rows rows, Excerpt values) const;
    // Leaves the other rows, and the padding, as they are.
    void read(const ScratchFile& file, const Stretch& stretch, Rows rows, Excerpt values) const;
    void write_diagonal() const;

private:
    const Analysis& analysis_;
    const Factor& factor_;
    int threads_;
};

// Holds one stretch of a finished factor at a time.
class StretchReader {
public:
    StretchReader(const Analysis& analysis, const Factor& factor, int threads)
        : analysis_(analysis), factor_(factor), threads_(threads) {}

    // Valid until the next call.
    Excerpt fetch(int stretch);

private:
    const Analysis& analysis_;
    const Factor& factor_;
    int threads_;
    Buffer memory_;
    int held_ = -1;
};

}  // namespace veldris
