/*
 * Factors one grid matrix for each type in all_types and each thread count, then reuses that
 * factor for 1, 3 and 17 right-hand sides, plain and transposed, accepting an answer only if its
 * backward error is below 1e-14.
 */
#include <gtest/gtest.h>

#include "solver.hpp"

using namespace harness;

TEST(Solve, EveryTypeWithSeveralRightHandSides) {
    for (int type : all_types)
        for (int threads : {1, 4}) {
            Solver solver(grid(type, 13, 12, 11), threads);
            ASSERT_EQ(solver.call(12), 0) << "type " << type;
            for (int columns : {1, 3, 17})
                for (int transposed : {0, 1}) {
                    SCOPED_TRACE(testing::Message() << "type " << type << ", threads " << threads << ", columns "
                                                    << columns << ", transposed " << transposed);
                    solver.iparam(TRANSPOSED) = transposed;
                    const auto solution = solver.solve(33, random_vector(solver.problem, columns));
                    EXPECT_EQ(solution.error, 0);
                    EXPECT_LT(solution.backward_error, 1e-14);
                }
        }
}
