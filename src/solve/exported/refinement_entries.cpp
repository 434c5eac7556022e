// The pieces of the refinement under their exported names, for callers that drive an iteration themselves.
#include <veldris/refinement.h>

#include <cstdlib>

#include "common/given.hpp"
#include "solve/cgs.hpp"
#include "solve/print_record.hpp"

using namespace veldris;

namespace {

template <class V>
double add_and_measure(int length, const V* x, V* y) {
    return Vectors::of_length(length).sum([=](int64_t i) {
        y[i] += x[i];
        return modulus(x[i]);
    });
}

// The arguments that the three pieces of CGS share.
template <class V>
struct CgsCall {
    int columns, n;
    const V* r;
    V *x, *q, *p, *v;
    const V* shadow;
    int &status, &steps;
    CgsCoefficients<V>* c;

    void start() const {
        status = steps = 0;
        Vectors::of_length(int64_t(n) * columns).each([this](int64_t i) { q[i] = p[i] = 0; });
        for (int j = 0; j < columns; ++j) c[j].rho_old = 1;
    }
    void direct() const { ++steps, each_column(&CgsStep<V>::direct); }
    void advance() const { each_column(&CgsStep<V>::advance); }

    void each_column(CgsBreakdown (CgsStep<V>::*half)() const) const {
        status = no_breakdown;
        for (int64_t j = 0, at = 0; j < columns && status == no_breakdown; ++j, at += n) {
            const CgsStep<V> step{
                Vectors::of_length(n), steps == 1, c[j], r + at, shadow + at, x + at, q + at, p + at, v + at};
            status = (step.*half)();
        }
    }
};

}  // namespace

#define COPY_ENTRY(name, V)                                                         \
    void name(const int* m, const Given<V>* x, Given<V>* y) {                       \
        Vectors::of_length(*m).each([=](int64_t i) { typed(y)[i] = typed(x)[i]; }); \
    }
COPY_ENTRY(conv8_16_, double)
COPY_ENTRY(conv16_8_, double)
COPY_ENTRY(c_conv16_32_, Complex)
COPY_ENTRY(c_conv32_16_, Complex)

void sum8_16_(const int* m, const double* x, double* y, double* s) { *s = add_and_measure(*m, x, y); }
void c_sum16_32_(const int* m, const void* x, void* y, double* s) { *s = add_and_measure(*m, typed(x), typed(y)); }

void realveldris_(const void* z, double* d) { *d = *static_cast<const double*>(z); }

void wr_test_cgs_(const char* format, const int* count, const double* values, const int* message_level,
                  int format_length) {
    if (*message_level > 0) print_record({format, size_t(format_length)}, {values, size_t(std::max(*count, 0))});
}

#define CGS_ENTRY(name, V, piece)                                                                                 \
    void name(const int* nb, const int* n, const Given<V>* r, Given<V>* x, Given<V>* q, Given<V>* p, Given<V>* v, \
              const Given<V>* shadow, int* status, int* steps, Given<V>* coefficients) {                          \
        auto* const c = reinterpret_cast<CgsCoefficients<V>*>(coefficients);                                      \
        CgsCall<V>{*nb, *n, typed(r), typed(x), typed(q), typed(p), typed(v), typed(shadow), *status, *steps, c}  \
            .piece();                                                                                             \
    }
CGS_ENTRY(cgs_i_, double, start)
CGS_ENTRY(cgs_a_, double, direct)
CGS_ENTRY(cgs_b_, double, advance)
CGS_ENTRY(c_cgs_i_, Complex, start)
CGS_ENTRY(c_cgs_a_, Complex, direct)
CGS_ENTRY(c_cgs_b_, Complex, advance)

void c_cgstep1_() { std::exit(0); }

void c_cgstep2_(const int* columns, const int* n, int* status, double* rho, double* alpha, double* x, double* r,
                const double* w, double* p, const double* epsilon) {
    for (int64_t j = 0, at = 0; j < *columns; ++j, at += *n) {
        if (advance_cg(Vectors::of_length(*n), rho[j], *epsilon, *alpha, x + at, r + at, w + at, p + at)) continue;
        *status = -1;
        std::fill_n(rho, *columns, 0.);
        return Vectors::of_length(int64_t(*n) * *columns).each([=](int64_t i) { p[i] = r[i] = 0; });
    }
}
