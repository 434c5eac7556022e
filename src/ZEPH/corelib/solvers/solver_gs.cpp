#include "ZEPH/corelib/solvers/solver_gs.hpp"

#include <cstdio>

#include "ZEPH/corelib/solvers/krylov.hpp"

namespace veldris::zeph {
namespace {

constexpr Source here{"src/ZEPH/corelib/solver_gs"};

Csr<double> checked_view(const smat& a, const vec& x, const vec& b, const char* function = __builtin_FUNCTION()) {
    here.require(!a.is_complex && !x.is_complex && !b.is_complex, "A->is_complex == 0", function);
    here.require(a.m <= x.n && a.n <= x.n, "A->m == x->n", function);
    here.require(a.m <= b.n, "A->m == b->n", function);
    return view<double>(a);
}

void relax(const Csr<double>& a, Index i, double* x, double right_side) {
    const auto [diagonal, others] = split_row(a, i, x);
    if (diagonal && *diagonal != 0) x[i] = (right_side - others) / *diagonal;
}

// Row i of the upper triangle is column i of the lower one. The forward sweep moves each new x into the right sides of
// the rows below, which are then just those that the backward sweep needs.
void sweep_upper_triangle(const Csr<double>& a, double* x, const double* b) {
    Scratch<double> right_sides(b, b + a.rows);
    for (Index i = 0; i < a.rows; ++i) {
        relax(a, i, x, right_sides[i]);
        for (Index k : a.row(i))
            if (a.columns[k] != i) right_sides[a.columns[k]] -= a.values[k] * x[i];
    }
    for (Index i = a.rows; i-- > 0;) relax(a, i, x, right_sides[i]);
}

bool has_full_diagonal(const Csr<double>& a, const double* x) {
    return std::ranges::all_of(std::views::iota(Index(0), a.rows), [&](Index i) {
        const double* diagonal = split_row(a, i, x).diagonal;
        return diagonal && *diagonal != 0;
    });
}

Result gauss_seidel(Task task) {
    task.criterion = ZEPH_SC_RESIDUAL;
    here.require(!task.a || !task.a->sym, "!A->sym");
    Run run(here, task);
    const Owned<vec> r = run.zeros();
    run.residual(*r);
    run.start(norm(*r));
    int sweeps = 0;
    if (has_full_diagonal(view<double>(*task.a), run.x.v)) {
        do {
            sweep_forward(*task.a, run.x, run.b, 0, task.a->m);
            run.residual(*r);
            run.step(norm(*r));
            std::printf("[GS step %3d, res.: %e, rate: %e] \n", ++sweeps, run.residual_norm(), run.rate());
        } while (run.residual_norm() > task.eps && sweeps < task.maxiter);
    }
    return run.finish(sweeps, run.residual_norm() <= task.eps);
}

}  // namespace

void sweep_forward(const smat& matrix, vec& x, const vec& b, Index from, Index to) {
    here.require(!matrix.sym, "A->sym == 0");
    here.require(matrix.m >= from, "A->m >= from");
    here.require(matrix.m >= to, "A->m >= to");
    const Csr<double> a = checked_view(matrix, x, b);
    for (Index i = from; i < to; ++i) relax(a, i, x.v, b.v[i]);
}

void sweep_forward_and_back(const smat& matrix, vec& x, const vec& b) {
    const Csr<double> a = checked_view(matrix, x, b);
    if (a.symmetric) return sweep_upper_triangle(a, x.v, b.v);
    sweep_forward(matrix, x, b, 0, a.rows);
    for (Index i = a.rows; i-- > 0;) relax(a, i, x.v, b.v[i]);
}

}  // namespace veldris::zeph

using namespace veldris::zeph;

void gs_iter(const smat* A, vec* x, const vec* b) { sweep_forward(*A, *x, *b, 0, A->m); }
void sgs_iter(const smat* A, vec* x, const vec* b) { sweep_forward_and_back(*A, *x, *b); }

void gs_iter_from_to(const smat* A, vec* x, const vec* b, uint32_t from, uint32_t to) {
    sweep_forward(*A, *x, *b, from, to);
}

int solve_gs(const smat* A, vec* x, const vec* b, precon* P, int maxiter, solver* S, double eps) {
    return gauss_seidel(plain_task(A, x, b, P, maxiter, S, eps)).count;
}
