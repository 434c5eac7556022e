// Dropping entries of a sparse matrix. The diagonal always stays, and every test is written so that NaN stays too.
#include "ZEPH/corelib/matrices/smat_utils.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr const Source& here = utils_source;

// Removes the entries beside the diagonal with drop(i, j, value).
template <class V, class Drop>
void drop_entries(smat& a, Drop drop) {
    resize(a, rebuild_rows(view<V>(a), [&](Index i, Index j, V value) { return i == j || !drop(i, j, value); }));
}

// Offers each entry with |a(i, j)|^2 < tau |a(i, i) a(j, j)| to drop(i, j, value, changes), which says whether it goes
// and may add to changes[row]. Those are added to the diagonal at the end.
template <class V, class Drop>
void drop_weak_entries(smat& a, double tau, Drop drop) {
    Scratch<double> pivots(std::max(a.m, a.n));
    view<V>(a).for_each_diagonal([&](Index i, V value) { pivots[i] = modulus(value); });
    Scratch<V> changes(pivots.size());
    drop_entries<V>(a, [&](Index i, Index j, V value) {
        return squared_modulus(value) < tau * pivots[i] * pivots[j] && drop(i, j, value, changes.data());
    });
    view<V>(a).for_each_diagonal([&](Index i, V& value) { value += changes[i]; });
}

}  // namespace

void zeph::sparsify(smat& a, double tau, bool compensate) {
    visit(a, [&]<class V>(Csr<V>) {
        drop_weak_entries<V>(a, tau, [&](Index i, Index, V value, V* changes) {
            if (compensate) changes[i] += value;
            return true;
        });
    });
}

void smat_sparsify_thresh_diag(smat* A, int compensate, double tau) { sparsify(*A, tau, compensate); }

void smat_sparsify_compens_sym(smat* A, const vec* target, double tau) {
    const NoTraps quiet;  // for zeros in the target
    here.require(A->sym, "A->sym");
    here.require(target->n >= A->m, "compens_target->n >= A->m");
    here.require(target->is_complex == A->is_complex, "compens_target->is_complex == A->is_complex");
    visit_entries(*target, [&]<class V>(std::span<V> t) {
        drop_weak_entries<V>(*A, tau, [&](Index i, Index j, V value, V* changes) {
            const V ratio = t[j] / t[i];
            if (is_complex<V>) {
                here.require(t[i] != V(), "IM(&compens_target->v[ 2*i ]) != 0", "smat_sparsify_compens_sym");
                here.require(ratio != V(), "IM(fact) != 0", "smat_sparsify_compens_sym");
            }
            // Where the target is 0, no diagonal entry can stand in for this one.
            const V own_share = value * ratio, mirrored_share = value / ratio;
            if (!is_finite(own_share) || !is_finite(mirrored_share)) return false;
            changes[i] += own_share;
            changes[j] += mirrored_share;
            return true;
        });
    });
}

void smat_filter(smat* A, double tau) {
    here.debug("Filtering values <= %.2e from matrix...\n", tau);
    const Index before = A->nnz;
    visit(*A,
          [&]<class V>(Csr<V>) { drop_entries<V>(*A, [&](Index, Index, V value) { return modulus(value) <= tau; }); });
    log_statistics("Matrix has %d from %d non-zero values left (%5.1f%%).", A->nnz, before,
                   before > 0 ? 100.0 * A->nnz / before : 100.0);
}

smat* smat_diagonalize_11(const smat* A, uint32_t nc) {
    here.require(nc <= A->m, "nc <= A->m");
    const Index leading = A->m - nc;
    Owned<smat> result = copy(*A);
    visit_stored(*A, true, [&]<class V>(Csr<V>) {
        drop_entries<V>(*result, [&](Index i, Index j, V) { return i < leading && j < leading; });
    });
    log_statistics("Matrix has %d non-zero values left.", result->nnz);
    return result.release();
}
