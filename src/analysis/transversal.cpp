// Pothen and Fan: in each round every free row searches depth first for a path to a free column, and no two searches
// enter the same column. A round thus takes linear time. Few are needed if they read the rows from alternate ends.
#include "analysis/transversal.hpp"

#include <utility>

namespace veldris {
namespace {

class Paths {
public:
    Paths(const Weights& weights, Array<int>& row_of)
        : weights_(weights), row_of_(row_of), entered_in_(weights.columns), unseen_(weights.start) {}

    bool augment(int root, int round) {
        for (path_.assign(1, {root}); !path_.empty();) {
            Step& step = path_.back();
            if ((step.column = free_column(step.row)) >= 0) {
                for (const Step& taken : path_) row_of_[taken.column] = taken.row;
                return true;
            }
            if (enter_next_column(step, round))
                path_.push_back({row_of_[step.column]});
            else
                path_.pop_back();
        }
        return false;
    }

private:
    struct Step {
        int row, column = -1;
        size_t tried = 0;  // entries of the row
    };

    // No column ever becomes free, so each entry is looked at once.
    int free_column(int i) {
        while (unseen_[i] < weights_.start[i + 1])
            if (const int j = weights_.entries[unseen_[i]++].column; row_of_[j] < 0) return j;
        return -1;
    }

    bool enter_next_column(Step& step, int round) {
        for (const auto row = weights_.row(step.row); step.tried < row.size();) {
            const size_t k = step.tried++;
            step.column = row[round % 2 ? k : row.size() - 1 - k].column;
            if (std::exchange(entered_in_[step.column], round) != round) return true;
        }
        return false;
    }

    const Weights& weights_;
    Array<int>& row_of_;
    Array<int> entered_in_;  // by column: the last round
    Array<int> unseen_;      // by row: the first entry whose column may be free
    Array<Step> path_;
};

}  // namespace

Array<int> largest_transversal(const Weights& weights, Array<int> row_of) {
    Array<char> assigned(weights.rows());
    for (int i : row_of)
        if (i >= 0) assigned[i] = true;
    Paths paths(weights, row_of);
    for (int round = 1, found = 1; std::exchange(found, 0) > 0; ++round)
        for (int i = 0; i < weights.rows(); ++i)
            if (!assigned[i]) found += assigned[i] = paths.augment(i, round);
    return row_of;
}

}  // namespace veldris
