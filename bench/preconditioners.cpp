/*
 * Compares preconditioners by the cost of setup, the cost of one application and the steps an
 * iterative method then needs. Times are divided by that of one matrix product on one thread,
 * which makes rows for different kinds and numbers of threads comparable. A table describes each
 * kind: the storage it takes, its method, how to create it and how to learn its size. The entry
 * function filters the table by name and by the problem, and a helper then creates, sets up,
 * applies and solves.
 */
#include "preconditioners.hpp"

#include <fcntl.h>
#include <strings.h>
#include <unistd.h>

#include <cstdio>
#include <numeric>
#include <stdexcept>

#include "machine.hpp"
#include "models.hpp"
#include "zeph_system.hpp"

namespace {

using namespace harness;

// Decides both which problems a kind is tried on and which of the two stored forms it gets. All
// but the first need a problem stored as a triangle, and only upper_triangle is handed that
// triangle itself.
enum class Takes {
    any_matrix,        // in general storage
    symmetric_matrix,  // in general storage
    upper_triangle,
    saddle_point,  // in general storage
};

// Null where a kind does not tell its size.
using CountEntries = double (*)(const precon&);

double reported_entries(const precon& p) { return p.ipar[7]; }

double multilevel_entries(const precon& p) { return p.ipar[8]; }

// The creating function is a template argument because the table holds plain function pointers,
// which cannot carry a captured value. The tolerance is set between creation and setup, in time
// for the factorization to use it.
template <precon* (*create)()>
precon* coarse_dropping() {
    precon* p = create();
    p->dpar[0] = 0.01;
    return p;
}

// As the iterative route makes it, but with levels down to 20 rows.
precon* multilevel() {
    return precon_mildlt_create_param(1, 3, 10, 20, 1, 0, nullptr, 3, 2, 1, 0, nullptr, nullptr, 500, 10, 0.01, 0.005,
                                      1e-8, 0.616);
}

// PARILDLT in the natural order, cut into two halves and an empty separator. It borrows both arrays.
precon* halves(const smat& a) {
    // The preconditioner keeps pointers to these after the function returns, so they have to be
    // static. A second call overwrites them, hence only one preconditioner made here may be alive
    // at a time.
    static std::vector<int32_t> positions, tuples;
    static perm order, partition;
    const int32_t n = a.m;
    positions.resize(n);
    std::iota(positions.begin(), positions.end(), 0);
    // For 10 rows this begins 0, 5, 10, 9: the halves are rows 0 to 4 and 5 to 9, and a separator
    // starting at row 10 has none left.
    tuples = {0, n / 2, n, n - 1, -1, -1, -1, -1, -1, -1, -1, -1};
    // The records take their pointers after both vectors have their final size, since growing a
    // vector can move its data.
    order = {a.m, positions.data()};
    partition = {uint32_t(tuples.size()), tuples.data()};
    return precon_parildlt_create_param(&partition, 0, 0, 2, 1, 0, 1, &order, 0.01, 1e-8, 0.1, 10);
}

// Some setups print whatever the message level.
int set_up_silently(precon* p, smat* a) {
    // What is already buffered must go to the real output before the descriptor is switched. The
    // second flush, before it is switched back, sends the library's buffered text to nowhere.
    // Without it that text would appear later, in the middle of the table.
    std::fflush(stdout);
    // The switch is made at the descriptor, so it also catches output that does not pass through
    // this program's stdout buffer. The duplicate is what brings the real output back.
    const int output = dup(STDOUT_FILENO), nowhere = open("/dev/null", O_WRONLY);
    dup2(nowhere, STDOUT_FILENO);
    const int result = precon_setup(p, a);
    std::fflush(stdout);
    dup2(output, STDOUT_FILENO);
    close(nowhere);
    close(output);
    return result;
}

// A row sets either create or create_for, and measure() calls the second when the first is null.
// Without a function for the entries the column shows a dash.
struct Candidate {
    const char* name;
    Takes takes;
    const char* method;  // PCG gives way to SQMR where the problem is indefinite
    precon* (*create)();
    CountEntries entries = nullptr;
    precon* (*create_for)(const smat&) = nullptr;  // instead of create
};

// Sums the matrices of the whole hierarchy, the original level included. With 1000, 300 and 80
// entries on three levels it gives 1380.
double entries_of_levels(const aml& hierarchy) {
    double entries = 0;
    for (int l = 0; l < hierarchy.nlevels; ++l) entries += hierarchy.levels[l]->A->nnz;
    return entries;
}

// Reads M as the address of a pointer to the factor, so it fits only kinds that keep that pointer
// first. It may be called once the setup has succeeded.
double entries_of_inverse_factor(const precon& p) { return (*static_cast<smat**>(p.M))->nnz; }

// clang-format off
const Candidate table[] = {
    {"DUMMY", Takes::any_matrix, "PCG", precon_dummy_create},
    {"DIAG", Takes::any_matrix, "BICGSTAB", precon_diag_create},
    {"DIAG/sym", Takes::upper_triangle, "PCG", precon_diag_create},
    {"MPS_DIAG", Takes::any_matrix, "BICGSTAB", precon_mps_diag_create},
    {"SOR", Takes::any_matrix, "PCG", precon_sor_create},
    {"LU", Takes::any_matrix, "BICGSTAB", precon_lu_create},

    // Incomplete L U
    {"ILU0", Takes::any_matrix, "BICGSTAB", precon_ilu0_create},
    {"ILUC", Takes::any_matrix, "BICGSTAB", precon_iluc_create, reported_entries},
    {"ILUT", Takes::any_matrix, "BICGSTAB", precon_ilut_create},
    {"ILUT/0.01", Takes::any_matrix, "BICGSTAB", [] { return precon_ilut_create_param(30, 0.01); }},

    // Incomplete L D L'
    {"CHOLESKY", Takes::upper_triangle, "PCG", coarse_dropping<precon_cholesky_create>},
    {"LDLT", Takes::upper_triangle, "PCG", coarse_dropping<precon_ldlt_create>, reported_entries},
    {"ILDLT_PM", Takes::upper_triangle, "PCG", coarse_dropping<precon_ildltpm_create>, reported_entries},
    {"ILDLT_BK", Takes::upper_triangle, "PCG", coarse_dropping<precon_ildlt_bk_create>, reported_entries},
    {"ILDLT_STPIV", Takes::upper_triangle, "PCG", coarse_dropping<precon_ildlt_stpiv_create>, reported_entries},
    {"ILDLT_COLPIV", Takes::upper_triangle, "PCG", coarse_dropping<precon_ildlt_colpiv_create>, reported_entries},
    {"ILDLT_WSPIV", Takes::upper_triangle, "PCG", coarse_dropping<precon_ildlt_wspiv_create>, reported_entries},
    {"PARILDLT", Takes::upper_triangle, "PCG", nullptr, nullptr, halves},
    {"MILDLT", Takes::upper_triangle, "SQMR", multilevel, multilevel_entries},

    // Approximate inverses
    {"SPAIONE", Takes::any_matrix, "BICGSTAB", precon_spaione_create},
    {"SPAINDIAG", Takes::any_matrix, "BICGSTAB", precon_spaindiag_create},
    {"XFSAI", Takes::symmetric_matrix, "PCG", precon_xfsai_create, entries_of_inverse_factor},
    {"XFSAI/1", Takes::symmetric_matrix, "PCG",
     [] { return precon_xfsai_create_param(nullptr, nullptr, 1, 0, XFSAI_LSQR, 0, 1, 0.5, 1e-4); },
     entries_of_inverse_factor},
    {"MFSAI", Takes::symmetric_matrix, "PCG", precon_mfsai_create, entries_of_inverse_factor},

    // Multigrid
    {"AMG", Takes::any_matrix, "PCG", [] { return precon_amg_create_param(25, 200, 1, 1, 1, 0.5); },
     [](const precon& p) { return entries_of_levels(*static_cast<const amg*>(p.M)); }},
    {"SMAGGR", Takes::any_matrix, "PCG", [] { return precon_smaggr_create_param(1, 5, 200, 2, 2, 0.08, 0.5, 2.0 / 3); },
     [](const precon& p) { return entries_of_levels(**static_cast<aml* const*>(p.M)); }},
    {"AML", Takes::any_matrix, "PCG", [] { return precon_aml_create_param(5, 100, 1, 1, 1e-4); },
     [](const precon& p) { return entries_of_levels(*static_cast<const aml*>(p.M)); }},
    {"BLOCKLU", Takes::any_matrix, "BICGSTAB", precon_blocklu_create},
    {"BLOCKGS", Takes::any_matrix, "BICGSTAB", precon_block_gs_create},

    // Saddle points
    {"CP_DIRECT", Takes::saddle_point, "GMRESDR", precon_cp_direct_create, reported_entries},
    {"SCHILDERS", Takes::saddle_point, "GMRESDR", precon_schilders_create},
    {"AUGBLOCK", Takes::saddle_point, "GMRESDR", precon_augblock_create},
};
// clang-format on

bool is_wanted(const char* row, const std::vector<std::string>& names) {
    // Compares as many characters as the name has, in either case: "ilu" selects ILU0, ILUC and
    // both ILUT rows. An empty name matches every row.
    const auto begins_it = [&](const std::string& name) { return strncasecmp(row, name.c_str(), name.size()) == 0; };
    return names.empty() || std::ranges::any_of(names, begins_it);
}

double product_time(const ZephSystem& system, double seconds) {
    return best_time(seconds, [&] { smat_vecmul(system.x(), system.a(), system.b()); });
}

// It is part of the setup of the kinds that order the matrix themselves.
void measure_dissection(const ZephSystem& system, double unit, double seconds) {
    const Own order = perm_new(system.a()->n);
    const double time = best_time(seconds / 2, [&] { smat_reordering_metis(system.a(), order); });
    std::printf("%-26s %7d %9.1f\n", "DISSECTION alone", omp_get_max_threads(), time / unit);
}

void measure(const Candidate& candidate, const ZephSystem& system, bool definite, double unit, double seconds) {
    // PCG needs a definite matrix, so an indefinite problem gets SQMR in its place. The
    // std::string makes this a comparison of the text, where two char pointers would compare
    // addresses.
    const char* method = !definite && candidate.method == std::string("PCG") ? "SQMR" : candidate.method;
    std::printf("%-16s %-9s %7d", candidate.name, method, omp_get_max_threads());
    Own<precon> p;
    bool succeeded = false;
    const double setup = best_time(seconds / 2, [&] {
        // The old preconditioner goes before the new one is made. Two would otherwise be held at
        // once, and halves() would rewrite arrays that the old one still points to.
        p.reset();
        p = candidate.create ? candidate.create() : candidate.create_for(*system.a());
        // A result other than zero means success. The flag holds that of the last repetition,
        // whose preconditioner is also the one applied below.
        succeeded = set_up_silently(p, system.a());
    });
    if (succeeded) {
        const auto clear = [&] { vec_clear(system.x()); };  // a cycle starts from what its output holds
        const auto clear_and_apply = [&] {
            clear();
            precon_solve(system.x(), p, system.b());
        };
        // Clearing the output is part of the timed work, so its own time is taken off again. With
        // 5.0 ms together, 0.4 ms for clearing and a unit of 2 ms, the column shows 2.30.
        const double apply = best_time(seconds / 8, clear_and_apply) - best_time(seconds / 32, clear);
        ZephSystem::Outcome outcome{};
        const double solve = best_time(seconds / 4, [&] { outcome = system.solve(method, p); });
        const std::string entries = candidate.entries ? std::to_string(int64_t(candidate.entries(*p))) : "-";
        // The whole is one setup and one solve, first in products and then in seconds. With a unit
        // of 2 ms, 0.1 s and 0.5 s make 300 and 0.6.
        std::printf(" %9.1f %7.2f %10s %6d %9.1e %9.0f %9.4f\n", setup / unit, apply / unit, entries.c_str(),
                    outcome.steps, outcome.residual, (setup + solve) / unit, setup + solve);
    } else {
        std::puts("   the setup fails");
    }
    std::fflush(stdout);
}

}  // namespace

void measure_preconditioners(const Problem& problem, const std::vector<std::string>& names,
                             const std::vector<int>& threads, double seconds) {
    if (problem.width() != 1) throw std::runtime_error("the preconditioners are measured on real problems only");
    zeph_debug_set_level(0);
    const ZephSystem stored(problem), general(in_general_storage(problem));
    // The unit is measured on one thread and then kept for the whole table. Dividing by a product
    // on as many threads as the row has would hide how well a kind scales.
    omp_set_num_threads(1);
    // The lower limit of 0.05 s holds even with --seconds 0, because an error in the unit would
    // spoil each column that is divided by it.
    const double unit = product_time(general, std::max(seconds / 4, 0.05));
    std::printf("unit: a product in general storage on one thread, %.3f ms\n", 1e3 * unit);
    std::puts("kind             method    threads     setup   apply    entries  steps  residual     whole       (s)");
    for (int count : threads) {
        omp_set_num_threads(count);
        if (is_wanted("DISSECTION", names)) measure_dissection(general, unit, seconds);
    }
    for (const Candidate& candidate : table) {
        if (!is_wanted(candidate.name, names)) continue;
        if (candidate.takes != Takes::any_matrix && !problem.triangular()) continue;
        // A zero there is taken as the sign of a constraint block. Without it, these kinds are
        // left out and print no row.
        if (candidate.takes == Takes::saddle_point && problem.a.back() != 0) continue;  // the last diagonal entry
        for (int count : threads) {
            omp_set_num_threads(count);
            // Only type 2 counts as definite, so a symmetric problem of another type makes the PCG
            // rows run with SQMR.
            measure(candidate, candidate.takes == Takes::upper_triangle ? stored : general, problem.type == 2, unit,
                    seconds);
        }
    }
}
