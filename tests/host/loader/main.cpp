// A host without OpenMP of its own, which loads the library named on its command line, solves on several threads, and
// unloads it again while they still wait for work.
#include <dlfcn.h>
#include <veldris.h>

#include <cstdio>

#include "problem.hpp"

namespace {

bool solves(void* library) {
    const auto init = reinterpret_cast<decltype(&veldrisinit)>(dlsym(library, "veldrisinit"));
    const auto call = reinterpret_cast<decltype(&veldris)>(dlsym(library, "veldris"));
    harness::Problem p = harness::grid(2, 16, 16, 16);
    harness::Vector b = harness::random_vector(p), x(b.size());
    void* handle[64];
    int iparam[64] = {0, 0, 2}, error = 0;
    const int zero = 0, one = 1;
    init(handle, &p.type, &zero, iparam, nullptr, &error);
    for (const int phase : {13, -1})
        call(handle, &one, &one, &p.type, &phase, &p.n, p.a.data(), p.ia.data(), p.ja.data(), nullptr, &one, iparam,
             &zero, b.data(), x.data(), &error, nullptr);
    return harness::backward_error(p, x, b) < 1e-13;
}

}  // namespace

int main(int, char** argv) {
    for (int round = 0; round < 3; ++round) {
        void* library = dlopen(argv[1], RTLD_NOW);
        if (!library) std::puts(dlerror());
        if (!library || !solves(library) || dlclose(library) != 0) return 1;
    }
}
