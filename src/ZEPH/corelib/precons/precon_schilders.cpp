// SCHILDERS: the simplest constraint preconditioner in Schilders' factorized form (Dollar and Wathen 2006).
//
//     0  0  S'     x1     b1        y  = inv(S') b1
//     0  D  N'     x2  =  b2        x2 = inv(D) (b2 - N' y)
//     S  N  0      y      b3        x1 = inv(S) (b3 - N x2)
#include "ZEPH/corelib/orderings/matchings.hpp"
#include "ZEPH/corelib/precons/admission.hpp"
#include "ZEPH/corelib/precons/saddle_point.hpp"
#include "ZEPH/corelib/solvers/sub_solver.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source here{"src/ZEPH/corelib/precon_schilders"};

// A permutation of the whole matrix: the column matched to constraint i comes i-th, the other columns of A21 follow in
// their order, and the constraints stay where they are.
Owned<perm> matched_columns_first(const smat& a21) {
    const Owned<perm> row_of = new_perm(a21.n);
    match_largest_sum(*Owned<smat>(smat_copy_log(&a21)), *row_of, *new_vec(a21.m), *new_vec(a21.n));
    Owned<perm> place = identity_perm(a21.n + a21.m);
    Index next = a21.m;
    for (Index j = 0; j < a21.n; ++j) place->p[j] = row_of->p[j] >= 0 ? row_of->p[j] : next++;
    if (next != a21.n) refuse("SCHILDERS: a constraint has no column of its own.");
    return place;
}

class Schilders {
public:
    explicit Schilders(int split) : split_(split) {}

    void set_up(precon& p, smat& a) {
        factor_ = nullptr;
        admit_matrix(a, "SCHILDERS", Admitted::real_or_complex);
        const Index n = a.m, split = split_ == 0 ? n - guess_constraints(a) : split_;
        if (split >= n) refuse("SCHILDERS: the matrix has no constraints.");
        const Index k = n - split;
        if (k > split) refuse("SCHILDERS: there are more constraints than unknowns.");

        const Owned<smat> a21 = sub_matrix(*BothTriangles(a), split, n, 0, split);
        place_ = matched_columns_first(*a21);
        const perm of_columns{split, place_->p};
        smat_permute_columns(a21.get(), &of_columns);
        s_ = sub_matrix(*a21, 0, k, 0, k);
        n_ = sub_matrix(*a21, 0, k, k, split);

        placed_ = new_vec(n, a.is_complex);
        y_ = new_vec(k, a.is_complex);
        scatter(*placed_, *inverse_diagonal(a), *place_);
        d_inverse_ = copy(part(*placed_, k, split - k));
        factor_ = factorize_exactly(*s_, Controls::of(p));
    }

    bool is_set_up() const { return factor_ != nullptr; }

    void apply(vec& out, const vec& in) {
        here.require(in.n == placed_->n && in.is_complex == placed_->is_complex, "precon->A->m == x->n");
        const Index k = s_->m, others = n_->n;
        scatter(*placed_, in, *place_);
        vec first = part(*placed_, 0, k), second = part(*placed_, k, others), third = part(*placed_, k + others, k);
        stop_unless_done(SubSolver::of(*factor_).solve_transposed(*y_, first));
        multiply_transposed(second, *n_, *y_, -1, 1);
        multiply_entries(second, second, *d_inverse_);
        multiply(third, *n_, second, -1, 1);
        solve_exactly(*factor_, first, third);
        copy(third, *y_);
        gather(out, *placed_, *place_);
    }

private:
    Owned<smat> s_;
    Owned<direct_factorization> factor_;
    int32_t split_;
    Owned<smat> n_;
    Owned<perm> place_;
    Owned<vec> d_inverse_;
    Owned<vec> placed_, y_;  // the first holds b, and becomes the result part by part
};

}  // namespace

constinit const precon schilders_class = class_record("SCHILDERS", {.create = precon_schilders_create,
                                                                    .setup = precon_schilders_setup,
                                                                    .apply = precon_schilders_apply,
                                                                    .apply_trans = precon_schilders_apply,
                                                                    .free = Kind<Schilders>::free});

precon* precon_schilders_create() { return precon_schilders_create_param(0); }
precon* precon_schilders_create_param(int split) { return Kind<Schilders>::create(schilders_class, split).release(); }
int precon_schilders_setup(precon* P, smat* A) { return Kind<Schilders>::setup(P, A); }
vec* precon_schilders_apply(vec* dst, precon* P, const vec* b) { return Kind<Schilders>::apply(dst, P, b); }

void precon_schilders_free(precon* P) {
    here.require(P, "precon != NULL");
    Kind<Schilders>::free(P, -1);
}
