// The files of a factor out of core: what they hold, who else may use their names, and how they fail.
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <set>

#include "entry/caller.hpp"
#include "factor/problems.hpp"

namespace {

using namespace harness;
using testing::HasSubstr;
namespace fs = std::filesystem;

// Each test works in an empty folder.
class Files : public testing::Test {
    // The solver writes under relative names, so the current folder decides where its files land.
    void SetUp() override {
        fs::create_directory(folder_);
        fs::current_path(folder_);
    }
    // Leaves the folder before removing it. A test may have moved on into a subfolder, which does
    // no harm because folder_ is an absolute path.
    void TearDown() override {
        fs::current_path(folder_.parent_path());
        fs::remove_all(folder_);
    }
    // Set when the fixture is built, before SetUp changes the current folder.
    const fs::path folder_ = fs::current_path() / "files";
};

std::set<std::string> names_in(const fs::path& folder) {
    std::set<std::string> names;
    for (const auto& file : fs::directory_iterator(folder)) names.insert(file.path().filename());
    return names;
}

// Each number takes 25 bytes, 24 for the field and one for the separator, unless end_of_line is
// longer. The field holds even a negative number with a three-digit exponent: sign, digit, point,
// 16 digits and e-308 make 24. With width 2, the numbers a, b, c, d give the lines "a b" and "c
// d".
std::string printed(const Vector& numbers, int width = 1, const char* end_of_line = "\n") {
    std::string text;
    for (int k = 0; double number : numbers) {
        char field[32];
        std::snprintf(field, sizeof field, "%24.16e", number);
        text.append(field).append(++k % width == 0 ? end_of_line : " ");
    }
    return text;
}

TEST_F(Files, HaveTheirNamesAndOneLineOfPrintfForEachEntry) {
    for (int type : {-2, 6}) {
        {
            Solver solver(grid(type, 30, 30), 4);
            solver.iparam(OUT_OF_CORE) = 2;
            ASSERT_EQ(solver.call(12), 0);
            const int width = solver.problem.width();
            int64_t entries = 0;
            for (const std::string& name : names_in(".")) {
                std::ifstream file(name);
                // The values are not known here, so the file is read and printed again, and the
                // two texts must agree byte for byte. Seventeen significant digits bring back the
                // same double, so nothing is lost on the way.
                const Vector numbers{std::istream_iterator<double>(file), {}};
                const bool boundary = name.starts_with("small");
                EXPECT_TRUE(file_text(name) == printed(numbers, width, boundary && type == 6 ? " \n" : "\n")) << name;
                // The diagonal files have one entry for each column. The small files are left out
                // of the sum below, because their boundary rows stand in the domain files too, as
                // the next test shows.
                if (name.starts_with("veldris-factor"))
                    EXPECT_EQ(std::ssize(numbers), solver.problem.n * width);
                else if (!boundary)
                    entries += std::ssize(numbers) / width;
            }
            EXPECT_EQ(entries, solver.iparam(FACTOR_ENTRIES));
        }
        // Domains 1 and 2 have a separator before domain 3; that of the other two lies in the last stretch.
        std::set<std::string> expected{"veldris-factor-diag.mat", "veldris-sep-domain-2.mat", "small-ooc-sep-2.mat",
                                       "veldris-ooc-domain-5.mat"};
        for (std::string d : {"1", "2", "3", "4"})
            expected.insert({"veldris-ooc-domain-" + d + ".mat", "small-ooc-domain-" + d + ".mat"});
        if (type == 6) expected.insert("veldris-factor-diag2.mat");
        // The solver has gone out of scope by now, so with OUT_OF_CORE at 2 the files outlast it.
        EXPECT_EQ(names_in("."), expected);
    }
}

TEST_F(Files, HoldTheColumnsOfLWithDOnTheDiagonal) {
    const double tiny = 0x1p-1040, huge = -0x1p400;  // below the normal numbers; with an exponent of three digits
    Solver solver(from_rows(-2, {{0, 2, tiny}, {2, 0, 8}, {tiny, 8, huge}}));
    // With the order kept, unknowns 1 and 2 form the first domain and its pair of pivots, and
    // unknown 3 the second.
    keep_order(solver);
    solver.set({{OUT_OF_CORE, 1}, {PIVOTING, 1}, {PERTURBATION, 0}});
    const auto solution = solver.solve(13, {2, 0, 8});
    EXPECT_EQ(solution.error, 0);
    EXPECT_EQ(solution.x, (Vector{0, 1, 0}));
    // The pair is (0 2; 2 0), so the row below it is (tiny, 8) times its inverse, which is (4,
    // tiny / 2). The first column holds 0, 2, 4 and the second 0, 0, tiny / 2. The 2 beside the
    // diagonal also goes to the diag2 file.
    EXPECT_EQ(file_text("veldris-ooc-domain-1.mat"), printed({0, 2, 4, 0, 0, tiny / 2}));
    EXPECT_EQ(file_text("small-ooc-domain-1.mat"), printed({4, tiny / 2}));
    EXPECT_EQ(file_text("veldris-ooc-domain-2.mat"), printed({huge}));
    EXPECT_EQ(file_text("veldris-factor-diag.mat"), printed({0, 0, huge}));
    EXPECT_EQ(file_text("veldris-factor-diag2.mat"), printed({2, 0, 0}));
}

TEST_F(Files, StayWithTheirFactorWhoeverTakesTheirNames) {
    // Writing through the link would destroy this file, and opening the pipe for writing would
    // wait for a reader that does not come.
    std::ofstream("precious") << "data";
    fs::create_symlink("precious", "veldris-ooc-domain-1.mat");
    ASSERT_EQ(mkfifo("small-ooc-domain-2.mat", 0600), 0);
    // The listing holds a descriptor of its own, which is in every count and so cancels out.
    const auto descriptors = [] { return names_in("/proc/self/fd").size(); };
    const size_t open_before = descriptors();

    Solver solver(grid(-2, 30, 30)), other(grid(6, 25, 25));
    solver.iparam(OUT_OF_CORE) = other.iparam(OUT_OF_CORE) = 1;
    solver.max_fac_store = 2;
    const Vector values[] = {solver.problem.a, other_values(solver.problem, 2)};
    const auto choose = [&](int number) {
        solver.matrix_number = number;
        solver.problem.a = values[number - 1];
    };
    ASSERT_EQ(solver.call(12), 0);
    // Factor 2 is made twice, so a factorization that kept the descriptors of the one it replaces
    // would show in the count below: three for each of the two factors.
    for (int number : {2, 1, 2}) {
        choose(number);
        ASSERT_EQ(solver.call(22), 0);
    }
    EXPECT_EQ(descriptors(), open_before + 2 * 3);
    // This writes files of the same names in the same folder. The two factors of the first solver
    // must live on through their open descriptors.
    EXPECT_TRUE(solves(other, 13));
    EXPECT_EQ(file_text("precious"), "data");

    fs::create_directory("elsewhere");
    // From here the relative names lead nowhere, so the solves cannot open the files anew.
    fs::current_path("elsewhere");
    for (int number : {1, 2}) {
        choose(number);
        EXPECT_TRUE(solves(solver, 33));
    }
    // Phase 0 releases the factor chosen last, number 2, and phase -1 all of the other handle. The
    // three descriptors of factor 1 remain.
    EXPECT_EQ(solver.call(0), 0);
    EXPECT_EQ(other.call(-1), 0);
    EXPECT_EQ(descriptors(), open_before + 3);

    // Factors of other kinds are in core.
    choose(1);
    solver.set({{SINGLE_PRECISION, 1}, {REFINEMENT, 5}});
    EXPECT_TRUE(solves(solver, 23));
    EXPECT_EQ(descriptors(), open_before);
    EXPECT_TRUE(names_in(".").empty());
}

TEST_F(Files, ReceiveNothingThatIsPrintedIntoClosedStreams) {
    const pid_t child = fork();
    if (child == 0) {
        // The system hands out the lowest free descriptor, so files opened next could become 0 to
        // 2, and messages for the output streams would then land in a factor.
        for (int stream : {0, 1, 2}) close(stream);
        Solver solver(grid(-2, 30, 30));
        solver.iparam(OUT_OF_CORE) = solver.message_level = 1;
        const bool solved = solver.call(12) == 0 && solves(solver, 33);
        // Leaves without the exit handlers and the remaining tests, which belong to the parent.
        _exit(solved ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}

TEST_F(Files, ThatFailAreNamedWithTheReasonAndTheHandleRecovers) {
    Solver solver(grid(-2, 14, 14, 14), 4);
    solver.iparam(OUT_OF_CORE) = 2;
    ASSERT_EQ(solver.call(11), 0);
    // Error -4 also stands for a bad pivot, so the message has to tell the two apart. Messages are
    // switched on for this one call.
    const auto complaint_of = [&](int phase) {
        solver.message_level = 1;
        const std::string text = output_of([&] { EXPECT_EQ(solver.solve(phase).error, -4); }).err;
        solver.message_level = 0;
        EXPECT_THAT(text, testing::AllOf(HasSubstr("error_num= -5\n"), testing::Not(HasSubstr("zero pivot"))));
        return text;
    };

    for (const std::string name : {"small-ooc-domain-3.mat", "veldris-factor-diag.mat"}) {
        fs::remove(name);
        // A folder of that name makes the creation fail. Phase 33 meets the same failure and later
        // succeeds with no phase 22 between, so it makes a missing factor itself.
        fs::create_directory(name);
        for (int phase : {22, 33})
            EXPECT_THAT(complaint_of(phase), HasSubstr("create the file " + name + ": Is a dir"));
        fs::remove(name);
        EXPECT_TRUE(solves(solver, 33));
    }

    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    // 400 numbers fill 10,000 bytes, so the limit falls inside a number. Only the soft limit is
    // lowered, which lets the old one be restored. Passing it also raises SIGXFSZ, whose default
    // action would end the process.
    const rlimit low{10'001, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &low);
    const std::string full = complaint_of(22);
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_THAT(full, HasSubstr("write the file small-ooc-domain-1.mat: File too large"));

    const std::string name = "veldris-ooc-domain-5.mat";
    const auto overwrite = [&](int place, const char* text) { std::fstream(name).seekp(place) << text; };
    // In turn, one number is cut off, one is added, number 901 is split by a blank, and its line
    // end becomes a digit. The last two leave the size as it was, so a check of the size alone
    // would miss them.
    const std::function<void()> damages[] = {
        [&] { fs::resize_file(name, fs::file_size(name) - 25); },
        [&] { std::ofstream(name, std::ios::app) << printed({1}); },
        [&] { overwrite(25 * 900 + 12, " "); },
        [&] { overwrite(25 * 900 + 24, "0"); },
    };
    for (const auto& damage : damages) {
        // Writes the files afresh, so each damage meets a good factor.
        EXPECT_TRUE(solves(solver, 23));
        damage();
        EXPECT_THAT(complaint_of(33), HasSubstr("read the file " + name + ": it does not hold what was written"));
    }

    // Nor is such a factor kept as a preconditioner.
    solver.iparam(KRYLOV) = -121;
    EXPECT_TRUE(solves(solver, 23));
}

}  // namespace
