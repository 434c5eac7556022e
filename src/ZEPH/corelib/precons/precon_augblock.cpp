// AUGBLOCK: the augmentation preconditioner (Greif and Schoetzau 2006) with the weight W = I. Its diagonal blocks are
// K = A11 + A12 A12', which an inner iteration solves, and I.
#include "ZEPH/corelib/orderings/fill_reducing.hpp"
#include "ZEPH/corelib/precons/admission.hpp"
#include "ZEPH/corelib/precons/saddle_point.hpp"
#include "ZEPH/corelib/solvers/solvers.hpp"
#include "zeph/ildlt.h"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source here{"src/ZEPH/corelib/precon_augblock"};

constexpr int inner_steps = 300;
constexpr double inner_tolerance = 1e-6;

void log_banner() {
    constexpr char rule[] = "==============================================================";
    for (const char* line : {"", rule, "Setting up Augmentation preconditioner", rule, ""}) log_statistics("%s", line);
}

double reported_norm(const smat& block, const char* name) {
    const double size = one_norm(block);
    if (!(size < 1e-16)) return size;
    log_error("Norm of %s is ZERO!!", name);
    return 1;
}

// K, in symmetric storage.
Owned<smat> augmented_block(const smat& a, Index split) {
    const Owned<smat> a11 = sub_matrix(a, 0, split, 0, split, a.sym), a12 = sub_matrix(a, 0, split, split, a.n);
    const double coupling_norm = reported_norm(*a12, "B"), leading_norm = reported_norm(*a11, "A");
    log_statistics("Setting `gamma' to %.2e (B: %.2e, A: %.2e)", 1.0, coupling_norm, leading_norm);
    log_blank_line();
    log_statistics("Building A+B^TW^{-1}B explicitly with W = %.2e*I", 1.0);
    log_blank_line();
    Owned<smat> k = sum(*a11, *product(*a12, *transposed(*a12)));
    keep_upper_triangle(*k);
    return k;
}

class Augmentation {
public:
    void set_up(precon&, smat& a) {
        inner_ = nullptr;
        log_banner();
        admit_matrix(a, "AUGBLOCK", Admitted::real);
        constraints_ = guess_constraints(a);
        k_ = augmented_block(a, a.m - constraints_);
        order_ = new_perm(k_->m);
        order_by_dissection(*k_, *order_);
        k_ = permuted(*k_, *order_);
        ordered_in_ = new_vec(k_->m);
        ordered_out_ = new_vec(k_->m);

        Owned<precon> inner(precon_ildlt_bk_create_param(/* drop_style */ 0, /* pivot2x2 */ 0, /* fill_strategy */ 1,
                                                         /* marker_mode */ 1, /* fill */ 30, /* drop */ 0.001,
                                                         /* small_pivot */ 1e-16));
        if (!precon_setup(inner.get(), k_.get())) throw Refusal();
        inner_ = std::move(inner);
    }

    bool is_set_up() const { return inner_ != nullptr; }
    double bytes() const { return precon_ildlt_bk_get_mem(inner_.get()); }

    void apply(vec& out, const vec& in) {
        const Index split = k_->m;
        here.require(in.n == split + constraints_ && out.n == in.n, "precon->A->m == x->n");
        scatter(*ordered_in_, part(in, 0, split), *order_);
        clear(*ordered_out_);
        for (const char* line : {"", "Starting inner iteration process", ""}) log_statistics("%s", line);
        pcg(plain_task(k_.get(), ordered_out_.get(), ordered_in_.get(), inner_.get(), inner_steps, nullptr,
                       inner_tolerance));
        vec leading = part(out, 0, split), trailing = part(out, split, constraints_);
        gather(leading, *ordered_out_, *order_);
        copy(trailing, part(in, split, constraints_));
        log_blank_line();
        log_blank_line();
    }

private:
    Index constraints_ = 0;
    Owned<smat> k_;  // in the order of its factor
    Owned<perm> order_;
    Owned<precon> inner_;
    Owned<vec> ordered_in_, ordered_out_;
};

}  // namespace

double veldris::zeph::augblock_bytes(const precon& p) { return Kind<Augmentation>::object(&p).bytes(); }

constinit const precon augblock_class = class_record("AUGBLOCK", {.create = precon_augblock_create,
                                                                  .setup = precon_augblock_setup,
                                                                  .apply = precon_augblock_apply,
                                                                  .apply_trans = precon_augblock_apply,
                                                                  .free = Kind<Augmentation>::free});

precon* precon_augblock_create() { return Kind<Augmentation>::create(augblock_class).release(); }
precon* precon_augblock_create_param() { return precon_augblock_create(); }
int precon_augblock_setup(precon* P, smat* A) { return Kind<Augmentation>::setup(P, A); }
void precon_augblock_free(precon* P) { Kind<Augmentation>::free(P, -1); }

vec* precon_augblock_apply(vec* dst, precon* P, const vec* b) {
    here.require(P, "precon");
    here.require(b, "x");
    return Kind<Augmentation>::apply(dst, P, b);
}
