// A factor's values in files of the working directory, while the inversion overwrites them in memory.
//
//     symmetric types    veldris_inverse.dat      the blocks as they lie, one behind the other
//     L U                veldris_inverse_L.dat    their lower parts
//                        veldris_inverse_U.dat    their upper parts
//
// Before and after the values stands their length in bytes, in 32 bits, as around a record of Fortran. A file is
// written under a name of its own, renamed when all are complete, and read through its descriptor: so inversions in one
// folder take each other's names, but never each other's values. The files are not removed.
#pragma once

#include "factor/factor.hpp"
#include "factor/scratch_file.hpp"

namespace veldris {

class SavedValues {
public:
    // Throws FileFailure or OutOfMemory, and leaves no file then.
    SavedValues(const Analysis& analysis, const Factor& factor);

    // Throws FileFailure.
    void restore() const;

private:
    enum class Content { lower, upper };

    template <class Use>
    void each_block(Content content, Use use) const;
    int64_t length(Content content) const;
    void write(const ScratchFile& file, Content content) const;
    void read(const ScratchFile& file, Content content) const;

    const Analysis& analysis_;
    const Factor& factor_;
    const int count_;
    Buffer stage_;  // most blocks are too small for a call of the system each
    ScratchFile files_[2];
};

}  // namespace veldris
