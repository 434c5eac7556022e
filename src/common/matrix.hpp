// The caller's matrix: its type, and a read-only view of its compressed rows that counts from 0.
#pragma once

#include <cstdint>

#include "common/scalar.hpp"

namespace veldris {

enum class MatrixType {
    hermitian_indefinite = -4,
    real_indefinite = -2,
    real_structurally_symmetric = 1,
    real_definite = 2,
    complex_structurally_symmetric = 3,
    hermitian_definite = 4,
    complex_symmetric = 6,
    real_unsymmetric = 11,
    complex_unsymmetric = 13,
};

constexpr bool is_unsymmetric(MatrixType type) {
    return type == MatrixType::real_unsymmetric || type == MatrixType::complex_unsymmetric;
}
constexpr bool is_definite(MatrixType type) {
    return type == MatrixType::real_definite || type == MatrixType::hermitian_definite;
}
constexpr bool is_hermitian(MatrixType type) {
    return type == MatrixType::hermitian_definite || type == MatrixType::hermitian_indefinite;
}
constexpr bool is_real(MatrixType type) {
    return type == MatrixType::real_indefinite || type == MatrixType::real_structurally_symmetric ||
           type == MatrixType::real_definite || type == MatrixType::real_unsymmetric;
}
constexpr bool is_known(MatrixType type) {
    return is_real(type) || is_hermitian(type) || type == MatrixType::complex_structurally_symmetric ||
           type == MatrixType::complex_symmetric || type == MatrixType::complex_unsymmetric;
}
// Only the upper triangle is stored.
constexpr bool stores_triangle(MatrixType type) { return int(type) % 2 == 0; }
// Factorized as L D L'.
constexpr bool is_indefinite(MatrixType type) { return stores_triangle(type) && !is_definite(type); }

struct Pattern {
    int n = 0;
    const int32_t* ia = nullptr;
    const int32_t* ja = nullptr;
    int base = 1;  // of the indices as they are stored

    int entries() const { return ia[n] - base; }
    int begin(int row) const { return ia[row] - base; }
    int end(int row) const { return ia[row + 1] - base; }
    int column(int entry) const { return ja[entry] - base; }
    // The number of an entry, or -1 if it is not stored.
    int find(int i, int j) const {
        for (int k = begin(i); k < end(i); ++k)
            if (column(k) == j) return k;
        return -1;
    }
};

struct Matrix {
    MatrixType type;
    Pattern pattern;
    const void* values;  // double or Complex, as the type says

    template <class V>
    const V* values_as() const {
        return static_cast<const V*>(values);
    }
};

inline double modulus_at(const Matrix& matrix, int entry) {
    return is_real(matrix.type) ? modulus(matrix.values_as<double>()[entry])
                                : modulus(matrix.values_as<Complex>()[entry]);
}

}  // namespace veldris
