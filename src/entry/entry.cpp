// The first path from the analysis to the solution: one factor, no input check, no report.
#include "entry/entry.hpp"

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/failure.hpp"
#include "common/threads.hpp"
#include "factor/factorize.hpp"
#include "solve/refine.hpp"

using namespace veldris;

namespace {

struct Solver {
    double record[470] = {};
    Analysis analysis;
    SolvePlan plan;
    Factor factor;
    FactorWorkspace workspace;
    SolveContext context;
    RefinementContext refinement;
};

struct Numbered {
    int* entries;
    int& operator()(int k) const { return entries[k - 1]; }
};

void run_analysis(Solver& solver, const Matrix& matrix, Numbered iparam, int* perm) {
    const int n = matrix.pattern.n, threads = usable_threads(iparam(3));
    AnalysisOptions options;
    options.ordering.method = OrderingMethod(iparam(2));
    options.ordering.parallel_dissection = iparam(28);
    options.ordering.threads = options.ordering.domains = threads;
    std::copy_n(&iparam(55), 8, options.ordering.metis.begin());
    Array<int> given(iparam(5) > 0 ? n : 0);
    for (size_t k = 0; k < given.size(); ++k) given[k] = perm[k] - 1;
    options.constraints = {given, {perm, size_t(iparam(31) > 0 ? n : 0)}, iparam(38)};
    if (is_indefinite(matrix.type) || is_unsymmetric(matrix.type)) options.matching = iparam(13);
    options.scaling = options.matching > 0 && iparam(11) == 1;
    options.pivot_width = stores_triangle(matrix.type) ? threads < 5 ? 80 : 64 : threads < 5 ? 128 : 112;
    if (iparam(30) > 0) options.pivot_width = iparam(30);
    options.block_size = iparam(53), options.dense_columns = iparam(54);
    AnalysisTimes times;
    solver = {};
    solver.analysis = analyse(matrix, options, times);
    solver.plan = plan_solves(solver.analysis);
    for (int k = 0; k < n && iparam(5) < 0; ++k) perm[k] = solver.analysis.perm[k] + 1;
    iparam(18) = int(solver.analysis.l_entries + solver.analysis.u_entries);
    iparam(19) = int(solver.record[164] = solver.analysis.operations * 1e-9);
}

void run_factorization(Solver& solver, const Matrix& matrix, Numbered iparam, double* dparam, int* ja) {
    const FactorOptions options{usable_threads(iparam(3)),
                                iparam(21) != 0,
                                iparam(29) != 0 && is_real(matrix.type) && !is_definite(matrix.type),
                                iparam(10),
                                iparam(33) == 1,
                                iparam(41) > 0 ? ja + matrix.pattern.entries() : nullptr};
    const Scaling scaling = iparam(21) >= 2 ? rescale(matrix, solver.analysis) : solver.analysis.scaling;
    factorize(solver.analysis, matrix, scaling, options, solver.workspace, solver.factor);
    const PivotTally& total = solver.factor.total;
    iparam(14) = total.perturbed, iparam(22) = total.positive, iparam(23) = total.negative;
    dparam[31] = total.log_determinant.imag(), dparam[32] = total.log_determinant.real();
}

void run_solve(Solver& solver, const Matrix& matrix, Numbered iparam, const void* b, void* x, int columns) {
    if (solver.factor.state != Factor::State::valid) throw bad_pivot;
    const SolveOptions options{usable_threads(iparam(3)), iparam(12) > 0 && !stores_triangle(matrix.type), iparam(26),
                               iparam(31)};
    const System system{matrix, {solver.analysis, solver.plan, solver.factor}, options, b, x, columns, false};
    solve(system.factorized, options, b, x, columns, solver.context);
    if ((iparam(14) > 0 || iparam(8) != 0) && iparam(8) != -99 && !iparam(26) && !iparam(31) && !iparam(38)) {
        const Correction correction = correct_residuals(system, iparam(8), solver.context, solver.refinement);
        iparam(7) = correction.steps;
        if (correction.diverged) throw refinement_diverged;
    }
}

}  // namespace

void veldrisinit_f_(void* handle, const int* mtype, const int*, int* entries, double*, int* error) {
    const Numbered iparam{entries};
    const MatrixType type = MatrixType(*mtype);
    std::memset(handle, 0, 64 * sizeof(void*));
    std::fill(entries + 3, entries + 64, 0);
    iparam(1) = iparam(24) = iparam(25) = 1, iparam(2) = 2, iparam(18) = iparam(19) = -1;
    iparam(10) = is_indefinite(type) ? 8 : is_unsymmetric(type) ? 12 : is_definite(type) ? 0 : 13;
    if (is_unsymmetric(type)) iparam(11) = iparam(13) = 1;
    if (is_indefinite(type) && !is_real(type)) iparam(11) = iparam(21) = 1;
    *error = 0;
}

void veldris_f_(void* handle, const int*, const int*, const int* mtype, const int* phase, const int* neqns, void* a,
                int* ia, int* ja, int* perm, const int* nb, int* iparam, const int*, void* b, void* x, int* error,
                double* dparam) {
    Solver*& solver = static_cast<Solver**>(handle)[1];
    *error = 0;
    if (*phase < 0) return delete std::exchange(solver, nullptr);
    try {
        if (!solver) solver = new Solver;
        const Matrix matrix{MatrixType(*mtype), {*neqns, ia, ja}, a};
        if (*phase < 20) run_analysis(*solver, matrix, {iparam}, perm);
        if (*phase > 11 && *phase < 30) run_factorization(*solver, matrix, {iparam}, dparam, ja);
        if (*phase % 10 == 3) run_solve(*solver, matrix, {iparam}, b, x, *nb);
    } catch (const Failure& failure) {
        *error = int(failure.error);
    } catch (const std::bad_alloc&) {
        *error = int(Error::memory);
    }
}
