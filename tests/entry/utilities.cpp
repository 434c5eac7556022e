// The small exported services.
#include <omp.h>
#include <sys/times.h>
#include <unistd.h>
#include <veldris/services.h>

#include "caller.hpp"

namespace {

using namespace harness;
using testing::ElementsAre;

TEST(Utilities, Clocks) {
    double seconds;
    const double before = omp_get_wtime();
    timer_veldris_(&seconds);
    EXPECT_THAT(seconds, testing::AllOf(testing::Ge(before), testing::Le(omp_get_wtime())));
    tms process;
    int words[] = {0, 7, -1, 7};
    my_ftime_veldris_(&process, &words[0], &words[2]);
    EXPECT_THAT(words, ElementsAre(sysconf(_SC_CLK_TCK), 7, testing::Ge(0), 7));
}

// In a process of its own, whose environment and first reminder it uses up.
TEST(Utilities, TheThreadQueryRemindsOnceAndEndsNoProcess) {
    const auto ask = [] {
        dup2(STDERR_FILENO, STDOUT_FILENO);
        int unset, eight, none;
        unsetenv("OMP_NUM_THREADS");
        get_proc_veldris_(&unset);
        get_proc_veldris_(&unset);
        setenv("OMP_NUM_THREADS", "8,2", true);
        get_proc_veldris_(&eight);
        setenv("OMP_NUM_THREADS", "many", true);
        get_proc_veldris_(&none);
        std::_Exit(unset == omp_get_max_threads() && eight == 8 && none == 0 ? 0 : 1);
    };
    EXPECT_EXIT(ask(), testing::ExitedWithCode(0),
                testing::Eq("Please set environment variable OMP_NUM_THREADS"
                            "Using 8 CPUS for the factorization \n Using 0 CPUS for the factorization \n "));
}

TEST(Utilities, PaddedTextsLoseTheirTail) {
    for (const std::string kept : {" a c", ""}) {
        const std::string padded = kept + " \t   ";
        const int length = int(padded.size());
        int result;
        char text[16];
        conv_atoi_(&length, padded.data(), &result, text);
        EXPECT_EQ(text, kept);
        EXPECT_EQ(result, int(kept.size()) + 1);
    }
}

TEST(Utilities, PrintersWriteOneLineEach) {
    const int counts[] = {0, 1, 2, 3, 4, 5};
    const int64_t large = 5000000000;
    const double reals[] = {0.5, 2};
    const Output output = output_of([&] {
        print_ci_(nullptr, "%d %d %d %d", &counts[4], counts);
        r8write_();
        prints_ci_(nullptr, "100 %%", &counts[0], nullptr);
        prints_ci_(nullptr, "too many", &counts[5], counts);
        prints_cj_(nullptr, "%li", &counts[1], &large);
        prints_cr_(nullptr, "%g %g", &counts[2], reals);
        prints_cri_(nullptr, "%g %d", reals, &counts[3]);
        newline_();
    });
    EXPECT_EQ(output.err, "0 1 2 3\n\n");
    EXPECT_EQ(output.out, "100 %\n\n5000000000\n0.5 2\n0.5 3\n\n");
}

TEST(Utilities, NormsPassOverTheDiagonal) {
    for (int type : {11, 13}) {
        const Problem p = from_rows(type, {{9, 1}, {{-3, 4}, 9}});
        double norm;
        const auto by = [&](auto entry) { entry(&p.n, nullptr, p.ia.data(), p.ja.data(), p.a.data(), &norm); };
        type == 11 ? by(maxnorm_a_) : by(c_maxnorm_a_);
        EXPECT_EQ(norm, type == 11 ? 3 : 5);
    }
}

TEST(Utilities, ComponentsAreRecordedAsFarAsThereIsRoom) {
    // Vertex 1 alone, the path 2 - 6 - 4, the triangle 3 5 7.
    const int n = 7, xadj[] = {1, 1, 2, 4, 5, 7, 9, 11}, adjncy[] = {6, 5, 7, 6, 3, 7, 2, 4, 3, 5};
    for (int room : {1, 3}) {
        std::vector<int> mark(n), queue(n), sizes(room), starts(room);
        int count = room, largest, size, end, degree, status;
        connected_sets_fc_(&n, xadj, adjncy, mark.data(), queue.data(), &count, sizes.data(), starts.data(), &largest,
                           &size, &end, &degree, &status);
        EXPECT_THAT(mark, ElementsAre(1, 2, 3, 2, 3, 2, 3));
        EXPECT_THAT(queue, ElementsAre(1, 2, 6, 4, 3, 5, 7));
        EXPECT_EQ(std::tuple(count, degree, status), std::tuple(3, 2, 0));
        EXPECT_EQ(std::tuple(largest, size, end), room == 1 ? std::tuple(1, 1, 2) : std::tuple(2, 3, 5));
        EXPECT_EQ(std::pair(sizes.back(), starts.back()), std::pair(room, room));
    }
}

TEST(Utilities, CountsCrossWordsOfTheRecordAndFactorRecordsAreReset) {
    int words[3] = {};
    int64_t large = 5000000000, back = 0;
    setj8_comi_(&large, words + 1);
    getj8_comi_(&back, words + 1);
    EXPECT_EQ(back, large);
    std::vector<int64_t> record(6, 1);
    clean_fact_fc_(record.data(), &no_factor[1]);
    EXPECT_EQ(record, no_factor);
}

TEST(Utilities, TheDriverSolvesByItselfAndItsRecordGivesTheBanner) {
    Solver solver(grid(-2, 3, 3, 1));
    solver.message_level = 1;
    Arguments c(solver, 13);
    output_of([&] {
        veldris_ccc_(c.handle, c.max_fac_store, c.matrix_number, c.mtype, c.phase, c.neqns, c.a, c.ia, c.ja, c.perm,
                     c.nb, c.iparam, c.message_level, c.b, c.x, &c.error_value, nullptr, c.dparam);
    });
    EXPECT_EQ(c.error_value, 0);
    EXPECT_LT(relative_residual(solver.problem, c.solution, c.right_side), 1e-12);
    EXPECT_EQ(output_of([&] { print_info_veldris_(solver.handle[1]); }).out,
              "\n================  VELDRIS: solving a symmetric indef.  system  ================\n");
}

}  // namespace
