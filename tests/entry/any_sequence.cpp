// Phases and exports in any order on one handle, with any number in any entry of iparam, and now and then a broken
// pattern or a null array: a call may fail, but it neither crashes nor calls a wrong result a success.
// More cases: VELDRIS_TEST_SEEDS=100000 test_entry --gtest_filter='AnySequence*'
#include <climits>
#include <filesystem>
#include <numeric>

#include "inverse/reference.hpp"
#include "support/dice.hpp"

namespace {

using namespace harness;
using testing::AnyOf;
using testing::Each;

constexpr double roughly = 1e-5;  // a factor may be in single precision
constexpr double iterative_tolerance = 1e-8;

auto between(int least, int most) { return testing::AllOf(testing::Ge(least), testing::Le(most)); }

// The largest entry of diag(A Z) - I, which needs Z only on the pattern of a grid.
double inverse_defect(const Problem& matrix, const Problem& inverse) {
    const Dense z = dense(inverse);
    std::vector<Complex> sums(matrix.n, -1);
    for (const auto& [row, column, entry] : entries_of(matrix)) sums[row] += entry * z[column][row];
    double worst = 0;
    for (Complex sum : sums) worst = std::isfinite(std::abs(sum)) ? std::max(worst, std::abs(sum)) : INFINITY;
    return worst;
}

class Walk : Dice {
public:
    explicit Walk(unsigned seed)
        : Dice(seed),
          grid_(grid(all_types[below(9)], among({1, 2, 5, 14}), among({1, 3, 15}))),
          solver_(grid_, 3),
          n_(grid_.n) {
        solver_.max_fac_store = 2;
        const double for_iterations[] = {300, iterative_tolerance, 1. * among({5000, 8}), 10, 0.01, 0.005, 10, 500, 25};
        std::ranges::copy(for_iterations, solver_.doubles);
    }

    void step() {
        change_settings();
        if (below(6) == 0) {
            output_of([&] { check_schur_entries(); });
            output_of([&] { check_factor_exports(); });
            return;
        }
        const int phase = among({11, 12, 12, 13, 13, 22, 23, 23, 33, 33, 33, -22, -22, -22, 0, -1, 14, 7});
        SCOPED_TRACE(testing::Message() << "phase " << phase);
        run(phase);
    }

private:
    // What the caller knows of one matrix number.
    struct Known {
        int version = 0;         // of the values
        bool perturbed = false;  // the factor may be that of a nearby matrix
    };

    Known& known() { return known_[solver_.matrix_number]; }

    void change_settings() {
        for (int changes = among({0, 0, 1, 4}); changes--;)
            solver_.integers[below(64)] = among({INT_MIN, -99, -61, -12, -3, -1, 0, 0, 1, 1, 2, 3, 5, 62, INT_MAX});
        for (int changes = below(3); changes--;)
            solver_.iparam(among({4, 8, 11, 13, 21, 29, 37, 38, 41, 50, 51, 52})) = among({0, 0, 1, 1, 2, 4});
        solver_.iparam(ITERATIVE) = among({0, 0, 0, 1, solver_.iparam(ITERATIVE)});
        solver_.iparam(INVERSE_KEEPS_FACTOR) = among({0, 1, 2, solver_.iparam(INVERSE_KEEPS_FACTOR)});
        solver_.matrix_number = among({1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 0, 3});
        solver_.message_level = among({0, 0, 1, -1});
        std::iota(solver_.perm.begin(), solver_.perm.end(), 1);
        if (solver_.iparam(USER_PERM) <= 0) std::ranges::generate(solver_.perm, [&] { return below(2); });
    }

    // Versions differ in how much the diagonal dominates.
    Problem matrix_of(int version) const {
        std::vector<Entry> entries = entries_of(grid_);
        for (Entry& entry : entries) entry.value *= entry.row == entry.column ? 1 + 0.25 * version : 1;
        return from_entries(grid_.type, n_, entries);
    }

    // With marks for iparam(41), and room for iparam(37).
    void hand_over(const Problem& matrix, bool changed) {
        Problem& given = solver_.problem = matrix;
        given.ja.resize(2 * matrix.ja.size(), changed);
        given.a.resize(2 * matrix.a.size());
        if ((matrix.type == 2 || matrix.type == 4) && below(3) == 0) given.type = -matrix.type;
    }

    void spoil(Arguments& arguments) {
        const int outside = among({INT_MIN, -1, 0, n_ + 1, INT_MAX});
        switch (below(12)) {
            case 0: arguments.a = nullptr; break;
            case 1: arguments.ia = nullptr; break;
            case 2: arguments.ja = nullptr; break;
            case 3: arguments.perm = nullptr; break;
            case 4: arguments.b = nullptr; break;
            case 5: arguments.x = nullptr; break;
            case 6: arguments.iparam = nullptr; break;
            case 7: arguments.dparam = nullptr; break;
            case 8: arguments.ia[below(n_)] = among({INT_MIN, 0, INT_MAX}); break;
            case 9: arguments.ia[n_] = among({INT_MIN, 0, n_}); break;
            default: arguments.ja[below(grid_.entries())] = outside;
        }
    }

    void run(int phase) {
        const bool iterative = solver_.iparam(ITERATIVE) == 1 && phase != -22;
        const bool brings_values = phase == 12 || phase == 13 || phase == 22 || phase == 23;
        const int version = brings_values ? among({known().version, below(3)}) : known().version;
        const Problem matrix = matrix_of(version);
        hand_over(matrix, version != known().version);

        Arguments arguments(solver_, phase);
        arguments.columns = among({1, 3});
        const Vector b = random_vector(matrix, arguments.columns);
        Vector given = b, x(b.size());
        arguments.b = given.data();
        arguments.x = x.data();
        if (below(8) == 0) spoil(arguments);
        int error = 0;
        output_of([&] { error = arguments.call(); });
        if (iterative)
            EXPECT_THAT(error, AnyOf(between(-7, 0), between(-103, -100)));
        else
            EXPECT_THAT(error, between(-7, n_ == 1 ? 1 : 0));  // a diagonal matrix names its faulty row

        if (!iterative && arguments.iparam) remember(phase, version, error == -1 || error == -7);
        if (error != 0) return;
        if (phase == -22) check_inverse(matrix);
        if (phase % 10 != 3) return;
        if (iterative)
            EXPECT_LE(relative_residual(matrix, x, b), 1.001 * iterative_tolerance);
        else
            check_solution(matrix, x, b);
    }

    // Also a call that is refused may have got as far as a new analysis.
    void remember(int phase, int version, bool refused) {
        if (phase > 0 && !refused) known() = {version, solver_.iparam(PERTURBED_PIVOTS) > 0};
        if (phase / 10 != 1) return;
        const int asked = solver_.iparam(USE_ENTRIES) == 1 ? solver_.iparam(SCHUR_SIZE) : 0;
        schur_order_ = asked > 0 && asked <= n_ ? asked : 0;
        has_marks_ = solver_.iparam(PARTIAL_SOLVE) > 0;
    }

    void check_solution(const Problem& matrix, const Vector& x, const Vector& b) {
        const bool in_part =
            schur_order_ > 0 || has_marks_ || solver_.iparam(PARTIAL_SOLVE) > 0 || solver_.iparam(STAGE) != 0;
        if (in_part || solver_.iparam(KRYLOV) == -12) return;  // the last asks for one digit
        const bool transposed =
            solver_.iparam(TRANSPOSED) != 0 && solver_.iparam(TRANSPOSED) != -1 && !matrix.triangular();
        EXPECT_LT(backward_error(matrix, x, b, transposed), roughly);
    }

    void check_inverse(const Problem& matrix) {
        if (solver_.iparam(INVERSE_KEEPS_FACTOR) < 0 || solver_.iparam(INVERSE_KEEPS_FACTOR) > 2 || known().perturbed)
            return;
        Problem inverse = solver_.problem;
        if (solver_.iparam(INVERSE_IN_FULL) == 1) inverse.type = matrix.width() == 1 ? 11 : 13;
        EXPECT_LT(inverse_defect(matrix, inverse), roughly);
    }

    void check_schur_entries() {
        const int order = schur_order_, width = grid_.width(), one = 1;
        Vector values(order * order * width + 1, NAN);
        std::vector<int> starts(order + 1), columns(order * order + 1);
        veldris_get_schur(solver_.handle, nullptr, &solver_.matrix_number, nullptr, values.data(), starts.data(),
                          columns.data());
        const int entries = std::max(starts[order] - 1, 0);
        const bool single = entries > 0 && std::isnan(values[entries * width - 1]);  // floats fill only half

        const double doubles[] = {0, 1};
        const float floats[] = {0, 1};
        Vector block(values.size());
        int error = 99;
        veldris_add_schur(&one, &one, &order, &order, doubles,
                          single ? static_cast<const void*>(floats + 1) : doubles + 1, block.data(), &order,
                          solver_.handle, nullptr, &solver_.matrix_number, nullptr, &error);
        EXPECT_THAT(error, entries > 0 ? between(0, 1) : between(-1, order > 0 ? -1 : 0));
        if (entries == 0 || known().perturbed) return;

        const auto at = [&](const Vector& from, int k) {
            float narrow;
            std::memcpy(&narrow, reinterpret_cast<const char*>(from.data()) + k * sizeof narrow, sizeof narrow);
            return single ? Complex(narrow) : value(from, width, k);
        };
        const Dense expected = schur_complement(dense(matrix_of(known().version)), order);
        for (int row = 0; row < order; ++row)
            for (int k = starts[row] - 1; k < starts[row + 1] - 1; ++k) {
                const int column = columns[k] - 1;
                ASSERT_LT(std::abs(at(values, k) - expected[row][column]), roughly);
                if (error != 0) continue;
                ASSERT_LT(std::abs(at(block, column + row * order) - expected[column][row]), roughly);
            }
    }

    // What they write, if anything, is a lower triangle.
    void check_factor_exports() {
        const int most = n_ * (n_ + 1) / 2;
        Vector values(most * grid_.width()), diagonal(n_ * grid_.width());
        std::vector<int> starts(n_ + 1), rows(most), order(n_), positions(n_), unread(n_ + 1);
        const auto check_columns = [&](int first_start) {
            for (int j = 0; j < n_ && starts[n_] > 0; ++j) {
                const std::vector column(&rows[0] + starts[j] - first_start, &rows[0] + starts[j + 1] - first_start);
                ASSERT_THAT(column, Each(between(j + 1, n_)));
            }
            EXPECT_TRUE(std::ranges::all_of(values, [](double v) { return std::isfinite(v); }));
            starts[n_] = 0;
        };
        int supernodes = 0;
        veldris_get_factor_csc(solver_.handle, values.data(), starts.data(), rows.data(), diagonal.data(),
                               unread.data(), unread.data(), order.data(), positions.data(), unread.data(), &supernodes,
                               solver_.matrix_number);
        check_columns(1);
        veldris_get_inverse_factor_csc(solver_.handle, values.data(), starts.data(), rows.data(), order.data(),
                                       solver_.matrix_number);
        check_columns(0);

        double* blocks = nullptr;
        int *supernode_starts, *lists, *view_of_order;
        int64_t *column_starts, *list_starts;
        veldris_get_factor_fenwa(solver_.handle, solver_.matrix_number, &supernodes, &blocks, &supernode_starts,
                                 &column_starts, &list_starts, &lists, &view_of_order);
        if (!blocks) return;
        EXPECT_EQ(blocks[0], diagonal[0]);
        EXPECT_EQ(blocks[column_starts[n_] - 2], diagonal[n_ - 1]);
    }

    const Problem grid_;
    Solver solver_;
    const int n_;
    Known known_[4];
    int schur_order_ = 0;
    bool has_marks_ = false;
};

TEST(AnySequence, OfCallsEndsInAnErrorOrTheSolution) {
    for (int seed = 0, seeds = seeds_or(300); seed < seeds && !HasFailure(); ++seed) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        Walk walk(seed);
        for (int step = 0; step < 30 && !HasFailure(); ++step) walk.step();
    }
    for (const auto& file : std::filesystem::directory_iterator(".")) std::filesystem::remove(file);
}

}  // namespace
