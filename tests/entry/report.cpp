// The statistics on standard output.
#include <numeric>
#include <sstream>

#include "caller.hpp"

namespace {

using namespace harness;
using testing::HasSubstr;
using testing::Not;

std::string report_of(Solver& solver, int phase, int message_level = 1) {
    solver.message_level = message_level;
    const Output output = output_of([&] { EXPECT_EQ(solver.solve(phase).error, 0); });
    EXPECT_EQ(output.err, "");
    return output.out;
}

// Lines of times and rates differ from run to run: each of their numbers becomes #.
std::string without_times(const std::string& report) {
    std::istringstream lines(report);
    std::string result;
    for (std::string line; std::getline(lines, line); result += line + "\n") {
        if (line.find(" Time ") == line.npos && line.find("Gflop") == line.npos) continue;
        for (size_t at; (at = line.find_first_of("0123456789")) != line.npos;)
            line.replace(at, line.find(' ', at) - at, 1, '#');
    }
    return result;
}

TEST(Report, OfAllThreeStepsReadsExactlySo) {
    Solver solver(from_rows(2, {{4, 1, 1}, {1, 4, 1}, {1, 1, 4}}));
    EXPECT_EQ(without_times(report_of(solver, 13)), R"(
================  VELDRIS: solving a symm. posit. def. system  ================


Summary VELDRIS 7.2: ( reorder to solve )
=======================

Times:
======
      Time fulladj: # s
      Time reorder: # s
      Time symbfct: # s
      Time parlist: # s
      Time A to LU: # s
      Time numfct : # s
      Time solve  : # s
      Time malloc : # s
      Time total  : # s total - sum: # s

Statistics:
===========
 < Parallel Direct Factorization with #cores: >              1
 <                                and #nodes: >              1
 < Numerical Factorization with Level-3 BLAS performance >

 < Linear system Ax = b>
             #equations:                                     3
             #non-zeros in A:                                6
             non-zeros in A (%):                             66.666667
             #right-hand sides:                              1

< Factors L and U >
             #columns for each panel:                        80
             # of independent subgraphs:                     1
 < preprocessing with state of the art partitioning metis 4.0.1>
             #supernodes:                                    1
             size of largest supernode:                      3
             number of nonzeros in L                         9
             number of nonzeros in U                         0
             number of nonzeros in L+U                       9
             number of perturbed pivots                      0
             number of nodes in solve                        3
             Gflop   for the numerical factorization:        #
             Gflop/s for the numerical factorization:        #
)");
}

TEST(Report, FollowsThePhaseAndNeedsTheLastAcceptedCallToHaveHadOne) {
    Solver solver(grid(2, 4, 4));
    EXPECT_THAT(report_of(solver, 11), testing::AllOf(HasSubstr("( reorder to reorder )"), Not(HasSubstr("numfct")),
                                                      Not(HasSubstr("Gflop/s"))));
    EXPECT_THAT(report_of(solver, 33), HasSubstr("( factorize to solve )"));
    EXPECT_THAT(report_of(solver, 33, -1), testing::AllOf(HasSubstr("( solve to solve )"), Not(HasSubstr("numfct"))));
    EXPECT_THAT(report_of(solver, 22),
                testing::AllOf(HasSubstr("( factorize to factorize )"), Not(HasSubstr("symbfct"))));
    EXPECT_THAT(report_of(solver, 0),
                testing::EndsWith("Summary VELDRIS 7.2: ( clean )\n=======================\n\n"
                                  " cleaned memory, deleted number of L&U-factorizations: 0\n\n"));
    EXPECT_EQ(report_of(solver, 22, 0), "");
    EXPECT_EQ(report_of(solver, 0), "");
    EXPECT_NE(report_of(solver, 22), "");
    EXPECT_EQ(report_of(solver, -1), "");
}

TEST(Report, NamesTheTypeAndTheSettings) {
    struct Case {
        int type;
        Settings entries;
        std::string text;
    };
    const auto with_options = [](int ordering) -> Settings {
        return {{2, ordering}, {55, 1}, {56, 3}, {57, 1}, {58, 2}, {60, 1}, {61, 50}, {62, 4}};
    };
    // clang-format off
    const Case cases[] = {
        {-2, {}, "solving a symmetric indef.  system"},
        { 4, {}, "solving a Herm. posit. def. system"},
        {-4, {}, "solving a Hermitian indef.  system"},
        { 6, {}, "solving a complex symmetr.  system"},
        { 1, {}, "solving a real struct. sym. system"},
        { 3, {}, "solving a compl. str. sym.  system"},
        {11, {}, "solving a real nonsymmetric system"},
        {13, {}, "solving a  complex nonsym.  system"},
        { 2, {{THREADS, 2}},    " < Numerical Factorization with BLAS3 and O(n) synchronization >\n\n"},
        {11, {{SINGLE_PRECISION, 1}},   " < Using VELDRIS in 32-bit for factorization/solve >\n\n"},
        {-2, {{SCHUR_SIZE, 3}},   "\n< Using schur-complement factorization and #nodes: >         3\n\n"},
        { 2, {{BLOCK_SIZE, 2}},   "\n< Using block-reordering acceleration #blocknodes >          2\n\n"},
        {11, {{KRYLOV, 61}},   " < Hybrid Solver VELDRIS with CGS/CG Iteration >\n\n"},
        {11, {{KRYLOV, -61}},  " s cgx iterations 1\n"},
        {11, {{TRANSPOSED, 1}},   " < Linear system Ax = b> <transpose>\n"},
        {11, {{PIVOTING, 2}},   "\n[VELDRIS 7.2] Recomputing Scaling Vector for Numerical Factorization - "},
        { 2, {{PARTIAL_SOLVE, 2}},   "             number of (compressed) nodes in solve           16\n"},
        { 2, {{USER_PERM, 1}},    " < preprocessing with input permutation >\n"},
        { 2, {{ORDERING, 0}},    "< Factors L and U >\n< preprocessing with multiple minimum degree, tree height >\n"
                          "< reduction for efficient parallel factorization >\n"},
        { 2, {{ORDERING, 1}},    " < preprocessing with multiple minimum degree with constraints >\n"
                          " < with multiple minimum degree on the separator nodes         >\n"},
        { 2, {{ORDERING, 4}},    " < preprocessing with approximate minimum degree  >\n"},
        { 2, with_options(2), " < using non-default user supplied values for metis 4.0.1>\n"
                          "             user metis option[1] {matching type}             3\n"
                          "             user metis option[2] {initial partitioning}      1\n"
                          "             user metis option[3] {refinement}                2\n"
                          "             user metis option[4] {debugging}                 0\n"
                          "             user metis option[5] {compression}               1\n"
                          "             user metis option[6] {dense columns}             50\n"
                          "             user metis option[7] {number of separators}      4\n"},
        { 2, with_options(3), " < preprocessing with partitioning metis version 5.1 >\n"
                          " < using non-default user supplied values for metis 5.1>\n"
                          "             [METIS_OPTION_CTYPE] {matching type}                    1\n"
                          "             [METIS_OPTION_PTYPE] {initial partitioning}     1\n"
                          "             [METIS_OPTION_RTYPE] {refinement}               2\n"
                          "             [METIS_OPTION_DBGLVL] {debugging}               0\n"
                          "             [METIS_OPTION_COMPRESS] {compression}           1\n"
                          "             [METIS_OPTION_PFACTOR] {dense columns}          50\n"
                          "             [METIS_OPTION_NSEPS] {number of separators}     4\n"},
    };
    // clang-format on
    for (const Case& c : cases) {
        Solver solver(grid(c.type, 4, 4));
        std::iota(solver.perm.begin(), solver.perm.end(), 1);
        solver.set(c.entries);
        ASSERT_EQ(solver.call(11), 0);
        EXPECT_THAT(report_of(solver, 23), HasSubstr(c.text));
    }
}

}  // namespace
