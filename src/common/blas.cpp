#include "common/blas.hpp"

// 0 in the serial variant. Weak, since another BLAS does not have it.
extern "C" [[gnu::weak]] int openblas_get_parallel();

namespace veldris::blas {

bool allows_concurrent_calls() { return !openblas_get_parallel || openblas_get_parallel() != 0; }

}  // namespace veldris::blas
