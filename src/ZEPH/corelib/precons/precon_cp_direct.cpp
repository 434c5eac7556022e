// CP_DIRECT: the constraint preconditioner (Keller, Gould and Wathen 2000) with the diagonal of A11. The field M is its
// direct_factorization, whose matrix this kind owns too.
#include "ZEPH/corelib/precons/admission.hpp"
#include "ZEPH/corelib/precons/saddle_point.hpp"
#include "ZEPH/corelib/solvers/sub_solver.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source here{"src/ZEPH/corelib/precon_cp_direct"};

constexpr int constraints_slot = 0, entries_slot = 7;

void release_factor(precon& p) {
    const Owned<direct_factorization> factor(static_cast<direct_factorization*>(std::exchange(p.M, nullptr)));
    if (factor) discard(factor->matrix);
    p.A = nullptr;
    p.ipar[entries_slot] = 0;
}

int set_up(precon& p, smat& a) {
    admit_matrix(a, "CP_DIRECT", Admitted::real_or_complex);
    const Index constraints = p.ipar[constraints_slot] < 0 ? guess_constraints(a) : p.ipar[constraints_slot];
    log_statistics("Constraint size:  %d", constraints);
    if (constraints > a.m) refuse("There are more constraints than rows.");
    Owned<smat> simplified(smat_diagonalize_11(&a, constraints));
    if (logs(1)) is_consistent(*simplified);

    Owned<direct_factorization> factor = factorize_exactly(*simplified, Controls::of(p));
    const int entries = p.ipar[entries_slot] = factor->state->iparam[VELDRIS_IPARAM_FACTOR_ENTRIES];
    factor->matrix = simplified.release();
    p.M = factor.release();
    p.A = &a;
    return entries == 0 ? 1 : entries;
}

void free_cp_direct(precon* p, int) {
    if (p) release_factor(*p);
    free_record(p);
}

}  // namespace

constinit const precon cp_direct_class = class_record("CP_DIRECT",
                                                      {.create = precon_cp_direct_create,
                                                       .setup = precon_cp_direct_setup,
                                                       .apply = precon_cp_direct,
                                                       .free = free_cp_direct},
                                                      {}, {-1});

precon* precon_cp_direct_create() { return new_precon(cp_direct_class).release(); }

precon* precon_cp_direct_create_param(int constraints) {
    precon* p = precon_cp_direct_create();
    p->ipar[constraints_slot] = constraints;
    return p;
}

int precon_cp_direct_setup(precon* P, smat* A) {
    here.require(P, "precon");
    here.require(A, "A");
    release_factor(*P);
    return unless_refused([&] { return set_up(*P, *A); });
}

vec* precon_cp_direct(vec* dst, precon* P, const vec* b) {
    here.require(P && P->M, "precon->M != NULL");
    dst = given_or_new(dst, b->n, b->is_complex);
    solve_exactly(*static_cast<direct_factorization*>(P->M), *dst, *b);
    return dst;
}

void precon_cp_direct_free(precon* P) { free_cp_direct(P, -1); }
