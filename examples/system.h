/* What the examples of the direct solver share: a real system with all the arguments of the main entry beside it, and a
 * model matrix. */
#ifndef SYSTEM_H
#define SYSTEM_H

#include <stdio.h>
#include <stdlib.h>
#include <veldris.h>

typedef struct {
    int type, n;
    int *ia, *ja; /* compressed rows, with indices from 1 */
    double* a;
    void* handle[64];
    int iparam[64];
    double dparam[64];
} System;

/* Runs one phase with one right-hand side, and returns the error code. */
static inline int run(System* s, int phase, double* b, double* x) {
    int one = 1, silent = 0, error;
    veldris(s->handle, &one, &one, &s->type, &phase, &s->n, s->a, s->ia, s->ja, NULL, &one, s->iparam, &silent, b, x,
            &error, s->dparam);
    return error;
}

static inline void require(int holds, const char* what) {
    if (holds) return;
    fprintf(stderr, "failed: %s\n", what);
    exit(1);
}

static inline void* zeros(size_t count, size_t size) {
    void* memory = calloc(count, size);
    require(memory != NULL, "allocation");
    return memory;
}

/* Gives the system a fresh handle and the default settings. `solver` is VELDRIS_DIRECT or VELDRIS_ITERATIVE. */
static inline void initialize(System* s, int solver) {
    int error;
    s->iparam[VELDRIS_IPARAM_THREADS] = 0; /* all */
    veldrisinit(s->handle, &s->type, &solver, s->iparam, s->dparam, &error);
    require(error == 0, "initialization");
}

/* |b - A x| / |b| */
static inline double relative_residual(const System* s, const double* b, const double* x) {
    double *product = zeros(s->n, sizeof(double)), norm_b, norm_residual;
    veldris_residual(&s->type, &s->n, s->a, s->ia, s->ja, b, x, product, &norm_b, &norm_residual);
    free(product);
    return norm_residual / norm_b;
}

/* Has room for so many entries, and no row yet. */
static inline System new_system(int type, int n, int entries) {
    System s = {.type = type, .n = n};
    s.ia = zeros(n + 1, sizeof(int));
    s.ja = zeros(entries, sizeof(int));
    s.a = zeros(entries, sizeof(double));
    s.ia[0] = 1;
    return s;
}

/* Rows are filled in order, each from its diagonal entry to the right. Here `row` and `column` count from 0. */
static inline void append(System* s, int row, int column, double value) {
    if (column == row) s->ia[row + 1] = s->ia[row];
    const int place = s->ia[row + 1]++ - 1;
    s->ja[place] = column + 1;
    s->a[place] = value;
}

/* The upper triangle for a grid of points, each coupled to its neighbours by -1. */
static inline System grid(int type, int nx, int ny, int nz, double diagonal) {
    const int n = nx * ny * nz;
    System s = new_system(type, n, 4 * n);
    for (int i = 0; i < n; ++i) {
        append(&s, i, i, diagonal);
        if (i % nx + 1 < nx) append(&s, i, i + 1, -1);
        if (i / nx % ny + 1 < ny) append(&s, i, i + nx, -1);
        if (i + nx * ny < n) append(&s, i, i + nx * ny, -1);
    }
    return s;
}

static inline void release(System* s) {
    run(s, VELDRIS_RELEASE_ALL, NULL, NULL);
    free(s->ia);
    free(s->ja);
    free(s->a);
}

#endif
