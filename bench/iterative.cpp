/*
 * Times whole runs of Krylov methods and divides by the steps taken, so that methods which
 * converge at different speeds can be compared. A table pairs each method with a preconditioner
 * and says whether it needs symmetry. The entry function walks the table and hands each suitable
 * pair to a helper, which sets up once and then repeats the solve for each number of threads. For
 * a triangular problem the symmetric methods run twice, on the stored triangle and on general
 * storage.
 */
#include "iterative.hpp"

#include <cstdio>
#include <stdexcept>

#include "machine.hpp"
#include "models.hpp"
#include "zeph_system.hpp"

namespace {

using namespace harness;

struct Method {
    const char* name;
    const char* preconditioner;
    bool symmetric_only;
};

// QMR needs a transposed apply, and the Lanczos methods a definite preconditioner.
constexpr Method table[] = {{"PCG", "DIAG", true},     {"SQMR", "DIAG", true},      {"MINRES", "DUMMY", true},
                            {"SYMMLQ", "DUMMY", true}, {"BICGSTAB", "DIAG", false}, {"QMR", "DUMMY", false},
                            {"GMRES", "DIAG", false},  {"GMRESDR", "DIAG", false}};

// The time includes the start and the end of a run.
void measure(const Method& method, const Problem& problem, const std::vector<int>& threads, int steps, double seconds) {
    Vector b = random_vector(problem), x(b.size());
    vec b_record{uint32_t(problem.n), b.data(), 0, 0}, x_record{uint32_t(problem.n), x.data(), 0, 0};
    const ZephSystem system(problem);
    smat* a = system.a();
    const Own p = precon_new_by_name(method.preconditioner);
    precon_setup(p, a);
    // Declared after the preconditioner it is given, the solver is destroyed before it.
    const Own s = solver_new(method.name);
    solver_set_maxiter(s, steps);
    solver_set_precon(s, p);

    std::printf("%-9s %-6s %-8s", method.name, method.preconditioner, a->sym ? "triangle" : "general");
    for (int count : threads) {
        omp_set_num_threads(count);
        const double time = best_time(seconds, [&] {
            // Starting each run from zero makes the repetitions do the same work, instead of
            // resuming at the solution just found.
            std::ranges::fill(x, 0);
            solver_solve(s, a, &x_record, &b_record);
        });
        // The lower bound avoids a division by zero when a run stops before its first step. A run
        // of 0.5 s with 200 steps gives 2.5 ms.
        std::printf(" %9.3f", 1e3 * time / std::clamp(s->iters, 1, steps));
    }
    // These columns come from the last run with the last number of threads. The final one is
    // computed afresh from x and b, as a check on what the method reports.
    std::printf(" %6d %9.1e %9.1e\n", s->iters, s->relres, relative_residual(problem, x, b));
    std::fflush(stdout);
}

}  // namespace

void measure_iterative(const Problem& problem, const std::vector<int>& threads, int steps, double seconds) {
    if (problem.width() != 1) throw std::runtime_error("the iterative methods are measured on real problems only");
    zeph_debug_set_level(0);
    std::printf("%-25s ms a step, by threads\n%-9s %-6s %-8s", "", "method", "M", "storage");
    for (int count : threads) std::printf(" %9d", count);
    std::puts("  steps  reported      true");

    const Problem general = in_general_storage(problem);
    for (const Method& method : table) {
        if (method.symmetric_only && !problem.triangular()) continue;
        if (method.symmetric_only) measure(method, problem, threads, steps, seconds);
        measure(method, general, threads, steps, seconds);
    }
}
