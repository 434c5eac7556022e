#include "zeph_solvers/systems.hpp"

namespace {

using testing::HasSubstr;

class LeastSquares : public testing::Test {
protected:
    LeastSquares() { lsqr_init(&param, &output)->printing = 0; }
    ~LeastSquares() override { lsqr_free(param, output); }

    Values minimise(const smat& a, const Values& b, bool transposed = false) {
        const auto x = vector_of(Values(transposed ? a.m : a.n, 9));
        lsqr(&a, transposed, x.get(), vector_of(b).get(), param, output);
        return values_of(*x);
    }

    const Held<smat> tall = matrix_of({{1, 0}, {0, 1}, {1, 1}});
    struct lsqr_param* param;
    struct lsqr_output* output;
};

TEST_F(LeastSquares, FindsTheMinimumAndEstimatesItsNorms) {
    const auto wanted = vector_of({0});
    output->var = wanted.get();
    EXPECT_THAT(minimise(*tall, {1, 2, 4}), near({4. / 3, 7. / 3}));
    EXPECT_EQ(output->istop, 2);
    EXPECT_EQ(output->itn, 2);
    EXPECT_THAT((Values{output->r1norm, output->xnorm, output->anorm, output->acond, output->arnorm}),
                near({std::sqrt(1. / 3), std::sqrt(65. / 9), 2, 2 * std::sqrt(4. / 3), 0}));
    EXPECT_THAT(values_of(*Held<vec>(std::exchange(output->var, nullptr))), near({2. / 3, 2. / 3}));

    EXPECT_THAT(minimise(*matrix_of({{1, 0, 1}, {0, 1, 1}}), {1, 2, 4}, true), near({4. / 3, 7. / 3}));
    EXPECT_THAT(minimise(*tall, {3, 0}, true), near({2, -1, 1}));  // of least norm

    param->damp = 1;
    EXPECT_THAT(minimise(*tall, {1, 2, 4}), near({9. / 8, 13. / 8}));
    EXPECT_THAT((Values{output->r1norm, output->r2norm}), near({std::sqrt(110.) / 8, std::sqrt(360.) / 8}));
}

TEST_F(LeastSquares, TellsWhyItStopped) {
    const auto a = Grid{.side = 6, .wind = 0.3}.matrix();
    const Values b = random_values(36);
    const struct {
        double tolerance, conlim;
        int itnlim, reason;
    } cases[] = {{1e-12, 0, 500, 1}, {1e-12, 20, 500, 3}, {0, 0, 500, 4}, {1e-12, 0, 3, 7}, {1e-12, 0, 0, 0}};
    for (const auto& c : cases) {
        *param = {0, c.tolerance, c.tolerance, c.conlim, c.itnlim, 0};
        const double residual = relative_residual(*a, *vector_of(minimise(*a, b)), *vector_of(b));
        EXPECT_EQ(output->istop, c.reason);
        EXPECT_NEAR(output->r1norm / vec_euclid_norm(vector_of(b).get()), residual, 1e-12);
    }

    EXPECT_EQ(minimise(*tall, {1, 1, -1}), (Values{0, 0}));
    EXPECT_EQ(output->istop, 0);
    EXPECT_THAT((Values{output->r1norm, output->r2norm}), near(Values(2, std::sqrt(3.))));
}

TEST_F(LeastSquares, PrintsItsReport) {
    param->printing = 1;
    testing::internal::CaptureStdout();
    minimise(*tall, {1, 2, 4});
    const std::string report = testing::internal::GetCapturedStdout();
    for (const char* line :
         {"LSQR            Least-squares solution of  Ax = b\nThe matrix A has        3 rows  and        2",
          "\n     0  0.00000e+00  4.583e+00  4.583e+00   1.0e+00  3.7e-01 \n     1 ",
          "LSQR finished\nThe least squares error is small enough, given ATOL\n\nistop =       2"})
        EXPECT_THAT(report, HasSubstr(line));
}

TEST_F(LeastSquares, WorksOnASubMatrixInPlace) {
    const auto a = matrix_of({{5, 1, 5, 1}, {5, 5, 5, 5}, {5, 0, 5, 1}, {0, 1, 5, 0}});
    const Held<rs_info> rs(rs_info_new(4));
    rs->row_lst->n = 3;
    std::ranges::copy(std::array{3, 2, 0}, rs->row_lst->p);
    for (int column : {1, 3}) {
        bitvec_set(rs->col_marks, column);
        rs->col_map->p[column] = rs->col_cnt++;
    }
    rs->first_col = 1;

    const auto b = vector_of({1, 2, 4}), x = vector_of({1, 10});
    EXPECT_EQ(values_of(*Held<vec>(smat_gemv_rs(a.get(), x.get(), nullptr, rs.get(), 2, 0))), (Values{2, 20, 22}));
    EXPECT_EQ(values_of(*smat_gemv_trans_rs(a.get(), b.get(), x.get(), rs.get(), 2, -1)), (Values{9, 2}));
    lsqr_rs(a.get(), 0, x.get(), b.get(), param, output, rs.get());
    EXPECT_THAT(values_of(*x), near({4. / 3, 7. / 3}));
    EXPECT_DEATH(lsqr_rs(a.get(), 0, b.get(), b.get(), param, output, rs.get()), "rs->col_cnt == x->n");
}

}  // namespace
