/*
 * Finds the limits against which the solver is judged, and reads the memory use of the process
 * from Linux's proc files. Both rates repeat a fixed amount of work through best_time() and divide
 * that amount by the shortest time.
 */
#include "machine.hpp"

#include <malloc.h>

#include <cstring>
#include <fstream>
#include <vector>

#include "common/blas.hpp"

using namespace veldris;

template <class V>
double gemm_rate(int threads) {
    // The orders keep the work of a thread about equal: 2 * 1000^3 = 2.0e9 operations for real
    // numbers and 8 * 640^3 = 2.1e9 for complex ones. Each thread forms a product of its own, and
    // they share just the input.
    constexpr int n = is_complex<V> ? 640 : 1000;
    const std::vector<V> ones(n * n, V(1));
    const DenseView<const V> a{ones.data(), n, n, n};
    std::vector<std::vector<V>> products(threads, ones);
    const double seconds = best_time(0.25, [&] {
#pragma omp parallel num_threads(threads)
        {
            omp_set_num_threads(1);  // for BLAS
            blas::gemm<V>(1, a, blas::Op::plain, a, blas::Op::transposed, 0,
                          {products[omp_get_thread_num()].data(), n, n, n});
        }
    });
    return (is_complex<V> ? 8. : 2.) * n * n * n * threads / seconds;
}
template double gemm_rate<float>(int);
template double gemm_rate<double>(int);
template double gemm_rate<Complex>(int);

double read_rate(int threads) {
    constexpr size_t bytes = 512 << 20, piece = 1 << 20;  // far more than the caches hold
    const std::vector<char> memory(bytes, 1);
    // The memory holds ones, so the search for a zero has to read each piece to its end. The
    // volatile result keeps the compiler from dropping the search.
    const void* volatile found;
    return bytes / best_time(0.15, [&] {
#pragma omp parallel for num_threads(threads)
               for (size_t begin = 0; begin < bytes; begin += piece)
                   if (const void* zero = std::memchr(&memory[begin], 0, piece)) found = zero;
           });
}

// The file gives kilobytes: a line with 204800 kB yields 200. A key that is not found yields 0.
double process_megabytes(const std::string& key) {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with(key)) return std::stod(line.substr(key.size())) / 1024;
    return 0;
}

double reset_peak() {
    // Free heap pages go back to the system first, or they would count as held. The temporary
    // stream is closed at the end of its statement, so the peak is reset before the memory is
    // read.
    malloc_trim(0);
    std::ofstream("/proc/self/clear_refs") << 5;
    return process_megabytes("VmRSS:");
}
