// The sparse matrix: constructors, copies and products. To work on its entries, take a typed view with visit
// (common/csr.hpp); to make one, use collect or CsrBuilder and hand the result to as_smat.
#pragma once

#include "ZEPH/corelib/matrices/if_linop.hpp"
#include "common/csr_algorithms.hpp"
#include "zeph/smat.h"

template <>
void veldris::destroy(smat* a) noexcept;

namespace veldris::zeph {

inline constexpr Source smat_source{"src/ZEPH/corelib/smat"};

// For the operations that are defined for real matrices only.
inline Csr<double> real_view(const smat& a, const char* function = __builtin_FUNCTION()) {
    smat_source.require(!a.is_complex, "A->is_complex == 0", function);
    return view<double>(a);
}

// The header of a new matrix. The one in the record does not follow a caller who refills that with another shape.
linop as_operator(const smat& a);

Owned<smat> as_smat(NewCsr arrays);
void replace(smat& a, NewCsr arrays);  // the record stays where it is, and its operator header follows the new shape
void renew(smat& a, NewCsr arrays);    // the same, with the header of a new matrix

Owned<smat> new_smat(Index m, Index n, Index room, int type);
Owned<smat> new_factor(Index m, Index n, Index entries, int type);  // room for up to 14 times the entries
void resize(smat& a, Index entries);

Owned<smat> copy(const smat& a);
Owned<smat> copy_pattern(const smat& a);
Owned<smat> transposed(const smat& a);
void count_from_zero(smat& a);
void count_from_one(smat& a);

// y = alpha A x + beta y, or with A', which is not conjugated. With beta 0, y is not read; x may be y.
void multiply(vec& y, const smat& a, const vec& x, double alpha = 1, double beta = 0);
void multiply_transposed(vec& y, const smat& a, const vec& x, double alpha = 1, double beta = 0);
void residual(vec& r, const smat& a, const vec& x, const vec& b);  // r = b - A x
// The same from sums in twice the precision, for judging x: it may be so large that b vanishes in the rounding errors
// of A x. Takes five times as long.
void precise_residual(vec& r, const smat& a, const vec& x, const vec& b);

// Consecutive rows of a square matrix, and the columns with the same numbers.
struct Band {
    struct Entry {
        Index row, position;
    };
    Index begin = 0, end = 0;
    std::vector<std::vector<Entry>> leaving;  // its entries in the columns of each other band

    auto holder() const {
        return [first = begin, count = end - begin](Index j) { return j - first < count; };
    }
};
using Bands = std::vector<Band>;

// For many products with one matrix, or with its transpose. They have the bits of the functions above, but use all
// threads also where a row adds into others. That takes 8 bytes for each entry that leaves its band, if they are there.
class RepeatedProduct {
public:
    explicit RepeatedProduct(const smat& a, bool transposed = false);
    void multiply(vec& y, const vec& x, double alpha = 1, double beta = 0) const;
    void precise_residual(vec& r, const vec& x, const vec& b, double shift = 0) const;  // of A - shift I

private:
    const smat& a_;
    bool transposed_;
    Bands bands_;
};

// General storage only. The operands' rows need not be sorted, so neither need those of a factor for the next product.
enum class ColumnOrder { increasing, any };
Owned<smat> product(const smat& a, const smat& b, ColumnOrder order = ColumnOrder::increasing);

}  // namespace veldris::zeph
