#include "entry/entry.hpp"
#include "entry/solver.hpp"

using namespace veldris;

void veldrisperm1(void* handle, const int*, const int*, int* order, int* matching) {
    const Analysis* analysis = analysis_of(handle);
    if (!analysis) return;
    const Array<int>& rows = stores_triangle(analysis->type) ? analysis->symmetric_matching : analysis->matched_row;
    for (int k = 0; k < analysis->n; ++k) {
        if (order) order[k] = analysis->perm[k];
        if (matching) matching[k] = size_t(k) < rows.size() ? rows[k] : k;
    }
}
