// Loops over long vectors. They use all threads where that pays, and give the same bits for any number of them.
#pragma once

#include <numeric>

#include "common/owned.hpp"
#include "common/threads.hpp"

namespace veldris::zeph {

// The threads for a loop over so many stored numbers. Below 100,000 a team costs as much as it gains.
inline int threads_for(uint64_t work) { return work < 100'000 || omp_in_parallel() ? 1 : omp_get_max_threads(); }

// Rows with some 16,000 operations, of `work` in all.
inline int64_t piece_of_rows(Index rows, uint64_t work) { return 1 + uint64_t(rows) * 16384 / (work + rows + 1); }

inline constexpr int64_t vector_piece = 8192;

// body(i) for all i below count, in any order.
template <class Body>
void for_each_index(size_t count, Body body) {
    for_each_piece(threads_for(count), count, vector_piece, [&](int64_t begin, int64_t end) {
        const Body own = body;  // a copy that the stores of the loop cannot alias
        for (int64_t i = begin; i < end; ++i) own(i);
    });
}

// The sum of term(i) for all i below count: eight partial sums in each piece, and the pieces added in order.
template <class Term>
auto sum_over(size_t count, Term term) {
    using Sum = decltype(term(0));
    const auto sum_piece = [&](int64_t begin, int64_t end) {
        constexpr int lanes = 8;
        Sum part[lanes] = {};
        for (; begin + lanes <= end; begin += lanes)
            for (int lane = 0; lane < lanes; ++lane) part[lane] += term(begin + lane);
        for (; begin < end; ++begin) part[0] += term(begin);
        return std::accumulate(part, part + lanes, Sum());
    };
    if (count <= vector_piece) return sum_piece(0, count);
    Scratch<Sum> sums((count + vector_piece - 1) / vector_piece);
    for_each_piece(threads_for(count), count, vector_piece,
                   [&](int64_t begin, int64_t end) { sums[begin / vector_piece] = sum_piece(begin, end); });
    return std::accumulate(sums.begin(), sums.end(), Sum());
}

}  // namespace veldris::zeph
