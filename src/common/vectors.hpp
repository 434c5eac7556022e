// Loops and sums over long vectors. A sum is taken over fixed pieces that are added in order, so that it has the same
// bits for every number of threads, and with it every count of steps that depends on it.
#pragma once

#include <algorithm>
#include <array>
#include <limits>
#include <numeric>
#include <random>

#include "common/scalar.hpp"
#include "common/threads.hpp"

namespace veldris {

// Numbers between -1 and 1, the same in every call.
template <class V>
void fill_at_random(V* x, int64_t count, uint64_t seed = 1) {
    using Dice = std::linear_congruential_engine<uint64_t, 6364136223846793005, 1442695040888963407, 0>;
    std::generate_n(x, count, [dice = Dice(seed)]() mutable { return 0x1p-63 * double(int64_t(dice())); });
}

struct Vectors {
    int64_t length;
    int threads;

    // For exported entries that are told no number of threads. A negative length counts as 0.
    static Vectors of_length(int64_t length) { return {std::max<int64_t>(length, 0), usable_threads(0)}; }

    // Calls step(i) for every index.
    template <class Step>
    void each(Step step) const {
        for_each_piece(team(), length, piece(), [&](int64_t begin, int64_t end) {
            for (int64_t i = begin; i < end; ++i) step(i);
        });
    }

    template <class Term, class Sum = std::invoke_result_t<Term, int64_t>>
    Sum sum(Term term) const {
        auto part = [&](int64_t begin, int64_t end) {
            Sum even = 0, odd = 0;  // two chains of additions run side by side
            for (; begin + 1 < end; begin += 2) {
                even += term(begin);
                odd += term(begin + 1);
            }
            return begin < end ? even + odd + term(begin) : even + odd;
        };
        if (length <= shortest_piece) return part(0, length);
        std::array<Sum, most_pieces> parts{};
        for_each_piece(team(), length, piece(),
                       [&](int64_t begin, int64_t end) { parts[begin / piece()] = part(begin, end); });
        return std::accumulate(parts.begin(), parts.end(), Sum(0));
    }

    // Without conjugation.
    template <class V>
    V dot(const V* x, const V* y) const {
        return sum([=](int64_t i) { return x[i] * y[i]; });
    }

    // Euclidean; also right where the squares leave the range of double.
    template <class Entry>
    double norm_of(Entry entry) const {
        const double squares = sum([=](int64_t i) { return squared_modulus(entry(i)); });
        if (!(squares < 1e-280 || squares > std::numeric_limits<double>::max())) return std::sqrt(squares);
        const double scale = squares < 1 ? 0x1p+600 : 0x1p-600;
        return std::sqrt(sum([=](int64_t i) { return squared_modulus(entry(i) * scale); })) / scale;
    }
    template <class V>
    double norm(const V* x) const {
        return norm_of([=](int64_t i) { return x[i]; });
    }

private:
    static constexpr int64_t shortest_piece = 8192, most_pieces = 128;
    int64_t piece() const { return std::max(shortest_piece, (length + most_pieces - 1) / most_pieces); }
    int team() const { return length < 8 * shortest_piece ? 1 : threads; }
};

}  // namespace veldris
