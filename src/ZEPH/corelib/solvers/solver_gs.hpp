// Gauss-Seidel sweeps. The order of the rows defines their result, so they run on one thread.
#pragma once

#include "ZEPH/corelib/matrices/smat.hpp"

namespace veldris::zeph {

template <class V>
struct RowParts {
    const V* diagonal = nullptr;  // the last entry stored there, if any
    V others = 0;                 // the rest of the row times x
};

// `unstored` is what the entries left of an upper triangle add.
template <class V>
RowParts<V> split_row(const Csr<V>& a, Index i, const V* x, V unstored = 0) {
    RowParts<V> parts{.others = unstored};
    for (Index k : a.row(i)) {
        if (a.columns[k] == i)
            parts.diagonal = a.values + k;
        else
            parts.others += a.values[k] * x[a.columns[k]];
    }
    return parts;
}

inline bool is_zero(const vec& x) {
    return std::ranges::all_of(doubles(x), [](double value) { return value == 0; });
}

// Real data. Rows whose diagonal is zero keep their x.
void sweep_forward(const smat& a, vec& x, const vec& b, Index from, Index to);  // general storage
void sweep_forward_and_back(const smat& a, vec& x, const vec& b);

// The same sweeps forward and back, for a smoother that repeats them: it pays with a copy of the matrix, and a sweep
// then reads one triangle only. With A = D (L + I + U) and c = inv(D) b,
//
//     forward:  x = c - L x - U x,  where U x is left from the sweep back, or is 0 at a start from zero
//     back:     the same,           where L x is left from the sweep forward
class SymmetricSweeps {
public:
    explicit SymmetricSweeps(const smat& a);  // real, square, in general storage; refuses a zero on the diagonal

    // `count` times forward and back, at least once. The residual b - A x afterwards costs half a product.
    void run(vec& x, const vec& b, int count, vec* residual = nullptr);

private:
    // Row i of L or U. The entry next to the diagonal is kept apart: it meets the x that was computed last, which
    // need not go through memory then.
    struct HalfRows {
        Scratch<double> adjacent;
        NewCsr others;
    };

    template <int step>
    void sweep(const HalfRows& behind, double* x, const double* b);

    HalfRows lower_, upper_;
    Scratch<double> inverse_diagonal_;
    Scratch<double> ahead_;  // the product with the triangle that the next sweep does not read
};

}  // namespace veldris::zeph
