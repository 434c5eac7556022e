// What this machine can do at best: the rate of dense products, and the rate at which memory is read.
#pragma once

#include <omp.h>

#include <algorithm>
#include <string>

// The shortest time of a run: of one at least, and of as many as begin within `seconds`.
template <class Work>
double best_time(double seconds, Work work) {
    const double deadline = omp_get_wtime() + seconds;
    double best = 1e300;
    do {
        const double start = omp_get_wtime();
        work();
        best = std::min(best, omp_get_wtime() - start);
    } while (omp_get_wtime() < deadline);
    return best;
}

template <class V>
double gemm_rate(int threads);  // real operations a second, all threads together
double read_rate(int threads);  // bytes a second

double process_megabytes(const std::string& key);  // "VmRSS:" what it holds, "VmHWM:" its peak
double reset_peak();                               // to what the process holds now, which is returned
