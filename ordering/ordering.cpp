#include "ordering/ordering.hpp"

#include <metis.h>

#include <algorithm>
#include <numeric>
#include <utility>

#include "common/failure.hpp"
#include "ordering/approximate_minimum_degree.hpp"
#include "ordering/decomposition.hpp"
#include "ordering/dissection/dissection.hpp"
#include "ordering/metis.hpp"
#include "ordering/minimum_degree.hpp"

namespace veldris {
namespace {

// What a method finds. Its separators still stand between the domains.
struct Found {
    Array<int> perm;
    Array<Range> domains{};
};

Array<int> natural_order(int n) {
    Array<int> perm(n);
    std::iota(perm.begin(), perm.end(), 0);
    return perm;
}

Array<int> minimum_degree(const Graph& graph, int parts) {
    Array<int> perm(graph.size());
    parts = std::min(parts, graph.size());
    if (parts > 1)
        MinimumDegree().order(graph, perm, decompose(graph, parts).interface());
    else
        MinimumDegree().order(graph, perm);
    return perm;
}

MetisOptions chosen_metis_options(const Graph& graph, const OrderingOptions& options) {
    if (options.metis[0] == 0) return metis_options_for(graph);
    MetisOptions chosen = metis_options_from(options.metis);
    if (options.method == OrderingMethod::nested_dissection) return chosen;
    chosen[METIS_OPTION_IPTYPE] = chosen[METIS_OPTION_COMPRESS] = chosen[METIS_OPTION_CCORDER] = -1;
    chosen[METIS_OPTION_DBGLVL] = std::max(options.metis[4], 0);
    return chosen;
}

Found serial_dissection(const Graph& graph, const OrderingOptions& options) {
    SeparatorTree tree = dissect_with_metis(graph, chosen_metis_options(graph, options));
    Array<Range> domains = tree.parts(std::min(options.domains, most_domains(graph.size())));
    return {std::move(tree.perm), std::move(domains)};
}

// The library's own is faster than METIS on any number of threads and leaves no more work, so METIS serves only those
// who set its options.
Found nested_dissection(const Graph& graph, const OrderingOptions& options) {
    const bool metis_asked_for = options.metis[0] != 0 && options.parallel_dissection == 0;
    if (metis_asked_for) return serial_dissection(graph, options);
    DissectionOptions usual = usual_dissection(options.threads, options.domains);
    usual.all_domains = options.two_level;
    usual.with_rival = !options.two_level;
    Dissection dissection = dissect(graph, usual);
    return {std::move(dissection.perm), std::move(dissection.domains)};
}

Found run_method(const Graph& graph, const OrderingOptions& options) {
    switch (options.method) {
        case OrderingMethod::minimum_degree: return {minimum_degree(graph, 1)};
        case OrderingMethod::constrained_minimum_degree: return {minimum_degree(graph, options.threads)};
        case OrderingMethod::nested_dissection: return nested_dissection(graph, options);
        case OrderingMethod::nested_dissection_metis5: return serial_dissection(graph, options);
        case OrderingMethod::approximate_minimum_degree: {
            Array<int> perm(graph.size());
            approximate_minimum_degree(graph, perm);
            return {std::move(perm)};
        }
    }
    throw ordering_failed;
}

// The order of the first `leading` vertices. The others come last in any case, so no method needs to see them.
Found order_leading(const Graph& graph, int leading, const OrderingOptions& options,
                    const OrderingConstraints& constraints) {
    if (!constraints.given.empty()) {
        Found found;
        found.perm.reserve(graph.size());
        std::ranges::copy_if(constraints.given, std::back_inserter(found.perm), [&](int v) { return v < leading; });
        return found;
    }
    const bool whole = leading == graph.size();
    return whole ? run_method(graph, options) : run_method(subgraph(graph, natural_order(leading)), options);
}

// Moves the separators behind the domains.
void gather_domains(Ordering& ordering) {
    constexpr int taken = -1;
    Array<int> old = std::exchange(ordering.perm, {});
    ordering.perm.reserve(old.size());
    auto take = [&](Range from) {
        const int first = int(ordering.perm.size());
        for (int k = from.begin; k < from.end; ++k)
            if (old[k] != taken) ordering.perm.push_back(std::exchange(old[k], taken));
        return Range{first, int(ordering.perm.size())};
    };
    for (Range& domain : ordering.domains) domain = take(domain);
    take({0, int(old.size())});
}

// The last position belongs to no domain, so that there always is a separator to end with.
void keep_last_position_apart(Array<Range>& domains, int n) {
    domains.back() = domains.back().until(n - 1);
    if (domains.back().empty()) domains.pop_back();
}

}  // namespace

Ordering order(const Graph& graph, const OrderingOptions& options, const OrderingConstraints& constraints) {
    const int n = graph.size(), leading = n - constraints.schur;
    Found found = order_leading(graph, leading, options, constraints);
    Ordering ordering{std::move(found.perm), Array<int>(n), std::move(found.domains), constraints.schur};
    Array<int>& perm = ordering.perm;

    if (!constraints.marks.empty()) {
        const auto marked = std::ranges::stable_partition(perm, [&](int v) { return constraints.marks[v] == 0; });
        ordering.trailing += int(marked.size());
        ordering.domains.clear();
    }
    const auto found_all = [&] { return std::ssize(ordering.domains) == options.domains; };
    const bool gathers = options.two_level && ordering.trailing == 0 && found_all();
    if (ordering.domains.size() < 2) ordering.domains = {{0, n - ordering.trailing}};
    if (gathers) gather_domains(ordering);
    keep_last_position_apart(ordering.domains, n);
    ordering.two_level = gathers && found_all();

    perm.resize(n);
    std::iota(perm.begin() + leading, perm.end(), leading);
    for (int k = 0; k < n; ++k) ordering.invp[perm[k]] = k;
    return ordering;
}

}  // namespace veldris
