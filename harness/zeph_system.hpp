// A problem in the records of the iterative library.
#pragma once

#include <algorithm>
#include <memory>

#include "problem.hpp"
#include "zeph.h"

namespace harness {

// A x = b, where b is A times a random vector. Hermitian problems have to come in general storage.
class ZephSystem {
public:
    struct Outcome {
        int steps;
        double residual;  // the true one, relative to b
    };

    explicit ZephSystem(const Problem& problem) {
        const bool complex = problem.width() == 2;
        a_.reset(smat_new_nnz(problem.n, problem.n, problem.entries(), problem.triangular() + 2 * complex));
        std::ranges::copy(problem.ia, a_->ia);
        std::ranges::copy(problem.ja, a_->ja);
        std::ranges::copy(problem.a, a_->a);
        smat_to_c_indexing(a());
        x_.reset(vec_new_zero(problem.n, complex));
        b_.reset(vec_new_zero(problem.n, complex));
        std::ranges::copy(multiply(problem, random_vector(problem)), b_->v);
    }

    smat* a() const { return a_.get(); }
    vec* x() const { return x_.get(); }
    vec* b() const { return b_.get(); }

    // From x = 0 to 1e-8, with a preconditioner that is set up. SQMR is told not to stop for stagnation.
    Outcome solve(const char* method, precon* p, int most_steps = 2000) const {
        const Held<solver> s(solver_new(method));
        solver_set_maxiter(s.get(), most_steps);
        solver_set_precon(s.get(), p);
        vec_clear(x());
        if (int status; std::string(method) == "SQMR")
            solve_sqmr_param(a(), x(), nullptr, b(), p, most_steps, most_steps, &status, 0, s.get(), s->eps);
        else
            solver_solve(s.get(), a(), x(), b());
        return {s->iters, residual()};
    }

    double residual() const {
        const Held<vec> r(smat_calc_residual(nullptr, a(), x(), b()));
        return vec_euclid_norm(r.get()) / vec_euclid_norm(b());
    }

private:
    struct Release {
        void operator()(smat* a) const { smat_free(a); }
        void operator()(vec* v) const { vec_release(v); }
        void operator()(solver* s) const { solver_free(s); }
    };
    template <class Record>
    using Held = std::unique_ptr<Record, Release>;

    Held<smat> a_;
    Held<vec> x_, b_;
};

}  // namespace harness
