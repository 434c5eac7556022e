// What the kernels ask instead of asking for the matrix type: how an entry is given, stored and mirrored.
#pragma once

#include "common/scalar.hpp"

namespace veldris {

template <class Input, class Stored, bool Conjugates>
struct KindOfValues {
    using input = Input;    // the caller's matrix and vectors
    using factor = Stored;  // the values of the factor
    static constexpr bool conjugates = Conjugates;
    // a(j, i) from a(i, j) of a matrix that is stored as a triangle
    static factor mirror(factor v) { return Conjugates ? conjugate(v) : v; }
};

using RealKind = KindOfValues<double, double, false>;
using SingleKind = KindOfValues<double, float, false>;
using ComplexKind = KindOfValues<Complex, Complex, false>;
using HermitianKind = KindOfValues<Complex, Complex, true>;

enum class ValueKind { real, single, complex, hermitian };

template <class Use>
auto visit(ValueKind kind, Use use) {
    switch (kind) {
        case ValueKind::single: return use(SingleKind());
        case ValueKind::complex: return use(ComplexKind());
        case ValueKind::hermitian: return use(HermitianKind());
        default: return use(RealKind());
    }
}

}  // namespace veldris
