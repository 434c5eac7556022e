/* An optimizer's loop: Newton's method, kept away from saddle points by the inertia.
 *
 * It minimizes the sum of (x_i^2 - 1)^2 / 4 under the constraints x_2k + x_2k+1 = 1. Each pair has its minima at (1, 0)
 * and (0, 1), and a maximum at (1/2, 1/2), where the plain method would end. With the multipliers y, a step solves
 *
 *     H + delta I   B'     dx       gradient + B' y
 *     B             0      dy  = -  B x - 1
 *
 * and leads downhill if the matrix has exactly one negative eigenvalue for each constraint. */
#include <math.h>

#include "system.h"

enum { CONSTRAINTS = 500, VARIABLES = 2 * CONSTRAINTS, N = VARIABLES + CONSTRAINTS };

/* A point holds x, then y. The pattern is always the same, and includes the zeros on the diagonal. */
static void set_matrix(System* s, const double* point, double delta) {
    for (int i = 0; i < VARIABLES; ++i) {
        append(s, i, i, 3 * point[i] * point[i] - 1 + delta);
        append(s, i, VARIABLES + i / 2, 1);
    }
    for (int i = VARIABLES; i < N; ++i) append(s, i, i, 0);
}

/* Returns the largest magnitude in b. */
static double set_right_hand_side(double* b, const double* point) {
    const double *x = point, *y = point + VARIABLES;
    for (int i = 0; i < VARIABLES; ++i) b[i] = -(x[i] * (x[i] * x[i] - 1) + y[i / 2]);
    for (int k = 0; k < CONSTRAINTS; ++k) b[VARIABLES + k] = -(x[2 * k] + x[2 * k + 1] - 1);
    double largest = 0;
    for (int i = 0; i < N; ++i) largest = fmax(largest, fabs(b[i]));
    return largest;
}

static void factorize_with_right_inertia(System* s, const double* point) {
    for (double delta = 0;; delta = fmax(1e-4, 10 * delta)) {
        require(delta < 1e10, "a shift that gives the right inertia");
        set_matrix(s, point, delta);
        const int error = run(s, VELDRIS_FACTORIZE, NULL, NULL);
        if (error == 0 && s->iparam[VELDRIS_IPARAM_NEGATIVE_EIGENVALUES] == CONSTRAINTS) return;
    }
}

int main(void) {
    static double point[N], b[N], step[N];
    for (int i = 0; i < VARIABLES; ++i) point[i] = i % 2 == 0 ? 0.6 : 0.4;
    System s = new_system(VELDRIS_REAL_INDEFINITE, N, 2 * VARIABLES + CONSTRAINTS);

    initialize(&s, VELDRIS_DIRECT);
    s.iparam[VELDRIS_IPARAM_SCALING] = 1;       /* iparam(11) */
    s.iparam[VELDRIS_IPARAM_MATCHING] = 1;      /* iparam(13) */
    s.iparam[VELDRIS_IPARAM_PIVOTING] = 1;      /* iparam(21): pivots of order 1 and 2 */
    s.iparam[VELDRIS_IPARAM_PERTURBATION] = 12; /* iparam(10): replace only pivots below 1e-12 */
    s.iparam[VELDRIS_IPARAM_REFINEMENT] = -99;  /* iparam(8): never refine */
    set_matrix(&s, point, 0);                   /* the matching reads the values */
    require(run(&s, VELDRIS_ANALYSE, NULL, NULL) == 0, "analysis");

    int steps = 0;
    while (set_right_hand_side(b, point) > 1e-10) {
        require(++steps <= 100, "convergence");
        factorize_with_right_inertia(&s, point);
        require(run(&s, VELDRIS_SOLVE, b, step) == 0, "solve");
        require(relative_residual(&s, b, step) < 1e-8, "a small residual");
        for (int i = 0; i < N; ++i) point[i] += step[i];
    }

    printf("after %d steps the first pair is (%.3f, %.3f)\n", steps, point[0], fabs(point[1]));
    for (int i = 0; i < VARIABLES; i += 2) require(fabs(point[i] * point[i + 1]) < 1e-8, "a minimum");
    release(&s);
}
