/* The Schur complement of a grid on its last line of points: all that a neighbouring domain needs to know of it. */
#include "system.h"

enum { SIDE = 40, N = SIDE * SIDE, KEPT = SIDE };

/* Solves A x = b by way of S. The kept unknowns are the last. */
static void solve(System* s, System* schur, double* b, double* x) {
    double* kept = x + N - KEPT;
    s->iparam[VELDRIS_IPARAM_STAGE] = 1;
    require(run(s, VELDRIS_SOLVE, b, x) == 0, "elimination"); /* kept = b2 - A21 inv(A11) b1 */
    require(run(schur, VELDRIS_ANALYSE_FACTORIZE_SOLVE, kept, kept) == 0, "solve with S");
    s->iparam[VELDRIS_IPARAM_STAGE] = 2;
    require(run(s, VELDRIS_SOLVE, x, x) == 0, "substitution"); /* the other unknowns */
}

int main(void) {
    System s = grid(VELDRIS_REAL_INDEFINITE, SIDE, SIDE, 1, 4);
    initialize(&s, VELDRIS_DIRECT);

    s.iparam[VELDRIS_IPARAM_SCHUR_SIZE] = KEPT;
    require(run(&s, VELDRIS_ANALYSE_FACTORIZE, NULL, NULL) == 0, "factorization");
    const int one = 1, entries = s.iparam[VELDRIS_IPARAM_SCHUR_ENTRIES];
    System schur = new_system(s.type, KEPT, entries);
    veldris_get_schur(s.handle, &one, &one, &s.type, schur.a, schur.ia, schur.ja);

    printf("S has order %d and %d stored entries; S(1, 1) = %.6f\n", schur.n, entries, schur.a[0]);

    static double b[N], x[N];
    for (int i = 0; i < N; ++i) b[i] = i % 7;
    initialize(&schur, VELDRIS_DIRECT);
    solve(&s, &schur, b, x);
    require(relative_residual(&s, b, x) < 1e-12, "the solution");
    release(&schur);
    release(&s);
}
