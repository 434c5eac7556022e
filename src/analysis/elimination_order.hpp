// The order of elimination: a fill-reducing ordering that respects pairs, hints and what the caller wants last.
//
//     | ordinary, then dense | facing a marked index | marked | Schur block |
//
// An unmarked index faces a marked one if the matching gave it that row, or that partner. A marked row must come late
// for a partial solve to skip the rest; half a pair has no pivot until its other neighbours are eliminated.
//
// In the two-level and the out-of-core scheme the borders of the domains cut the first of these runs into further ones.
#pragma once

#include <algorithm>
#include <array>
#include <span>

#include "analysis/analysis.hpp"

namespace veldris {

struct EliminationOrder {
    Array<int> perm, invp;
    Array<char> paired;           // by position: it forms a pair with the next one
    std::array<int, 3> fences{};  // where the facing, the marked and the Schur positions begin
    int fixed_from = 0;           // from here on no position may change
    int domains = 1;
    Scheme scheme = Scheme::ordinary;
    Array<int> domain_fences{};  // where each domain begins and ends; none in the ordinary scheme

    size_t runs() const { return domain_fences.size() + fences.size() + 1; }
    int run_of(int position) const {
        const int passed = int(std::ranges::upper_bound(domain_fences, position) - domain_fences.begin());
        return passed + (position >= fences[0]) + (position >= fences[1]) + (position >= fences[2]);
    }
};

// Both are by index, and empty without a matching of that kind.
struct Matched {
    std::span<const int> row;      // unsymmetric storage
    std::span<const int> partner;  // symmetric storage; -1: none
};

EliminationOrder elimination_order(const Graph& graph, const AnalysisOptions& options, Matched matched);

}  // namespace veldris
