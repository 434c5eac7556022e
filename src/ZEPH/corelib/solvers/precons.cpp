// The table of preconditioner kinds, the calls that dispatch through a record, and the identity.
#include "ZEPH/corelib/solvers/precons.hpp"

#include "common/export.hpp"
#include "common/records.hpp"
#include "zeph.h"

template <>
void veldris::destroy(precon* p) noexcept {
    p->free(p, -1);
}

// Callers choose kinds by their place in this table, too: an entry never moves, and new ones go to the end.
//
// The library reads its tables under hidden names: a host's variable of the exported name would take their place.
extern "C" const precon_entry own_preconditioners[std::size(preconditioners)] = {
    {"DUMMY", precon_dummy_create},
    {"XFSAI", precon_xfsai_create},
    {"MFSAI", precon_mfsai_create},
    {"AUGBLOCK", precon_augblock_create},
    {"CP_DIRECT", precon_cp_direct_create},
    {"SPAINDIAG", precon_spaindiag_create},
    {"SPAIONE", precon_spaione_create},
    {"ILUT", precon_ilut_create},
    {"ILU0", precon_ilu0_create},
    {"ILUC", precon_iluc_create},
    {"LU", precon_lu_create},
    {"DIAG", precon_diag_create},
    {"SOR", precon_sor_create},
    {"AML", precon_aml_create},
    {"AMG", precon_amg_create},
    {"BLOCKLU", precon_blocklu_create},
    {"BLOCKGS", precon_block_gs_create},
    {"ICHOL", precon_cholesky_create},
    {"PARILDLT", precon_parildlt_create},
    {"ILDLT_CP", precon_ildlt_colpiv_create},
    {"ILDLT_SP", precon_ildlt_stpiv_create},
    {"ILDLT_WS", precon_ildlt_wspiv_create},
    {"ILDLT_BK", precon_ildlt_bk_create},
    {"ILDLT", precon_ldlt_create},
    {"MILDLT", precon_mildlt_create},
    {"SAINV", precon_sainv_create},
    {"BAINV", precon_bainv_create},
    {"SCHILDERS", precon_schilders_create},
    {"SMAGGR", precon_smaggr_create},
    {"MPS_DIAG", precon_mps_diag_create},
};
VELDRIS_ALIAS(preconditioners, own_preconditioners)

namespace veldris::zeph {
namespace {

constexpr const Source& here = precons_source;

using Apply = decltype(precon::apply);

Apply transposed_apply(const precon& p) {
    if (p.apply_trans) return p.apply_trans;
    log_error(no_transposed_apply);
    stop(Ending::contract, no_transposed_apply);
}

void apply_afresh(Apply apply, vec& out, precon* p, const vec& in) {
    clear(out);
    apply(&out, p, &in);
}

// The body of the exported applications, which leave the kind the old content of dst unless that is b.
vec* apply_for_caller(Apply apply, vec* dst, precon* p, const vec& b) {
    const NoTraps quiet;
    dst = given_or_new(dst, b.n, b.is_complex);
    if (dst->v != b.v) return apply(dst, p, &b);
    apply_afresh(apply, *dst, p, *copy(b));
    return dst;
}

vec* identity(vec* dst, precon*, const vec* b) {
    dst = given_or_new(dst, b->n, b->is_complex);
    copy(*dst, *b);
    return dst;
}

}  // namespace

Owned<precon> new_precon(const precon& class_record) { return Owned<precon>(new_copy(&class_record, 1)); }

Owned<precon> new_precon(const char* name) {
    const int k = find_name(own_preconditioners, name);
    return Owned<precon>(k < 0 ? nullptr : own_preconditioners[k].create());
}

const char* kind_name(int index) {
    return size_t(index) < std::size(own_preconditioners) ? own_preconditioners[index].name : "UNKNOWN";
}

Owned<precon> with_options(Owned<precon> p) {
    p->options = new_zeros<precon_options>(1);
    p->options->use_mps = 1;
    return p;
}

void free_record(precon* p, int) {
    if (precon_options* options = p ? p->options : nullptr) {
        discard(options->col_perm);
        discard(options->row_scale);
        discard(options->col_scale);
        discard(options->row_perm);
        std::free(options);
    }
    std::free(p);
}

void precondition(vec& out, precon* p, const vec& in) { p ? apply_afresh(p->apply, out, p, in) : copy(out, in); }

void precondition_transposed(vec& out, precon* p, const vec& in) {
    p ? apply_afresh(transposed_apply(*p), out, p, in) : copy(out, in);
}

}  // namespace veldris::zeph

using namespace veldris;
using namespace veldris::zeph;

precon* precon_new_by_name(const char* name) { return new_precon(name).release(); }

int precon_setup(precon* P, smat* A) {
    here.require(P, "precon != NULL");
    if (P->setup) return P->setup(P, A);
    here.debug("No setup necessary.\n");
    return 1;
}

vec* precon_solve(vec* dst, precon* P, const vec* b) {
    here.require(b, "b != NULL");
    return apply_for_caller(P ? P->apply : identity, dst, P, *b);
}

vec* precon_solve_trans(vec* dst, precon* P, const vec* b) {
    here.require(b, "b != NULL");
    return apply_for_caller(P ? transposed_apply(*P) : identity, dst, P, *b);
}

void precon_free(precon* P, int phase) {
    if (P) P->free(P, phase);
}

constinit const precon dummy_class = class_record(
    "DUMMY", {.create = precon_dummy_create, .setup = nullptr, .apply = precon_dummy, .apply_trans = precon_dummy},
    {0.001}, {20});

precon* precon_dummy_create() { return new_precon(dummy_class).release(); }
void precon_dummy_free(precon* P) { free_record(P); }

vec* precon_dummy(vec* dst, precon* P, const vec* b) {
    here.require(P, "M");
    return identity(dst, P, b);
}
