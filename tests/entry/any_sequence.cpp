// Phases in any order, with any number in any entry of iparam: a call may fail, but it neither crashes nor calls a
// wrong solution a success. More cases: VELDRIS_TEST_SEEDS=100000 test_entry --gtest_filter='AnySequence*'
#include <climits>
#include <numeric>
#include <random>

#include "caller.hpp"

namespace {

using namespace harness;

class Walk {
public:
    explicit Walk(unsigned seed)
        : random_(seed), solver_(grid(all_types[below(9)], among({1, 2, 5, 14}), among({1, 3, 15})), 3) {
        solver_.problem.ja.resize(2 * solver_.problem.entries());  // marks for iparam(41): no value changes
        solver_.max_fac_store = 2;
    }

    void step() {
        for (int changes = below(5); changes--;)
            solver_.integers[below(64)] = among({INT_MIN, -99, -61, -12, -3, -1, 0, 0, 1, 1, 2, 3, 5, 62, INT_MAX});
        if (solver_.iparam(32) == 1) solver_.iparam(32) = 0;
        solver_.matrix_number = among({1, 1, 1, 1, 2, 2, 2, 0, 3});
        solver_.message_level = among({0, 0, 1, -1});
        std::iota(solver_.perm.begin(), solver_.perm.end(), 1);
        if (solver_.iparam(5) <= 0) std::ranges::generate(solver_.perm, [&] { return below(2); });

        const int phase = among({11, 12, 13, 13, 22, 23, 23, 33, 33, 33, 0, -1, -22, 14, 7});
        if (phase / 10 == 1) has_schur_block_ = solver_.iparam(38) > 0;
        has_marks_ |= solver_.iparam(31) > 0;
        Vector b = random_vector(solver_.problem, among({1, 3}));
        Solver::Solution solution{};
        const Problem matrix = solver_.problem;  // phase -22 overwrites it, and may need twice the room
        solver_.problem.a.resize(2 * matrix.a.size());
        output_of([&] { solution = solver_.solve(phase, b); });
        solver_.problem = matrix;
        EXPECT_THAT(solution.error, testing::AllOf(testing::Le(0), testing::Ge(-7)));
        if (solution.error != 0 || phase % 10 != 3 || has_schur_block_ || has_marks_ || solver_.iparam(26)) return;
        const bool transposed = solver_.iparam(12) != 0 && solver_.iparam(12) != -1 && !solver_.problem.triangular();
        EXPECT_LT(backward_error(solver_.problem, solution.x, b, transposed), 1e-5) << "phase " << phase;
    }

private:
    int below(int limit) { return int(random_() % limit); }
    int among(std::initializer_list<int> values) { return values.begin()[below(int(values.size()))]; }

    std::mt19937 random_;
    Solver solver_;
    bool has_schur_block_ = false, has_marks_ = false;
};

TEST(AnySequence, OfCallsEndsInAnErrorOrTheSolution) {
    const char* wanted = std::getenv("VELDRIS_TEST_SEEDS");
    for (int seed = 0, seeds = wanted ? std::atoi(wanted) : 300; seed < seeds && !HasFailure(); ++seed) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        Walk walk(seed);
        for (int step = 0; step < 20; ++step) walk.step();
    }
}

}  // namespace
