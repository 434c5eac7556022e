// Systems that are trivial, singular, or end a recurrence early: what the methods answer, and what they never claim.
#include "support/systems.hpp"

namespace zeph_test {
namespace {

bool all_finite(const Values& values) {
    return std::ranges::all_of(values, [](Complex value) { return std::isfinite(std::abs(value)); });
}

std::vector<std::string> every_name() {
    std::vector<std::string> names{"GS"};
    for (const Method& method : all_methods()) names.push_back(method.name);
    return names;
}

TEST(Breakdown, TrivialSystemsAreSolvedByAll) {
    const struct {
        const char* name;
        Table a;
        Values b, start;
    } cases[] = {{"exact start", {{2, 0}, {0, 1}}, {2, 1}, {1, 1}},
                 {"zero b", {{2, 0}, {0, 1}}, {0, 0}, {0, 0}},
                 {"zero b from elsewhere", {{2, 0}, {0, 1}}, {0, 0}, {1, 1}},
                 {"from ones", {{2, 0}, {0, 1}}, {3, 5}, {1, 1}},
                 {"order one", {{2}}, {2}, {0}},
                 {"tiny b", {{2}}, {1e-17}, {0}},
                 {"b an eigenvector", {{2, 0}, {0, 2}}, {1, 0}, {0, 0}}};
    for (const auto& c : cases)
        for (const std::string& name : every_name())
            for (const char* kind : {"DUMMY", "DIAG"})
                for (double eps : {1e-8, 0.0}) {
                    if (name == "QMR" && kind == std::string("DIAG")) continue;
                    SCOPED_TRACE(testing::Message() << name << ", " << kind << ", " << c.name << ", " << eps);
                    const Own a = matrix(c.a);
                    const Own p = preconditioner(kind, a);
                    Outcome out;
                    output_of([&] { out = solve(name, a, c.b, {.p = p, .maxiter = 50, .eps = eps}, c.start); });
                    EXPECT_LE(out.relres, 1e-8);
                    EXPECT_LE(out.true_relres, 1e-8);
                    const auto method = std::ranges::find(all_methods(), name, &Method::name);
                    if (method != all_methods().end() && method->traits & Method::has_best) {
                        EXPECT_LE(out.best_relres, 1e-8);
                    }
                }
}

TEST(Breakdown, EndsWithWhatIsKnown) {
    const struct {
        const char* method;
        Table a;
        Values b, x;
        double relres;
        const char* message;
    } cases[] = {
        {"GMRES", {{0, 1}, {0, 0}}, {1, 0}, {0, 0}, 1, "took"},
        {"GMRESDR", {{0, 1}, {0, 0}}, {1, 0}, {0, 0}, 1, "took"},
        {"PCG", {{1, 0}, {0, -1}}, {1, 1}, {0, 0}, 1, "took"},
        {"BICGSTAB", {{0, 1}, {-1, 0}}, {1, 0}, {0, 0}, 1, "took"},
        {"BICGSTAB", {{1, 1}, {1, 0}}, {1, 0}, {1, 0}, 1, "Omega zero."},
        {"QMR", {{0, 1}, {-1, 0}}, {1, 0}, {0, 0}, 1, " QMR status: 6."},
        {"SQMR", {{1, 0}, {0, -1}}, {1, 1}, {0, 0}, 1, "SQMR final error: -102"},
        {"right", {{1, 0}, {0, -1}}, {1, 1}, {0, 0}, 1, "SQMR err: 1"},
        {"MINRES", {{0, 0}, {0, 1}}, {1, 0}, {0, 0}, 1, "Acond has exceeded"},
        {"MINRES", {{1, 2}, {0, 1}}, {1, 1}, {0, 0}, 1, "A does not define a symmetric matrix"},
        {"MINRES", {{0, 1}, {1, 0}}, {1, 0}, {0, 1}, 0, "Requested accuracy achieved"},
        {"SYMMLQ", {{0, 1}, {1, 0}}, {1, 0}, {0, 1}, 0, "Requested accuracy achieved"},
        {"SYMMLQ", {{2, 0}, {0, 2}}, {1, 0}, {0.5, 0}, 0, "b and x are eigenvectors"},
        {"GS", {{0, 1}, {1, 1}}, {1, 0}, {0, 0}, 1, ""},
        {"GS", {{1, 2}, {2, 1}}, {1, 0}, {0, 0}, 1, ""},  // diverges until x overflows
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.method << " in case " << &c - cases);
        Outcome out;
        EXPECT_THAT(whole_log_of([&] { out = solve(c.method, matrix(c.a), c.b); }), HasSubstr(c.message));
        EXPECT_THAT(out.x, Near(c.x));
        EXPECT_NEAR(out.relres, c.relres, 1e-12);
    }
}

TEST(Breakdown, SymmetricQmrTellsAVanishingRho) {
    const Own a = matrix({{1, 2}, {2, -1}});
    const Own p = preconditioner("DIAG", a);
    Outcome out;
    EXPECT_THAT(log_of([&] {
                    out = solve("SQMR", a, {1, 1}, {.p = p});
                }),
                HasSubstr("SQMR convergence error (rho is zero)  Exitus"));
    EXPECT_EQ(out.status, SQMR_RHO_ZERO);
    EXPECT_EQ(solve("tarn", a, {1, 1}, {.p = p}).status, 2);
    EXPECT_THAT(log_of([&] { out = solve("SYMMLQ", a, {1, 2}, {.p = p}); }), HasSubstr("not a pos-def"));
    EXPECT_EQ(out.relres, 1);
}

void expect_honest(const Outcome& out) {
    EXPECT_TRUE(all_finite(out.x));
    if (out.relres < 1e-8 || out.status == 0) {
        EXPECT_LE(out.true_relres, 1e-4) << out.relres;
    }
}

// Small integers make exact and nearly exact breakdowns of every sort.
TEST(Breakdown, NoMethodCallsAFailureASuccess) {
    for (unsigned seed = 0; seed < 600; ++seed) {
        std::mt19937 random(seed);
        const auto draw = [&] { return random() % 3 == 0 ? 0.0 : int(random() % 5) - 2.0; };
        const size_t n = 2 + seed % 3;
        Table rows(n, Values(n));
        Values b(n);
        for (size_t i = 0; i < n; ++i) {
            b[i] = draw();
            for (size_t j = 0; j <= i; ++j) {
                rows[i][j] = draw();
                rows[j][i] = seed % 2 ? rows[i][j] : draw();
            }
        }
        const Own a = matrix(rows);
        const Own p = preconditioner(seed % 5 == 0 ? "DIAG" : "DUMMY", a);
        for (const Method& method : all_methods()) {
            SCOPED_TRACE(testing::Message() << method.name << ", seed " << seed);
            expect_honest(solve(method.name, a, b, {.p = p, .maxiter = 40}));
        }
    }
}

TEST(Breakdown, ASingularMatrixOrPreconditionerIsNoSuccess) {
    const Own singular = matrix({{1, 0}, {0, 0}}), regular = Grid{3}.matrix();
    const Own nothing = preconditioner("SAINV", regular);
    for (const Method& method : all_methods()) {
        SCOPED_TRACE(method.name);
        EXPECT_GT(solve(method.name, singular, {1, 1}).relres, 0.4);
        EXPECT_EQ(solve(method.name, regular, Values(9, 1), {.p = nothing}).relres, 1);
        EXPECT_FALSE(solve(method.name, singular, {NAN, 1}).relres < 1);
        EXPECT_FALSE(solve(method.name, matrix({{1, NAN}, {NAN, 1}}), {1, 1}).relres < 1);
    }
    EXPECT_THAT(whole_log_of([&] { solve("SYMMLQ", singular, {1, 1}); }), testing::Not(HasSubstr("accuracy achieved")));
}

// Nor does it tell its caller anything but the residual of the x that it leaves.
TEST(Breakdown, NumbersBeyondTheRangeOfADoubleAreNoSuccess) {
    const Own a = Grid{3}.matrix(), column = matrix({{0, 1e200}, {0, 0}});
    const Own tiny = preconditioner("DIAG", Grid{.side = 3, .scale = 1e-200}.matrix());
    for (const Method& method : all_methods()) {
        SCOPED_TRACE(method.name);
        if (!(method.traits & Method::needs_transpose)) {
            const Outcome out = solve(method.name, a, Values(9, 1e150), {.p = tiny});
            EXPECT_NEAR(out.relres, out.true_relres, 1e-12);
        }
        const Outcome out = solve(method.name, column, {1, 0}, {.criterion = ZEPH_SC_RESIDUAL_REDUCTION}, {0, 1e200});
        EXPECT_TRUE(all_finite(out.x));
        EXPECT_NE(out.status, 0);
    }
}

// Rounding errors of x let the true residual fall a little each time, though no step is taken.
TEST(Breakdown, ARunThatGoesOnEnds) {
    const double s = 1e100;
    const Own a = matrix({{1.001 * s, s, s, s}, {s, s, s, s}, {s, s, (1 + 1.2e-15) * s, s}, {s, s, s, s}});
    const Own triangle = smat_copy(a);
    const Own x = vector_of(Values(4)), rhs = vector_of({0, s, s, -2 * s});
    smat_to_symmetric_structure(triangle);
    EXPECT_LE(solve_symmlq_shift(a, x, rhs, preconditioner("ILDLT_SP", triangle), 200, nullptr, 1e-14, s), 200);
}

// The exact factor of a chain with free ends makes x so large that b vanishes in the rounding errors of A x.
TEST(Breakdown, AHugeSolutionIsNoSuccess) {
    const Own chain = matrix({{1, -1, 0, 0}, {-1, 2, -1, 0}, {0, -1, 2, -1}, {0, 0, -1, 1}});
    smat_to_symmetric_structure(chain);
    const Own p = preconditioner("LU", chain);
    for (const Method& method : all_methods()) {
        if (method.traits & Method::needs_transpose) continue;
        const Outcome out = solve(method.name, chain, {0, 0, 0, 1}, {.p = p});
        EXPECT_GT(out.relres, 0.4) << method.name;
        EXPECT_GT(out.true_relres, 0.4) << method.name;
    }
    const double s = 1e75;
    const Outcome out = solve("operator", matrix({{s, s}, {s, (1 + 5 * DBL_EPSILON) * s}}), {1, 0});
    EXPECT_GT(out.relres, 0.5 * out.true_relres);
}

TEST(Breakdown, QmrRefusesAPreconditionerWithoutTranspose) {
    const Own a = Grid{3}.matrix();
    const Own p = preconditioner("DIAG", a);
    Outcome out;
    EXPECT_THAT(log_of([&] { out = solve("QMR", a, Values(9, 1), {.p = p}); }),
                HasSubstr("ERROR: Preconditioner doesn't support transposed solution."));
    EXPECT_EQ(out.count, 0);
    EXPECT_EQ(out.relres, 1);
}

}  // namespace
}  // namespace zeph_test
