// Linear systems, preconditioners, and every solver behind one signature.
#pragma once

#include "support/records.hpp"

namespace zeph_test {

// The five-point Laplacian on a square.
struct Grid {
    uint32_t side;
    double wind = 0;       // makes it unsymmetric
    double shift = 0;      // is taken from the diagonal
    double imaginary = 0;  // is added to the diagonal of a complex matrix
    double scale = 1;
    int type = SMAT_GENERAL;

    uint32_t n() const { return side * side; }

    // Offers up to five neighbours to `put` in ascending column order, which `dense` demands. With
    // side 3, row 4 gets the columns 1, 3, 4, 5 and 7; symmetric storage keeps 4, 5 and 7.
    Own<smat> matrix() const {
        Own a = smat_new_nnz(n(), n(), 5 * n(), type);
        // From here on nnz is the running count, first the next free place and at the end the
        // total; 5 n places are an upper bound.
        a->nnz = 0;
        for (uint32_t i = 0; i < n(); a->ia[++i] = a->nnz) {
            const auto put = [&](bool inside, uint32_t j, double value) {
                // For i < side the unsigned i - side wraps round, so the flag has to drop the
                // entry before j is used.
                if (!inside || (a->sym && j < i)) return;
                // The scale does not touch the imaginary part, and set_value drops that part for a
                // real matrix.
                set_value(a->a, a->nnz, a->is_complex, Complex(scale * value, j == i ? imaginary : 0));
                a->ja[a->nnz++] = j;
            };
            put(i >= side, i - side, -1);
            put(i % side > 0, i - 1, -1 - wind);
            put(true, i, 4 - shift);
            put(i % side + 1 < side, i + 1, -1 + wind);
            put(i + side < n(), i + side, -1);
        }
        return a;
    }
};

// Without what some kinds print.
inline int set_up(precon* p, smat* a) {
    int result = 0;
    output_of([&] { result = precon_setup(p, a); });
    return result;
}

inline Own<precon> preconditioner(const char* name, smat* a) {
    Own p = precon_new_by_name(name);
    EXPECT_TRUE(set_up(p, a));
    return p;
}

inline Values applied(precon* p, const Values& b, bool complex = false) {
    return values(Own(precon_solve(nullptr, p, vector_of(b, complex))));
}

struct Options {
    precon* p = nullptr;
    int maxiter = 2000;
    double eps = 1e-8;
    int patience = 2000;
    int criterion = ZEPH_SC_RELATIVE_RESIDUAL;
    int restart = 50;
};

// What a solver is called with.
struct Call : Options {
    // `solve` fills a Call by position, the Options first and then these members in this order.
    const smat* a;
    vec *x, *best, *b;
    solver* s;
    int* status;
};

struct Method {
    enum Trait { symmetric_only = 1, has_best = 2, needs_transpose = 4 };

    std::string name;
    int traits;
    std::function<int(const Call&)> run;
};

inline const std::vector<Method>& all_methods() {
    using enum Method::Trait;
    // These solvers take no best iterate, patience or criterion, so those options have no effect
    // on them.
    const auto plain = [](solver_method* f) {
        return [f](const Call& c) { return f(c.a, c.x, c.b, c.p, c.maxiter, c.s, c.eps); };
    };
    // The member pointers are read from the Call and passed between patience and s: for GMRES
    // these arguments are c.criterion and c.restart.
    const auto with = [](auto f, auto... more) {
        return
            [=](const Call& c) { return f(c.a, c.x, c.best, c.b, c.p, c.maxiter, c.patience, c.*more..., c.s, c.eps); };
    };
    static const std::vector<Method> table = {
        {"PCG", symmetric_only | has_best, with(solve_pcg_param, &Call::criterion)},
        {"PCG2", symmetric_only, plain(solve_pcg2)},
        {"BICGSTAB", has_best, with(solve_bicgstab_param, &Call::criterion)},
        {"QMR", has_best | needs_transpose, with(solve_qmr_param, &Call::criterion)},
        {"GMRES", has_best, with(solve_gmres_param, &Call::criterion, &Call::restart)},
        {"GMRESDR", has_best,
         [](const Call& c) {
             return do_gmresdr(c.a, c.p, c.b, c.x, c.best, c.maxiter, c.patience, c.criterion, c.restart, c.s, c.eps);
         }},
        {"SQMR", symmetric_only | has_best, with(solve_sqmr_param, &Call::status, &Call::criterion)},
        {"tarn", symmetric_only | has_best, with(solve_sqmr_param_tarn, &Call::status, &Call::criterion)},
        {"right", symmetric_only | has_best, with(solve_sqmr_right_param, &Call::criterion)},
        {"operator", symmetric_only,
         [](const Call& c) {
             // Works through the operator inside the matrix; nullptr and 0 stand in the places of
             // best and patience.
             return solve_sqmr_lo_param(&c.a->op, c.x, nullptr, c.b, c.p, c.maxiter, 0, c.criterion, c.s, c.eps);
         }},
        {"SYMMLQ", symmetric_only, plain(solve_symmlq)},
        {"MINRES", symmetric_only, plain(solve_minres)},
    };
    return table;
}

struct Outcome {
    int count, status;
    double relres;
    Values x, best;
    double true_relres, best_relres;
};

// For b = 0 this is the absolute norm, which avoids a division by 0.
inline double relative_residual(const smat* a, const vec* x, const vec* b) {
    const double b_norm = vec_euclid_norm(b);
    return vec_euclid_norm(Own(smat_calc_residual(nullptr, a, x, b))) / (b_norm == 0 ? 1 : b_norm);
}

// An empty start is zero. What the solver does not write stays NaN.
inline Outcome solve(const std::string& name, const smat* a, const Values& b, const Options& options = {},
                     const Values& start = {}) {
    // Kept out of the table, so a loop over all_methods() does not run it.
    static const Method gauss_seidel{"GS", 0,
                                     [](const Call& c) { return solve_gs(c.a, c.x, c.b, c.p, c.maxiter, c.s, c.eps); }};
    // The name must be GS or stand in the table, because the result of the search is dereferenced
    // as it is.
    const Method& method = name == "GS" ? gauss_seidel : *std::ranges::find(all_methods(), name, &Method::name);
    const Own x = vector_of(start.empty() ? Values(b.size()) : start, a->is_complex);
    const Own best = vector_of(Values(b.size(), NAN), a->is_complex), rhs = vector_of(b, a->is_complex);
    solver record{};
    record.relres = NAN;
    record.iters = -1;
    // Stays 99 unless the method passes the status on, as SQMR and tarn do.
    int status = 99;
    const int count = method.run({options, a, x, best, rhs, &record, &status});
    EXPECT_EQ(record.iters, count);
    return {count,
            status,
            record.relres,
            values(x),
            values(best),
            relative_residual(a, x, rhs),
            relative_residual(a, best, rhs)};
}

// The comma expression sets the level while the variable is initialised; as the variable is
// inline, this happens once per program, however many files include the header.
inline const bool silent_from_the_start = (zeph_debug_set_level(0), true);

}  // namespace zeph_test
