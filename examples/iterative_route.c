/* A 3D problem solved with an incomplete factor and an iteration, through the same calls as a direct solve. */
#include "system.h"

enum { SIDE = 25, N = SIDE * SIDE * SIDE };

int main(void) {
    static double b[N], x[N];
    for (int i = 0; i < N; ++i) b[i] = 1;
    System s = grid(VELDRIS_REAL_INDEFINITE, SIDE, SIDE, SIDE, 6);

    initialize(&s, VELDRIS_ITERATIVE);
    s.dparam[VELDRIS_DPARAM_TOLERANCE] = 1e-8;
    require(run(&s, VELDRIS_ANALYSE_FACTORIZE, NULL, NULL) == 0, "incomplete factorization");
    require(run(&s, VELDRIS_SOLVE, b, x) == 0, "iteration"); /* starts from x, here 0 */
    printf("%.0f steps, residual %.1e\n", s.dparam[VELDRIS_DPARAM_ITERATIONS],
           s.dparam[VELDRIS_DPARAM_RELATIVE_RESIDUAL]);

    require(relative_residual(&s, b, x) <= 1e-8, "a small residual");
    release(&s);
}
