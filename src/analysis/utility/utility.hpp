// For exported functions on the records of veldris/utility.h. The algorithms are those of common/records.hpp and
// common/csr_algorithms.hpp; these shells differ from the iterative library's in that a lack of memory is a result.
#pragma once

#include "common/csr_algorithms.hpp"
#include "common/records.hpp"
#include "veldris/utility.h"

namespace veldris {

template <>
void destroy(ZEPHVELD_smat* a) noexcept;

Owned<ZEPHVELD_smat> as_utility_smat(NewCsr arrays);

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

// Whether there was enough memory for body().
template <class Body>
bool completes(Body body) {
    return unless_out_of_memory([&] {
        body();
        return true;
    });
}

}  // namespace veldris
