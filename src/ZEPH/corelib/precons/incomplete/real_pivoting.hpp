// What ILDLT_COLPIV and ILDLT_WSPIV share beyond the other kinds that delay pivots: they are real and have one record.
#pragma once

#include "ZEPH/corelib/precons/incomplete/pivoting_record.hpp"

namespace veldris::zeph {

// How both kinds end.
class RealRun : public PivotingRun<double> {
protected:
    using PivotingRun::PivotingRun;

    // Called once the pivots are settled. The Schur complement, if one is wanted, has to be built
    // while the elimination still holds its state, so it comes before the call that hands over the
    // factor.
    Owned<ildlt_info> finish(const Source& here) {
        if (settings_.leaves_schur) {
            here.debug("Building Schur complement...\n");
            const Timer timer;
            // Turns what has not been eliminated into the Schur complement; without leaves_schur
            // this step is left out and the factor is finished as it stands.
            elimination_.leave_the_rest(std::nullopt);
            here.debug("Building Schur took %.2f secs.\n", timer.seconds());
        }
        Owned<ildlt_info> factor = elimination_.finish();
        // L is stored without its unit diagonal, so no entries at all means that it is the
        // identity and the factor consists of D alone. This is only logged; the factor is returned
        // and used like others.
        if (factor->L->nnz == 0) here.debug("Factor is DIAGONAL!\n");
        return factor;
    }
};

// The permutation is passed on unchecked and may be null if solve_l allows it; only the lengths
// are compared here. The vector y must exist already, as none is created for a null pointer.
inline void solve_l_checked(const Source& here, const ildlt_info& factor, vec* y, const vec& b, const perm* p) {
    // The pointer is tested first, so that a null y fails the requirement instead of being read
    // for its length. The message names only the lengths in both cases.
    here.require(y && factor.L->m == y->n, "L->m == y->n");
    here.require(factor.L->n == b.n, "L->n == b->n");
    solve_l(factor, *y, b, p);
}

// The counterpart with the transposed factor, under the same rules: x has to exist and to have as
// many entries as L has rows. It returns the pointer it was given, so the result is never a new
// vector that the caller would have to free.
inline vec* solve_lt_checked(const Source& here, const ildlt_info& factor, vec* x, const vec& y, const perm* p) {
    here.require(x && factor.L->m == x->n, "L->m == x_out->n");
    here.require(factor.L->n == y.n, "L->n == y->n");
    solve_lt(factor, *x, y, p);
    return x;
}

// The checks are run for the messages that they log.
inline void check_arrays(const smat& a) {
    // The row starts come before the column indices, because they tell where the columns of each
    // row lie.
    smat_check_ia(&a);
    smat_check_ja(&a);
}

}  // namespace veldris::zeph

// PIVOTING_KIND, the solves with one triangle, and the functions that take settings.
#define REAL_PIVOTING_KIND(kind, NAME, Method)                                                                        \
    PIVOTING_KIND(kind, NAME, Method, 0)                                                                              \
    precon* precon_##kind##_create_param(int drop_style, int small_pivots, int pivot2x2, int fill_strategy,           \
                                         int compensation, vec* target, perm* start, double drop, double small_pivot, \
                                         double alpha, double fill) {                                                 \
        const PivotingSettings settings{drop_style, fill_strategy, small_pivots, pivot2x2, compensation,              \
                                        drop,       fill,          small_pivot,  alpha};                              \
        return new_pivoting_precon<Method>(kind##_class, settings, target, start).release();                          \
    }                                                                                                                 \
    void precon_##kind##_factorize(ildlt_info* info, int drop_style, int fill_strategy, int small_pivots,             \
                                   int pivot2x2, int compensation, const vec* target, int schur, const smat* A,       \
                                   double drop, double fill, double small_pivot, double alpha, double kappa) {        \
        const PivotingSettings settings{drop_style, fill_strategy, small_pivots, pivot2x2, compensation, drop,        \
                                        fill,       small_pivot,   alpha,        target,   kappa,        0,           \
                                        schur != 0};                                                                  \
        as_contract(Method::names.source, [&] { Method::factorize(*info, settings, *A); });                           \
    }                                                                                                                 \
    void kind##_fw_solve_l(ildlt_info* info, vec* y, const vec* b, const perm* p) {                                   \
        solve_l_checked(Method::names.source, *info, y, *b, p);                                                       \
    }                                                                                                                 \
    vec* kind##_bw_solve_lt(ildlt_info* info, vec* x, const vec* y, const perm* p) {                                  \
        return solve_lt_checked(Method::names.source, *info, x, *y, p);                                               \
    }
