// LU: M is the matrix itself. The field M is a direct_factorization, all zero while nothing is factorized.
#include "ZEPH/corelib/solvers/precons.hpp"
#include "ZEPH/corelib/solvers/sub_solver.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source here{"src/ZEPH/corelib/precon_lu"};

direct_factorization* factor_of(const precon& p) { return static_cast<direct_factorization*>(p.M); }

void replace_factor(precon& p, Owned<direct_factorization> factor) {
    discard(factor_of(p));
    p.M = factor.release();
}

void free_lu(precon* p, int) {
    if (p) discard(factor_of(*p));
    free_record(p);
}

}  // namespace

constinit const precon lu_class =
    class_record("LU", {.create = precon_lu_create, .setup = precon_lu_setup, .apply = precon_lu, .free = free_lu});

precon* precon_lu_create() {
    Owned<precon> p = new_precon(lu_class);
    replace_factor(*p, new_record<direct_factorization>());
    return p.release();
}

int precon_lu_setup(precon* P, smat* A) {
    here.require(P, "precon");
    here.require(A, "A != NULL");
    P->A = nullptr;
    replace_factor(*P, new_record<direct_factorization>());
    return unless_refused([&] {
        replace_factor(*P, factorize_exactly(*A));
        P->A = A;
        return 1;
    });
}

vec* precon_lu(vec* dst, precon* P, const vec* b) {
    here.require(P && P->M && factor_of(*P)->solve, "the preconditioner is set up");
    dst = given_or_new(dst, b->n, b->is_complex);
    direct_solve(factor_of(*P), dst, b);
    return dst;
}

void precon_lu_free(precon* P) { free_lu(P, -1); }
