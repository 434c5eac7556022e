// The bodies behind the names of veldris.h. The name `veldris` is both a function and our namespace, so that no source
// can see both: exports.cpp, which includes that header, reaches the library through these and those of
// veldris/services.h.
#pragma once

#include <veldris/services.h>

#include "common/export.hpp"

void get_schur_body(void* handle, const int* matrix_number, void* values, int* row_starts, int* columns);
int add_schur_body(const int* first_row, const int* first_column, const int* last_row, const int* last_column,
                   const void* alpha, const void* beta, void* block, const int* leading_dimension, void* handle,
                   const int* matrix_number);
