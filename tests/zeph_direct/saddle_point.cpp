// The kinds for saddle points, MPS_DIAG, and the solvers for bordered systems.
#include "fixtures.hpp"

namespace {

using namespace zeph_test;

constexpr size_t unknowns = 40, constraints = 12, order = unknowns + constraints;

TEST(SaddlePoint, GmresConvergesAndTheConstraintsHold) {
    const Table table = saddle_point(unknowns, constraints);
    const Own b = vector_of(random_values(order));
    for (const std::string name : {"LU", "CP_DIRECT", "SCHILDERS", "AUGBLOCK"})
        for (int type : {SMAT_GENERAL, SMAT_SYMMETRIC}) {
            SCOPED_TRACE(name + (type ? ", symmetric" : ""));
            precon_free(precon_new_by_name(name.c_str()), -1);
            const Own p = precon_new_by_name(name.c_str());
            const Own a = matrix(table, type);
            ASSERT_TRUE(precon_setup(p, matrix(saddle_point(9, 3), type)));
            ASSERT_TRUE(precon_setup(p, a));

            const Own x = vector_of(Values(order));
            EXPECT_LE(solve_gmres(a, x, b, p, 200, nullptr, 1e-9), name == "LU" ? 2 : 60);
            EXPECT_LT(defect(table, x, b), 1e-6);
            if (name == "AUGBLOCK") continue;
            const Values product = times(table, values(precon_solve(x, p, b)));
            for (size_t i = unknowns; i < order; ++i) EXPECT_NEAR(product[i].real(), b->v[i], 1e-13);
        }
}

TEST(SaddlePoint, EachKindInvertsItsOwnMatrix) {
    const Table a = {{2, 1, 0, 1}, {1, 4, 1, 5}, {0, 1, 8, 0}, {1, 5, 0, 0}};
    const struct {
        precon* p;
        int type;
        Table m;
    } cases[] = {{precon_cp_direct_create_param(1), 3, {{2, 0, 0, 1}, {0, 4, 0, 5}, {0, 0, 8, 0}, {1, 5, 0, 0}}},
                 {precon_schilders_create_param(3), 2, {{2, 0, 0, 1}, {0, 0, 0, 5}, {0, 0, 8, 0}, {1, 5, 0, 0}}},
                 {precon_augblock_create_param(), 1, a}};
    for (const auto& c : cases) {
        const Own p = c.p;
        ASSERT_TRUE(precon_setup(p, matrix(a, c.type)));
        const Own b = vector_of(random_values(4, 2, c.type & 2), c.type & 2);
        // A single constraint is never guessed, so AUGBLOCK takes the whole matrix for its first block.
        EXPECT_LT(defect(c.m, Own(precon_solve(nullptr, p, b)), b), 1e-12) << p->name;
    }
}

TEST(SaddlePoint, SchildersNeedsAColumnForEachConstraint) {
    const Own guessing = precon_schilders_create(), told = precon_schilders_create_param(2);
    EXPECT_EQ(precon_setup(guessing, matrix({{2, 1}, {1, 2}})), 0);
    EXPECT_EQ(precon_setup(told, matrix({{1, 0, 1, 2}, {0, 1, 0, 0}, {1, 0, 0, 0}, {2, 0, 0, 0}})), 0);
    EXPECT_EQ(precon_setup(told, matrix({{1, 0, 1, 2}, {0, 1, 0, 1}, {1, 0, 0, 0}, {2, 1, 0, 0}})), 1);
}

TEST(MpsDiag, InvertsAPermutedDiagonalAndItsTranspose) {
    for (bool complex : {false, true})
        for (int use_mps : {0, 1}) {
            Random random(3);
            const Integers column = random.shuffle(9);
            const Values entries = random.vector(9, complex);
            const Table table =
                tabulate(9, 9, [&](size_t i, size_t j) { return int(j) == column[i] ? entries[i] : 0; });
            const Own p = precon_mps_diag_create();
            p->options->use_mps = use_mps;
            ASSERT_EQ(precon_setup(p, matrix({{0, 1}, {1, 0}}, SMAT_SYMMETRIC)), 1);
            ASSERT_EQ(precon_setup(p, matrix(table, complex ? SMAT_COMPLEX_GENERAL : SMAT_GENERAL)), 1);
            const Own b = vector_of(random.vector(9, complex), complex);
            EXPECT_LT(defect(table, Own(precon_solve(nullptr, p, b)), b), 1e-14);
            EXPECT_LT(defect(transposed(table), Own(precon_solve_trans(nullptr, p, b)), b), 1e-14);
        }
}

using BorderedSolver = decltype(xxwrenxxhyperpspike_);

// With the k rows of H from row `first` on.
Table bordered(size_t m, size_t k, size_t first) {
    const auto upper = [&](size_t i, size_t j) -> double {
        if (j < m) return i == j ? 1.0 + i % 4 : 0;                                  // D
        if (j < m + k) return i < m ? 0 : i == j ? 3 : 0.5;                          // H
        if (i < m) return j - m - k == (i + 1) % m ? 4 : j - m - k == i ? -1.5 : 0;  // B'
        return i < m + k ? std::sin(double(i * j)) : 0;                              // C'
    };
    const auto place = [&](size_t i) { return i < first || i >= m + k ? i : i < first + k ? i - first + m : i - k; };
    return tabulate(2 * m + k, 2 * m + k, [&](size_t i, size_t j) {
        return upper(std::min(place(i), place(j)), std::max(place(i), place(j)));
    });
}

// x holds b on entry.
int call(BorderedSolver* solver, int phase, const Table& table, int k, vec* x) {
    const Own a = matrix(table, SMAT_SYMMETRIC);
    smat_to_fortran_indexing(a);
    const int n = a->m;
    return solver(&phase, &n, &k, reinterpret_cast<int*>(a->ia), reinterpret_cast<int*>(a->ja), a->a, x->v, x->v);
}

TEST(Bordered, BothEntriesSolve) {
    const struct {
        BorderedSolver* solver;
        int m, k, first;
    } cases[] = {{xxwrenxxhyperpspike_, 30, 4, 30},      {xxwrenxxhyperpspike_, 0, 3, 0},
                 {xxwrenxxhyperpspike_, 5, 0, 5},        {xxwrenxxhyperpspikebounds_, 30, 4, 30},
                 {xxwrenxxhyperpspikebounds_, 30, 4, 7}, {xxwrenxxhyperpspikebounds_, 6, 2, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const Table table = bordered(c.m, c.k, c.first);
        for (int phase : {13, 33, 23}) {
            const Own b = vector_of(random_values(table.size(), phase)), x = Own(vec_copy(nullptr, b));
            EXPECT_EQ(call(c.solver, phase, table, c.k, x), 1);
            EXPECT_LT(defect(table, x, b), 1e-13);
        }
        const Own x = vector_of(Values(table.size()));
        for (int phase : {-1, -1, 11}) EXPECT_EQ(call(c.solver, phase, table, c.k, x), 1);
        EXPECT_EQ(call(c.solver, 33, table, c.k, x), 0);
    }
}

TEST(Bordered, OnlyASolutionIsASuccess) {
    const struct {
        const char* name;
        Table table;
        int result;
    } cases[] = {{"singular B", {{1, 0, 1, 1}, {0, 1, 1, 1}, {1, 1, 0, 0}, {1, 1, 0, 0}}, 0},
                 {"entries that are ignored", {{1, 0, 1, 1}, {0, 1, 0, 1}, {1, 0, 7, 9}, {1, 1, 9, 5}}, 1}};
    for (const auto& c : cases)
        for (BorderedSolver* solver : {xxwrenxxhyperpspike_, xxwrenxxhyperpspikebounds_}) {
            const Own x = vector_of({1, 0, 0, 1});
            const std::string log = log_of([&] { EXPECT_EQ(call(solver, 13, c.table, 0, x), c.result) << c.name; });
            EXPECT_EQ(log.find("ERROR: HYPERPSPIKE has not solved") == std::string::npos, c.result == 1);
        }
}

TEST(Bordered, AnotherFormEndsTheProcess) {
    const Own x = vector_of(Values(10));
    // An entry beside the diagonal of D, a zero on it, and gaps in H and C.
    for (auto [i, j] : {std::pair{0, 2}, {1, 1}, {4, 5}, {4, 7}}) {
        Table table = bordered(4, 2, 4);
        table[i][j] = table[i][j] == 0.0 ? 1 : 0;
        EXPECT_EXIT(call(xxwrenxxhyperpspike_, 12, table, 2, x), testing::ExitedWithCode(9), "");
    }
    EXPECT_EXIT(call(xxwrenxxhyperpspike_, 12, bordered(4, 2, 4), 3, x), testing::ExitedWithCode(9), "");
}

}  // namespace
