// The bodies behind the names of veldris.h. The name `veldris` is both a function and our namespace, so that no source
// can see both: exports.cpp, which includes that header, reaches the library through these.
#pragma once

#include <cstdint>

#include "common/export.hpp"

VELDRIS_EXPORT void veldrisinit_f_(void* handle, const int* mtype, const int* solver, int* iparam, double* dparam,
                                   int* error);
VELDRIS_EXPORT void veldris_f_(void* handle, const int* max_fac_store, const int* matrix_number, const int* mtype,
                               const int* phase, const int* neqns, void* a, int* ia, int* ja, int* perm, const int* nb,
                               int* iparam, const int* message_level, void* b, void* x, int* error, double* dparam);
VELDRIS_EXPORT void veldris_residual_f_(const int* mtype, const int* n, const void* a, const int* ia, const int* ja,
                                        const void* b, const void* x, void* y, double* norm_b, double* norm_r);
VELDRIS_EXPORT void veldrisperm1(void* handle, const int*, const int*, int* order, int* matching);
VELDRIS_EXPORT void veldris_copy_symbolic_factor1(void* handles, int* iparams, double* dparams, const int* neqns,
                                                  const int* max_fac_store, const int* count);
VELDRIS_EXPORT void veldrisloginit_c_();

void get_schur_body(void* handle, const int* matrix_number, void* values, int* row_starts, int* columns);
int add_schur_body(const int* first_row, const int* first_column, const int* last_row, const int* last_column,
                   const void* alpha, const void* beta, void* block, const int* leading_dimension, void* handle,
                   const int* matrix_number);
VELDRIS_EXPORT void veldris_get_factor_csc1(void* handle, void* l_values, int* l_starts, int* l_rows, void* d_values,
                                            int* d_starts, int* d_rows, int* order, int* positions,
                                            int* supernode_starts, int* supernodes, int matrix_number);
VELDRIS_EXPORT void veldris_get_inverse_factor_csc1(void* handle, double* values, int* starts, int* rows, int* order,
                                                    int matrix_number);
VELDRIS_EXPORT void veldris_get_factor_fenwa2(void* handle, int matrix_number, int* supernodes, double** values,
                                              int** supernode_starts, int64_t** column_starts, int64_t** list_starts,
                                              int** rows, int** order);

VELDRIS_EXPORT void veldris_chkmatrixCC(int mtype, int n, const void* a, const int* ia, const int* ja, int* error);
VELDRIS_EXPORT void veldris_chkmatrix_zCC(int mtype, int n, const void* a, const int* ia, const int* ja, int* error);
VELDRIS_EXPORT void veldris_chkvecCC(int n, int columns, const void* b, int* error);
VELDRIS_EXPORT void veldris_chkvec_zCC(int n, int columns, const void* b, int* error);
VELDRIS_EXPORT void veldris_printstatsCC(int mtype, int n, const void* a, const int* ia, const int* ja, int columns,
                                         const void* b, int* error);
VELDRIS_EXPORT void veldris_printstats_zCC(int mtype, int n, const void* a, const int* ia, const int* ja, int columns,
                                           const void* b, int* error);
