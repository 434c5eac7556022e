#include <veldris.h>

#include "entry/entry.hpp"

void veldrisinit(void* handle, const int* mtype, const int* solver, int* iparam, double* dparam, int* error) {
    veldrisinit_f_(handle, mtype, solver, iparam, dparam, error);
}

void veldris(void* handle, const int* max_fac_store, const int* matrix_number, const int* mtype, const int* phase,
             const int* neqns, void* a, int* ia, int* ja, int* perm, const int* nb, int* iparam,
             const int* message_level, void* b, void* x, int* error, double* dparam) {
    veldris_f_(handle, max_fac_store, matrix_number, mtype, phase, neqns, a, ia, ja, perm, nb, iparam, message_level, b,
               x, error, dparam);
}
