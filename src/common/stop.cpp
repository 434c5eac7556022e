#include "common/stop.hpp"

#include <execinfo.h>

#include <cstdio>
#include <cstdlib>
#include <utility>

#include "common/inherited.hpp"

namespace veldris {

StopGuard::StopGuard(Catches catches) : outer_(std::exchange(inherited.catches, catches)) {}

StopGuard::~StopGuard() { inherited.catches = outer_; }

void stop(Ending ending, const char* text) {
    using Catches = StopGuard::Catches;
    const Catches caught = inherited.catches;
    if (ending == Ending::memory && caught != Catches::nothing) throw std::bad_alloc();
    if (ending == Ending::memory && inherited.in_team) throw TeamOutOfMemory{text};
    if (caught == Catches::everything) throw Stopped{ending, text};
    switch (ending) {
        case Ending::memory:
            std::fputs(text, stdout);
            print_backtrace();
            std::exit(7);
        case Ending::not_implemented: std::exit(7);
        case Ending::unavailable: std::exit(1);
        case Ending::no_ordering: std::exit(5);
        case Ending::numerical: std::fputs(text, stdout); std::exit(9);
        case Ending::contract: break;
    }
    std::fflush(stdout);
    if (*text) std::fprintf(stderr, "%s\n", text);
    std::abort();
}

void print_backtrace() {
    constexpr int most = 16;
    void* frames[most];
    const int count = backtrace(frames, most);
    std::printf("Obtained %d stack frames.\n", count);
    std::fflush(stdout);
    backtrace_symbols_fd(frames, count, fileno(stdout));
}

void Contracts::broken(const char* text, const char* function) const {
    char line[400];
    std::snprintf(line, sizeof line, "%s: %s: Assertion `%s' failed.", source, function, text);
    stop(Ending::contract, line);
}

}  // namespace veldris
