// Further handles for an analysed pattern. They share the analysis, which never changes, and nothing else.
#include <algorithm>

#include "entry/entry.hpp"
#include "entry/solver.hpp"

using namespace veldris;

namespace {

// Does nothing if either array is null, so a caller may leave out the dparam arrays.
template <class T>
void copy_parameters(const T* from, T* to) {
    if (from && to) std::copy_n(from, VELDRIS_PARAMETERS, to);
}

}  // namespace

VELDRIS_EXPORT int veldris_copy_symbolic_factor_single(void* source, void* target, const int* source_iparam,
                                                       int* target_iparam, const double* source_dparam,
                                                       double* target_dparam, const int* /* neqns */,
                                                       const int* max_fac_store) {
    // A handle copied onto itself must stop here: the fill below would wipe the very analysis that
    // is to be shared.
    if (target == source) return 0;
    copy_parameters(source_iparam, target_iparam);
    copy_parameters(source_dparam, target_dparam);
    void** handle = static_cast<void**>(target);
    // The target may be raw storage, since its words are cleared here without being read first.
    std::fill_n(handle, VELDRIS_HANDLE_WORDS, nullptr);
    // A source without an analysis is no error: the parameters are copied, the target stays an
    // empty handle and the result is 0.
    if (!analysis_of(source)) return 0;
    try {
        Solver::set_up(handle, *max_fac_store).share_analysis_of(static_cast<void**>(source), handle);
    } catch (const std::bad_alloc&) {
        Solver::release(handle);  // the target's first factorization will say that it has no analysis
    }
    return 0;
}

VELDRIS_EXPORT void veldris_delete_symbolic_factor_single(void* handle, const int* /* iparam */) {
    Solver::release(static_cast<void**>(handle));
}

void veldris_copy_symbolic_factor1(void* handles, int* iparams, double* dparams, const int* neqns,
                                   const int* max_fac_store, const int* count) {
    // Handle 0 is the source itself, so a count of 4 makes copies 1 to 3 and a count of 1 makes
    // none. The 64-bit k keeps the offsets k * VELDRIS_HANDLE_WORDS and k * VELDRIS_PARAMETERS
    // from overflowing an int.
    for (int64_t k = 1; k < *count; ++k)
        veldris_copy_symbolic_factor_single(handles, static_cast<void**>(handles) + k * VELDRIS_HANDLE_WORDS, iparams,
                                            iparams + k * VELDRIS_PARAMETERS, dparams,
                                            dparams ? dparams + k * VELDRIS_PARAMETERS : nullptr, neqns, max_fac_store);
}
