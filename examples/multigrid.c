/* ZEPH from a matrix to a solution: conjugate gradients with algebraic multigrid on a five-point Laplacian. */
#include <stdio.h>
#include <zeph.h>

static void append(smat* A, uint32_t row, uint32_t column, double value) {
    const uint32_t place = A->ia[row + 1]++;
    A->ja[place] = column;
    A->a[place] = value;
}

static smat* laplacian(uint32_t side) {
    const uint32_t n = side * side;
    smat* A = smat_new_nnz(n, n, 5 * n, SMAT_GENERAL);
    for (uint32_t i = 0; i < n; ++i) {
        A->ia[i + 1] = A->ia[i];
        if (i >= side) append(A, i, i - side, -1);
        if (i % side > 0) append(A, i, i - 1, -1);
        append(A, i, i, 4);
        if (i % side + 1 < side) append(A, i, i + 1, -1);
        if (i + side < n) append(A, i, i + side, -1);
    }
    smat_realloc(A, A->ia[n]); /* gives back the room that was not needed, and sets A->nnz */
    return A;
}

int main(void) {
    zeph_debug_set_level(0); /* no log file */
    smat* A = laplacian(100);
    vec* b = vec_set(vec_new(A->n), 1);
    vec* x = vec_new_zero(A->n, 0); /* the start */

    precon* P = precon_amg_create_param(25, 200, 1, 1, 1, 0.5); /* at most 25 levels, down to 200 rows */
    if (!precon_setup(P, A)) return 1;

    solver* S = solver_new("PCG");
    solver_set_precon(S, P);
    solver_set_epsilon(S, 1e-8);
    solver_solve(S, A, x, b);

    vec* r = smat_calc_residual(NULL, A, x, b);
    const double residual = vec_euclid_norm(r) / vec_euclid_norm(b);
    printf("%d steps, residual %.1e\n", S->iters, residual);

    solver_free(S);
    precon_free(P, -1);
    vec_free(r);
    vec_free(x);
    vec_free(b);
    smat_free(A);
    return residual <= 1e-8 ? 0 : 1;
}
