// Small exported services with arguments by reference: clocks, the thread count, norms, connected components, and
// names that only have to exist.
#include <omp.h>
#include <sys/times.h>
#include <unistd.h>
#include <zeph/report.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "common/matrix.hpp"
#include "common/scalar.hpp"
#include "entry/entry.hpp"
#include "entry/print.hpp"

using namespace veldris;

namespace {

// Gives 0 if nothing stands off the diagonal. A NaN modulus loses the comparison inside std::max
// and leaves the maximum as it was.
template <class V>
double largest_off_diagonal(const Pattern& pattern, const V* a) {
    double largest = 0;
    for (int row = 0; row < pattern.n; ++row)
        for (int k = pattern.begin(row); k < pattern.end(row); ++k)
            if (pattern.column(k) != row) largest = std::max(largest, modulus(a[k]));
    return largest;
}

}  // namespace

void veldrisloginit_c_() { zeph_log_init(); }

void timer_veldris_(double* seconds) { *seconds = omp_get_wtime(); }

// The tick rate is looked up only when the caller passes 0, so a caller that keeps the variable
// pays for sysconf once. Masking to 31 bits keeps the count from going negative, but it wraps: at
// 100 ticks per second after about 248 days.
void my_ftime_veldris_(tms* process_times, int* ticks_per_second, int* ticks) {
    if (*ticks_per_second == 0) *ticks_per_second = int(sysconf(_SC_CLK_TCK));
    *ticks = int(times(process_times) & INT32_MAX);
}

// The setting is read up to its first character that is no digit, so "8,2" gives 8 and a text
// without a leading number gives 0.
void get_proc_veldris_(int* threads) {
    static std::atomic<bool> reminded{false};
    if (const char* setting = std::getenv("OMP_NUM_THREADS")) {
        *threads = int(std::strtol(setting, nullptr, 10));
        std::printf("Using %d CPUS for the factorization \n ", *threads);
    } else {
        *threads = omp_get_max_threads();
        // The exchange lets one thread alone see false, so the reminder appears once per process
        // even if several threads call together.
        if (!reminded.exchange(true)) std::printf("Please set environment variable OMP_NUM_THREADS");
    }
    // The reminder ends without a line break, so a line-buffered stdout would hold it back without
    // this.
    std::fflush(stdout);
}

void maxnorm_a_(const int* n, const void*, const int* ia, const int* ja, const double* a, double* norm) {
    *norm = largest_off_diagonal({*n, ia, ja}, a);
}

void c_maxnorm_a_(const int* n, const void*, const int* ia, const int* ja, const void* a, double* norm) {
    *norm = largest_off_diagonal({*n, ia, ja}, static_cast<const Complex*>(a));
}

// By breadth-first search.
void connected_sets_fc_(const int* n, const int* xadj, const int* adjncy, int* component, int* queue, int* count,
                        int* sizes, int* first_vertices, int* largest, int* largest_size, int* largest_end,
                        int* largest_degree, int* status) {
    // A negative n counts as 0; then no array is touched and the scalars keep their starting
    // values.
    const Pattern graph{std::max(*n, 0), xadj, adjncy};
    // On entry count is the room in sizes and first_vertices, on return the number of components.
    // It must be saved before the next line clears it.
    const int capacity = *count;
    *count = *largest = *largest_size = *largest_degree = *status = 0;
    *largest_end = 1;
    std::fill_n(component, graph.n, 0);
    // queued runs on from one component to the next, so the queue ends up holding them back to
    // back. With three vertices and the one edge 1-3, the queue becomes 1, 3, 2, the components 1,
    // 2, 1 and the sizes 2, 1.
    for (int root = 0, queued = 0; root < graph.n; ++root) {
        if (component[root]) continue;
        const int begin = queued, number = ++*count;
        // Marks a vertex when it enters the queue, not when it is visited. So none enters twice,
        // and a queue of n places is enough.
        const auto reach = [&](int vertex) {
            if (component[vertex]) return;
            component[vertex] = number;
            queue[queued++] = vertex + 1;
        };
        reach(root);
        // reach moves the end of this loop while it runs; it stops once no vertex of the component
        // adds another.
        for (int next = begin; next < queued; ++next) {
            const int vertex = queue[next] - 1;
            *largest_degree = std::max(*largest_degree, graph.end(vertex) - graph.begin(vertex));
            for (int k = graph.begin(vertex); k < graph.end(vertex); ++k) reach(graph.column(k));
        }
        // A component beyond the caller's room is still labelled, queued and counted, but gets no
        // size and cannot become the largest. The returned count may thus exceed the count passed
        // in.
        if (number > capacity) continue;
        const int size = sizes[number - 1] = queued - begin;
        first_vertices[number - 1] = root + 1;
        // Strictly greater, so of equal components the first stays. Its vertices fill the
        // one-based queue places from largest_end - largest_size to largest_end - 1.
        if (size > *largest_size) {
            *largest = number;
            *largest_size = size;
            *largest_end = queued + 1;
        }
    }
}

// The destination comes first here and last in setj8_comi_. Copying bytes spares both from needing
// an aligned address.
void getj8_comi_(void* to, const void* from) { std::memcpy(to, from, sizeof(int64_t)); }
void setj8_comi_(const void* from, void* to) { std::memcpy(to, from, sizeof(int64_t)); }

void open_stat_(const void*, const char*, const int*, const char*, int* status) { *status = 0; }
void r8write_() { print_line(stderr, "%s", ""); }

// Debugging printers and scratch-file routines without effect.
void prtcvs_veldris_() {}
VELDRIS_ALIAS(prtivl_veldris_, prtcvs_veldris_)
VELDRIS_ALIAS(prtivs_veldris_, prtcvs_veldris_)
VELDRIS_ALIAS(prtrvs_veldris_, prtcvs_veldris_)
VELDRIS_ALIAS(br8read_, prtcvs_veldris_)
VELDRIS_ALIAS(r8read_, prtcvs_veldris_)
VELDRIS_ALIAS(br8write_, prtcvs_veldris_)
VELDRIS_ALIAS(bi4read_, prtcvs_veldris_)
VELDRIS_ALIAS(i4read_, prtcvs_veldris_)
VELDRIS_ALIAS(bi4write_, prtcvs_veldris_)
VELDRIS_ALIAS(i4write_, prtcvs_veldris_)
VELDRIS_ALIAS(r84rewind_, prtcvs_veldris_)
