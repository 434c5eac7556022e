/*
 * Translates between a weight matrix with its duals and the form the assignment search takes,
 * where logarithms are negated duals: v changes sign on the way in, both results on the way out.
 */
#include "analysis/stored_weights.hpp"

#include <limits>

namespace veldris {

Weights stored_weights(Csr<double> w) {
    Weights weights;
    weights.columns = int(w.cols);
    weights.start.reserve(size_t(w.rows) + 1);
    weights.entries.reserve(w.entries());
    weights.start.push_back(0);
    for (Index i = 0; i < w.rows; ++i) {
        for (Index k : w.row(i))
            if (is_finite(w.values[k])) weights.entries.push_back({int(w.columns[k]), w.values[k]});
        // Pushed even for a row that kept nothing, so that row i always spans start[i] to start[i
        // + 1].
        weights.start.push_back(int(weights.entries.size()));
    }
    return weights;
}

Array<double> start_from_duals(const double* v, int columns) {
    Array<double> start(columns);
    if (v) std::transform(v, v + columns, start.begin(), [](double dual) { return is_finite(dual) ? -dual : 0; });
    return start;
}

void turn_into_duals(Assignment& assignment, Csr<double> w) {
    for (double& log : assignment.column_log) log = -log;
    for (Index i = 0; i < w.rows; ++i)
        assignment.row_log[i] = w.length(i) == 0 ? std::numeric_limits<double>::lowest() : -assignment.row_log[i];
}

}  // namespace veldris
