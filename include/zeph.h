/* ZEPH, the iterative half of VELDRIS: sparse matrices, vectors and permutations, and the methods built on them.
 *
 * - Arguments are passed by value and indices count from 0. A complex number is two doubles, the real part first.
 * - The destination comes first. Where it is called `dst`, NULL asks for a new one; either way it is returned.
 * - Whatever is returned new belongs to the caller. A record owns its arrays, also those it was wrapped around; to keep
 *   such an array, release the record alone with free().
 * - A broken argument contract prints the condition and aborts. A lack of memory ends the process with status 7.
 * - Messages are appended to the file ./veldris-ml.out (see zeph/report.h). */
#ifndef ZEPH_H
#define ZEPH_H

#include "zeph/blocks.h"
#include "zeph/dense.h"
#include "zeph/direct.h"
#include "zeph/factors.h"
#include "zeph/ildlt.h"
#include "zeph/ilu.h"
#include "zeph/inverses.h"
#include "zeph/linop.h"
#include "zeph/lsqr.h"
#include "zeph/matchings.h"
#include "zeph/multilevel.h"
#include "zeph/orderings.h"
#include "zeph/perm.h"
#include "zeph/precon.h"
#include "zeph/report.h"
#include "zeph/route.h"
#include "zeph/saddle_point.h"
#include "zeph/smat.h"
#include "zeph/smat_utils.h"
#include "zeph/solver.h"
#include "zeph/symbolic.h"
#include "zeph/vec.h"

#endif
