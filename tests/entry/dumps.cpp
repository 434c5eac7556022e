// The files that environment variables ask for.
#include <sys/resource.h>

#include <filesystem>

#include "caller.hpp"

namespace {

using namespace harness;
using testing::ElementsAre;
using testing::MatchesRegex;
using testing::Pair;
namespace fs = std::filesystem;

// Each test runs in an empty folder of its own. The working directory and the environment belong
// to the whole process, so the destructor has to put both back for the tests that follow.
class Dumps : public testing::Test {
protected:
    Dumps() {
        fs::remove_all("dumps");
        fs::create_directory("dumps");
        fs::current_path("dumps");
    }
    ~Dumps() override {
        for (const std::string& variable : variables_) unsetenv(variable.c_str());
        // The folder is left before it is removed, so that the process does not stay in a
        // directory that no longer exists.
        fs::current_path("..");
        fs::remove_all("dumps");
    }

    void ask_for(const std::string& what, const std::string& value = "") {
        // The name is kept so that the destructor can unset it. With the default value the
        // variable is set but empty, and that already asks for the file.
        setenv(variables_.emplace_back("VELDRIS_WRITE_" + what).c_str(), value.c_str(), true);
    }

    // Names and contents of the files written since the last time.
    static std::map<std::string, std::string> take_files() {
        std::map<std::string, std::string> files;
        for (const auto& file : fs::directory_iterator(".")) files[file.path().filename()] = file_text(file.path());
        // Files are removed after the listing is complete, since deleting while the iterator runs
        // may or may not affect what it still finds. The map sorts by name, so the expectations
        // list mat files before sol files and lower counters first.
        for (const auto& [name, text] : files) fs::remove(name);
        return files;
    }

private:
    std::vector<std::string> variables_;
};

// The counters belong to the process, and other tests may have advanced them.
auto named(const std::string& prefix, const std::string& end) {
    return MatchesRegex(prefix + "_[0-9]{3}-phase-" + end);
}
// Reads the digits after the first underscore, so mat-veldris_012-phase-11.iajaa gives 12.
int counter_of(const std::string& name) { return std::stoi(name.substr(name.find('_') + 1)); }

// Formats as the files do, with 24 decimals and a blank in place of a plus sign. The exponent is
// fixed at 00, so it holds for values from -9 to 9.
std::string digit(int value) {
    return std::string(value < 0 ? 1 : 2, ' ') + std::to_string(value) + ".000000000000000000000000e+00";
}
std::string lines(std::initializer_list<int> values) {
    std::string text;
    for (int value : values) text += digit(value) + "\n";
    return text;
}

TEST_F(Dumps, HoldWhatThePhaseReadsAndItsFirstSolution) {
    ask_for("MAT");
    ask_for("SOL");
    Solver solver(from_rows(2, {{4, 2}, {2, 5}}));
    solver.iparam(USER_PERM) = 1;
    // In this order the elimination meets the exact numbers 4 and 5 - 2 * 2 / 4 = 4, so the
    // solution 1, -1 can be compared as text. Starting with 5 would bring in 4 - 4 / 5, which a
    // double cannot hold.
    solver.perm = {1, 2};
    ASSERT_EQ(solver.call(11), 0);
    ASSERT_EQ(solver.call(22), 0);
    ASSERT_EQ(solver.solve(33, {2, -3, 9, 9}).error, 0);
    ASSERT_EQ(solver.call(0), 0);
    // The pattern is n, the number of entries, the row starts and the columns. Phase 11 reads no
    // values, phase 22 adds them, and phase 33 adds the first of the two right-hand sides; phase 0
    // writes no file.
    const std::string pattern = "2\n3\n1\n3\n4\n1\n2\n2\n", matrix = pattern + lines({4, 2, 5});
    const auto files = take_files();
    ASSERT_THAT(files, ElementsAre(Pair(named("mat-veldris", "11.iajaa"), pattern),
                                   Pair(named("mat-veldris", "22.iajaa"), matrix),
                                   Pair(named("mat-veldris", "33.iajaa"), matrix + lines({2, -3})),
                                   Pair(named("sol-veldris", "33.iajaa"), lines({1, -1}))));
    EXPECT_EQ(counter_of(std::next(files.begin(), 2)->first), counter_of(files.begin()->first) + 2);
}

TEST_F(Dumps, OfComplexValuesHoldPairsAndMirrorWithoutConjugating) {
    ask_for("MAT");
    ask_for("MTX");
    ask_for("SOL");
    Solver solver(from_rows(4, {{1, {0, 1}}, {0, 2}}));
    solver.iparam(USER_PERM) = 1;
    solver.perm = {1, 2};
    // The solution is 1 + i twice: the first row gives (1 + i) + i(1 + i) = 2i, and the second,
    // with the conjugate -i, gives -i(1 + i) + 2(1 + i) = 3 + i. The solver thus conjugates the
    // mirrored entry, while the mtx file shows it as i.
    ASSERT_EQ(solver.solve(13, {0, 2, 3, 1}).error, 0);
    const auto z = [](int real, int imaginary) { return digit(real) + " " + digit(imaginary); };
    EXPECT_THAT(
        take_files(),
        testing::UnorderedElementsAre(
            Pair(named("mat-veldris", "13.iajaa"), "2\n3\n1\n3\n4\n1\n2\n2\n" + z(1, 0) + "\n" + z(0, 1) + "\n" +
                                                       z(2, 0) + "\n" + z(0, 2) + " \n" + z(3, 1) + " \n"),
            Pair(named("mat-veldris", "13.mtx"),
                 "1 1 " + z(1, 0) + "\n1 2 " + z(0, 1) + "\n2 1 " + z(0, 1) + "\n2 2 " + z(2, 0) + "\n"),
            Pair(named("sol-veldris", "13.iajaa"), z(1, 1) + " \n" + z(1, 1) + " \n")));
}

TEST_F(Dumps, ComeBeforeEveryCheckAndTakeThePrefixCutToFit) {
    ask_for("MTX");
    ask_for("PREFIX", std::string(200, 'p'));
    Solver solver(from_rows(11, {{1, 2}, {0, 3}}));
    // The faulty column shows up in the file although the phase returns -7, so the file can be
    // used to find the fault. The prefix of 200 letters is cut to 31.
    solver.problem.ja[1] = 7;
    EXPECT_EQ(solver.call(11), -7);
    solver.problem.type = 2;
    EXPECT_EQ(solver.call(-22), -1);
    EXPECT_THAT(take_files(), ElementsAre(Pair(named("p{31}", "11.mtx"), "1 1\n1 7\n2 2\n"),
                                          Pair(named("p{31}", "-22.mtx"), testing::StartsWith("1 1 " + lines({1})))));
}

TEST_F(Dumps, OfTheBlockAheadOfASchurComplement) {
    ask_for("MAT_SCHUR");
    Solver solver(from_rows(-2, {{4, 1, 2}, {1, -5, 3}, {2, 3, 6}}));
    solver.iparam(SCHUR_SIZE) = 1;
    ASSERT_EQ(solver.call(12), 0);
    EXPECT_THAT(take_files(), testing::IsEmpty());
    // The leading two rows are written only once matching is on; their upper triangle is 4, 1, -5.
    // The row and column of the complement are left out.
    solver.iparam(MATCHING) = 1;
    ASSERT_EQ(solver.call(12), 0);
    EXPECT_THAT(take_files(), ElementsAre(Pair(named("mat-veldris-schur", "12.iajaa"),
                                               "2\n3\n1\n3\n4\n1\n2\n2\n" + lines({4, 1, -5}))));
}

TEST_F(Dumps, AreLeftOutWhereTheyCannotBeMadeSafely) {
    Solver solver(grid(2, 3, 3));
    // The analysis runs before any file is asked for, so it leaves none, and the handle knows the
    // true number of rows. The counts tried below differ from it, and a dump that believed 1000
    // would run past the arrays.
    ASSERT_EQ(solver.call(12), 0);
    ask_for("MAT");
    ask_for("MTX");
    ask_for("SOL");
    for (int n : {-5, 1000}) {
        Arguments arguments(solver, 33);
        arguments.neqns = &n;
        EXPECT_EQ(arguments.call(), -7);
    }
    Arguments arguments(solver, 23);
    arguments.a = arguments.x = nullptr;
    EXPECT_EQ(arguments.call(), -7);
    // The file cannot be opened there, and the solve has to go on without it.
    ask_for("PREFIX", "no/such/folder");
    EXPECT_TRUE(solves(solver, 23));
    EXPECT_THAT(take_files(), testing::IsEmpty());
}

TEST_F(Dumps, StayInsideCompactColumns) {
    ask_for("MAT");
    ask_for("SOL");
    for (const Problem& problem :
         {from_rows(2, {{4, 1, 0}, {1, 4, 1}, {0, 1, 4}}), from_rows(2, {{1, 0, 0}, {0, 2, 0}, {0, 0, 4}})}) {
        Solver solver(problem);
        solver.set({{PARTIAL_SOLVE, 2}, {RETURN_ORDER, 1}});  // the order overwrites the marks
        for (int phase : {13, 33}) {
            SCOPED_TRACE(testing::Message() << problem.entries() << " entries, phase " << phase);
            if (phase == 13) solver.perm = {0, 1, 0};
            // One row is marked, so only the first value of b is given. The text ends with 4, the
            // last value of the matrix, and the single 0 of b; a 7 would mean that the dump read
            // too far.
            Vector b{0, 7, 7}, x{7, 7, 7};
            EXPECT_EQ(solver.call(phase, b.data(), x.data()), 0);
            EXPECT_THAT(take_files(),
                        ElementsAre(Pair(testing::_, testing::EndsWith(lines({4, 0}))), Pair(testing::_, lines({0}))));
        }
    }
}

TEST_F(Dumps, ThatGrowTooLargeChangeNothing) {
    ask_for("MAT");
    Solver solver(grid(2, 40, 40));
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    // Only the soft limit is lowered; with the hard one untouched the process may raise it again.
    // By default a write past the limit raises a signal that ends the process, so the solver has
    // to get through that and leave a file cut at 1000 bytes.
    const rlimit low{1000, usual.rlim_max};
    setrlimit(RLIMIT_FSIZE, &low);
    const bool solved = solves(solver, 13);
    setrlimit(RLIMIT_FSIZE, &usual);
    EXPECT_TRUE(solved);
    for (const auto& [name, text] : take_files()) EXPECT_EQ(text.size(), 1000) << name;
}

}  // namespace
