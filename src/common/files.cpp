#include "common/files.hpp"

#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cerrno>
#include <ctime>

namespace veldris {
namespace {

sigset_t size_limit_signal() {
    sigset_t set;
    sigemptyset(&set);
    sigaddset(&set, SIGXFSZ);
    return set;
}

bool has_size_limit() {
    rlimit limit;
    return getrlimit(RLIMIT_FSIZE, &limit) == 0 && limit.rlim_cur != RLIM_INFINITY;
}

// Then the process holds it back itself, and another one changes nothing.
bool is_pending() {
    sigset_t pending;
    sigpending(&pending);
    return sigismember(&pending, SIGXFSZ);
}

}  // namespace

int open_file(const char* name, int flags) {
    const int descriptor = open(name, flags | O_CLOEXEC, 0666);
    if (descriptor < 0 || descriptor > STDERR_FILENO) return descriptor;
    const int moved = fcntl(descriptor, F_DUPFD_CLOEXEC, STDERR_FILENO + 1), reason = errno;
    close(descriptor);
    errno = reason;
    return moved;
}

SizeLimitFails::SizeLimitFails() {
    if (!has_size_limit() || is_pending()) return;
    const sigset_t held_back = size_limit_signal();
    pthread_sigmask(SIG_BLOCK, &held_back, &before_.emplace());
}

SizeLimitFails::~SizeLimitFails() {
    if (!before_) return;
    const int reason = errno;
    const sigset_t taken = size_limit_signal();
    const timespec at_once{};
    sigtimedwait(&taken, nullptr, &at_once);
    pthread_sigmask(SIG_SETMASK, &*before_, nullptr);
    errno = reason;
}

TextFile::TextFile(const char* name, const char* mode) {
    const int descriptor = open_file(name, O_WRONLY | O_CREAT | (*mode == 'a' ? O_APPEND : O_TRUNC));
    if (descriptor < 0) return;
    file_ = fdopen(descriptor, mode);
    if (!file_) ::close(descriptor);
}

}  // namespace veldris
