// From the upper triangle of a symmetric matrix to both, in the caller's arrays.
#include "common/csr_algorithms.hpp"
#include "common/export.hpp"
#include "common/memory.hpp"
#include "common/stop.hpp"
#include "entry/parchk.hpp"
#include "entry/print.hpp"

namespace veldris {
namespace {

template <class V>
void expand_in_place(int n, int* ia, int* ja, V* a) {
    const auto from_zero = [](const int* indices, size_t count) {
        Array<Index> copy(indices, indices + count);
        for (Index& index : copy) --index;
        return copy;
    };
    Array<Index> starts = from_zero(ia, size_t(n) + 1), columns = from_zero(ja, starts.back());
    const NewCsr full = expand(Csr<V>{Index(n), Index(n), starts.data(), columns.data(), a, true});
    shift_indices(*full, +1);
    std::copy_n(full->ia, size_t(n) + 1, ia);
    std::copy_n(full->ja, full->nnz, ja);
    std::copy_n(view<V>(*full).values, full->nnz, a);
}

}  // namespace

VELDRIS_EXPORT void symcsr_to_fullcsr_(const int* n, int* ia, int* ja, void* a, const int* mtype) {
    const MatrixType type = MatrixType(*mtype);
    if (type != MatrixType::real_indefinite && type != MatrixType::complex_symmetric)
        return print_line(stdout, "Trying to free NULL matrix.");
    if (const Complaint fault = a ? check_pattern(*mtype, {*n, ia, ja}) : null_argument)
        return print_line(stderr, "%s", fault.text().data());
    unless_out_of_memory([&] {
        if (is_real(type))
            expand_in_place(*n, ia, ja, static_cast<double*>(a));
        else
            expand_in_place(*n, ia, ja, static_cast<Complex*>(a));
    });
}

}  // namespace veldris
