// Phase 11 as the caller sees it: the analysis goes into the handle, its figures into the control arrays.
#include <algorithm>
#include <bit>

#include "common/failure.hpp"
#include "entry/dump.hpp"
#include "entry/index_checks.hpp"
#include "entry/phases.hpp"

namespace veldris {
namespace {

constexpr int last_real_matching = 4;  // complex types take any higher number for 1

bool marks_are_the_last(std::span<const int> marks, int count) {
    const auto is_marked = [](int mark) { return mark != 0; };
    return std::ranges::all_of(marks.last(count), is_marked) && std::ranges::count_if(marks, is_marked) == count;
}

std::shared_ptr<const Structure> build_structure(const Request& request) {
    const Call& call = request.call;
    const AnalysisSettings& settings = request.settings.analysis;
    AnalysisOptions options = settings.options;
    OrderingConstraints& constraints = options.constraints;

    Ledger::book_as(Allocation::local_integers);
    Array<int> given(settings.user_perm > 0 ? call.n : 0);
    for (size_t k = 0; k < given.size(); ++k) given[k] = call.perm[k] - 1;
    constraints.given = given;
    if (settings.marks) constraints.marks = {call.perm, size_t(call.n)};

    Ledger::book_as(Allocation::structure);
    const auto structure = std::allocate_shared<Structure>(Booked<Structure>());
    if (settings.marks && constraints.schur)
        structure->marks_fit_schur_block = marks_are_the_last(constraints.marks, constraints.schur);

    structure->fingerprint = fingerprint(call.pattern(), options.ordering.threads);

    AnalysisTimes times;
    structure->analysis = analyse(call.matrix(), options, times);
    request.journal[Step::graph] = times.graph;
    request.journal[Step::ordering] = times.matching + times.ordering;
    request.journal[Step::symbolic] = times.symbolic;
    request.journal[Step::lists] = times.lists;
    request.journal.time(Step::lists, [&] { structure->plan = plan_solves(structure->analysis); });
    return structure;
}

void store_entry_counts(const Call& call, ControlRecord& record) {
    record.nnz = call.pattern().entries();
    record.nnz_offdiag = (record.nnz - call.n) / (stores_triangle(call.type()) ? 1 : 2);
    record.nadj =
        saturated(is_unsymmetric(call.type()) ? 3 * int64_t(record.nnz) + call.n : 2 * int64_t(record.nnz_offdiag));
}

void store_analysis(const Analysis& analysis, ControlRecord& record) {
    record.has_symbolic_factor = 1;
    record.nsuper = int(analysis.supernodes.size());
    record.snode_maxchain = analysis.widest_supernode;
    record.longest_column = analysis.longest_list;
    record.ndom = analysis.domains;
    if (analysis.scheme == Scheme::two_level) {
        record.two_level = 2;
        record.tl_parts = analysis.domains;
        record.tl_topsep = analysis.n - analysis.supernodes[analysis.stretches.back().begin].first;
    }
    record.nmarked = record.nmarked2 = analysis.marked < 0 ? analysis.n : analysis.marked;
    record.lnz_len = analysis.l_entries;
    record.unz_len = analysis.u_entries;
    record.counted_entries = analysis.counted_entries;
    record.lindx_len = int64_t(analysis.row_lists.size());
    record.timing.gigaflops = analysis.operations * 1e-9;
}

// Programs that read the record expect room for all the domains that threads, nodes and iparam(50) could ask for.
int length_of_domain_table(const Request& request) {
    const AnalysisSettings& settings = request.settings.analysis;
    const uint64_t for_threads = std::bit_ceil(uint64_t(settings.options.ordering.threads) * settings.nodes);
    const uint64_t for_files = uint64_t(1) << std::min(settings.out_of_core, 31);
    const int64_t domains = std::min<uint64_t>(request.call.n, std::max(for_threads, for_files));
    return saturated(std::max<int64_t>(8 * domains, 12) + 4);
}

void store_memory(const Request& request, const Structure& structure) {
    const Analysis& analysis = structure.analysis;
    ControlRecord& record = request.solver.record();
    record.mem_peak_kb = saturated(request.ledger.peak_kilobytes());
    record.mem_kept_kb = saturated(request.ledger.held_kilobytes());
    record.mem_fact_kb =
        saturated(kilobytes(factorization_bytes(analysis, analysis.type, request.settings.factor.options)) +
                  kilobytes(solve_bytes(analysis, structure.plan, 1, request.settings.solve.options.threads)));
}

}  // namespace

void run_analysis(const Request& request) {
    const Call& call = request.call;
    ControlRecord& record = request.solver.record();
    const AnalysisOptions& options = request.settings.analysis.options;
    store_entry_counts(call, record);  // first, for the report of a failure
    if (is_real(call.type()) && options.matching > last_real_matching) throw Failure{Error::matching, 0};
    if (call.type() == MatrixType::real_indefinite && options.matching && options.constraints.schur)
        Dumps().write_leading_block(call, call.n - options.constraints.schur);

    request.solver.adopt(call.handle, build_structure(request));
    request.solver.settings = request.settings;
    const Analysis& analysis = request.solver.structure()->analysis;
    store_analysis(analysis, record);
    record.ddist_len = length_of_domain_table(request);
    store_memory(request, *request.solver.structure());

    if (request.settings.analysis.user_perm < 0)
        for (int k = 0; k < call.n; ++k) call.perm[k] = analysis.perm[k] + 1;
    report_factor_entries(call, analysis);
    call.iparam[VELDRIS_IPARAM_GIGAFLOPS] = saturated(int64_t(record.timing.gigaflops));
}

}  // namespace veldris
