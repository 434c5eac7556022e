// The three factors of an incomplete factorization. F stands for the member L as it is stored.
#pragma once

#include "ZEPH/corelib/matrices/smat.hpp"
#include "zeph/factors.h"

template <>
void veldris::destroy(ldu* factors) noexcept;

namespace veldris::zeph {

Owned<ldu> new_ldu(Index m, Index n, Index room);
Owned<ldu> split_triangles(const smat& a, bool only_lower);

// x = inv(M) b, on one thread; x may be b.
void solve_ldu(const ldu& factors, vec& x, const vec& b);   // M = (I + F') (D + U)
void solve_udut(const ldu& factors, vec& x, const vec& b);  // M = (D + F') inv(D) (D + F)
void solve_ldlt(const ldu& factors, vec& x, const vec& b);  // M = (I + F') D (I + F)

void print(const ldu& factors);  // on standard output, if they are small

}  // namespace veldris::zeph
