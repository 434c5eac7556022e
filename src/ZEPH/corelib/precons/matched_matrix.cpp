/*
 * Permutes the rows of a matrix by a matching and, on request, scales rows and columns with the
 * factors that come with it. The matching delivers these factors as logarithms, so they are
 * exponentiated before use. The permutation and both vectors stay behind in the options, which own
 * them.
 */
#include "ZEPH/corelib/precons/matched_matrix.hpp"

#include "ZEPH/corelib/orderings/matchings.hpp"

namespace veldris::zeph {
namespace {

void exponentiate(vec& v) {
    for (double& entry : doubles(v)) entry = std::exp(entry);
}

}  // namespace

Owned<smat> matched_matrix(const smat& a, precon_options& options) {
    replace_field(options.row_perm, new_perm(a.n));
    replace_field(options.row_scale, new_vec(a.n));
    replace_field(options.col_scale, new_vec(a.n));
    perm& rows = *options.row_perm;
    match_mps_sr(a, rows, *options.row_scale, *options.col_scale);
    invert_perm(rows, rows);
    if (is_identity(rows)) log_statistics("Permutation is the identical permutation!");

    Owned<smat> matched = permuted_rows(*BothTriangles(a), rows);
    log_statistics(options.use_mps ? "USING MPS scaling." : "NOT using MPS scaling.");
    if (options.use_mps) {
        exponentiate(*options.row_scale);
        exponentiate(*options.col_scale);
        const Owned<vec> moved_row_scale = new_vec(a.n);
        // The factors are numbered by the old rows, but the matrix has its rows moved already. If
        // row 0 went to place 2, its factor must go there too.
        scatter(*moved_row_scale, *options.row_scale, rows);
        scale(*matched, *moved_row_scale, *options.col_scale);
    }
    if (logs(1) && !is_mps_consistent(*matched)) log_statistics("MPS consistency failed ...");
    return matched;
}

}  // namespace veldris::zeph
