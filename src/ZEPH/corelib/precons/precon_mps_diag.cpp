// MPS_DIAG: M keeps the matched entry of each row. With the matching P and the scalings R and C of the options, and
// with the inverted diagonal D of P R A C as a vec in the field M, inv(M) = C D P R.
#include "ZEPH/corelib/matrices/smat_utils.hpp"
#include "ZEPH/corelib/precons/admission.hpp"
#include "ZEPH/corelib/precons/matched_matrix.hpp"
#include "ZEPH/corelib/solvers/precons.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source here{"src/ZEPH/corelib/precon_mps_diag"};

void release_diagonal(precon& p) { discard(static_cast<vec*>(std::exchange(p.M, nullptr))); }

void free_mps_diag(precon* p, int) {
    if (p) release_diagonal(*p);
    free_record(p);
}

// The factors of inv(M).
class Factors {
public:
    Factors(const precon* p, const vec& b) {
        here.require(p && p->M, "precon->M != NULL");
        options_ = p->options;
        diagonal_ = static_cast<const vec*>(p->M);
        here.require(b.n == diagonal_->n, "precon->A->m == x->n");
    }

    const perm& matching() const { return *options_->row_perm; }

    void scale_rows(vec& v) const {
        if (options_->use_mps) multiply_entries(v, v, *options_->row_scale);
    }
    void divide_and_scale_columns(vec& v) const {
        multiply_entries(v, v, *diagonal_);
        if (options_->use_mps) multiply_entries(v, v, *options_->col_scale);
    }

private:
    const precon_options* options_;
    const vec* diagonal_;
};

vec* apply_transposed(vec* dst, precon* p, const vec* b) {
    const Factors factors(p, *b);
    const Owned<vec> t = copy(*b);
    dst = given_or_new(dst, b->n, b->is_complex);
    factors.divide_and_scale_columns(*t);
    gather(*dst, *t, factors.matching());
    factors.scale_rows(*dst);
    return dst;
}

}  // namespace

constinit const precon mps_diag_class = class_record("MPS_DIAG", {.create = precon_mps_diag_create,
                                                                  .setup = precon_mps_diag_setup,
                                                                  .apply = precon_mps_diag,
                                                                  .apply_trans = apply_transposed,
                                                                  .free = free_mps_diag});

precon* precon_mps_diag_create() {
    log_statistics("MPS diag preconditioner created.");
    return with_options(new_precon(mps_diag_class)).release();
}

int precon_mps_diag_setup(precon* P, smat* A) {
    here.require(P, "precon");
    here.require(A, "A");
    here.require(A->is_complex <= 1, "A->is_complex == 0 || A->is_complex == 1");
    release_diagonal(*P);
    return unless_refused([&] {
        admit_matrix(*A, "MPS_DIAG", Admitted::real_or_complex);
        P->M = inverse_diagonal(*matched_matrix(*A, *P->options)).release();
        log_statistics("MPS diag preconditioner setup.");
        return 1;
    });
}

vec* precon_mps_diag(vec* dst, precon* P, const vec* b) {
    const Factors factors(P, *b);
    const Owned<vec> t = copy(*b);
    dst = given_or_new(dst, b->n, b->is_complex);
    factors.scale_rows(*t);
    scatter(*dst, *t, factors.matching());
    factors.divide_and_scale_columns(*dst);
    return dst;
}

void precon_mps_diag_free(precon* P) { free_mps_diag(P, -1); }
