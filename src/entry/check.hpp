// The input check. Each function throws a Complaint, and relies on those above it having passed.
#pragma once

#include "entry/complaint.hpp"
#include "entry/solver.hpp"

namespace veldris {

// Without these nothing can be read.
void check_presence(const Call& call);

// The scalars, against each other and against what the handle holds; `solver` may be null.
void check_scalars(const Call& call, const Solver* solver);

void check_phase_has_steps(const Call& call);

// That the phase exists and has the analysis it builds on.
void check_sequence(const Call& call, const Solver& solver);

// The arrays that the analysis reads, in full, and that those of the later steps are there.
void check_arrays(const Call& call, const Settings& settings);

// That the matrix is there and has the analysed pattern: the later steps follow its indices blindly.
void check_matrix_is_analysed(const Call& call, const Structure& structure);

// Before a factorization; `later` if it does not follow the analysis in one call.
void check_factorization(const Call& call, const FactorSettings& settings, bool later);

// That the factor has not given way to the inverse: `a` holds that too, and must not be factorized in its stead.
void check_not_inverted(const Call& call, const Slot& slot);

void check_partial_solve(const Structure& structure);

// For the phases that work on a factor alone.
void check_factor_number(const Call& call, const Solver& solver);
void check_inversion(const Call& call, const Solver* solver);

// The iterative route has checks of its own for the scalars, and tests the pattern in every call.
void check_iterative_call(const Call& call);
void check_same_order(const Call& call, int earlier);
void check_whole_pattern(const Call& call, int threads);

void require_pointers(bool present);

// Of the diagonal path; `code` is its row, with either sign.
Complaint unusable_diagonal(int code);

}  // namespace veldris
