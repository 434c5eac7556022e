// How the C interfaces that have no error argument end the process. Code that does have somewhere to report a failure
// holds a StopGuard while it calls them: the ending then becomes an exception, and the owners free what was built.
#pragma once

#include <new>
#include <string>

namespace veldris {

enum class Ending {
    memory,           // the text and a backtrace on standard output, exit status 7
    not_implemented,  // exit status 7
    unavailable,      // exit status 1
    no_ordering,      // exit status 5
    numerical,        // the text on standard output, exit status 9
    contract,         // the text on standard error, abort
};

// What stop throws under a guard, except that a lack of memory is a std::bad_alloc.
struct Stopped {
    Ending ending;
    std::string text;
};

[[noreturn]] void stop(Ending ending, const char* text = "");

// While it lives, stop prints nothing and throws, on this thread and in the teams that it opens.
class StopGuard {
public:
    enum class Catches { nothing, memory, everything };
    explicit StopGuard(Catches catches = Catches::everything);
    ~StopGuard();
    StopGuard(const StopGuard&) = delete;
    StopGuard& operator=(const StopGuard&) = delete;

private:
    Catches outer_;
};

// The result of body(), or null (0, nothing) when memory runs out in it.
template <class Body>
auto unless_out_of_memory(Body body) {
    try {
        const StopGuard guard(StopGuard::Catches::memory);
        return body();
    } catch (const std::bad_alloc&) {
        return decltype(body())();
    }
}

// At most 16 frames of this thread, on standard output. Allocates nothing.
void print_backtrace();

// The argument checks of one source. They are active in every build, and their texts are part of the interface.
struct Contracts {
    const char* source;

    void require(bool holds, const char* text, const char* function = __builtin_FUNCTION()) const {
        if (!holds) [[unlikely]]
            broken(text, function);
    }
    [[noreturn]] void broken(const char* text, const char* function = __builtin_FUNCTION()) const;
};

}  // namespace veldris
