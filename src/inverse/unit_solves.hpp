// Whole columns of the inverse of the caller's matrix, by solves without refinement.
#pragma once

#include "common/team_size.hpp"
#include "common/threads.hpp"
#include "solve/solve.hpp"

namespace veldris {

// Calls use(k, column indices[k] of the inverse), for several k at once. Throws OutOfMemory.
template <class Input, class Use>
void solve_for_unit_vectors(const Factorized& system, std::span<const int> indices, int threads, Use use) {
    constexpr size_t group = 16;  // the most that a solve takes through the factor at once
    constexpr size_t harmless_values = 1 << 25;
    constexpr double seconds_per_value = 2e-9;  // of the factor, for a group
    if (indices.empty()) return;
    const size_t n = system.analysis.n, groups = (indices.size() - 1) / group + 1;

    // A group for each thread needs no waiting, but twice its vectors for each thread.
    const size_t affordable = std::max(size_t(system.analysis.values), harmless_values);
    const bool apart = groups >= size_t(threads) && 2 * group * n * threads <= affordable;
    const SolveOptions options{.threads = apart ? 1 : threads};
    std::atomic<size_t> next{0};
    const auto solve_groups = [&](int) {
        SolveContext context;
        Array<Input> x;
        for (size_t first; (first = group * next++) < indices.size();) {
            const size_t count = std::min(group, indices.size() - first);
            x.assign(count * n, Input(0));
            for (size_t k = 0; k < count; ++k) x[k * n + indices[first + k]] = 1;
            solve(system, options, x.data(), x.data(), int(count), context);
            for (size_t k = 0; k < count; ++k) use(first + k, std::span<const Input>(&x[k * n], n));
        }
    };
    if (!apart) return solve_groups(0);
    const ExpectedWork work(seconds_per_value * double(groups) * double(system.analysis.values));
    in_parallel(threads, solve_groups);
}

}  // namespace veldris
