// The public headers are plain C, and take complex values as untyped pointers.
#pragma once

#include "common/scalar.hpp"

namespace veldris {

// What a pointer to such values points to in a public header.
template <class V>
using Given = std::conditional_t<is_complex<V>, void, V>;

template <class V>
V* typed(V* values) {
    return values;
}
inline Complex* typed(void* values) { return static_cast<Complex*>(values); }
inline const Complex* typed(const void* values) { return static_cast<const Complex*>(values); }

}  // namespace veldris
