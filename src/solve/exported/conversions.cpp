// Copies and sums of column-major blocks in single precision, for callers that mix the precisions themselves.
#include <veldris/refinement.h>

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace {

// A negative leading dimension counts as 0.
template <class From, class To, class Combine>
void each_entry(int rows, int columns, const From* from, int from_stride, To* to, int to_stride, Combine combine) {
    for (int64_t j = 0; j < columns; ++j)
        for (int i = 0; i < rows; ++i)
            combine(from[j * std::max(from_stride, 0) + i], to[j * std::max(to_stride, 0) + i]);
}

}  // namespace

// The two blocks may be the same memory, so a column passes through `stage`, and the doubles are copied as bytes.
void convert64_32_veldris_(const int* length, const int* columns, const void* doubles, double* stage, void* floats) {
    for (int64_t j = 0; *length > 0 && j < *columns; ++j) {
        std::memcpy(stage, static_cast<const double*>(doubles) + j * *length, *length * sizeof(double));
        std::copy_n(stage, *length, static_cast<float*>(floats) + j * *length);
    }
}

void convert32_64_veldris_(const int* length, const int* columns, void* doubles, double* stage, const void* floats) {
    for (int64_t j = *columns - int64_t(1); j >= 0 && *length > 0; --j) {
        std::copy_n(static_cast<const float*>(floats) + j * *length, *length, stage);
        std::memcpy(static_cast<double*>(doubles) + j * *length, stage, *length * sizeof(double));
    }
}

#define CONVERT_ENTRY(name, From)                                                                    \
    void name(const int* m, const int* n, const From* a, const int* lda, float* b, const int* ldb) { \
        each_entry(*m, *n, a, *lda, b, *ldb, [](From from, float& to) { to = float(from); });        \
    }
CONVERT_ENTRY(conv84_, double)
CONVERT_ENTRY(conv44_, float)

#define ADD_ENTRY(name, To)                                                                                            \
    void name(const int* m, const int* n, const To* alpha, const float* s, const int* lds, const To* beta, To* d,      \
              const int* ldd) {                                                                                        \
        each_entry(*m, *n, s, *lds, d, *ldd, [a = *alpha, b = *beta](float from, To& to) { to = a * from + b * to; }); \
    }
ADD_ENTRY(add48_, double)
ADD_ENTRY(add44_, float)
