// Copies and sums of column-major blocks in single precision, for callers that mix the precisions themselves.
#include <algorithm>
#include <cstdint>

#include "common/export.hpp"

namespace {

// A negative leading dimension counts as 0.
template <class From, class To, class Combine>
void each_entry(int rows, int columns, const From* from, int from_stride, To* to, int to_stride, Combine combine) {
    for (int64_t j = 0; j < columns; ++j)
        for (int i = 0; i < rows; ++i)
            combine(from[j * std::max(from_stride, 0) + i], to[j * std::max(to_stride, 0) + i]);
}

}  // namespace

// b = a
#define CONVERT_ENTRY(name, From)                                                                                   \
    VELDRIS_EXPORT void name(const int* m, const int* n, const From* a, const int* lda, float* b, const int* ldb) { \
        each_entry(*m, *n, a, *lda, b, *ldb, [](From from, float& to) { to = float(from); });                       \
    }
CONVERT_ENTRY(conv84_, double)
CONVERT_ENTRY(conv44_, float)

// d = alpha s + beta d; a NaN in d stays also when beta is 0
#define ADD_ENTRY(name, To)                                                                                            \
    VELDRIS_EXPORT void name(const int* m, const int* n, const To* alpha, const float* s, const int* lds,              \
                             const To* beta, To* d, const int* ldd) {                                                  \
        each_entry(*m, *n, s, *lds, d, *ldd, [a = *alpha, b = *beta](float from, To& to) { to = a * from + b * to; }); \
    }
ADD_ENTRY(add48_, double)
ADD_ENTRY(add44_, float)
