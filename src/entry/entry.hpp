// The bodies behind the exported names. The name `veldris` is both a function and our namespace, so that no source
// can see both: those that include veldris.h reach the library through these.
#pragma once

#include "common/export.hpp"

VELDRIS_EXPORT void veldrisinit_f_(void* handle, const int* mtype, const int* solver, int* iparam, double* dparam,
                                   int* error);
VELDRIS_EXPORT void veldris_f_(void* handle, const int* max_fac_store, const int* matrix_number, const int* mtype,
                               const int* phase, const int* neqns, void* a, int* ia, int* ja, int* perm, const int* nb,
                               int* iparam, const int* message_level, void* b, void* x, int* error, double* dparam);
