// The numbers that shape supernodes and tiles. All were found by timing factorizations and solves; none depends on the
// number of threads.
#pragma once

#include <algorithm>
#include <cmath>

namespace veldris::shape {

// A child is merged into its parent if that stores no more new zeros than it would cost to keep it apart, which grows
// with the rows below its square; or if the zeros of both together stay a small share.
constexpr double zeros_worth_a_supernode(int rows_below) { return 4 + 2.0 * rows_below; }
inline constexpr double harmless_zeros = 0.03;

inline constexpr int sorted_from = 16;  // columns of a supernode from which on their order matters

inline constexpr int tile_size = 384;  // the usual width of a panel, and the least height of a strip below the square
inline constexpr double root_taper = 0.5;  // a root's last panels are narrower, as no other work is left by then

// A supernode with more than this share of the work beneath it has hardly any other beside it. Its own tiles must keep
// the threads busy, so their size follows the operations of the whole factorization (as a real symmetric one).
inline constexpr double top_share = 1. / 3;
inline int top_tile_size(double operations) { return std::clamp(int(std::cbrt(operations) / 8), 64, tile_size); }

inline constexpr int vector_length = 8;  // values; wide blocks, their rows and pivot blocks begin at multiples of it
inline constexpr int aligned_from = 64;  // columns
inline constexpr int critical_stride = 256;  // with a multiple of it, all rows compete for a few sets of the cache

template <class Integer>
Integer whole_vectors(Integer values) {
    return (values + vector_length - 1) / vector_length * vector_length;
}

}  // namespace veldris::shape
