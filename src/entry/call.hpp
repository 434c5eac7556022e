// The arguments of one call of the main entry. Any pointer may be null until the input check has said otherwise.
#pragma once

#include <climits>

#include "common/matrix.hpp"
#include "common/phase.hpp"

namespace veldris {

constexpr bool is_matrix_type(int mtype) { return is_known(MatrixType(mtype)); }

// For an entry of iparam.
constexpr int reported_count(int64_t count) { return int(count > INT_MAX ? -((count + 1000) / 1000) : count); }

struct Call {
    void** handle;
    int phase;
    int* iparam;
    double* dparam;
    int message_level;
    void *a, *b, *x;
    int *ia, *ja, *perm;

    // 0 where the phase does not need them.
    int max_fac_store = 0, matrix_number = 0, mtype = 0, n = 0, columns = 0;
    bool lacks_scalar = false;  // one that it needs was null

    bool analyses() const { return PhaseSteps(phase).analyses; }
    bool factorizes() const { return PhaseSteps(phase).factorizes; }
    bool solves() const { return PhaseSteps(phase).solves; }
    bool has_steps() const { return PhaseSteps(phase).any(); }

    MatrixType type() const { return MatrixType(mtype); }
    int doubles_per_value() const { return is_matrix_type(mtype) && !is_real(type()) ? 2 : 1; }
    Pattern pattern() const { return {n, ia, ja}; }
    Matrix matrix() const { return {type(), pattern(), a}; }

    // -1 is what a diagonal matrix left in iparam(12).
    bool transposes() const {
        const int entry = iparam[VELDRIS_IPARAM_TRANSPOSED];
        return entry != 0 && entry != -1 && !stores_triangle(type());
    }

    // Columns of b and x that hold the marked entries only.
    bool asks_compact_columns() const {
        return iparam[VELDRIS_IPARAM_USE_ENTRIES] == 1 && iparam[VELDRIS_IPARAM_PARTIAL_SOLVE] >= 2;
    }

    bool expands_inverse() const { return iparam[VELDRIS_IPARAM_INVERSE_IN_FULL] == 1 && stores_triangle(type()); }

    void set_dparam(int index, double value) const {
        if (dparam) dparam[index] = value;
    }
};

}  // namespace veldris
