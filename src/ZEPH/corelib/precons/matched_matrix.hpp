// How ILUT, ILUC and MPS_DIAG begin: large entries move to the diagonal, and are scaled to 1 if use_mps is set.
#pragma once

#include "ZEPH/corelib/matrices/smat.hpp"
#include "zeph/precon.h"

namespace veldris::zeph {

// Frees what a field of the options holds, and gives it the new record.
template <class Record>
void replace_field(Record*& field, Owned<Record> record) {
    discard(std::exchange(field, record.release()));
}

// The square matrix `a`, real or complex and in either storage, in general storage with
//
//     result(row_perm[i], j) = row_scale[i] a(i, j) col_scale[j]
//
// Replaces those three in the options. Without use_mps nothing is scaled, and the two vectors keep their logarithms.
Owned<smat> matched_matrix(const smat& a, precon_options& options);

}  // namespace veldris::zeph
