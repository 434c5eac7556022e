// Matrices with as many stored entries as equations: diagonal, or a diagonal with its columns permuted. They are solved
// on the spot and leave nothing in the handle.
#pragma once

#include "entry/call.hpp"

namespace veldris {

// By the counts alone.
bool is_diagonal(const Call& call);

// How such a matrix is dealt with.
enum class DiagonalWay {
    none,       // it is no such matrix
    complain,   // the phase lacks an argument: the input check says so
    invert,     // in place
    divide,     // b by the entries; before a solve they are only looked at
    factorize,  // and solve in passing, as any matrix
};
DiagonalWay diagonal_way(const Call& call);

// Tests the rows, counts, and solves if asked to. Returns 0, or i if row i does not have one entry in a column of its
// own, or -i if that entry is zero.
int run_diagonal(const Call& call, bool solves);

// Leaves -1 in iparam(12), unless a transpose is asked for there that makes a difference.
void mark_as_diagonal(const Call& call);

// These return the caller's error code.
int take_diagonal_shortcut(const Call& call);
int invert_diagonal(const Call& call);

}  // namespace veldris
