// The steps of the analysis: matching, ordering, supernodes, and the lists that the factorization reads.
#include "analysis/analysis.hpp"

#include <omp.h>

#include <numeric>
#include <utility>

#include "analysis/elimination_order.hpp"
#include "analysis/matching.hpp"
#include "analysis/supernodes.hpp"

namespace veldris {
namespace {

constexpr int first_saddle_point_matching = 3;

// Returns the partners of a symmetric matrix's indices.
Array<int> match(const Matrix& matrix, const AnalysisOptions& options, Analysis& analysis) {
    if (options.matching <= 0 || !(is_indefinite(matrix.type) || is_unsymmetric(matrix.type))) return {};
    const int leading = analysis.n - analysis.schur, threads = options.ordering.threads;
    const bool saddle_point =
        options.matching >= first_saddle_point_matching && matrix.type == MatrixType::real_indefinite;
    const Assignment matching = (saddle_point ? match_saddle_point : match_largest_product)(matrix, leading, threads);
    if (options.scaling) analysis.scaling = scaling_of(matching, matrix.type, analysis.n);
    if (stores_triangle(matrix.type)) {
        analysis.symmetric_matching = matching.row_of;
        return pair_up(matrix, matching.row_of);
    }
    analysis.matched_row.resize(analysis.n);
    std::ranges::copy(matching.row_of, analysis.matched_row.begin());
    std::iota(analysis.matched_row.begin() + leading, analysis.matched_row.end(), leading);
    return {};
}

void store_positions(const EliminationOrder& order, const Partition& partition, Analysis& analysis) {
    analysis.perm.resize(analysis.n);
    analysis.invp.resize(analysis.n);
    for (int j = 0; j < analysis.n; ++j) analysis.invp[analysis.perm[j] = order.perm[partition.column_at[j]]] = j;
}

void count_marked(const EliminationOrder& order, std::span<const int> marks, Analysis& analysis) {
    if (marks.empty()) return;
    int first = order.fences[1];
    analysis.marked = analysis.n - first;
    for (int i = first - 1; i >= 0; --i)
        if (marks[analysis.row_at(i)] != 0) first = analysis.supernodes[analysis.supernode_of[i]].first;
    analysis.marked_rows = analysis.n - first;
}

}  // namespace

Analysis analyse(const Matrix& matrix, const AnalysisOptions& options, AnalysisTimes& times) {
    auto lap = [start = omp_get_wtime()]() mutable {
        const double now = omp_get_wtime();
        return now - std::exchange(start, now);
    };
    const int threads = options.ordering.threads;
    Analysis analysis;
    analysis.type = matrix.type;
    analysis.n = matrix.pattern.n;
    analysis.entries = matrix.pattern.entries();
    analysis.schur = options.constraints.schur;

    Ledger::book_as(Allocation::matching);
    const Array<int> partner = match(matrix, options, analysis);
    times.matching = lap();

    Ledger::book_as(Allocation::ordering);
    Graph graph = graph_of(matrix.pattern, analysis.matched_row);
    times.graph = lap();
    const EliminationOrder order = elimination_order(graph, options, {analysis.matched_row, partner});
    analysis.domains = order.domains;
    times.ordering = lap();

    Ledger::book_as(Allocation::supernodes);
    {
        const OrderedGraph ordered(std::exchange(graph, {}), order.perm, order.invp, threads);
        Partition partition = find_supernodes(ordered, order, analysis);
        sort_columns(ordered, analysis, order.fixed_from, threads, partition);
        Ledger::book_as(Allocation::structure);
        store_positions(order, partition, analysis);
        count_marked(order, options.constraints.marks, analysis);
        list_rows(ordered, partition, threads, analysis);
        lay_out(partition, options.pivot_widths, analysis);
    }
    times.symbolic = lap();

    list_updates(threads, analysis);
    list_stretches(order, analysis);
    map_entries(matrix.pattern, threads, analysis);
    times.lists = lap();
    return analysis;
}

}  // namespace veldris
