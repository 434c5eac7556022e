// For exported functions on the records of veldris/utility.h. The algorithms are those of common/records.hpp and
// common/csr_algorithms.hpp; these shells differ from the iterative library's in that a lack of memory is a result.
#pragma once

#include "common/arithmetic.hpp"
#include "common/csr_algorithms.hpp"
#include "common/failure.hpp"
#include "common/matrix.hpp"
#include "common/records.hpp"
#include "veldris/utility.h"

namespace veldris {

template <>
void destroy(ZEPHVELD_smat* a) noexcept;

Owned<ZEPHVELD_smat> as_utility_smat(NewCsr arrays);

inline Pattern pattern_of(const ZEPHVELD_smat& a) { return {int(a.m), a.ia, a.ja, 0}; }

// Of a square matrix with real values.
inline Matrix matrix_of(const ZEPHVELD_smat& a) {
    return {a.sym ? MatrixType::real_indefinite : MatrixType::real_unsymmetric, pattern_of(a), a.a};
}

// Hands the record that make() returns to the caller; null if memory runs out.
template <class Make>
auto record_or_null(Make make) {
    return unless_out_of_memory(make).release();
}

// The same for a function that returns a NewCsr.
template <class Make>
ZEPHVELD_smat* matrix_or_null(Make make) {
    return record_or_null([&] { return as_utility_smat(make()); });
}

// Whether there was enough memory for body(). A count beyond 32 bits is a lack of it to the caller.
template <class Body>
bool completes(Body body) {
    const NoTraps quiet;  // values that are not finite count as absent
    try {
        return unless_out_of_memory([&] {
            body();
            return true;
        });
    } catch (const Failure&) {
        return false;
    }
}

}  // namespace veldris
