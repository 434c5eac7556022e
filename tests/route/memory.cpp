// Lack of memory and leaks on the iterative route. Its records come from malloc, so this program replaces that, unless
// a sanitizer has done so.
#include <atomic>

#include "iterative_solver.hpp"

#ifndef __has_feature
#define __has_feature(feature) 0
#endif
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) && !__has_feature(address_sanitizer) && \
    !__has_feature(thread_sanitizer)

extern "C" {
void* __libc_malloc(size_t);
void* __libc_calloc(size_t, size_t);
void* __libc_realloc(void*, size_t);
void* __libc_memalign(size_t, size_t);
void __libc_free(void*);
}

namespace {

// Atomic, because the compiler takes it for granted that malloc and free change no variable.
thread_local std::atomic<int64_t> until_failure{-1}, blocks_held{0};

template <class Allocate>
void* counted(Allocate allocate, bool is_new = true) {
    if (until_failure >= 0 && until_failure-- == 0) return nullptr;
    blocks_held += is_new;
    return allocate();
}

}  // namespace

void* malloc(size_t bytes) noexcept {
    return counted([&] { return __libc_malloc(bytes); });
}
void* calloc(size_t count, size_t size) noexcept {
    return counted([&] { return __libc_calloc(count, size); });
}
void* realloc(void* memory, size_t bytes) noexcept {
    return counted([&] { return __libc_realloc(memory, bytes); }, !memory);
}
void* aligned_alloc(size_t alignment, size_t bytes) noexcept {
    return counted([&] { return __libc_memalign(alignment, bytes); });
}
// The OpenMP runtime takes its teams from here, and cannot do without them.
extern "C" void* memalign(size_t alignment, size_t bytes) noexcept {
    ++blocks_held;
    return __libc_memalign(alignment, bytes);
}
void free(void* memory) noexcept {
    blocks_held -= memory != nullptr;
    __libc_free(memory);
}

namespace {

using namespace harness;

// Returns false when the call has no allocation of that number.
bool survives_failure_of(int number, const Problem& problem, int phase) {
    IterativeSolver solver(problem);
    solver.dparam(COARSE_SIZE) = 20;
    solver.dparam(INVERSE_BOUND) = 2;
    if (phase == 23) solver.call(12);
    Arguments arguments(solver, phase);
    until_failure = number;
    arguments.call();
    const bool failed = until_failure.exchange(-1) < 0;
    if (arguments.error_value != 0) {
        EXPECT_TRUE(failed);
        EXPECT_EQ(arguments.error_value, VELDRIS_ERROR_ITERATIVE_MEMORY);
        EXPECT_EQ(arguments.call(), 0);
    }
    EXPECT_LT(relative_residual(problem, arguments.solution, arguments.right_side), 1e-6);
    return failed;
}

TEST(IterativeRoute, EachAllocationMayFailWithoutLeakOrHarm) {
    for (auto [type, phase] : {std::pair{-2, 13}, {-2, 23}, {11, 23}}) {
        const Problem problem = mesh(type, 5);
        survives_failure_of(1 << 30, problem, phase);  // the libraries below keep what their first call allocates
        const int64_t before = blocks_held;
        int number = 0;
        for (; survives_failure_of(number, problem, phase); ++number) {
            const int64_t lost = blocks_held - before;
            ASSERT_TRUE(!HasFailure() && lost == 0) << "type " << type << ", allocation " << number << ": " << lost;
        }
        EXPECT_GT(number, 0);
    }
}

}  // namespace
#endif
