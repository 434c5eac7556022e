/*
 * Prepares a general real matrix for the incomplete LU kinds and applies the factors that they
 * produce. The constructor of LuSweeps inverts the pivots and divides the rows of the upper factor
 * by them, so an application is two sweeps without divisions. If the matrix was preordered,
 * fold_in turns its permutations and scalings into lookups per row, and a filled work_ then makes
 * apply go through them.
 */
#include "ZEPH/corelib/precons/incomplete/incomplete_lu.hpp"

#include "ZEPH/corelib/basics/numbers.hpp"
#include "ZEPH/corelib/orderings/fill_reducing.hpp"
#include "ZEPH/corelib/precons/admission.hpp"
#include "ZEPH/corelib/precons/matched_matrix.hpp"
#include "ZEPH/corelib/solvers/precons.hpp"

namespace veldris::zeph {
namespace {

// x = inv(I + lower) b, where input(i) is b[i].
template <class Input>
void sweep_down(Csr<double> lower, double* x, Input input) {
    for (size_t i = 0, k = 0; i < lower.rows; ++i) {
        // The input is read before x[i] is written, so b itself may be x.
        double sum = input(i);
        for (const size_t end = lower.starts[i + 1]; k < end; ++k) sum -= lower.values[k] * x[lower.columns[k]];
        x[i] = sum;
    }
}

// x = inv(I + upper) inv(D) x, with output(i, x[i]). A row is read from its end: its first entries need the latest
// results, and would hold up the rest of the sum.
template <class Output>
void sweep_up(Csr<double> upper, const double* inverse_pivots, double* x, Output output) {
    for (size_t i = upper.rows, k = upper.entries(); i-- > 0;) {
        // With pivot 4, an upper entry 2 stored as 0.5, x[i] = 8 and a later result 1, this comes
        // to 8 * 0.25 - 0.5 * 1 = 1.5, which is (8 - 2) / 4.
        double sum = x[i] * inverse_pivots[i];
        for (const size_t begin = upper.starts[i]; k > begin; --k) sum -= upper.values[k - 1] * x[upper.columns[k - 1]];
        x[i] = sum;
        output(i, sum);
    }
}

}  // namespace

void admit_to_lu(const smat& a, const char* kind) {
    admit_matrix(a, kind, Admitted::real_and_finite);
    if (a.sym) refuse("%s needs a matrix in general storage.", kind);
}

Owned<smat> preordered_for_lu(const smat& a, precon_options& options) {
    const Owned<smat> matched = matched_matrix(a, options);
    // The ordering moves rows and columns alike, so a diagonal completed before it stays complete.
    if (inspect_columns(pattern(*matched), matched->nnz).missing_diagonal) insert_zero_diagonal(*matched);
    replace_field(options.col_perm, new_perm(a.n));
    order_by_dissection(*matched, *options.col_perm);
    return permuted(*matched, *options.col_perm);
}

LuSweeps::LuSweeps(const Source& source, const char* kind, LuFactors factors, const precon_options* options)
    : source_(source),
      lower_(std::move(factors.lower)),
      upper_(std::move(factors.upper)),
      inverse_pivots_(std::move(factors.pivots)) {
    // Tested before the inversion, since an infinite pivot would turn into a finite 0. A zero
    // pivot shows up as an infinity in the second test.
    bool finite = all_finite(inverse_pivots_);
    for (double& pivot : inverse_pivots_) pivot = 1 / pivot;
    scale_entries(*upper_, [&](Index i, Index) { return inverse_pivots_[i]; });
    finite &= all_finite(inverse_pivots_);
    finite &= all_finite({lower_->a, lower_->nnz}) && all_finite({upper_->a, upper_->nnz});
    if (!finite) refuse("%s: the factors are not finite.", kind);
    if (options) fold_in(*options);
}

void LuSweeps::fold_in(const precon_options& options) {
    const Index n = lower_->m;
    input_ = output_ = {Scratch<Index>(n), Scratch<double>(n, 1)};
    work_.resize(n);
    for (Index i = 0; i < n; ++i) {
        // Rows went through row_perm and then col_perm, columns through col_perm alone. With
        // row_perm[0] = 2 and col_perm[2] = 1, row 1 of the factors reads entry 0 of the input.
        const Index row = options.col_perm->p[options.row_perm->p[i]], column = options.col_perm->p[i];
        input_.places[row] = i;
        output_.places[column] = i;
        if (!options.use_mps) continue;
        input_.scales[row] = options.row_scale->v[i];
        output_.scales[column] = options.col_scale->v[i];
    }
}

void LuSweeps::apply(vec& out, const vec& in) {
    source_.require(in.n == lower_->m, "ilu->L->m == x->n");
    source_.require(out.n >= in.n, "y->n >= x->n");
    source_.require(!in.is_complex && !out.is_complex, "x->is_complex == 0");
    const Csr<double> lower = view<double>(*lower_), upper = view<double>(*upper_);
    if (work_.empty()) {
        sweep_down(lower, out.v, [&](Index i) { return in.v[i]; });
        sweep_up(upper, inverse_pivots_.data(), out.v, [](Index, double) {});
    } else {
        // The first sweep ends in work_, so out is not written until in has been read in full.
        sweep_down(lower, work_.data(), [&](Index i) { return in.v[input_.places[i]] * input_.scales[i]; });
        sweep_up(upper, inverse_pivots_.data(), work_.data(),
                 [&](Index i, double x) { out.v[output_.places[i]] = x * output_.scales[i]; });
    }
}

}  // namespace veldris::zeph
