// Matrices that cannot be factorized without interchanges, under random combinations of what changes the meaning of a
// solve: Schur block, marks, stages, transpose; with several factors, changed values and the determinant beside them.
// The judge is dense elimination. More cases: VELDRIS_TEST_SEEDS=100000 test_random
#include <gtest/gtest.h>

#include <algorithm>
#include <numbers>

#include "solver.hpp"
#include "support/dice.hpp"

namespace {

using namespace harness;
using Values = std::vector<Complex>;

constexpr int most_group = 5;

// Groups of unknowns share their pattern, and so a pivot block. Each row has one large entry, in its own group and
// mostly beside the diagonal; all the others together are smaller, so every leading set of groups is well conditioned.
Problem crossed_matrix(Dice& dice, int type, int groups, int size, bool crossed) {
    const Problem shape{type, 0, {}, {}, {}};
    const auto number = [&] { return Complex(dice.signed_unit(), shape.width() == 2 ? dice.signed_unit() : 0); };
    std::vector<Entry> entries;
    // Fills the blocks between two groups in both directions, so the pattern is symmetric. The
    // diagonal positions get an explicit 0, which keeps them in the pattern and leaves the large
    // entries to be added below.
    const auto couple = [&](int g, int h) {
        for (int i = g * size; i < (g + 1) * size; ++i)
            for (int j = h * size; j < (h + 1) * size; ++j)
                for (auto [row, column] : {std::pair(i, j), std::pair(j, i)})
                    entries.push_back({row, column, i == j ? 0 : number()});
    };
    for (int g = 0; g < groups; ++g) {
        for (int h : {g, dice.below(groups), dice.below(groups)}) couple(g, h);
        // A random partner would break the symmetry of the triangular types. There neighbours are
        // paired by `i ^ 1`: in a group of 5, 0 goes with 1 and 2 with 3, while 4 has no neighbour
        // and keeps its large entry on the diagonal.
        std::vector<int> partner = dice.shuffle(size);
        if (shape.triangular())
            for (int i = 0; i < size; ++i) partner[i] = crossed && (i ^ 1) < size ? i ^ 1 : i;
        for (int i = 0; i < size; ++i)
            entries.push_back(
                {g * size + i, g * size + partner[i], type == 2 || type == 4 || dice.one_in(2) ? 200 : -200});
    }
    return from_entries(type, groups * size, std::move(entries));
}

// The leading rows and columns of a matrix, or of its transpose, eliminated from all of it.
struct Reference {
    int n, leading;
    std::vector<Values> a;
    std::vector<int> pivots;
    Complex log_determinant = 0;

    Reference(const Problem& problem, int order, bool transposed) : n(problem.n), leading(order), a(n, Values(n)) {
        for (auto [i, j, value] : entries_of(problem)) (transposed ? a[j][i] : a[i][j]) = value;
        // Only `leading` columns are eliminated but all rows below are updated, so the last rows
        // and columns end as the Schur complement, and the rest holds both triangular factors.
        for (int k = 0; k < leading; ++k) {
            const auto size = [k](const Values& row) { return std::abs(row[k]); };
            // The pivot is sought among the leading rows alone, so a Schur row is never swapped
            // in.
            pivots.push_back(int(std::ranges::max_element(a.begin() + k, a.begin() + leading, {}, size) - a.begin()));
            std::swap(a[k], a[pivots[k]]);
            // An interchange turns the sign, hence the minus. The complex logarithm keeps a sign
            // as an imaginary part of pi: a pivot of -200 without interchange adds about 5.298 +
            // 3.142i.
            log_determinant += std::log(pivots[k] == k ? a[k][k] : -a[k][k]);
            for (int i = k + 1; i < n; ++i) {
                a[i][k] /= a[k][k];
                for (int j = k + 1; j < n; ++j) a[i][j] -= a[i][k] * a[k][j];
            }
        }
    }

    // If the Schur rows take part, they are reduced, and then stand for their part of the solution.
    Values solve(Values y, bool with_schur_rows) const {
        const int end = with_schur_rows ? n : leading;
        // All interchanges may come first, because the elimination swapped whole rows, with the
        // multipliers already stored in them.
        for (int k = 0; k < leading; ++k) std::swap(y[k], y[pivots[k]]);
        for (int i = 0; i < end; ++i)
            for (int k = 0; k < std::min(i, leading); ++k) y[i] -= a[i][k] * y[k];
        // Schur rows are not solved for: their reduced values are used as they are.
        for (int i = leading - 1; i >= 0; --i) {
            for (int j = i + 1; j < end; ++j) y[i] -= a[i][j] * y[j];
            y[i] /= a[i][i];
        }
        return y;
    }
};

class Trial {
public:
    Trial(Dice& dice, int type, int groups, int size, bool bunch_kaufman)
        : dice_(dice), solver_(crossed_matrix(dice, type, groups, size, bunch_kaufman)), n_(groups * size) {
        solver_.max_fac_store = 2;
        solver_.iparam(ORDERING) = dice.below(5);  // no separator cuts a group
        solver_.iparam(BLOCK_SIZE) = size;
        solver_.iparam(SCALING) = dice.below(2);
        solver_.iparam(MATCHING) = dice.below(3);
        solver_.iparam(PIVOTING) = bunch_kaufman;
        solver_.iparam(SINGLE_PRECISION) = dice.one_in(4);
        solver_.iparam(DETERMINANT) = 1;
        // Whole groups, and at most all but one, so something is left to eliminate.
        solver_.iparam(SCHUR_SIZE) = dice.one_in(2) ? size * dice.below(groups) : 0;
        leading_ = n_ - solver_.iparam(SCHUR_SIZE);
        solver_.iparam(PARTIAL_SOLVE) = has_marks_ = dice.one_in(2);
        // With a Schur block the marks are exactly its rows. Without one, the first row of a group
        // decides and the others copy it; row 0 is always marked, so there is at least one mark.
        for (int i = 0; i < n_ && has_marks_; ++i)
            solver_.perm[i] = leading_ < n_ ? i >= leading_ : i % size ? solver_.perm[i - 1] : i == 0 || dice.one_in(3);
        tolerance_ = solver_.iparam(SINGLE_PRECISION) ? 1e-5 : 1e-13;
    }

    void run() {
        ASSERT_EQ(solver_.call(11), 0);
        // The second half takes the flags for changed values. `resize` fills it with zeros, which
        // mean unchanged.
        solver_.problem.ja.resize(2 * solver_.problem.ja.size());
        // Both factors belong to one solver with one array of values, so the values of each are
        // kept here and put in before its turn.
        Vector values[] = {solver_.problem.a, solver_.problem.a};
        for (int round = 0; round < 6 && !testing::Test::HasFailure(); ++round) {
            // The first two rounds factorize both matrices. Later ones pick either, and about half
            // of them solve with the factor kept from before.
            const int number = round < 2 ? round : dice_.below(2);
            solver_.matrix_number = number + 1;
            solver_.problem.a = values[number];
            if (round < 2 || dice_.one_in(2)) change_and_factorize();
            values[number] = solver_.problem.a;
            solve();
        }
    }

private:
    void change_and_factorize() {
        Problem& p = solver_.problem;
        for (int changes = dice_.below(4); changes--;) {
            const int k = dice_.below(p.entries());
            // Only the real part, at `k` times the width, grows by a quarter, and the flag says
            // which entry changed.
            p.a[k * p.width()] *= 1.25;
            p.ja[p.entries() + k] = 1;
        }
        solver_.iparam(THREADS) = dice_.among({1, 3, 8});
        solver_.iparam(CHANGED_VALUES) = !dice_.one_in(3);
        if ((p.type == -2 || p.type == 11) && dice_.one_in(3)) solver_.iparam(PIVOTING) = 2;  // scale anew from now on
        ASSERT_EQ(solver_.call(22), 0);
        std::fill(p.ja.begin() + p.entries(), p.ja.end(), 0);
        EXPECT_EQ(solver_.iparam(PERTURBED_PIVOTS), 0);
        const Complex expected = Reference(p, leading_, false).log_determinant;
        EXPECT_NEAR(solver_.dparam(LOG_DETERMINANT), expected.real(), 10 * n_ * tolerance_);
        if (p.width() == 1 || p.hermitian()) return;
        // The phases may differ by whole turns; `remainder` brings the difference into the range
        // from -pi to pi.
        EXPECT_NEAR(std::remainder(solver_.dparam(DETERMINANT_PHASE) - expected.imag(), 2 * std::numbers::pi), 0,
                    n_ * tolerance_);
    }

    void solve() {
        const Problem& p = solver_.problem;
        // A solve in one go, listed twice to come up more often, or split into two or three
        // stages.
        const std::vector<int> chains[] = {{0}, {0}, {1, 2}, {-1, -2, -3}}, &stages = chains[dice_.below(4)];
        const int partial = has_marks_ ? dice_.below(3) : 0, columns = dice_.among({1, 1, 3, 9, 20});
        solver_.iparam(PARTIAL_SOLVE) = partial;
        solver_.iparam(TRANSPOSED) = dice_.below(2);
        solver_.iparam(THREADS) = dice_.among({1, 3, 8});
        const Reference reference(p, leading_, solver_.iparam(TRANSPOSED) && !p.triangular());
        const bool condenses = stages.size() > 1 && (p.type < 0 || p.type == 6);
        const auto counts = [&](int i) { return partial == 0 || solver_.perm[i]; };

        Vector x, expected;  // NaN where nothing is promised
        for (int column = 0; column < columns; ++column) {
            Values b(n_);
            for (int i = 0; i < n_; ++i)
                if (counts(i)) b[i] = {dice_.signed_unit(), p.width() == 2 ? dice_.signed_unit() : 0};
            const Values solution = reference.solve(b, condenses);
            // With 2 the vectors hold the marked rows alone, packed together; with 1 they keep
            // their full length, and unmarked rows are not compared.
            for (int i = 0; i < n_; ++i)
                for (int part = 0; part < p.width() && (partial < 2 || counts(i)); ++part) {
                    x.push_back(part ? b[i].imag() : b[i].real());
                    expected.push_back(!counts(i) ? NAN : part ? solution[i].imag() : solution[i].real());
                }
        }
        // The stages work in place, the next taking over what the last left in `x`, so they must
        // run in this order.
        for (int stage : stages) {
            solver_.iparam(STAGE) = stage;
            ASSERT_EQ(solver_.call(33, x.data(), x.data(), columns), 0);
        }
        for (size_t k = 0; k < x.size(); ++k) {
            if (std::isnan(expected[k])) continue;
            // Relative, with a floor: entries below 0.01 in size are judged as if they were 0.01,
            // so in double precision to within 1e-15.
            ASSERT_NEAR(x[k], expected[k], tolerance_ * std::max(0.01, std::abs(expected[k])))
                << "entry " << k << ", " << stages.size() << " stages, iparam(31) = " << partial;
        }
    }

    Dice& dice_;
    Solver solver_;
    int n_, leading_;
    bool has_marks_;
    double tolerance_;
};

TEST(Features, AgreeWithDenseEliminationInEveryCombination) {
    for (int seed = 0, seeds = seeds_or(600); seed < seeds && !HasFailure(); ++seed) {
        Dice dice(seed);
        const int type = all_types[dice.below(std::size(all_types))], size = 2 + dice.below(most_group - 1);
        // At most 64 unknowns in all: groups of 5 allow up to 12 of them.
        const int groups = 1 + dice.below(64 / size);  // no pivot block ends inside a group
        const bool bunch_kaufman = (type < 0 || type == 6) && !dice.one_in(3);
        SCOPED_TRACE(testing::Message() << "seed " << seed << ", type " << type << ", " << groups << " x " << size);
        Trial(dice, type, groups, size, bunch_kaufman).run();
    }
}

}  // namespace
