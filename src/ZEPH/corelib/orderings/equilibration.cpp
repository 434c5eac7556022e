#include "ZEPH/corelib/orderings/equilibration.hpp"

#include <cfloat>
#include <numeric>

#include "ZEPH/corelib/basics/numbers.hpp"
#include "ZEPH/corelib/orderings/bridge.hpp"
#include "analysis/bunch_scaling.hpp"
#include "zeph/matchings.h"

namespace veldris::zeph {
namespace {

constexpr const OrderingSource& here = symmatch_source;

void warn_of_general_storage(const smat& a) {
    if (!a.sym) log_warning("Use only for really symmetric matrices.");
}

// The least dual that covers the row from its diagonal on, given those of the later rows; without a diagonal entry, at
// least 0.
double dual_of_row(Csr<double> logs, Index i, const double* u) {
    double dual = 0;
    for (Index k : logs.row(i)) {
        const Index j = logs.columns[k];
        if (j < i || !is_finite(logs.values[k])) continue;
        dual = j == i ? logs.values[k] / 2 : std::max(dual, logs.values[k] - u[j]);
    }
    return dual;
}

// A diagonal entry that is only rounding takes no dual below that of a missing one.
void lift_noise_on_diagonal(Csr<double> logs, const vec& noise) {
    for (Index i = 0; i < logs.rows; ++i)
        if (const Index k = logs.find(i, i); k != logs.absent && logs.values[k] <= std::log(noise.v[i]))
            logs.values[k] = std::max(logs.values[k], 0.0);
}

void require_diagonal(Csr<NoValue> a, const char* function = __builtin_FUNCTION()) {
    for (Index i = 0; i < a.rows; ++i) here.require(a.find(i, i) != a.absent, "A->ja[j] == i", function);
}

void report_null_rows(const smat& a) {
    if (!logs(1)) return;
    const Owned<vec> largest = row_inf_norms(a);
    for (Index i = 0; i < a.m; ++i)
        if (largest->v[i] == 0) log_error("matrix has null row (%d).", i);
}

void pair_with_largest(std::span<const Index> largest, perm& partner) {
    set_identity(partner);
    const auto is_free = [&](Index i) { return Index(partner.p[i]) == i; };
    Index pairs = 0;
    for (Index i = partner.n; i-- > 0;) {
        const Index j = largest[i];
        if (j == i || !is_free(i) || !is_free(j)) continue;
        std::swap(partner.p[i], partner.p[j]);
        ++pairs;
    }
    log_statistics("Cycles (len 1: %d) (len 2: %d).", partner.n - 2 * pairs, pairs);
}

}  // namespace

void find_symmetric_duals(const smat& logs, vec& u) {
    here.require_square(logs);
    here.require(u.n >= logs.m, "u->n >= A->m");
    const Csr<double> l = real_view(logs);
    bool some_row_is_bare = false;  // from its diagonal on
    for (Index i = l.rows; i-- > 0;) {
        u.v[i] = dual_of_row(l, i, u.v);
        some_row_is_bare |= l.length(i) == 0 || l.columns[l.starts[i + 1] - 1] < i;
    }
    // A bare row stays at 0: the earlier rows have covered its column with that dual.
    if (some_row_is_bare) log_warning("%d zero rows.", int(std::count(u.v, u.v + l.rows, 0.0)));
}

double factor_from_dual(double dual) { return std::clamp(std::exp(-dual), DBL_MIN, DBL_MAX); }

Owned<vec> equilibrate(const smat& a) {
    const NoTraps quiet;  // for the logarithms of zeros
    here.require_square(a);
    warn_of_general_storage(a);
    log_statistics("Equilibration of symmetric matrix.");
    const Owned<smat> logs = as_smat(log_moduli(a, false));
    lift_noise_on_diagonal(real_view(*logs), *rounding_on_diagonal(a));
    Owned<vec> d = new_vec(a.m);
    find_symmetric_duals(*logs, *d);
    for (double& value : doubles(*d)) value = factor_from_dual(value);
    return d;
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

void smat_sym_dual(const smat* L, vec* u) {
    warn_of_general_storage(*L);
    find_symmetric_duals(*L, *u);
}

vec* smat_equilibrate(const smat* A) { return equilibrate(*A).release(); }

vec* smat_equilibrate_ts(const smat* A, perm* match) {
    here.require_square(*A);
    if (match) here.fitting(*A, match);
    warn_of_general_storage(*A);
    log_statistics("Equilibration of symmetric matrix ...");
    const Timer timer;
    require_diagonal(pattern(*A));
    Owned<vec> d = new_vec(A->m);
    Scratch<Index> largest(A->m);
    std::iota(largest.begin(), largest.end(), 0);
    visit(*A, [&](auto a) { equilibrate_in_one_pass(a, d->v, [&](Index i, Index j) { largest[i] = j; }); });
    report_null_rows(*A);
    if (match) pair_with_largest(largest, *match);
    log_statistics("Equilibration took %f secs.", timer.seconds());
    return d.release();
}

void symequil(double** a, int32_t n, double* d) {
    for (int k = 1; k < n; ++k) {
        double* const row = a[k];
        double largest = std::sqrt(std::abs(row[k]));
        for (int j = 1; j < k; ++j) {
            row[j] /= d[j];
            largest = std::max(largest, std::abs(row[j]));
        }
        if (largest == 0) log_warning("matrix has a null row");
        d[k] = largest == 0 ? 1 : largest;
        for (int j = 1; j <= k; ++j) row[j] /= d[k];
        row[k] /= d[k];
    }
}
