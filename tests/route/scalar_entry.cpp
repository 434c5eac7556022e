// The iterative route through its own entry, with every method and kind.
#include <zeph.h>

#include <numeric>

#include "iterative_solver.hpp"

namespace {

using namespace harness;

// Owns the arrays and records that the entry takes by pointer, so they stay in place from the
// first phase to the release in the destructor.
struct Host {
    Problem problem;
    zeph_pars pars;
    zeph_info info{};
    // Initialised from problem, and x from the length of b, so these members must stay declared in
    // this order.
    Vector b = random_vector(problem), x = Vector(b.size());

    Host(Problem p, int method, int kind) : problem(std::move(p)) {
        InitZephPars(0, &pars);
        SetZephPars(&pars, method, 500, 25, 100, 0, 0, 0, kind, 10, 0, 0, 1e-6, 0.01);
    }
    // Releases what the phases left in zeph_kept_precon. The check for null after the loops of the
    // first test relies on it.
    ~Host() { call(-1); }

    int call(int phase) {
        return IterativeZephScalar(3, &pars, problem.n, 0, problem.type, problem.ia.data(), problem.ja.data(),
                                   problem.a.data(), b.data(), phase, 0, x.data(), &info, nullptr, nullptr, nullptr,
                                   nullptr, nullptr, nullptr, nullptr, nullptr);
    }
    double residual() const { return relative_residual(problem, x, b); }
};

TEST(ScalarEntry, RunsEveryMethodWithEveryKind) {
    for (int kind : {0, 1, 2, 3, 5, 6, 8, 9, 11})
        for (int method = 0; method < 6; ++method) {
            SCOPED_TRACE(testing::Message() << "kind " << kind << ", method " << method);
            // These two kinds get a matrix of type 11 and the others one of type -2. PCG and SQMR
            // are for symmetric matrices, so they are passed over here.
            const bool is_lu = kind == ZEPH_PRECON_ILUT || kind == ZEPH_PRECON_ILUC;
            if (is_lu && (method == ZEPH_SOLVER_PCG || method == ZEPH_SOLVER_SQMR)) continue;
            Host host(mesh(is_lu ? 11 : -2, 7), method, kind);
            host.pars.min_level_size = 50;
            ASSERT_EQ(host.call(12), 0);
            EXPECT_EQ(zeph_kept_precon != nullptr, kind != 0);
            // QMR also applies the transposed preconditioner. Phase 12 still succeeds with these
            // kinds, and the refusal comes from each solving phase.
            const bool lacks_transpose = method == ZEPH_SOLVER_QMR && (is_lu || kind == ZEPH_PRECON_DIAG);
            for (int phase : {33, 23}) {
                // Cleared so that phase 23 cannot pass on the solution that phase 33 left behind.
                std::ranges::fill(host.x, 0);
                if (lacks_transpose) {
                    EXPECT_EQ(output_of([&] { EXPECT_EQ(host.call(phase), -1); }).out,
                              "\n IterativeZephScalar: Preconditioner doesn't support transposed solution.");
                    continue;
                }
                EXPECT_EQ(host.call(phase), 0);
                EXPECT_LE(host.residual(), 1e-6);
                EXPECT_NEAR(host.info.relative_residual, host.residual(), 1e-13);
            }
            if (lacks_transpose) continue;
            EXPECT_GT(host.info.memory, 0);
            EXPECT_EQ(host.info.fill > 0, kind == ZEPH_PRECON_ILDLT_PM);
        }
    EXPECT_EQ(zeph_kept_precon, nullptr);
}

TEST(ScalarEntry, EveryCriterionHoldsForTheTrueResidual) {
    for (int criterion : {0, 1, 2}) {
        Host host(mesh(11), ZEPH_SOLVER_GMRES, ZEPH_PRECON_ILUC);  // it measures inv(M) r, which is far smaller
        // The preconditioner is built from the scaled matrix, so inv(M) shrinks by about 1000, and
        // a stop that trusted inv(M) r would come far too early.
        for (double& value : host.problem.a) value *= 1000;
        host.pars.criterion = criterion;
        EXPECT_EQ(host.call(13), 0);
        const double b_norm = std::sqrt(std::inner_product(host.b.begin(), host.b.end(), host.b.begin(), 0.));
        // ZEPH_SC_RESIDUAL bounds the residual itself, so the relative one is multiplied by the
        // norm of b: 1e-8 with a norm of 20 counts as 2e-7.
        EXPECT_LE(host.residual() * (criterion == ZEPH_SC_RESIDUAL ? b_norm : 1), 1e-6);
    }
}

TEST(ScalarEntry, NamesWrongInput) {
    // Each case spoils one input of a host that is otherwise valid. A row start of 1 << 30 lies
    // far beyond the arrays, so it must be refused before ja is read through it.
    const std::pair<void (*)(Host&), std::string> cases[] = {
        {[](Host& h) { h.problem.ja[3] = 0; }, "Matrix not consistent!"},
        {[](Host& h) { h.problem.ia[3] = 1 << 30; }, "Matrix not consistent!"},
        {[](Host& h) { h.pars.criterion = 3; }, "Stopping criterion unknown."},
        {[](Host& h) { h.pars.fill_max_mode = 1; }, "fill_max_mode unknown."},
        {[](Host& h) { InitZephPars(1, &h.pars); }, "Preconditioner unfeasible for scalar iterative solver."},
        {[](Host& h) { h.pars.solver = 6; }, "Solver type unfeasible for scalar iterative solver."}};
    for (const auto& [spoil, text] : cases) {
        Host host(mesh(-2, 3), ZEPH_SOLVER_SQMR, ZEPH_PRECON_DIAG);
        spoil(host);
        EXPECT_EQ(output_of([&] { EXPECT_EQ(host.call(13), -1); }).out, "\n IterativeZephScalar: " + text);
    }
}

TEST(ScalarEntry, TheMainEntryOnlyLeavesCopiesInTheExportedRecords) {
    Host host(mesh(-2, 4), ZEPH_SOLVER_SQMR, ZEPH_PRECON_DIAG);
    ASSERT_EQ(host.call(12), 0);
    const precon* kept = zeph_kept_precon;
    {
        // The solver ends with this block, so the comparison of the kept pointer below also covers
        // its destruction.
        IterativeSolver solver(mesh(11));
        solver.dparam(DROP_TOLERANCE) = 0.001;
        // The fraction tells cutting off, which gives 10, from rounding, which would give 11.
        solver.dparam(FILL) = 10.9;
        ASSERT_TRUE(converges(solver, 13));
        EXPECT_EQ(zephInfo.iterations, solver.dparam(ITERATIONS));
    }
    EXPECT_EQ(zephPars.solver, ZEPH_SOLVER_BICGSTAB);
    EXPECT_EQ(zephPars.schur_drop_tolerance, 0.001);
    EXPECT_EQ(zephPars.fill, 10);
    EXPECT_EQ(zeph_kept_precon, kept);

    // Phase 33 must take the preconditioner from the exported pointer as it is now, and not from a
    // copy made in phase 12.
    precon_free(std::exchange(zeph_kept_precon, precon_dummy_create()), -1);  // a host may bring its own
    EXPECT_EQ(host.call(33), 0);
}

}  // namespace
