/*
 * Creates a file under a name freed just before, and moves bytes to and from given offsets until
 * the whole span is done. The offset goes with each system call, so threads share no file
 * position. Errors pass through errno to fail(), which throws.
 */
#include "factor/scratch_file.hpp"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "common/files.hpp"

namespace veldris {
namespace {

constexpr int most_attempts = 1000;  // at a name that others keep taking

static_assert(sizeof(off_t) == sizeof(int64_t));

}  // namespace

ScratchFile::ScratchFile(const FileName& name) : name_(name) {
    for (int attempt = 1; descriptor_ < 0; ++attempt) {
        if (unlink(name.data()) != 0 && errno != ENOENT) fail("create");
        descriptor_ = open_file(name.data(), O_RDWR | O_CREAT | O_EXCL);
        // Another process may take the name between unlink() and the exclusive open; EEXIST then
        // leads to another round.
        const bool may_try_again = (errno == EEXIST || errno == EINTR) && attempt < most_attempts;
        if (descriptor_ < 0 && !may_try_again) fail("create");
    }
}

ScratchFile::~ScratchFile() {
    if (descriptor_ >= 0) close(descriptor_);
}

void ScratchFile::write(std::span<const char> bytes, int64_t offset) const {
    const SizeLimitFails limit;
    for (size_t done = 0; done < bytes.size();) {
        const ssize_t count = pwrite(descriptor_, &bytes[done], bytes.size() - done, offset + done);
        // A count of 0 does not set errno, and an old EINTR left there would repeat the loop
        // without end.
        if (count == 0) errno = ENOSPC;
        if (count > 0)
            done += count;
        else if (errno != EINTR)
            fail("write");
    }
}

void ScratchFile::read(std::span<char> bytes, int64_t offset) const {
    for (size_t done = 0; done < bytes.size();) {
        const ssize_t count = pread(descriptor_, &bytes[done], bytes.size() - done, offset + done);
        // The file ended before the span was full.
        if (count == 0) fail_as_altered();
        if (count > 0)
            done += count;
        else if (errno != EINTR)
            fail("read");
    }
}

void ScratchFile::check_length(int64_t bytes) const {
    struct stat status;
    if (fstat(descriptor_, &status) != 0) fail("read");
    if (status.st_size != bytes) fail_as_altered();
}

void ScratchFile::fail(const char* action) const {
    const int reason = errno;
    throw FileFailure{name_, action, reason};
}

}  // namespace veldris
