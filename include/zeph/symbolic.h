/* Patterns of triangular factors and of their inverses. A is square, and its values are not read. The result has sorted
 * rows, no values, and the flags sym and is_complex of A. */
#ifndef ZEPH_SYMBOLIC_H
#define ZEPH_SYMBOLIC_H

#include "zeph/smat.h"

VELDRIS_BEGIN_C

/* U of U' U for the symmetric matrix with the upper triangle of A. Every row begins with its diagonal entry. */
smat* gen_symbolic_fact(const smat* A);
/* The same for A permuted by p, which is old to new; the second always in symmetric storage. */
smat* smat_symbolic_fact(const smat* A, const perm* p);
smat* smat_symbolic_fact_rc(const smat* A, const perm* p);
/* The same, but of the columns i, i + 1, ..., r with which row i begins, only r is stored. */
smat* smat_symbolic_fact_dbc(const smat* A, const perm* p);

/* The inverse of a lower triangle: row i joins that of A with the result's rows k < i that it names. */
smat* gen_symbolic_inv(const smat* A);
smat* gen_symbolic_inv_approx(const smat* A); /* A + A A, of the entries as they are stored */

VELDRIS_END_C
#endif
