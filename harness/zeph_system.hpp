// Owners for the records of the iterative library, and a problem in these records.
#pragma once

#include <algorithm>
#include <memory>

#include "problem.hpp"
#include "zeph.h"

namespace harness {

struct Release {
    void operator()(vec* v) const { vec_release(v); }
    void operator()(perm* p) const { perm_free(p); }
    void operator()(permcycle* c) const { permcycle_free(c); }
    void operator()(bitvec* b) const { bitvec_release(b); }
    void operator()(prioq* q) const { pq_free(q); }
    void operator()(jdxlist* l) const { jdxlist_free(l); }
    void operator()(smat* a) const { smat_free(a); }
    void operator()(smat_col_index* c) const { smat_col_index_free(c); }
    void operator()(ldu* t) const { ldu_free(t); }
    void operator()(bmat* b) const { bmat_free(b); }
    void operator()(sbmat* s) const { sbmat_free(s); }
    void operator()(dmat* d) const { dmat_free(d); }
    void operator()(dm* d) const { dm_free(&d); }
    void operator()(rs_info* r) const { rs_info_free(r); }
    void operator()(precon* p) const { precon_free(p, -1); }
    void operator()(solver* s) const { solver_free(s); }
    void operator()(direct_factorization* f) const { direct_free(f); }
};

// Frees a record by its exported function, and passes for the pointer to it.
template <class Record>
struct Own : std::unique_ptr<Record, Release> {
    Own(Record* record = nullptr) : std::unique_ptr<Record, Release>(record) {}
    operator Record*() const { return this->get(); }
};

// A x = b, where b is A times a random vector. Hermitian problems have to come in general storage.
class ZephSystem {
public:
    struct Outcome {
        int steps;
        double residual;  // the true one, relative to b
    };

    explicit ZephSystem(const Problem& problem) {
        const bool complex = problem.width() == 2;
        a_ = smat_new_nnz(problem.n, problem.n, problem.entries(), problem.triangular() + 2 * complex);
        std::ranges::copy(problem.ia, a_->ia);
        std::ranges::copy(problem.ja, a_->ja);
        std::ranges::copy(problem.a, a_->a);
        smat_to_c_indexing(a_);
        x_ = vec_new_zero(problem.n, complex);
        b_ = vec_new_zero(problem.n, complex);
        std::ranges::copy(multiply(problem, random_vector(problem)), b_->v);
    }

    smat* a() const { return a_; }
    vec* x() const { return x_; }
    vec* b() const { return b_; }

    // From x = 0 to 1e-8, with a preconditioner that is set up. SQMR is told not to stop for stagnation.
    Outcome solve(const char* method, precon* p, int most_steps = 2000) const {
        const Own s = solver_new(method);
        solver_set_maxiter(s, most_steps);
        solver_set_precon(s, p);
        vec_clear(x());
        if (int status; std::string(method) == "SQMR")
            solve_sqmr_param(a(), x(), nullptr, b(), p, most_steps, most_steps, &status, 0, s, s->eps);
        else
            solver_solve(s, a(), x(), b());
        return {s->iters, residual()};
    }

    double residual() const {
        const Own r = smat_calc_residual(nullptr, a(), x(), b());
        return vec_euclid_norm(r) / vec_euclid_norm(b());
    }

private:
    Own<smat> a_;
    Own<vec> x_, b_;
};

}  // namespace harness
