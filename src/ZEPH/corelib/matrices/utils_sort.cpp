#include "ZEPH/corelib/matrices/utils_sort.hpp"

#include "common/export.hpp"
#include "zeph/factors.h"
#include "zeph/smat_utils.h"

using namespace veldris;
using namespace veldris::zeph;

void sort_int_array(int32_t* array, uint32_t n) { std::sort(array, array + n); }
VELDRIS_ALIAS(qsort_int, sort_int_array)

void qsort_real(double* array, uint32_t n) {
    std::sort(array, std::partition(array, array + n, [](double x) { return !std::isnan(x); }));
}

void sort_row_qs(smat* A, uint32_t row, int with_values) {
    visit_stored(*A, with_values, [&](auto a) { sort_row(a, row); });
}
VELDRIS_ALIAS(sort_row_insert, sort_row_qs)
VELDRIS_ALIAS(sort_row_bubble, sort_row_qs)

void sort_factor_row_by_abs_value(uint32_t* indices, double* values, uint32_t n, int, int complex) {
    visit_entries(borrow(values, n, complex), [&](auto row) { sort_by_magnitude(indices, row.data(), n); });
}

void split_factor_row_by_abs_value(uint32_t* indices, double* values, uint32_t n, uint32_t k, int complex) {
    visit_entries(borrow(values, n, complex), [&](auto row) { select_largest(indices, row.data(), n, k); });
}
