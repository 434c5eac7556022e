// A handle with all the arguments of the main entry beside it: the library as a caller drives it.
#pragma once

#include <veldris.h>

#include <utility>

#include "problem.hpp"
#include "settings.hpp"

namespace harness {

struct Solver {
    Problem problem;
    void* handle[64];
    int integers[64] = {};
    double doubles[64] = {};
    std::vector<int> perm;
    int max_fac_store = 1, matrix_number = 1, message_level = 0;

    explicit Solver(Problem p, int threads = 1, int route = VELDRIS_DIRECT) : problem(std::move(p)), perm(problem.n) {
        // The iterative route takes the types 2 and 1, but is initialised for -2 and 11 only.
        int type = problem.type;
        if (route == VELDRIS_ITERATIVE) type = type == 2 ? -2 : type == 1 ? 11 : type;
        int error;
        iparam(THREADS) = threads;
        veldrisinit(handle, &type, &route, integers, doubles, &error);
    }
    ~Solver() { call(-1); }
    Solver(const Solver&) = delete;
    Solver& operator=(const Solver&) = delete;

    int& iparam(int number) { return integers[number - 1]; }
    double& dparam(int number) { return doubles[number - 1]; }
    void set(const Settings& settings) {
        for (auto [number, value] : settings) iparam(number) = value;
    }

    // Returns the error code.
    int call(int phase, double* b = nullptr, double* x = nullptr, int columns = 1) {
        int error = 0;
        veldris(handle, &max_fac_store, &matrix_number, &problem.type, &phase, &problem.n, problem.a.data(),
                problem.ia.data(), problem.ja.data(), perm.data(), &columns, integers, &message_level, b, x, &error,
                doubles);
        return error;
    }

    struct Solution {
        int error;
        Vector x;
        double backward_error;
    };

    // Phase 13, 23 or 33 for all the columns of b.
    Solution solve(int phase, const Vector& b) {
        Vector given = b, x(b.size());
        const int error = call(phase, given.data(), x.data(), int(b.size() / problem.n / problem.width()));
        const double quality = backward_error(problem, x, b, iparam(TRANSPOSED) > 0 && !problem.triangular());
        return {error, std::move(x), quality};
    }
    Solution solve(int phase) { return solve(phase, random_vector(problem)); }
};

}  // namespace harness
