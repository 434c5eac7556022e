// The two entries that read the Schur complement.
#include <numeric>

#include "reference.hpp"

namespace {

using namespace harness;

// An array of the factor's type of value. Those that are not written stay 7.
class Values {
public:
    Values(Solver& solver, size_t count)
        : width_(solver.problem.width()),
          single_(solver.iparam(SINGLE_PRECISION)),
          doubles_(count * width_, 7),
          floats_(count, 7) {}

    void* data() { return single_ ? static_cast<void*>(floats_.data()) : doubles_.data(); }
    Complex operator[](size_t k) const { return single_ ? Complex(floats_[k]) : value(doubles_, width_, k); }
    Complex unwritten() const { return {7, width_ == 2 ? 7. : 0.}; }

private:
    int width_;
    bool single_;
    Vector doubles_;
    std::vector<float> floats_;
};

struct Window {
    int top, left, bottom, right, stride;
};

// block = 2 block - 3 S
int add(Solver& solver, const Window& w, Values& block) {
    const double doubles[] = {2, -3};
    const float floats[] = {2, -3};
    const auto scalar = [&](int k) {
        return solver.iparam(SINGLE_PRECISION) ? static_cast<const void*>(floats + k) : doubles + k;
    };
    int error = 99;
    veldris_add_schur(&w.top, &w.left, &w.bottom, &w.right, scalar(0), scalar(1), block.data(), &w.stride,
                      solver.handle, nullptr, &solver.matrix_number, nullptr, &error);
    return error;
}

void expect_rows(Solver& solver, const Dense& expected, double tolerance) {
    const int order = int(expected.size()), entries = solver.iparam(SCHUR_ENTRIES);
    Values values(solver, entries + 1);
    std::vector<int> starts(order + 1), columns(entries + 1, 7);
    veldris_get_schur(solver.handle, nullptr, &solver.matrix_number, nullptr, values.data(), starts.data(),
                      columns.data());
    ASSERT_EQ(starts.front(), 1);
    ASSERT_EQ(starts.back(), entries + 1);
    EXPECT_EQ(values[entries], values.unwritten());
    EXPECT_EQ(columns[entries], 7);
    for (int r = 0, k = 0; r < order; ++r) {
        for (int c = solver.problem.triangular() ? r : 0; c < order; ++c) {
            const bool stored = k < starts[r + 1] - 1 && columns[k] == c + 1;
            ASSERT_LE(std::abs((stored ? values[k++] : 0) - expected[r][c]), tolerance) << r << ", " << c;
        }
        ASSERT_EQ(k, starts[r + 1] - 1);
    }
}

void expect_sum(Solver& solver, const Window& w, const Dense& expected, double tolerance) {
    const int order = int(expected.size()), columns = w.right - w.left + 2;
    Values block(solver, w.stride * columns);
    ASSERT_EQ(add(solver, w, block), 0);
    for (int k = 0; k < w.stride * columns; ++k) {
        const int r = w.top + k % w.stride, c = w.left + k / w.stride;
        const bool inside = std::min(r, c) >= 1 && r <= std::min(order, w.bottom) && c <= std::min(order, w.right);
        if (inside && (r >= c || !solver.problem.triangular()))
            ASSERT_LE(std::abs(block[k] - (2. * block.unwritten() - 3. * expected[r - 1][c - 1])), 3 * tolerance);
        else
            ASSERT_EQ(block[k], block.unwritten()) << r << ", " << c;
    }
}

TEST(Schur, AgreesWithADenseElimination) {
    constexpr int n = 180, order = 30;
    for (const Method& method : all_methods)
        for (int matching : {0, 1}) {
            SCOPED_TRACE(testing::Message() << method << ", matching " << matching);
            Problem problem = grid(method.type, 6, 5, 6);
            if (matching && method.type > 10) problem = with_rows_moved(problem, n - order);
            Solver solver(problem, 3);
            method.apply(solver);
            solver.set({{SCHUR_SIZE, order}, {SCALING, matching}, {MATCHING, matching}});
            ASSERT_EQ(solver.call(12), 0);
            const Dense expected = schur_complement(dense(problem), order);
            const double tolerance = method.single_precision ? 1e-4 : 1e-11;
            expect_rows(solver, expected, tolerance);
            for (const Window& window : {Window{1, 1, order, order, order}, {3, 9, 20, 12, 25}, {-1, 28, 31, 33, 33}})
                expect_sum(solver, window, expected, tolerance);
        }
}

// A block of several supernodes, also the whole matrix. It keeps its order, even against the caller's.
TEST(Schur, ThatIsSparseCanBeCopiedButNotAdded) {
    for (int type : {-4, 2, 11, 3})
        for (int order : {70, 120}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", order " << order);
            Solver solver(random_problem({type}, 60, 1));
            std::iota(solver.perm.rbegin(), solver.perm.rend(), 1);
            solver.set({{SCHUR_SIZE, order}, {USER_PERM, type == 2}});
            ASSERT_EQ(solver.call(12), 0);
            expect_rows(solver, schur_complement(dense(solver.problem), order), 1e-11);

            Values block(solver, 1);
            char lines[200];
            std::snprintf(lines, sizeof lines,
                          " *** error: SC not full, use veldris_get_schurcomp\n"
                          " nnz_schur= %11d nr**2= %11d nr*(nr+1)/2= %11d\n",
                          solver.iparam(SCHUR_ENTRIES), order * order, order * (order + 1) / 2);
            EXPECT_EQ(output_of([&] { EXPECT_EQ(add(solver, {1, 1, 1, 1, 1}, block), 1); }).out, lines);
            EXPECT_EQ(block[0], block.unwritten());
        }
}

// With the tiny diagonal d, pivots of order 1 multiply the rounding errors twice; those of order 2 avoid that. Units
// spread the pivots too, and do no harm.
TEST(Schur, IsRefusedWhereTinyPivotsHaveSpoiltIt) {
    for (const Method& method : all_methods) {
        if (is_definite(method.type) || method.type % 2 != 0 || method.single_precision) continue;
        SCOPED_TRACE(method);
        const double d = 3e-8, unit = 1e6;
        for (const auto& [problem, error] :
             {std::pair{from_rows(method.type, {{d, 1, 1, 0}, {1, d, 0, 0}, {1, 0, d, 1}, {0, 0, 1, d}}),
                        method.bunch_kaufman ? 0 : -4},
              {from_rows(method.type, {{unit, 1, 0}, {1, -1 / unit, 1}, {0, 1, 1}}), 0}}) {
            Solver solver(problem);
            method.apply(solver);
            solver.set({{SCHUR_SIZE, 1}, {SCALING, 0}, {MATCHING, 0}});
            ASSERT_EQ(solver.call(12), error);
            if (error != 0) {  // the handle is good for other values
                solver.problem = from_rows(method.type, {{3, 1, 1, 0}, {1, 3, 0, 0}, {1, 0, 3, 1}, {0, 0, 1, 3}});
                ASSERT_EQ(solver.call(22), 0);
            }
            const Dense expected = schur_complement(dense(solver.problem), 1);
            expect_rows(solver, expected, 1e-6 * std::abs(expected[0][0]));
        }
    }
}

TEST(Schur, IsNotAddedWithoutABlockAWindowOrRoomForIt) {
    Solver solver(grid(11, 4, 4));
    Values block(solver, 4);
    EXPECT_EQ(add(solver, {1, 1, 2, 2, 2}, block), -1);
    ASSERT_EQ(solver.call(12), 0);
    EXPECT_EQ(add(solver, {1, 1, 2, 2, 2}, block), 0);
    solver.iparam(SCHUR_SIZE) = 4;
    ASSERT_EQ(solver.call(12), 0);
    EXPECT_EQ(add(solver, {2, 1, 1, 2, 2}, block), 0);
    EXPECT_EQ(add(solver, {1, 1, 2, 2, 1}, block), -1);
    solver.matrix_number = 2;
    EXPECT_EQ(add(solver, {1, 1, 2, 2, 2}, block), -1);
    for (int k = 0; k < 4; ++k) EXPECT_EQ(block[k], block.unwritten());
}

}  // namespace
