// CHOLESKY and LDLT: 1x1 pivots in the natural order, without a fill limit. They differ in the pivots that they accept.
// G G' is kept as L D L', with G = L sqrt(D).
#include <cfloat>

#include "ZEPH/corelib/precons/incomplete/elimination.hpp"
#include "ZEPH/corelib/solvers/precons.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source cholesky_source{"src/ZEPH/corelib/precon_cholesky"};
constexpr Source ldlt_source{"src/ZEPH/corelib/precon_ldlt"};

enum DoubleSlot { drop_slot };
// Ldlt leaves its entry count in ipar[7], while Cholesky writes nothing there.
enum IntSlot { drop_style_slot = 0, entries_slot = 7 };

// The bound is the same for both kinds, but Cholesky puts 1 in place of a smaller pivot, and Ldlt
// raises it to this size.
constexpr double smallest_pivot = 1e-15;

// The start values let the first column win both comparisons. For a matrix without rows they are
// logged as they stand, 0 and DBL_MAX.
struct Diagnosis {
    double largest_reference = 0, smallest_diagonal = DBL_MAX;
    int sign_changes = 0;

    void log() const {
        log_statistics("Maximal dropping thresholds:  %e", largest_reference);
        log_statistics("Minimal diagonal value:       %e", smallest_diagonal);
        log_statistics("Sign changes on diagonal:     %d", sign_changes);
    }
};

// pivot_for(k, d) is the pivot that stands in for the diagonal entry d.
template <class PivotFor>
Owned<ildlt_info> factorize(const precon& p, const smat& a, Diagnosis& diagnosis, PivotFor pivot_for) {
    const int style = p.ipar[drop_style_slot];
    admit_matrix(a, this_ldlt, Admitted::real);
    if (style == ZEPH_DROP_BY_INVERSE) refuse("%s has no inverse-based dropping.", p.name);
    if (style != ZEPH_DROP_BY_DIAGONAL && style != ZEPH_DROP_BY_NORM) log_error("Unknown dropping style.");

    // Without a starting order or a target, and with all rows admitted at once and none delayed,
    // the queue hands the rows out in their natural order.
    Elimination<double> elimination(a);
    elimination.admit(a.m);
    // The sign to compare the first pivot with, taken from the first stored entry of row 0 if that
    // is the diagonal. The tests before it keep an empty matrix or an empty first row from being
    // read.
    bool was_positive = a.m > 0 && a.ia[1] > 0 && a.ja[0] == 0 && a.a[0] > 0;
    while (elimination.queue().waiting()) {
        const double d = elimination.form_column();
        const double reference = drop_reference(style, d, elimination);
        diagnosis.largest_reference = std::max(diagnosis.largest_reference, reference);
        diagnosis.smallest_diagonal = std::min(diagnosis.smallest_diagonal, std::abs(d));
        // Looks at d itself, before pivot_for replaces it, and counts zero as not positive.
        // Diagonal values 4, -1, -2, 3 give two changes.
        diagnosis.sign_changes += std::exchange(was_positive, d > 0) != (d > 0);
        // The tolerance is relative: a drop of 0.0015 and a reference of 4 give 0.006. A limit of
        // a.m entries can never cut a column short, which is how these kinds do without a fill
        // limit.
        elimination.accept(pivot_for(elimination.position(), d), {p.dpar[drop_slot] * reference, a.m});
    }
    return elimination.finish();
}

class Cholesky {
public:
    Cholesky(precon& p, const smat& a) {
        const int style = p.ipar[drop_style_slot];
        log_statistics("Setting up ICHOL (%s dropping, %e) ...", drop_style_name(style), p.dpar[drop_slot]);
        const Timer timer;
        if (!a.sym) log_warning("Use Cholesky only with really symmetric matrices!");
        Diagnosis diagnosis;
        // D must stay positive, or G = L sqrt(D) would not exist. Any negative d is refused, even
        // -1e-20, while 0 or 1e-16 becomes 1.
        factor_ = factorize(p, a, diagnosis, [](Index k, double d) {
            if (d < 0) refuse("Diagonal element negative:  %5d %e", k, d);
            return d < smallest_pivot ? 1 : d;
        });

        // G has a diagonal that L does not store, so a.m is added: 5000 entries and 1000 rows
        // count as 6000. The sum is taken in 64 bits so that it cannot wrap.
        const uint64_t stored = uint64_t(factor_->L->nnz) + a.m;
        log_statistics("[ICHOL finished.  nnz: %d, mat: %d  (%.2f%%).]", saturated(stored), a.nnz,
                       percent(stored, a.nnz));
        log_statistics("ICHOL took %f secs.", timer.seconds());
        log_blank_line();
        // The threshold is reported only for dropping by norm and shows as 0 otherwise. Ldlt
        // reports it for both styles.
        if (style != ZEPH_DROP_BY_NORM) diagnosis.largest_reference = 0;
        diagnosis.log();
    }

    void apply(vec& out, const vec& in) const {
        cholesky_source.require(factor_->L->m == in.n, "G->m == x->n");
        solve_ldlt(*factor_, out, in, nullptr);
    }

private:
    Owned<ildlt_info> factor_;
};

class Ldlt {
public:
    Ldlt(precon& p, const smat& a) {
        // Cleared before anything can be refused, so that the count of an earlier setup does not
        // survive a failed one.
        p.ipar[entries_slot] = 0;
        if (!a.sym) log_error(symmetric_only);
        log_statistics("Setting up incomplete LDL^T (%s dropping, %e) ...", drop_style_name(p.ipar[drop_style_slot]),
                       p.dpar[drop_slot]);
        const Timer timer;
        Diagnosis diagnosis;
        // The sign does not matter here: -3 stays -3, so D may be indefinite. Only a size below
        // 1e-15, zero included, is changed, because the solve divides by D.
        factor_ = factorize(p, a, diagnosis, [](Index, double d) {
            return std::abs(d) < smallest_pivot ? raised_to(smallest_pivot, d) : d;
        });

        p.ipar[entries_slot] = saturated(factor_->L->nnz);
        log_statistics("[ILDLT finished.  nnz: %d, mat: %d  (%7.2f%%).]", p.ipar[entries_slot], a.nnz,
                       percent(factor_->L->nnz, a.nnz));
        log_statistics("ILDLT took %f secs.", timer.seconds());
        diagnosis.log();
    }

    void apply(vec& out, const vec& in) const {
        ldlt_source.require(factor_->L->m == in.n, "ldu->L->m == x->n");
        solve_ldlt(*factor_, out, in, nullptr);
    }

private:
    Owned<ildlt_info> factor_;
};

// Everything but the style and the tolerance keeps the defaults of the class record. The caller
// owns the result.
precon* with_dropping(const precon& class_record, int style, double drop) {
    Owned<precon> p = new_precon(class_record);
    p->ipar[drop_style_slot] = style;
    p->dpar[drop_slot] = drop;
    return p.release();
}

}  // namespace

constinit const precon cholesky_class = class_record(
    "CHOLESKY",
    {precon_cholesky_create, precon_cholesky_setup, precon_cholesky_apply, precon_cholesky_apply, Kind<Cholesky>::free},
    {0.0015});

precon* precon_cholesky_create() { return new_precon(cholesky_class).release(); }
precon* precon_cholesky_create_param(int style, double drop) { return with_dropping(cholesky_class, style, drop); }
int precon_cholesky_setup(precon* P, smat* A) { return Kind<Cholesky>::setup(P, A); }
void precon_cholesky_free(precon* P) { Kind<Cholesky>::free(P, -1); }

vec* precon_cholesky_apply(vec* dst, precon* P, const vec* b) {
    // The object in M is built from the matrix during the setup, so a null M means that there is
    // no factor to apply yet.
    cholesky_source.require(P && P->M, "G != NULL");
    return Kind<Cholesky>::apply(dst, P, b);
}

constinit const precon ldlt_class = class_record(
    "LDLT", {precon_ldlt_create, precon_ldlt_setup, precon_ldlt_apply, precon_ldlt_apply, Kind<Ldlt>::free}, {0.0015});

precon* precon_ldlt_create() { return new_precon(ldlt_class).release(); }
precon* precon_ldlt_create_param(int style, double drop) { return with_dropping(ldlt_class, style, drop); }
int precon_ldlt_setup(precon* P, smat* A) { return Kind<Ldlt>::setup(P, A); }
void precon_ldlt_free(precon* P) { Kind<Ldlt>::free(P, -1); }

vec* precon_ldlt_apply(vec* dst, precon* P, const vec* b) {
    ldlt_source.require(P && P->M, "ldu != NULL");
    return Kind<Ldlt>::apply(dst, P, b);
}

// Solves G G' y = x. Row k of the argument holds column k of G, with the diagonal first and not
// zero; both loops rely on that. With rows (2, 1) and (3) and x = (4, 11), the way down gives (2,
// 3) and the way up (0.5, 1).
void smat_fw_bw_solve_llt(const smat* G, vec* y, const vec* x) {
    cholesky_source.require(G->m == x->n, "G->m == x->n");
    cholesky_source.require(!y->is_complex, "y->is_complex == 0");
    const Csr<double> g = real_view(*G);
    // Skips the first entry of the row by its place, without looking at its column number.
    const auto below_diagonal = [&](Index k) { return g.row(k) | std::views::drop(1); };
    copy(*y, *x);
    double* t = y->v;
    // t[k] is final once it has been divided, as all earlier columns have already been subtracted
    // from it. Its own column is then taken from the rows below.
    for (Index k = 0; k < g.rows; ++k) {
        t[k] /= g.values[g.starts[k]];
        for (Index at : below_diagonal(k)) t[g.columns[at]] -= g.values[at] * t[k];
    }
    // On the way back the same row serves as a row of G', and the entries that it needs are
    // already solved. The test comes before the decrement, so the loop reaches row 0, and does
    // nothing for an empty matrix, even if Index is unsigned.
    for (Index k = g.rows; k-- > 0;) {
        for (Index at : below_diagonal(k)) t[k] -= g.values[at] * t[g.columns[at]];
        t[k] /= g.values[g.starts[k]];
    }
}
