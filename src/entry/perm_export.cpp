// The order and the matching of a handle's analysis, for the caller.
#include "entry/entry.hpp"
#include "entry/solver.hpp"

using namespace veldris;

void veldrisperm1(void* handle, const int*, const int*, int* order, int* matching) {
    const Analysis* analysis = analysis_of(handle);
    if (!analysis) return;
    const int* shown = static_cast<const int*>(static_cast<void**>(handle)[matching_word]);
    for (int k = 0; k < analysis->n; ++k) {
        if (order) order[k] = analysis->perm[k];
        if (matching) matching[k] = shown ? shown[k] - 1 : k;
    }
}
