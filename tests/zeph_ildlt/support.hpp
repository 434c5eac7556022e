// Preconditioners that free themselves, and the matrices on which the symmetric kinds are tried.
#pragma once

#include "models.hpp"
#include "support/records.hpp"
#include "zeph_system.hpp"

namespace zeph_test {

using harness::ZephSystem;
using testing::AllOf;
using testing::ExitedWithCode;
using testing::Not;

class Precon {
public:
    Precon(precon* p) : p_(p, [](precon* p) { precon_free(p, -1); }) {}
    operator precon*() const { return p_.get(); }
    precon* operator->() const { return p_.get(); }

    // Without what some kinds print.
    int set_up(smat* a) const {
        int result = 0;
        output_of([&] { result = precon_setup(*this, a); });
        return result;
    }

    Values applied(const Values& b, bool complex = false) const {
        return values(Own(precon_solve(nullptr, *this, vector_of(b, complex))));
    }

    // How far the apply is from turning A x back into x.
    double error_on(const smat* a, const Values& x) const { return distance(applied(times(a, x), a->is_complex), x); }
    double error(const smat* a) const { return error_on(a, Random(1).vector(a->m, a->is_complex)); }

private:
    std::unique_ptr<precon, void (*)(precon*)> p_;
};

// A kind of the table with some parameters changed.
inline precon* named(const char* name, const std::vector<std::pair<int, int>>& ints = {},
                     const std::vector<std::pair<int, double>>& doubles = {}) {
    precon* p = name == std::string("PM") ? precon_ildltpm_create() : precon_new_by_name(name);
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

inline const bool silent_from_the_start = [] {
    zeph_debug_set_level(0);
    return true;
}();

// As log_of, which leaves the log on.
inline std::string logged(const std::function<void()>& call, int level = 1) {
    const std::string text = log_of(call, level);
    zeph_debug_set_level(0);
    return text;
}

}  // namespace zeph_test
