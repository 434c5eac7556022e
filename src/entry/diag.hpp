// Matrices with as many stored entries as equations: diagonal, or a diagonal with its columns permuted. They are solved
// on the spot and leave nothing in the handle.
#pragma once

#include "entry/call.hpp"

namespace veldris {

// By the counts alone.
bool is_diagonal(const Call& call);
// Whether the call has all that its phase needs here; if not, it is for the input check to complain.
bool has_diagonal_arguments(const Call& call);

// Dividing b by the entries is no answer to a solve that wants one stage, compact columns, or the transpose of a
// permuted diagonal.
bool needs_factor(const Call& call);

// Tests the rows, counts, and solves if asked to. Returns 0, or i if row i does not have one entry in a column of its
// own, or -i if that entry is zero.
int run_diagonal(const Call& call, bool solves);

// Leaves -1 in iparam(12), unless a transpose is asked for there that makes a difference.
void mark_as_diagonal(const Call& call);

// These return the caller's error code.
int take_diagonal_shortcut(const Call& call);
int invert_diagonal(const Call& call);

}  // namespace veldris
