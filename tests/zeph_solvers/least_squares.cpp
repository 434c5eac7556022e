// LSQR, also on a part of a matrix.
#include "support/systems.hpp"

namespace zeph_test {
namespace {

class LeastSquares : public testing::Test {
protected:
    LeastSquares() { lsqr_init(&param, &output)->printing = 0; }
    ~LeastSquares() override { lsqr_free(param, output); }

    Values minimise(const smat* a, const Values& b, bool transposed = false) {
        const Own x = vector_of(Values(transposed ? a->m : a->n, 9));
        lsqr(a, transposed, x, vector_of(b), param, output);
        return values(x);
    }

    const Own<smat> tall = matrix({{1, 0}, {0, 1}, {1, 1}});
    struct lsqr_param* param;
    struct lsqr_output* output;
};

TEST_F(LeastSquares, FindsTheMinimumAndEstimatesItsNorms) {
    const Own wanted = vector_of({0});
    output->var = wanted;
    EXPECT_THAT(minimise(tall, {1, 2, 4}), Near({4. / 3, 7. / 3}));
    EXPECT_EQ(output->istop, 2);
    EXPECT_EQ(output->itn, 2);
    EXPECT_THAT((Values{output->r1norm, output->xnorm, output->anorm, output->acond, output->arnorm}),
                Near({std::sqrt(1. / 3), std::sqrt(65. / 9), 2, 2 * std::sqrt(4. / 3), 0}));
    EXPECT_THAT(values(Own(std::exchange(output->var, nullptr))), Near({2. / 3, 2. / 3}));

    EXPECT_THAT(minimise(matrix({{1, 0, 1}, {0, 1, 1}}), {1, 2, 4}, true), Near({4. / 3, 7. / 3}));
    EXPECT_THAT(minimise(tall, {3, 0}, true), Near({2, -1, 1}));  // of least norm

    param->damp = 1;
    EXPECT_THAT(minimise(tall, {1, 2, 4}), Near({9. / 8, 13. / 8}));
    EXPECT_THAT((Values{output->r1norm, output->r2norm}), Near({std::sqrt(110.) / 8, std::sqrt(360.) / 8}));
}

TEST_F(LeastSquares, TellsWhyItStopped) {
    const Own a = Grid{.side = 6, .wind = 0.3}.matrix();
    const Values b = random_values(36);
    const struct {
        double tolerance, conlim;
        int itnlim, reason;
    } cases[] = {{1e-12, 0, 500, 1}, {1e-12, 20, 500, 3}, {0, 0, 500, 4}, {1e-12, 0, 3, 7}, {1e-12, 0, 0, 0}};
    for (const auto& c : cases) {
        *param = {0, c.tolerance, c.tolerance, c.conlim, c.itnlim, 0};
        const double residual = relative_residual(a, vector_of(minimise(a, b)), vector_of(b));
        EXPECT_EQ(output->istop, c.reason);
        EXPECT_NEAR(output->r1norm / vec_euclid_norm(vector_of(b)), residual, 1e-12);
    }

    EXPECT_EQ(minimise(tall, {1, 1, -1}), (Values{0, 0}));
    EXPECT_EQ(output->istop, 0);
    EXPECT_THAT((Values{output->r1norm, output->r2norm}), Near(Values(2, std::sqrt(3.))));
}

TEST_F(LeastSquares, TakesTheSameStepsInAnyUnits) {
    const Values b = random_values(36);
    minimise(Grid{.side = 6, .wind = 0.3}.matrix(), b);
    const int steps = output->itn;
    for (double unit : {0x1p-512, 0x1p512}) {
        Values scaled = b;
        for (Complex& value : scaled) value *= unit;
        minimise(Grid{.side = 6, .wind = 0.3, .scale = unit}.matrix(), scaled);
        EXPECT_EQ(output->istop, 1);
        EXPECT_EQ(output->itn, steps);
    }
}

TEST_F(LeastSquares, PrintsItsReport) {
    param->printing = 1;
    const std::string report = output_of([&] { minimise(tall, {1, 2, 4}); }).out;
    for (const char* line :
         {"LSQR            Least-squares solution of  Ax = b\nThe matrix A has        3 rows  and        2",
          "\n     0  0.00000e+00  4.583e+00  4.583e+00   1.0e+00  3.7e-01 \n     1 ",
          "LSQR finished\nThe least squares error is small enough, given ATOL\n\nistop =       2"})
        EXPECT_THAT(report, HasSubstr(line));
}

TEST_F(LeastSquares, WorksOnASubMatrixInPlace) {
    const Own a = matrix({{5, 1, 5, 1}, {5, 5, 5, 5}, {5, 0, 5, 1}, {0, 1, 5, 0}});
    const Own rs = rs_info_new(4);
    rs->row_lst->n = 3;
    std::ranges::copy(std::array{3, 2, 0}, rs->row_lst->p);
    for (int column : {1, 3}) {
        bitvec_set(rs->col_marks, column);
        rs->col_map->p[column] = rs->col_cnt++;
    }
    rs->first_col = 1;

    const Own b = vector_of({1, 2, 4}), x = vector_of({1, 10});
    EXPECT_EQ(values(Own(smat_gemv_rs(a, x, nullptr, rs, 2, 0))), (Values{2, 20, 22}));
    EXPECT_EQ(values(smat_gemv_trans_rs(a, b, x, rs, 2, -1)), (Values{9, 2}));
    lsqr_rs(a, 0, x, b, param, output, rs);
    EXPECT_THAT(values(x), Near({4. / 3, 7. / 3}));
    EXPECT_DEATH(lsqr_rs(a, 0, b, b, param, output, rs), "rs->col_cnt == x->n");
}

}  // namespace
}  // namespace zeph_test
