#include "ZEPH/corelib/solvers/solver_gs.hpp"

#include <cstdio>

#include "ZEPH/corelib/matrices/row_products.hpp"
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
    const auto residual_norm = [&] { return run.true_relres() * run.reference(); };
    run.start(residual_norm());
    int sweeps = 0;
    if (has_full_diagonal(view<double>(*task.a), run.x.v)) {
        do {
            sweep_forward(*task.a, run.x, run.b, 0, task.a->m);
            run.step(residual_norm());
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

SymmetricSweeps::SymmetricSweeps(const smat& matrix) : inverse_diagonal_(matrix.m), ahead_(matrix.m) {
    const Csr<double> a = real_view(matrix);
    lower_.adjacent.resize(a.rows);
    upper_.adjacent.resize(a.rows);
    CsrBuilder<double> below(a.rows, a.cols, false, a.entries() / 2), above(a.rows, a.cols, false, a.entries() / 2);
    for (Index i = 0; i < a.rows; ++i) {
        const double inverse = inverse_diagonal_[i] = 1 / a.value_or_zero(a.find(i, i));
        if (!is_finite(inverse)) refuse("Gauss-Seidel cannot divide by the diagonal entry of row %u.", i);
        for (Index k : a.row(i)) {
            const Index j = a.columns[k];
            const double value = inverse * a.values[k];
            if (j + 1 == i)
                lower_.adjacent[i] += value;
            else if (j == i + 1)
                upper_.adjacent[i] += value;
            else if (j != i)
                (j < i ? below : above).add(j, value);
        }
        below.end_row();
        above.end_row();
    }
    lower_.others = below.finish();
    upper_.others = above.finish();
}

template <int step>
void SymmetricSweeps::sweep(const HalfRows& behind, double* x, const double* b) {
    const Csr<double> others = view<double>(*behind.others);
    const double *adjacent = behind.adjacent.data(), *inverse = inverse_diagonal_.data();
    double* ahead = ahead_.data();
    double last = 0;
    for (size_t left = others.rows, i = step > 0 ? 0 : left - 1; left > 0; --left, i += step) {
        const double far = row_product(others, i, x), near = adjacent[i] * last;
        last = x[i] = inverse[i] * b[i] - ahead[i] - far - near;
        ahead[i] = far + near;
    }
}

void SymmetricSweeps::run(vec& x, const vec& b, int count, vec* residual) {
    const Index n = ahead_.size();
    if (is_zero(x)) {
        std::ranges::fill(ahead_, 0);
    } else {
        for_each_row_product(view<double>(*upper_.others), x.v, [&](Index i, double far) {
            ahead_[i] = i + 1 < n ? far + upper_.adjacent[i] * x.v[i + 1] : far;
        });
    }
    do {
        sweep<+1>(lower_, x.v, b.v);
        sweep<-1>(upper_, x.v, b.v);
    } while (--count > 0);
    if (!residual) return;
    for_each_row_product(view<double>(*lower_.others), x.v, [&](Index i, double far) {
        const double below = i > 0 ? far + lower_.adjacent[i] * x.v[i - 1] : far;
        residual->v[i] = b.v[i] - (below + x.v[i] + ahead_[i]) / inverse_diagonal_[i];
    });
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
