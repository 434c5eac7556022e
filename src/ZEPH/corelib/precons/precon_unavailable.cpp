// The kinds that have a name and a class record but no method behind them.
#include <cstdio>

#include "ZEPH/corelib/solvers/precons.hpp"

using namespace veldris;
using namespace veldris::zeph;

namespace {

constexpr Source here{"src/ZEPH/corelib/precon_unavailable"};

void report_unavailable(const char* name) { log_error("%s is not available!", name); }

int refuse_setup(precon* p, smat*) {
    report_unavailable(p->name);
    return 0;
}

vec* refuse_apply(vec*, precon* p, const vec*) {
    report_unavailable(p->name);
    stop(Ending::unavailable);
}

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

// After the transposed apply come the defaults of dpar and of ipar.
#define REFUSING_CLASS(kind, name, transposed, ...)     \
    constinit const precon kind##_class = class_record( \
        name, {precon_##kind##_create, refuse_setup, refuse_apply, transposed} __VA_OPT__(, ) __VA_ARGS__);
#define UNAVAILABLE(kind, ...)        \
    REFUSING_CLASS(kind, __VA_ARGS__) \
    precon* precon_##kind##_create() { return new_precon(kind##_class).release(); }
#define UNAVAILABLE_WITH_OPTIONS(kind, ...) \
    REFUSING_CLASS(kind, __VA_ARGS__)       \
    precon* precon_##kind##_create() { return with_options(new_precon(kind##_class)).release(); }

UNAVAILABLE(augblock, "AUGBLOCK", refuse_apply)
UNAVAILABLE(cp_direct, "CP_DIRECT", nullptr, {}, {-1})
UNAVAILABLE(schilders, "SCHILDERS", refuse_apply)
UNAVAILABLE_WITH_OPTIONS(mps_diag, "MPS_DIAG", refuse_apply)
