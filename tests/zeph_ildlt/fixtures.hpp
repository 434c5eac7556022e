// The matrices on which the symmetric kinds are tried, and how exact an apply is.
#pragma once

#include "models.hpp"
#include "support/systems.hpp"

namespace zeph_test {

using harness::ZephSystem;
using testing::AllOf;
using testing::ExitedWithCode;
using testing::Not;

// How far the apply is from turning A x back into x.
inline double error_on(precon* p, const smat* a, const Values& x) {
    return distance(applied(p, times(a, x), a->is_complex), x);
}
inline double error_of(precon* p, const smat* a) { return error_on(p, a, random_values(a->m, 1, a->is_complex)); }

// A kind of the table with some parameters changed.
inline Own<precon> named(const char* name, const std::vector<std::pair<int, int>>& ints = {},
                         const std::vector<std::pair<int, double>>& doubles = {}) {
    Own p = name == std::string("PM") ? precon_ildltpm_create() : precon_new_by_name(name);
    for (auto [slot, value] : ints) p->ipar[slot] = value;
    for (auto [slot, value] : doubles) p->dpar[slot] = value;
    return p;
}

inline Own<smat> symmetric(const Table& table, bool complex = false) {
    return matrix(table, complex ? SMAT_COMPLEX_SYMMETRIC : SMAT_SYMMETRIC);
}

// Sparse, with entries of both signs. Every fifth row has no diagonal entry, but a large one three places on, and rows
// 11 and 12 make a 2x2 pivot: there is something to delay, to pair and to interchange.
inline Table indefinite(size_t n, unsigned seed, bool complex = false) {
    Random random(seed);
    const Values entries = random.vector(n * n, complex), chances = random.vector(n * n, false);
    return tabulate(n, n, [&](size_t i, size_t j) -> Complex {
        if (i > j) std::swap(i, j);
        const Complex entry = entries[i * n + j];
        if (i == j) return i % 5 == 0 || i == 11 ? 0 : entry + (i % 2 ? 4.0 : -4.0);
        if ((i % 5 == 0 && j == i + 3) || (i == 11 && j == 12)) return 3.0 + entry;
        return chances[i * n + j].real() > 0.85 ? entry : 0;
    });
}

}  // namespace zeph_test
