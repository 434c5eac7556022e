// The work of an accepted call: analysis, factorization and solve, with the decisions between them. They write their
// results into the caller's control arrays and throw Complaint, Failure, FileFailure or OutOfMemory.
#pragma once

#include <omp.h>

#include "entry/solver.hpp"

namespace veldris {

// What a call has done so far. It reaches the control record at the end, when overlapping solves take turns.
struct Journal {
    std::array<std::optional<double>, step_count> seconds;
    bool factorized = false;
    std::optional<PivotTally> pivots;         // of the factor that was made or used, as the caller is told
    std::optional<double> relative_residual;  // if residuals were corrected
    int correction_steps = 0;
    std::optional<IterationOptions> iteration;  // the last one of CG or CGS

    std::optional<double>& operator[](Step step) { return seconds[int(step)]; }

    template <class Work>
    double time(Step step, Work work) {
        const double start = omp_get_wtime();
        work();
        const double taken = omp_get_wtime() - start;
        (*this)[step] = (*this)[step].value_or(0) + taken;
        return taken;
    }
};

struct Request {
    const Call& call;
    const Settings& settings;
    Solver& solver;
    const Ledger& ledger;
    Journal& journal;
};

void run_analysis(const Request& request);
void run_factorization_and_solve(const Request& request);
int run_selected_inversion(const Call& call, Solver& solver);  // returns the error code

// iparam(18), if the caller asks for it.
inline void report_factor_entries(const Call& call, const Analysis& analysis) {
    int& entries = call.iparam[VELDRIS_IPARAM_FACTOR_ENTRIES];
    if (entries < 0) entries = reported_count(analysis.l_entries + analysis.u_entries);
}

inline int saturated(int64_t count) { return int(std::min<int64_t>(count, INT_MAX)); }

}  // namespace veldris
