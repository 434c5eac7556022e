// The factorization of ILDLT_STPIV, with which MILDLT makes its levels.
#pragma once

#include "ZEPH/corelib/precons/incomplete/pivoting.hpp"

namespace veldris::zeph {

struct StaticFactor {
    Owned<ildlt_info> factor;
    Inertia inertia;
};

StaticFactor factorize_with_static_pivots(const PivotingSettings& settings, const smat& a, const perm* start);

}  // namespace veldris::zeph
