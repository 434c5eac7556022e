// The kinds that have a name and a class record but no method behind them.
#include <cstdio>

#include "ZEPH/corelib/solvers/precons.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source here{"src/ZEPH/corelib/precon_unavailable"};

void report_unavailable(const char* name) { log_error("%s is not available!", name); }

vec* untouched(vec* dst, const precon* p, const vec* b, const char* function = __builtin_FUNCTION()) {
    here.require(p, "M", function);
    return given_or_new(dst, b->n, b->is_complex);
}

}  // namespace

// The two approximate inverses let their callers go on. A solver gets zeros from them, and breaks down.
#define APPROXIMATE_INVERSE(kind, name)                                                                    \
    constinit const precon kind##_class = class_record(                                                    \
        name, {.create = precon_##kind##_create, .setup = precon_##kind##_setup, .apply = precon_##kind}); \
    precon* precon_##kind##_create() { return new_precon(kind##_class).release(); }                        \
    void precon_##kind##_free(precon* P) { free_record(P); }                                               \
    int precon_##kind##_setup(precon*, smat*) {                                                            \
        report_unavailable(name);                                                                          \
        return 1;                                                                                          \
    }
APPROXIMATE_INVERSE(sainv, "SAINV")
APPROXIMATE_INVERSE(bainv, "BAINV")

vec* precon_sainv(vec* dst, precon* P, const vec* b) {
    dst = untouched(dst, P, b);
    report_unavailable("SAINV");
    return dst;
}

vec* precon_bainv(vec* dst, precon* P, const vec* b) {
    dst = untouched(dst, P, b);
    std::printf("n: %d, nbl: %d, mformat: %d, prtyp: %d, pformat: %d \n", b->n, P->ipar[0], P->ipar[1], 290,
                P->ipar[2]);
    return dst;
}
