// DIAG: M is the diagonal of the matrix.
#include "ZEPH/corelib/matrices/smat_utils.hpp"
#include "ZEPH/corelib/solvers/precons.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source here{"src/ZEPH/corelib/precon_diag"};

// Nothing but a vec with its values, since callers read, write and replace the field M as one.
class InverseDiagonal {
public:
    InverseDiagonal(precon&, const smat& matrix) {
        here.require(matrix.is_complex <= 1, "A->is_complex == 0 || A->is_complex == 1");
        inverse_ = std::exchange(*inverse_diagonal(matrix), {});
        here.debug("diag preconditioner setup.\n");
        log_statistics("diag preconditioner setup.");
    }
    InverseDiagonal(const InverseDiagonal&) = delete;
    ~InverseDiagonal() { std::free(inverse_.v); }

    void apply(vec& out, const vec& in) const {
        log_statistics("apply diag preconditioner created..");
        multiply_entries(out, part(in, 0, std::min(in.n, out.n)), inverse_);
    }

private:
    vec inverse_;
};

}  // namespace

constinit const precon diag_class = class_record("DIAG", {.create = precon_diag_create,
                                                          .setup = precon_diag_setup,
                                                          .apply = precon_diag,
                                                          .free = Kind<InverseDiagonal>::free});

precon* precon_diag_create() {
    here.debug("diag preconditioner created.\n");
    log_statistics("diag preconditioner created..");
    return new_precon(diag_class).release();
}

int precon_diag_setup(precon* P, smat* A) { return Kind<InverseDiagonal>::setup(P, A); }
vec* precon_diag(vec* dst, precon* P, const vec* b) { return Kind<InverseDiagonal>::apply(dst, P, b); }
void precon_diag_free(precon* P) { Kind<InverseDiagonal>::free(P, -1); }
