/* The log-determinant, a sample and the variances of a Gaussian field with a sparse precision matrix Q. */
#include <math.h>
#include <string.h>

#include "system.h"

enum { SIDE = 50, N = SIDE * SIDE, MIDDLE = N / 2 + SIDE / 2 };
static const double diagonal = 4.1, pi = 3.14159265358979323846;

/* Box and Muller's method. */
static double standard_normal(void) {
    const double u = (rand() + 1.0) / (RAND_MAX + 1.0), v = rand() / (RAND_MAX + 1.0);
    return sqrt(-2 * log(u)) * cos(2 * pi * v);
}

/* The eigenvalues of a grid are known. */
static double exact_log_determinant(void) {
    double sum = 0;
    for (int i = 1; i <= SIDE; ++i)
        for (int j = 1; j <= SIDE; ++j)
            sum += log(diagonal - 2 * cos(pi * i / (SIDE + 1)) - 2 * cos(pi * j / (SIDE + 1)));
    return sum;
}

/* If Q = C C' and x = inv(C') z, then x' Q x = z' z. */
static void check_sample(const System* q, const double* x, const double* z) {
    static double qx[N];
    double norm_z, unused, sum = 0;
    veldris_residual(&q->type, &q->n, q->a, q->ia, q->ja, z, x, qx, &norm_z, &unused);
    for (int i = 0; i < N; ++i) sum += x[i] * qx[i];
    require(fabs(sum / (norm_z * norm_z) - 1) < 1e-10, "the sample");
}

/* A solve for a unit vector gives a column of the inverse. */
static void check_variance(System* q, int i, double variance) {
    static double unit[N], column[N];
    unit[i] = 1;
    require(run(q, VELDRIS_FACTORIZE_SOLVE, unit, column) == 0, "solve");
    require(fabs(column[i] - variance) < 1e-12, "the variance");
}

int main(void) {
    static double z[N], sample[N], variances[N];
    System q = grid(VELDRIS_REAL_POSITIVE_DEFINITE, SIDE, SIDE, 1, diagonal);
    initialize(&q, VELDRIS_DIRECT);

    q.iparam[VELDRIS_IPARAM_DETERMINANT] = 1;
    require(run(&q, VELDRIS_ANALYSE_FACTORIZE, NULL, NULL) == 0, "factorization");
    const double log_determinant = q.dparam[VELDRIS_DPARAM_LOG_DETERMINANT];

    for (int i = 0; i < N; ++i) z[i] = standard_normal();
    q.iparam[VELDRIS_IPARAM_STAGE] = -23; /* only the backward half of a solve */
    require(run(&q, VELDRIS_SOLVE, z, sample) == 0, "sampling");
    q.iparam[VELDRIS_IPARAM_STAGE] = 0;

    const int entries = q.ia[N] - 1;
    double *precision = q.a, *covariance = zeros(entries, sizeof(double));
    q.a = memcpy(covariance, precision, entries * sizeof(double));
    require(run(&q, VELDRIS_SELECTED_INVERSE, NULL, NULL) == 0, "inversion");
    q.a = precision;
    for (int i = 0; i < N; ++i) variances[i] = covariance[q.ia[i] - 1]; /* a row begins with its diagonal entry */

    printf("log det Q = %.4f; in the middle the variance is %.4f\n", log_determinant, variances[MIDDLE]);
    require(fabs(log_determinant - exact_log_determinant()) < 1e-8, "the determinant");
    check_sample(&q, sample, z);
    check_variance(&q, MIDDLE, variances[MIDDLE]);
    free(covariance);
    release(&q);
}
