// What the tests of the call frame share: arguments that can be spoilt one by one, captured output, and a look behind
// the handle.
#pragma once

#include <gmock/gmock.h>

#include <cstring>
#include <string>

#include "solver.hpp"
#include "support/output.hpp"

namespace harness {

constexpr double accurate = 1e-13;  // backward error

// The pointers of one call, at first those of a Solver.
struct Arguments {
    int phase_value, columns = 1, error_value = 99;
    Vector right_side, solution;

    void* handle;
    const int *max_fac_store, *matrix_number, *mtype, *phase = &phase_value, *neqns;
    void* a;
    int *ia, *ja, *perm;
    const int* nb = &columns;
    int* iparam;
    const int* message_level;
    void *b = right_side.data(), *x = solution.data();
    double* dparam;

    Arguments(Solver& s, int phase_number)
        : phase_value(phase_number),
          right_side(random_vector(s.problem)),
          solution(right_side.size()),
          handle(s.handle),
          max_fac_store(&s.max_fac_store),
          matrix_number(&s.matrix_number),
          mtype(&s.problem.type),
          neqns(&s.problem.n),
          a(s.problem.a.data()),
          ia(s.problem.ia.data()),
          ja(s.problem.ja.data()),
          perm(s.perm.data()),
          iparam(s.integers),
          message_level(&s.message_level),
          dparam(s.doubles) {}
    Arguments(const Arguments&) = delete;

    // Returns the error code.
    int call(decltype(veldris)* entry = veldris) {
        entry(handle, max_fac_store, matrix_number, mtype, phase, neqns, a, ia, ja, perm, nb, iparam, message_level, b,
              x, &error_value, dparam);
        return error_value;
    }
};

inline testing::AssertionResult solves(Solver& solver, int phase) {
    const auto solution = solver.solve(phase);
    if (solution.error == 0 && solution.backward_error < accurate) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "phase " << phase << ": error " << solution.error << ", backward error "
                                       << solution.backward_error;
}

// The same pattern and inertia with other values: row and column i are multiplied by a number between 1/8 and 8.
inline Vector other_values(const Problem& problem, unsigned seed) {
    const Vector exponents = random_vector(problem, 1, seed);
    Vector a = problem.a;
    for (int i = 0; i < problem.n; ++i)
        for (int k = problem.ia[i] - 1; k < problem.ia[i + 1] - 1; ++k)
            for (int part = 0; part < problem.width(); ++part)
                a[k * problem.width() + part] *= std::pow(8, exponents[i] + exponents[problem.ja[k] - 1]);
    return a;
}

// What begins at a 32-bit word of the control record.
template <class T = int>
T record_word(void* const* handle, int word) {
    T value;
    std::memcpy(&value, static_cast<const int*>(handle[1]) + word, sizeof value);
    return value;
}

inline std::vector<int64_t> factor_record(void* const* handle, int matrix_number) {
    const int64_t* first = static_cast<const int64_t*>(handle[3]) + 6 * (matrix_number - 1);
    return {first, first + 6};
}

inline const std::vector<int64_t> no_factor{0, 777777777, 0, 0, 0, 0};

inline bool is_empty(void* const* handle) {
    return std::all_of(handle, handle + 64, [](void* word) { return !word; });
}

}  // namespace harness
