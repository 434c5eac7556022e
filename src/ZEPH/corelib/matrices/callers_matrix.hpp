// A square matrix of a caller who counts from 1, as an smat. The indices are copied and the values borrowed: the
// caller's arrays are only read, and may be shared between threads.
#pragma once

#include "ZEPH/corelib/matrices/smat.hpp"

namespace veldris::zeph {

class CallersMatrix {
public:
    // Whether the row starts say how long the other arrays are.
    static bool is_readable(int n, const int32_t* ia) { return n >= 0 && ia[0] == 1 && std::is_sorted(ia, ia + n + 1); }

    CallersMatrix(Index n, const int32_t* ia, const int32_t* ja, const double* values, bool symmetric, bool complex)
        : starts_(from_zero(ia, size_t(n) + 1)), columns_(from_zero(ja, starts_[n])) {
        matrix_.m = matrix_.n = n;
        matrix_.nnz = starts_[n];
        matrix_.sym = symmetric;
        matrix_.is_complex = complex;
        matrix_.ia = starts_.data();
        matrix_.ja = columns_.data();
        matrix_.a = const_cast<double*>(values);
        matrix_.op = as_operator(matrix_);
    }
    CallersMatrix(const CallersMatrix&) = delete;

    smat& operator*() { return matrix_; }

private:
    static Scratch<Index> from_zero(const int32_t* indices, size_t count) {
        Scratch<Index> shifted(count);
        std::transform(indices, indices + count, shifted.begin(), [](Index i) { return i - 1; });
        return shifted;
    }

    Scratch<Index> starts_, columns_;
    smat matrix_{};
};

}  // namespace veldris::zeph
