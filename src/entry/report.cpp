#include "entry/report.hpp"

#include <veldris/services.h>

#include <cinttypes>

#include "entry/print.hpp"

namespace veldris {
namespace {

constexpr const char* step_labels[step_count] = {"fulladj:", "reorder:", "symbfct:", "parlist:", "A to LU:",
                                                 "numfct :", "solve  :", "cgs    :", "malloc :", "total  :"};
constexpr const char* phase_names[] = {"", "reorder ", "factorize ", "solve ", "clean "};  // by digit
constexpr int clean_digit = 4;

const char* short_name(MatrixType type) {
    switch (type) {
        case MatrixType::real_definite: return "symm. posit. def.";
        case MatrixType::real_indefinite: return "symmetric indef. ";
        case MatrixType::hermitian_definite: return "Herm. posit. def.";
        case MatrixType::hermitian_indefinite: return "Hermitian indef. ";
        case MatrixType::complex_symmetric: return "complex symmetr. ";
        case MatrixType::real_structurally_symmetric: return "real struct. sym.";
        case MatrixType::complex_structurally_symmetric: return "compl. str. sym. ";
        case MatrixType::real_unsymmetric: return "real nonsymmetric";
        default: return " complex nonsym. ";
    }
}

void line(const char* text) { print_line(stdout, "%s", text); }

// Indented, with the figures in one column.
void figure(const char* label, int64_t value) { print_line(stdout, "             %-48s%" PRId64, label, value); }
void real_figure(const char* label, double value) { print_line(stdout, "             %-48s%f", label, value); }

void print_banner(const ControlRecord& record) {
    print_line(stdout, "\n================  VELDRIS: solving a %s system  ================",
               short_name(MatrixType(record.mtype)));
}

void print_title(int phase) {
    line("\n");
    if (phase == VELDRIS_RELEASE_FACTOR)
        line("Summary VELDRIS 7.2: ( clean )");
    else
        print_line(stdout, "Summary VELDRIS 7.2: ( %sto %s)", phase_names[first_digit(phase)],
                   phase_names[last_digit(phase)]);
    line("=======================\n");
}

void print_times(const Journal& journal, int diagnostic) {
    line("Times:\n======");
    double sum = 0;
    for (int step = 0; step < step_count; ++step) {
        if (!journal.seconds[step]) continue;
        const double seconds = *journal.seconds[step];
        if (Step(step) == Step::iteration)
            print_line(stdout, "      %s %f s cgx iterations %d", step_labels[step], seconds, diagnostic);
        else if (Step(step) == Step::total)
            print_line(stdout, "      Time %s %f s total - sum: %f s", step_labels[step], seconds,
                       std::max(seconds - sum, 0.));
        else
            print_line(stdout, "      Time %s %f s", step_labels[step], seconds);
        sum += seconds;
    }
    line("");
}

void print_method(const ControlRecord& record, int block_size) {
    line("Statistics:\n===========");
    print_line(stdout, " < Parallel Direct Factorization with #cores: >              %d", record.nthreads);
    print_line(stdout, " <                                and #nodes: >              %d", record.tl_nodes);
    if (record.single_prec) line(" < Using VELDRIS in 32-bit for factorization/solve >\n");
    if (record.nschur)
        print_line(stdout, "< Using schur-complement factorization and #nodes: >         %d\n", record.nschur);
    if (block_size) print_line(stdout, "< Using block-reordering acceleration #blocknodes >          %d\n", block_size);
    line(record.cgs_ctl > 0 ? " < Hybrid Solver VELDRIS with CGS/CG Iteration >\n"
         : record.seq_mode  ? " < Numerical Factorization with Level-3 BLAS performance >\n"
                            : " < Numerical Factorization with BLAS3 and O(n) synchronization >\n");
}

void print_system(const ControlRecord& record, int columns) {
    line(record.transposed ? " < Linear system Ax = b> <transpose>" : " < Linear system Ax = b>");
    figure("#equations:", record.neqns);
    figure("#non-zeros in A:", record.nnz);
    real_figure("non-zeros in A (%):", 100. * record.nnz / record.neqns / record.neqns);
    figure("#right-hand sides:", columns);
}

void print_metis4_options(const std::array<int, 8>& options) {
    constexpr const char* names[] = {"{matching type}",       "{initial partitioning}", "{refinement}",
                                     "{debugging}",           "{compression}",          "{dense columns}",
                                     "{number of separators}"};
    line(" < using non-default user supplied values for metis 4.0.1>");
    for (int k = 1; k < 8; ++k)
        print_line(stdout, "             user metis option[%d] %-28s%d", k, names[k - 1], options[k]);
}

void print_metis5_options(const std::array<int, 8>& options) {
    line(" < using non-default user supplied values for metis 5.1>");
    if (options[1] >= 1 && options[1] <= 3)
        line("             [METIS_OPTION_CTYPE] {matching type}                    1");
    figure("[METIS_OPTION_PTYPE] {initial partitioning}", options[2]);
    figure("[METIS_OPTION_RTYPE] {refinement}", options[3]);
    figure("[METIS_OPTION_DBGLVL] {debugging}", options[4]);
    figure("[METIS_OPTION_COMPRESS] {compression}", options[5]);
    figure("[METIS_OPTION_PFACTOR] {dense columns}", options[6]);
    figure("[METIS_OPTION_NSEPS] {number of separators}", options[7]);
}

void print_ordering(const ControlRecord& record) {
    if (record.ordering == VELDRIS_MINIMUM_DEGREE) {
        line("< preprocessing with multiple minimum degree, tree height >");
        line("< reduction for efficient parallel factorization >");
    }
    figure("#columns for each panel:", record.panel_width);
    figure("# of independent subgraphs:", record.ndom);
    if (record.user_perm > 0) return line(" < preprocessing with input permutation >");
    switch (record.ordering) {
        case VELDRIS_CONSTRAINED_MINIMUM_DEGREE:
            line(" < preprocessing with multiple minimum degree with constraints >");
            line(" < with multiple minimum degree on the separator nodes         >");
            break;
        case VELDRIS_NESTED_DISSECTION:
            line(" < preprocessing with state of the art partitioning metis 4.0.1>");
            if (record.metis_opts[0] && !record.par_metis) print_metis4_options(record.metis_opts);
            break;
        case VELDRIS_NESTED_DISSECTION_METIS5:
            line(" < preprocessing with partitioning metis version 5.1 >");
            if (record.metis_opts[0]) print_metis5_options(record.metis_opts);
            break;
        case VELDRIS_APPROXIMATE_MINIMUM_DEGREE: line(" < preprocessing with approximate minimum degree  >");
    }
}

void print_factor(const ControlRecord& record) {
    line("\n< Factors L and U >");
    print_ordering(record);
    figure("#supernodes:", record.nsuper);
    figure("size of largest supernode:", record.snode_maxchain);
    figure("number of nonzeros in L", record.lnz_len);
    figure("number of nonzeros in U", record.unz_len);
    print_line(stdout, "             %-48s%g", "number of nonzeros in L+U", double(record.lnz_len + record.unz_len));
    figure("number of perturbed pivots", record.nperturbed);
    figure(record.partial >= 2 ? "number of (compressed) nodes in solve" : "number of nodes in solve", record.nmarked2);
    real_figure("Gflop   for the numerical factorization:", record.timing.gigaflops);
    if (const double seconds = record.timing.seconds[int(Step::factorization)]; seconds > 0)
        real_figure("Gflop/s for the numerical factorization:", record.timing.gigaflops / seconds);
}

}  // namespace

void print_report(const Call& call, const Solver& solver, const Journal& journal) {
    const ControlRecord& record = solver.record();
    const int phase = call.phase == VELDRIS_SOLVE && journal.factorized ? VELDRIS_FACTORIZE_SOLVE : call.phase;
    const bool has_title = first_digit(phase) < clean_digit && last_digit(phase) <= clean_digit;
    if (!record.msg_flag || !has_title) return;
    print_banner(record);
    print_title(phase);
    if (phase == VELDRIS_RELEASE_FACTOR || last_digit(phase) == clean_digit)
        return line(" cleaned memory, deleted number of L&U-factorizations: 0\n");
    print_times(journal, call.iparam ? call.iparam[VELDRIS_IPARAM_DIAGNOSTIC] : 0);
    print_method(record, solver.structure() ? solver.settings.analysis.options.block_size : 0);
    print_system(record, call.columns);
    print_factor(record);
}

}  // namespace veldris

using namespace veldris;

void print_info_veldris_(const void* record) {
    const auto& control = *static_cast<const ControlRecord*>(record);
    if (control.msg_flag > 0) print_banner(control);
}
