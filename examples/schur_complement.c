/* The Schur complement of a grid on its last line of points: all that a neighbouring domain needs to know of it. */
#include "system.h"

enum { SIDE = 40, N = SIDE * SIDE, KEPT = SIDE };

/* If b is 0 outside the kept unknowns, the kept part of the solution of A x = b solves S x = b. */
static void check(System* whole, const System* schur) {
    static double b[N], x[N];
    for (int i = N - KEPT; i < N; ++i) b[i] = i % 7;
    whole->iparam[VELDRIS_IPARAM_SCHUR_SIZE] = 0;
    require(run(whole, VELDRIS_ANALYSE_FACTORIZE_SOLVE, b, x) == 0, "solve");
    require(relative_residual(schur, b + N - KEPT, x + N - KEPT) < 1e-12, "the Schur complement");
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
    check(&s, &schur);
    release(&schur);
    release(&s);
}
