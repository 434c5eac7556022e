// A handle on the iterative route, and problems that give its preconditioner several levels.
#pragma once

#include "entry/caller.hpp"
#include "models.hpp"

namespace harness {

struct IterativeSolver : Solver {
    explicit IterativeSolver(Problem p, int threads = 1) : Solver(std::move(p), threads, VELDRIS_ITERATIVE) {
        dparam(COARSE_SIZE) = 50;
        dparam(INVERSE_BOUND) = 5;  // delays pivots, so that there is a coarse level
    }

    // Both control arrays, without the results.
    Vector settings() const {
        Vector entries(integers, integers + 64);
        entries.insert(entries.end(), doubles, doubles + 64);
        for (int number : {14, 18, 22, 23, 64 + 33, 64 + 34, 64 + 35}) entries[number - 1] = 0;
        return entries;
    }
};

inline Problem mesh(int type, int side = 12) {
    if (type == 6) return grid(6, side, side, side);
    Problem problem = type % 2 == 0 ? laplacian(side, side, side) : convection(side, side, side);
    problem.type = type;
    return problem;
}

// With error 0, the tolerance met, and the true residual reported.
inline testing::AssertionResult converges(Solver& solver, int phase) {
    const Vector b = random_vector(solver.problem);
    const auto solution = solver.solve(phase, b);
    const double residual = relative_residual(solver.problem, solution.x, b);
    if (solution.error == 0 && residual <= solver.dparam(TOLERANCE) &&
        std::abs(residual - solver.dparam(RELATIVE_RESIDUAL)) < 1e-13)
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << "phase " << phase << ": error " << solution.error << ", residual " << residual
                                       << ", reported " << solver.dparam(RELATIVE_RESIDUAL);
}

}  // namespace harness
