// What ILU0, ILUT and ILUC have in common: the matrices that they take, the form of their result, and its application.
#pragma once

#include "ZEPH/corelib/matrices/smat.hpp"
#include "zeph/ilu.h"

namespace veldris::zeph {

// (I + lower) (diag(pivots) + upper). Both triangles lie by rows, which are sorted.
struct LuFactors {
    NewCsr lower, upper;
    Scratch<double> pivots;

    uint64_t entries() const { return uint64_t(lower->nnz) + upper->nnz + pivots.size(); }
};

// The room that a triangle starts with. What it does not use is never touched, whereas growing means copying.
inline uint64_t room_for_triangle(Index entries_of_matrix) { return 3 * uint64_t(entries_of_matrix); }

// Refuses a matrix that is not real, square, in general storage and finite.
void admit_to_lu(const smat& a, const char* kind);

// `a` after matching, scaling and nested dissection, with a stored diagonal. The options receive all three.
Owned<smat> preordered_for_lu(const smat& a, precon_options& options);

// The two triangular solves. Each row is a sum of its own, and the permutations and scalings are applied as the rows
// come by, so that an application passes over each vector once.
class LuSweeps {
public:
    // Refuses factors that are not finite. With options, they are those of the preordered matrix.
    LuSweeps(const Source& source, const char* kind, LuFactors factors, const precon_options* options = nullptr);

    static constexpr bool keeps_matrix = false;
    // out may be in. The rows are short, so where the loops lie in the cache lines makes up to a quarter of the time.
    [[gnu::aligned(64)]] void apply(vec& out, const vec& in);
    uint64_t entries() const { return uint64_t(lower_->nnz) + upper_->nnz + lower_->m; }

private:
    // Where each row of the factors lies in a caller's vector, and what scales it there.
    struct Placement {
        Scratch<Index> places;
        Scratch<double> scales;
    };

    void fold_in(const precon_options& options);

    const Source& source_;
    NewCsr lower_, upper_;  // the rows of upper_ are divided by their pivots
    Scratch<double> inverse_pivots_;
    Placement input_, output_;  // empty without a preordering, like work_
    Scratch<double> work_;
};

}  // namespace veldris::zeph
