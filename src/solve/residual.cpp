// The exported products: a residual without a handle, and the two products of the refinement.
#include "common/export.hpp"
#include "common/vectors.hpp"
#include "solve/product.hpp"

namespace veldris {
namespace {

template <class V>
void measure_residual(const Product& product, const void* b_values, const void* x, void* y_values, double& norm_b,
                      double& norm_r) {
    const V* b = static_cast<const V*>(b_values);
    V* y = static_cast<V*>(y_values);
    const Vectors vectors{product.matrix.pattern.n, 1};
    product.apply(static_cast<const V*>(x), y);
    norm_b = vectors.norm(b);
    norm_r = vectors.norm_of([=](int64_t i) { return y[i] - b[i]; });
}

}  // namespace

VELDRIS_EXPORT void veldris_residual_f_(const int* mtype, const int* n, const void* a, const int* ia, const int* ja,
                                        const void* b, const void* x, void* y, double* norm_b, double* norm_r) {
    *norm_b = *norm_r = 0;
    const bool transposed = *mtype == 111 || *mtype == 131;
    const MatrixType type = MatrixType(transposed ? *mtype / 10 : *mtype);
    if (!is_known(type) || *n < 1) return;
    const auto measure = is_real(type) ? measure_residual<double> : measure_residual<Complex>;
    measure({{type, {*n, ia, ja}, a}, transposed}, b, x, y, *norm_b, *norm_r);
}

#define PRODUCT_PARAMETERS(V)                                                                                     \
    const int *transposed, const int *n, const int *columns, const int *mtype, const int *threads, const int *ia, \
        const int *ja, const V *a, const V *x, V *y, V * /* work */
#define PRODUCT \
    Product { {MatrixType(*mtype), {*n, ia, ja}, a}, *transposed != 0, usable_threads(*threads) }
#define PRODUCT_ENTRIES(product_name, residual_name, V)                                                    \
    VELDRIS_EXPORT void product_name(PRODUCT_PARAMETERS(V)) {                                              \
        if (*n > 0) PRODUCT.apply(x, y, *columns);                                                         \
    }                                                                                                      \
    VELDRIS_EXPORT void residual_name(PRODUCT_PARAMETERS(V), const V* b, V* /* work */, double* squares) { \
        if (*n > 0) PRODUCT.residual(b, x, y, *columns);                                                   \
        const Vectors all{int64_t(*n) * *columns, usable_threads(*threads)};                               \
        *squares = all.sum([=](int64_t i) { return squared_modulus(y[i]); });                              \
    }
PRODUCT_ENTRIES(amuxy_veldris_, amuxy_res_veldris_, double)
PRODUCT_ENTRIES(c_amuxy_veldris_, c_amuxy_res_veldris_, Complex)

}  // namespace veldris
