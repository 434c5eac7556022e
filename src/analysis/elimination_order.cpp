// Vertices that shall stay together (a pair, a block of equal rows) are ordered as one vertex of a smaller graph; dense
// ones lose their edges there. A hint counts only where the pattern bears it out.
#include "analysis/elimination_order.hpp"

#include <algorithm>
#include <numeric>
#include <utility>

#include "analysis/groups.hpp"

namespace veldris {
namespace {

enum Rank : char { ordinary, dense, facing, marked, schur, ranks };

Array<Rank> ranks_of(const Graph& graph, const AnalysisOptions& options, Matched matched) {
    const int n = graph.size(), leading = n - options.constraints.schur;
    const std::span<const int> marks = options.constraints.marks;
    const bool free = options.constraints.given.empty();
    Array<Rank> rank(n, ordinary);
    for (int v = n - std::clamp(options.dense_columns, 0, n); free && v < leading; ++v) {
        if (graph.degree(v) < n / 2) continue;
        rank[v] = dense;
        if (!matched.partner.empty() && matched.partner[v] >= 0) rank[matched.partner[v]] = dense;
    }
    const std::span<const int> opposite = matched.row.empty() ? matched.partner : matched.row;
    for (int v = 0; !marks.empty() && v < leading; ++v) {
        if (marks[v] != 0)
            rank[v] = marked;
        else if (free && !opposite.empty() && opposite[v] >= 0 && marks[opposite[v]] != 0)
            rank[v] = facing;
    }
    std::fill(rank.begin() + leading, rank.end(), schur);
    return rank;
}

class Grouping {
public:
    Grouping(const Graph& graph, const Array<Rank>& rank, std::span<const int> partner)
        : graph_(graph), rank_(rank), partner_(partner) {}

    // The partner, unless the two are wanted in different runs.
    int partner_of(int v) const {
        return partner_.empty() || partner_[v] < 0 || rank_[partner_[v]] != rank_[v] ? -1 : partner_[v];
    }

    // In the order of their first vertices, so that those of the Schur block are the last.
    Groups groups(int block_size) const {
        const int n = graph_.size();
        Groups groups(n);
        Array<int> neighbour_of(block_size > 1 ? n : 0, -1);
        for (int v = 0; v < n; ++v) {
            if (groups.of(v) >= 0) continue;
            groups.add(v);
            if (partner_of(v) >= 0)
                groups.add(partner_of(v));
            else if (block_size > 1 && v % block_size == 0 && is_block(v, block_size, neighbour_of))
                for (int k = 1; k < block_size; ++k) groups.add(v + k);
            groups.end_group();
        }
        return groups;
    }

private:
    bool is_block(int first, int size, Array<int>& neighbour_of) const {
        if (size > graph_.size() - first || rank_[first] == schur) return false;
        neighbour_of[first] = first;
        for (int w : graph_.neighbours(first)) neighbour_of[w] = first;
        auto shared = [&](int w) { return neighbour_of[w] == first; };
        for (int v = first + 1; v < first + size; ++v)
            if (rank_[v] != rank_[first] || partner_of(v) >= 0 || graph_.degree(v) != graph_.degree(first) ||
                !shared(v) || !std::ranges::all_of(graph_.neighbours(v), shared))
                return false;
        return true;
    }

    const Graph& graph_;
    const Array<Rank>& rank_;
    std::span<const int> partner_;
};

// Neither invp nor the count of the trailing vertices has a meaning for the whole graph.
Ordering order_groups(const Graph& graph, const Groups& groups, const Array<Rank>& rank,
                      const AnalysisOptions& options) {
    Array<int> marks(options.constraints.marks.empty() ? 0 : groups.size());
    for (int g = 0; g < int(marks.size()); ++g) marks[g] = rank[groups[g].front()] >= facing;
    const Graph small = contracted(graph, groups, [&](int v) { return rank[v] != dense; });
    Ordering ordering = order(small, options.ordering, {{}, marks, options.constraints.schur});
    Array<int> perm;
    perm.reserve(graph.size());
    auto domain = ordering.domains.begin();
    for (int k = 0, first = 0; k < groups.size(); ++k) {
        const bool in_domains = domain != ordering.domains.end();
        if (in_domains && k == domain->begin) first = int(perm.size());
        perm.insert(perm.end(), groups[ordering.perm[k]].begin(), groups[ordering.perm[k]].end());
        if (in_domains && k == domain->end - 1) *domain++ = {first, int(perm.size())};
    }
    ordering.perm = std::move(perm);
    return ordering;
}

// The borders of the domains once the dense vertices have left them. There is at least one, and it begins the order.
Array<int> fences_of_domains(const Ordering& ordering, const Array<Rank>& rank) {
    if (ordering.domains.empty()) return {0, 0};
    Array<int> fences;
    int passed = 0, staying = 0;
    for (const Range domain : ordering.domains)
        for (const int border : {domain.begin, domain.end}) {
            for (; passed < border; ++passed) staying += rank[ordering.perm[passed]] == ordinary;
            fences.push_back(staying);
        }
    fences.front() = 0;
    return fences;
}

}  // namespace

EliminationOrder elimination_order(const Graph& graph, const AnalysisOptions& options, Matched matched) {
    const int n = graph.size();
    const bool given = !options.constraints.given.empty();
    if (given || std::ranges::none_of(matched.partner, [](int v) { return v >= 0; })) matched.partner = {};
    const Array<Rank> rank = ranks_of(graph, options, matched);
    std::array<int, ranks + 1> next{};  // position, by rank
    for (Rank r : rank) ++next[r + 1];
    const bool any_dense = next[dense + 1] > 0;
    std::partial_sum(next.begin(), next.end(), next.begin());

    const Grouping grouping(graph, rank, matched.partner);
    const bool grouped = !given && (any_dense || options.block_size > 1 || !matched.partner.empty());
    const Ordering ordering = grouped ? order_groups(graph, grouping.groups(options.block_size), rank, options)
                                      : order(graph, options.ordering, options.constraints);

    EliminationOrder result{Array<int>(n), Array<int>(n), Array<char>(n)};
    result.fences = {next[facing], next[marked], next[schur]};
    result.fixed_from = given ? 0 : next[schur];
    result.domains = std::max(1, int(ordering.domains.size()));
    if (options.out_of_core) result.scheme = Scheme::out_of_core;
    if (ordering.two_level) result.scheme = Scheme::two_level;
    if (result.scheme != Scheme::ordinary) result.domain_fences = fences_of_domains(ordering, rank);
    for (int v : ordering.perm) {
        const int position = result.invp[v] = next[rank[v]]++;
        result.perm[position] = v;
        result.paired[position] = grouping.partner_of(v) > v;
    }
    return result;
}

}  // namespace veldris
