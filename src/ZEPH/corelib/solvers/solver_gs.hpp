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

// Real data. Rows whose diagonal is zero keep their x.
void sweep_forward(const smat& a, vec& x, const vec& b, Index from, Index to);  // general storage
void sweep_forward_and_back(const smat& a, vec& x, const vec& b);

}  // namespace veldris::zeph
