/* Many factorizations of one pattern: implicit steps of the heat equation, each twice as long as the one before. */
#include "system.h"

enum { SIDE = 40, N = SIDE * SIDE };

/* The matrix of a step is I + dt L, where L is the five-point Laplacian. */
static void set_values(System* s, double dt) {
    for (int i = 0; i < s->n; ++i)
        for (int k = s->ia[i] - 1; k < s->ia[i + 1] - 1; ++k) s->a[k] = s->ja[k] == i + 1 ? 1 + 4 * dt : -dt;
}

int main(void) {
    static double now[N], next[N];
    now[N / 2 + SIDE / 2] = 1;
    System s = grid(VELDRIS_REAL_POSITIVE_DEFINITE, SIDE, SIDE, 1, 4);

    initialize(&s, VELDRIS_DIRECT);
    require(run(&s, VELDRIS_ANALYSE, NULL, NULL) == 0, "analysis");
    for (double dt = 1; dt < 100; dt *= 2) {
        set_values(&s, dt);
        require(run(&s, VELDRIS_FACTORIZE, NULL, NULL) == 0, "factorization");
        require(run(&s, VELDRIS_SOLVE, now, next) == 0, "solve");
        require(relative_residual(&s, now, next) < 1e-12, "a small residual");
        for (int i = 0; i < N; ++i) now[i] = next[i];
    }

    printf("temperature in the middle: %.3e\n", now[N / 2 + SIDE / 2]);
    release(&s);
}
