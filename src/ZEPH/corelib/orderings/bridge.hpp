// What the sources of this folder share: their contracts, and the way from a record to the direct solver's algorithms.
#pragma once

#include "ZEPH/corelib/matrices/smat_utils.hpp"
#include "common/failure.hpp"
#include "common/matrix.hpp"

namespace veldris::zeph {

// The name of a source, with the checks that many orderings make.
struct OrderingSource : Source {
    using Source::Source;

    void require_square(const smat& a, const char* function = __builtin_FUNCTION()) const {
        require(a.m == a.n, "A->m == A->n", function);
    }
    void require_permutation(const perm& p, const char* text, const char* function = __builtin_FUNCTION()) const {
        require(is_permutation(p, [](const char* why) { log_error("%s", why); }), text, function);
    }
    // p is there and fits a square matrix.
    perm& fitting(const smat& a, perm* p, const char* function = __builtin_FUNCTION()) const {
        require(p, "perm", function);
        require(a.m == p->n, "A->m == perm->n", function);
        require_square(a, function);
        return *p;
    }
};

inline constexpr OrderingSource reorder_source{"src/ZEPH/corelib/smat_reorder"};
inline constexpr OrderingSource reorder_ext_source{"src/ZEPH/corelib/smat_reorder_ext"};
inline constexpr OrderingSource symmatch_source{"src/ZEPH/corelib/smat_symmatch"};

[[noreturn]] inline void stop_at_bad_index() { stop(Ending::contract, "A row start or column index is out of range."); }
[[noreturn]] inline void stop_without_memory() { stop(Ending::memory, "ERROR during memory allocation!\n"); }

// The result of body(). What the direct solver's algorithms throw in it becomes a stop.
template <class Body>
auto stop_on_failure(Body body) {
    try {
        return body();
    } catch (const std::bad_alloc&) {
    } catch (const Failure& failure) {
        if (failure.error == Error::input) stop_at_bad_index();
        if (failure.error == Error::ordering) stop(Ending::contract, "The ordering failed.");
    }
    stop_without_memory();  // a count beyond 31 bits is a lack of it to the caller
}

// Of a square matrix. Throws count_overflow.
inline Pattern pattern_of(const smat& a) {
    if (!std::in_range<int>(a.m) || !std::in_range<int>(a.ia[a.m])) throw count_overflow;
    return {int(a.m), reinterpret_cast<const int32_t*>(a.ia), reinterpret_cast<const int32_t*>(a.ja), 0};
}

// 0 where nothing is stored.
inline double diagonal_size(const smat& matrix, Index i) {
    return visit(matrix, [&](auto a) { return modulus(a.value_or_zero(a.find(i, i))); });
}

}  // namespace veldris::zeph
