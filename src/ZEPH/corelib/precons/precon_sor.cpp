// SOR: symmetric over-relaxation on the caller's matrix. It keeps no data.
#include "ZEPH/corelib/solvers/precons.hpp"
#include "ZEPH/corelib/solvers/solver_gs.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source here{"src/ZEPH/corelib/precon_sor"};

constexpr int sweeps_slot = 0;  // of ipar
constexpr int omega_slot = 0;   // of dpar

// Row i of an upper triangle is column i of the lower one. The forward pass adds each new x to the sums of the rows
// below, left of their diagonals; the backward pass comes to a row before any x in its sum has changed again.
template <class V>
void over_relax(Csr<V> a, V* x, const V* b, int sweeps, double omega) {
    Scratch<V> left_sums(a.symmetric ? a.rows : 0);
    const auto spread = [&](Index i) {
        for (Index k : a.row(i))
            if (a.columns[k] != i) left_sums[a.columns[k]] += a.values[k] * x[i];
    };
    const auto relax = [&](Index i) {
        const auto [diagonal, others] = split_row(a, i, x, a.symmetric ? left_sums[i] : V());
        const V inverse = !diagonal ? V() : *diagonal == V() ? V(1) : 1.0 / *diagonal;
        x[i] = (1 - omega) * x[i] + omega * inverse * (b[i] - others);
    };
    for (int sweep = 0; sweep < sweeps; ++sweep) {
        std::ranges::fill(left_sums, V());
        for (Index i = 0; i < a.rows; ++i) {
            relax(i);
            if (a.symmetric) spread(i);
        }
        for (Index i = a.rows; i-- > 0;) relax(i);
    }
}

precon* create(int sweeps, double omega) {
    Owned<precon> p = new_precon(sor_class);
    p->ipar[sweeps_slot] = sweeps;
    p->dpar[omega_slot] = omega;
    here.debug("sor preconditioner created.\n");
    return p.release();
}

}  // namespace

constinit const precon sor_class =
    class_record("SOR", {.create = precon_sor_create, .setup = precon_sor_setup, .apply = precon_sor});

precon* precon_sor_create() { return create(2, 1); }
precon* precon_sor_create_param(int sweeps, double omega) { return create(sweeps, omega); }

void precon_sor_free(precon* P) {
    here.require(P, "precon");
    free_record(P);
}

int precon_sor_setup(precon* P, smat* A) {
    here.require(P, "precon");
    here.require(A, "A");
    P->A = A;
    here.debug("sor preconditioner setup.\n");
    return 1;
}

vec* precon_sor(vec* dst, precon* P, const vec* b) {
    here.require(P, "precon");
    here.require(b, "x");
    here.require(P->A, "precon->A");
    here.require(P->A->m == b->n, "precon->A->m == x->n");
    dst = given_or_new(dst, b->n, b->is_complex);
    here.require(P->A->m <= dst->n && P->A->n <= dst->n, "precon->A->n <= dst->n");
    here.require(P->A->is_complex == b->is_complex && dst->is_complex == b->is_complex,
                 "precon->A->is_complex == x->is_complex");
    visit(*P->A, [&]<class V>(Csr<V> a) {
        over_relax(a, entries<V>(*dst).data(), entries<V>(*b).data(), P->ipar[sweeps_slot], P->dpar[omega_slot]);
    });
    return dst;
}
