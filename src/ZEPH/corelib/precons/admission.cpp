/*
 * Puts demands to a matrix from cheap to costly, shape and storage before a scan of the values,
 * and the admitted kind decides how far it goes.
 */
#include "ZEPH/corelib/precons/admission.hpp"

#include "ZEPH/corelib/basics/loops.hpp"

namespace veldris::zeph {

void admit_matrix(const smat& a, const char* kind, Admitted values) {
    const auto demand = [kind](bool holds, const char* condition, const char* what) {
        if (!holds) refuse(Refusal{condition}, "%s %s.", kind, what);
    };
    const Index entries = a.ia[a.m];
    demand(a.m == a.n, "A->m == A->n", "needs a square matrix");
    // A matrix without entries may lack the array.
    demand(a.a || entries == 0, "A->a != NULL", "needs a matrix with values");
    if (values == Admitted::real_or_complex) return;
    demand(!a.is_complex, "is_complex == 0", "needs a real matrix");
    if (values == Admitted::real) return;
    // Reads one double for each entry, which covers all values only because complex matrices were
    // refused above.
    const Index not_finite = sum_over(entries, [stored = a.a](size_t k) { return Index(!is_finite(stored[k])); });
    demand(not_finite == 0, "A is finite", "was given entries that are not finite");
}

}  // namespace veldris::zeph
