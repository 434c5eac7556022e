// The pieces of the refinement under their exported names, for callers that drive an iteration themselves.
#include <cstdlib>

#include "common/export.hpp"
#include "solve/cgs.hpp"
#include "solve/wr_test_cgs.hpp"

namespace veldris {
namespace {

template <class V>
double accumulate(int length, const V* x, V* y) {
    return Vectors::of_length(length).sum([=](int64_t i) {
        y[i] += x[i];
        return modulus(x[i]);
    });
}

}  // namespace

#define VECTOR_ENTRIES(copy_name, copy_back_name, add_name, V)                        \
    VELDRIS_EXPORT void copy_name(const int* length, const V* x, V* y) {              \
        Vectors::of_length(*length).each([=](int64_t i) { y[i] = x[i]; });            \
    }                                                                                 \
    VELDRIS_ALIAS(copy_back_name, copy_name)                                          \
    VELDRIS_EXPORT void add_name(const int* length, const V* x, V* y, double* size) { \
        *size = accumulate(*length, x, y);                                            \
    }
VECTOR_ENTRIES(conv8_16_, conv16_8_, sum8_16_, double)
VECTOR_ENTRIES(c_conv16_32_, c_conv32_16_, c_sum16_32_, Complex)

VELDRIS_EXPORT void realveldris_(const double* complex, double* real) { *real = *complex; }

VELDRIS_EXPORT void wr_test_cgs_(const char* format, const int* count, const double* values, const int* message_level,
                                 int format_length) {
    if (*message_level > 0) print_record({format, size_t(format_length)}, {values, size_t(std::max(*count, 0))});
}

VELDRIS_EXPORT void c_cgs_i_(const int* columns, const int* n, const Complex*, Complex*, Complex* q, Complex* p,
                             Complex*, const Complex*, int* status, int* steps, CgsCoefficients<Complex>* c) {
    *status = *steps = 0;
    Vectors::of_length(int64_t(*n) * *columns).each([=](int64_t i) { q[i] = p[i] = 0; });
    for (int j = 0; j < *columns; ++j) c[j].rho_old = 1;
}

#define CGS_HALF_STEP(name, half, steps_begun)                                                                       \
    VELDRIS_EXPORT void name(const int* columns, const int* n, const Complex* r, Complex* x, Complex* q, Complex* p, \
                             Complex* v, const Complex* shadow, int* status, int* steps,                             \
                             CgsCoefficients<Complex>* c) {                                                          \
        *steps += steps_begun;                                                                                       \
        *status = no_breakdown;                                                                                      \
        for (int64_t j = 0, at = 0; j < *columns && *status == no_breakdown; ++j, at += *n)                          \
            *status =                                                                                                \
                CgsStep<Complex>{                                                                                    \
                    Vectors::of_length(*n), *steps == 1, c[j], r + at, shadow + at, x + at, q + at, p + at, v + at}  \
                    .half();                                                                                         \
    }
CGS_HALF_STEP(c_cgs_a_, direct, 1)
CGS_HALF_STEP(c_cgs_b_, advance, 0)

// Has no work but to end the program; the library never calls it.
VELDRIS_EXPORT void c_cgstep1_() { std::exit(0); }

// Despite its name, a step of CG on real vectors.
VELDRIS_EXPORT void c_cgstep2_(const int* columns, const int* n, int* status, double* rho, double* alpha, double* x,
                               double* r, const double* w, double* p, const double* epsilon) {
    for (int64_t j = 0, at = 0; j < *columns; ++j, at += *n) {
        if (advance_cg(Vectors::of_length(*n), rho[j], *epsilon, *alpha, x + at, r + at, w + at, p + at)) continue;
        *status = -1;
        std::fill_n(rho, *columns, 0.);
        return Vectors::of_length(int64_t(*n) * *columns).each([=](int64_t i) { p[i] = r[i] = 0; });
    }
}

}  // namespace veldris
