// The factor and the inverse by columns, the views of a factor, and the dense inverse.
#include <veldris/kernels.h>

#include <filesystem>

#include "reference.hpp"

namespace {

using namespace harness;
using testing::Each;

// In arrays of the sizes that the header promises to be enough.
struct Export {
    int n, width;
    Vector values, d;
    std::vector<int> rows, starts, d_starts, d_rows, order, positions, supernode_starts;
    int supernodes = -1;

    explicit Export(Solver& solver)
        : n(solver.problem.n),
          width(solver.problem.width()),
          values(solver.iparam(FACTOR_ENTRIES) * width),
          d(n * width) {
        rows.resize(solver.iparam(FACTOR_ENTRIES));
        starts = d_starts = supernode_starts = std::vector<int>(n + 1);
        d_rows = order = positions = std::vector<int>(n);
    }

    static Export factor(Solver& s) {
        Export e(s);
        veldris_get_factor_csc(s.handle, e.values.data(), e.starts.data(), e.rows.data(), e.d.data(), e.d_starts.data(),
                               e.d_rows.data(), e.order.data(), e.positions.data(), e.supernode_starts.data(),
                               &e.supernodes, 1);
        return e;
    }
    static Export inverse(Solver& s) {
        Export e(s);
        veldris_get_inverse_factor_csc(s.handle, e.values.data(), e.starts.data(), e.rows.data(), e.order.data(), 1);
        return e;
    }

    std::vector<Entry> entries() const {
        std::vector<Entry> all;
        for (int j = 0; j < n; ++j)
            for (int k = starts[j] - starts[0]; k < starts[j + 1] - starts[0]; ++k) {
                EXPECT_TRUE(k == starts[j] - starts[0] ? rows[k] == j + 1 : rows[k] > rows[k - 1]);
                all.push_back({rows[k] - 1, j, value(values, width, k)});
            }
        return all;
    }
};

// The largest entry of L D L' - A(order, order).
double distance(const Dense& l, const Dense& d, const Problem& problem, const std::vector<int>& order) {
    const auto mirror = [&](Complex v) { return problem.hermitian() ? std::conj(v) : v; };
    const Dense a = dense(problem);
    double worst = 0;
    for (int i = 0; i < problem.n; ++i)
        for (int j = 0; j <= i; ++j) {
            Complex sum = -a[order[i] - 1][order[j] - 1];
            for (int k = 0; k <= i; ++k) sum += l[i][k] * d[k][k] * mirror(l[j][k]);
            for (int k = 1; k < problem.n; ++k)
                sum += l[i][k] * d[k][k - 1] * mirror(l[j][k - 1]) + l[i][k - 1] * mirror(d[k][k - 1] * l[j][k]);
            worst = std::isfinite(std::abs(sum)) ? std::max(worst, std::abs(sum)) : INFINITY;
        }
    return worst;
}

TEST(FactorExport, OfASymmetricTypeMultipliesToTheOrderedMatrix) {
    for (const Method& method : all_methods) {
        if (method.type % 2) continue;
        SCOPED_TRACE(method);
        Solver solver(random_problem(method, 50, 2));
        method.apply(solver);
        keep_order(solver);
        solver.iparam(PANEL_WIDTH) = 8;
        ASSERT_EQ(solver.call(12), 0);
        const Export e = Export::factor(solver);

        Dense l = zeros(e.n), d = zeros(e.n);
        for (const auto& [i, j, entry] : e.entries()) l[i][j] = entry;
        for (int j = 0; j < e.n; ++j) {
            EXPECT_EQ(l[j][j], 1.);
            d[j][j] = value(e.d, e.width, j);
            if (is_definite(method.type)) std::swap(l[j][j], d[j][j]);
            // A pivot of order 2 shows by its size.
            if (j > 0 && method.bunch_kaufman && std::abs(l[j][j - 1]) > 5) std::swap(l[j][j - 1], d[j][j - 1]);
            EXPECT_EQ(e.positions[e.order[j] - 1], j + 1);
            EXPECT_EQ(e.d_rows[j], j + 1);
            EXPECT_EQ(e.d_starts[j + 1], j + 2);
        }
        EXPECT_LT(distance(l, d, solver.problem, e.order), method.single_precision ? 1e-4 : 1e-12);
        EXPECT_EQ(e.starts[0], 1);
        EXPECT_EQ(e.supernode_starts[0], 1);
        EXPECT_EQ(e.supernode_starts[e.supernodes], e.n + 1);
    }
}

TEST(FactorExport, OfAnLUHasLAndTheDiagonalOfU) {
    for (int type : {1, 3, 11, 13}) {
        Solver solver(from_rows(type, {{8, 1, 2}, {4, 4.5, 3}, {2, 2.25, 3.5}}));
        solver.iparam(MATCHING) = 0;
        keep_order(solver);
        ASSERT_EQ(solver.call(12), 0);
        const Export e = Export::factor(solver);
        const double l[3][3] = {{1}, {0.5, 1}, {0.25, 0.5, 1}};
        EXPECT_THAT(e.starts, testing::ElementsAre(1, 4, 6, 7));
        for (const auto& [i, j, entry] : e.entries()) EXPECT_EQ(entry, l[i][j]);
        for (int j = 0; j < 3; ++j) EXPECT_EQ(value(e.d, e.width, j), 8. / (1 << j));
    }
}

TEST(InverseExport, GivesTheFactorUntilTheInverseTakesItsPlace) {
    for (const Method& method : all_methods) {
        SCOPED_TRACE(method);
        Solver solver(random_problem(method, 40, 2));
        const Dense expected = inverse(dense(solver.problem));
        method.apply(solver);
        keep_order(solver);
        solver.set({{MATCHING, 0}, {PANEL_WIDTH, 16}, {INVERSE_KEEPS_FACTOR, 1}});
        ASSERT_EQ(solver.call(12), 0);
        ASSERT_EQ(solver.call(-22), 0);
        const Export factor = Export::factor(solver), before = Export::inverse(solver);
        solver.iparam(INVERSE_KEEPS_FACTOR) = 0;
        ASSERT_EQ(solver.call(-22), 0);
        const Export after = Export::inverse(solver);
        EXPECT_THAT(Export::factor(solver).starts, Each(0));
        if (after.width == 2) {
            EXPECT_THAT(after.values, Each(0));
            EXPECT_THAT(after.starts, Each(0));
            continue;
        }
        Vector with_d = factor.values;
        for (int j = 0; j < factor.n; ++j) with_d[factor.starts[j] - 1] = factor.d[j];
        EXPECT_EQ(before.values, with_d);
        EXPECT_EQ(after.starts[0], 0);
        EXPECT_EQ(after.starts.back() + 1, factor.starts.back());
        for (const auto& [i, j, entry] : after.entries())
            ASSERT_LT(std::abs(entry - expected[after.order[i] - 1][after.order[j] - 1]),
                      method.single_precision ? 1e-6 : 1e-14);
    }
}

TEST(Exports, WriteNothingOfAFactorInFiles) {
    Solver solver(grid(-2, 6, 6));
    solver.iparam(OUT_OF_CORE) = 1;
    ASSERT_EQ(solver.call(12), 0);
    EXPECT_THAT(Export::factor(solver).order, Each(0));
    EXPECT_THAT(Export::inverse(solver).order, Each(0));
    for (const auto& file : std::filesystem::directory_iterator(".")) std::filesystem::remove(file);
}

TEST(FactorViews, ShowWhatTheExportCopiesAndFollowTheFactorizations) {
    for (const Method& method : {Method{2}, {1}, {1, 0, 1}, {-2}, {11}}) {
        SCOPED_TRACE(method);
        Solver solver(grid(method.type, 7, 7, 3));
        method.apply(solver);
        ASSERT_EQ(solver.call(12), 0);
        int supernodes = 0, *firsts, *rows, *order;
        int64_t *columns, *lists;
        double* values;
        const Output output = output_of([&] {
            veldris_get_factor_fenwa(solver.handle, 1, &supernodes, &values, &firsts, &columns, &lists, &rows, &order);
        });
        const bool has_views = method.type == 1 || method.type == 2;
        EXPECT_EQ(output.out, has_views ? " in veldris_get_factor_fenwa2\n" : "");
        ASSERT_EQ(supernodes > 0, has_views);

        for (unsigned seed = 1; seed <= 2 && has_views; ++seed) {
            const Export e = Export::factor(solver);
            EXPECT_EQ(std::vector(order, order + e.n), e.order);
            ASSERT_EQ(supernodes, e.supernodes);
            for (int s = 0, k = 0; s < supernodes; ++s)
                for (int j = firsts[s] - 1; j < firsts[s + 1] - 1; ++j)
                    for (int i = j - (firsts[s] - 1); i < lists[s + 1] - lists[s]; ++i, ++k) {
                        ASSERT_EQ(rows[lists[s] - 1 + i], e.rows[k]);
                        ASSERT_EQ(values[columns[j] - 1 + i], e.rows[k] == j + 1 ? e.d[j] : e.values[k]);
                    }
            solver.problem.a = other_values(solver.problem, seed);
            ASSERT_EQ(solver.call(22), 0);
        }
    }
}

TEST(DenseInverse, UndoesRowAndColumnInterchanges) {
    const int n = 70, stride = n + 2, query = -1;
    const double threshold = 0;
    for (int width : {1, 2}) {
        const auto getc2 = [&](auto... arguments) {
            width == 1 ? dgetc2_veldris_(arguments...) : zgetc2_veldris_(arguments...);
        };
        const auto getci = [&](auto... arguments) {
            width == 1 ? dgetci_veldris_(arguments...) : zgetci_veldris_(arguments...);
        };
        Vector a = random_vector({width == 1 ? 11 : 13, stride, {}, {}, {}}, n);
        Dense matrix = zeros(n);
        for (int k = 0; k < n * n; ++k) matrix[k % n][k / n] = value(a, width, k % n + k / n * stride);
        std::vector<int> rows(n), columns(n);
        int perturbed = 0, info = 99;
        getc2(&n, a.data(), &stride, rows.data(), columns.data(), &perturbed, &threshold, &info);

        const Vector factors = a;
        Vector work(2);
        getci(&n, a.data(), &stride, rows.data(), columns.data(), work.data(), &query, &info);
        EXPECT_EQ(a, factors);
        const int length = int(work[0]);
        work.resize(2 * length);
        getci(&n, a.data(), &stride, rows.data(), columns.data(), work.data(), &length, &info);
        EXPECT_EQ(info, 0);
        const Dense expected = inverse(matrix);
        for (int k = 0; k < n * n; ++k)
            ASSERT_LT(std::abs(value(a, width, k % n + k / n * stride) - expected[k % n][k / n]), 1e-10);

        a = factors;
        std::fill_n(&a[(2 + 2 * stride) * width], width, 0.);
        const Vector singular = a;
        getci(&n, a.data(), &stride, rows.data(), columns.data(), work.data(), &length, &info);
        EXPECT_EQ(info, 3);
        EXPECT_EQ(a, singular);
    }
}

}  // namespace
