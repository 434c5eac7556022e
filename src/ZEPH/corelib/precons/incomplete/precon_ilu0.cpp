// ILU0: Gaussian elimination, row by row, that ignores whatever falls outside the pattern of the matrix.
#include "ZEPH/corelib/basics/numbers.hpp"
#include "ZEPH/corelib/matrices/ldu.hpp"
#include "ZEPH/corelib/matrices/smat_utils.hpp"
#include "ZEPH/corelib/precons/incomplete/incomplete_lu.hpp"
#include "ZEPH/corelib/solvers/precons.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source here{"src/ZEPH/corelib/precon_ilu0"};

// 1 for a pivot that is 0, or that is only what rounding has left of the entry `given`. The rest of the row says
// nothing about that: the unknowns may have very different units.
double usable_pivot(double pivot, double given) {
    return std::abs(pivot) < std::max(rounding_in(std::abs(given)), 1e-20) ? 1 : pivot;
}

// row -= multiplier times row j of U, at least at i and in the pattern of row i of A. A far longer row of U is searched
// for these places: one full row and column would make the work quadratic.
void subtract_row(double* row, Csr<double> a, Index i, double multiplier, Csr<double> u, Index j) {
    if (u.length(j) <= 16 * uint64_t(a.length(i))) {
        for (Index k : u.row(j)) row[u.columns[k]] -= multiplier * u.values[k];
        return;
    }
    const Index *begin = u.columns + u.starts[j], *end = begin + u.length(j);
    const auto update = [&](Index column) {
        const Index* place = std::lower_bound(begin, end, column);
        if (place != end && *place == column) row[column] -= multiplier * u.values[place - u.columns];
    };
    update(i);
    for (Index k : a.row(i))
        if (a.columns[k] != i) update(a.columns[k]);
}

LuFactors eliminate(Csr<double> a) {
    const Index n = a.rows;
    CsrBuilder<double> lower(n, n, false, a.entries() / 2), upper(n, n, false, a.entries() / 2);
    Scratch<double> pivots(n);
    Scratch<double> row(n);  // never cleared: the places outside the pattern are written, but not read
    for (Index i = 0; i < n; ++i) {
        row[i] = 0;
        for (Index k : a.row(i)) row[a.columns[k]] = a.values[k];
        const double given = row[i] = usable_pivot(row[i], 0);
        for (Index k : a.row(i)) {
            const Index j = a.columns[k];
            if (j > i) upper.add(j, row[j]);
            if (j >= i) continue;
            const double multiplier = row[j] / pivots[j];
            subtract_row(row.data(), a, i, multiplier, upper.so_far(), j);
            lower.add(j, multiplier);
        }
        pivots[i] = usable_pivot(row[i], given);
        lower.end_row();
        upper.end_row();
    }
    return {lower.finish(), upper.finish(), std::move(pivots)};
}

void print_if_small(const smat& a, LuFactors& factors) {
    if (a.n > widest_printed) return;
    print(a);
    const Owned<smat> lower = as_smat(transpose(view<double>(*factors.lower)));
    const Owned<smat> upper = as_smat(copy_arrays(*factors.upper, true));
    vec pivots = borrow(factors.pivots.data(), a.n);
    print(ldu{lower.get(), upper.get(), &pivots});
}

LuFactors factorize(const smat& a) {
    here.debug("Setting up ILU(0)...\n");
    log_statistics("Setting up ILU(0)...");
    const Timer timer;
    admit_to_lu(a, "ILU0");
    LuFactors factors = eliminate(view<double>(a));
    log_statistics("ILU(0) took %f secs.", timer.seconds());
    print_if_small(a, factors);
    return factors;
}

struct Ilu0 : LuSweeps {
    Ilu0(precon&, const smat& a) : LuSweeps(here, "ILU0", factorize(a)) {}
};

}  // namespace

constinit const precon ilu0_class = class_record(
    "ILU0", {.create = precon_ilu0_create, .setup = precon_ilu0_setup, .apply = precon_ilu0, .free = Kind<Ilu0>::free});

precon* precon_ilu0_create() { return new_precon(ilu0_class).release(); }
int precon_ilu0_setup(precon* P, smat* A) { return Kind<Ilu0>::setup(P, A); }
void precon_ilu0_free(precon* P) { Kind<Ilu0>::free(P, -1); }

vec* precon_ilu0(vec* dst, precon* P, const vec* b) {
    here.require(P, "precon != NULL");
    return Kind<Ilu0>::apply(dst, P, b);
}
