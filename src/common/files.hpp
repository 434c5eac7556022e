// Files in a process that is not ours: it may have closed its standard streams, and limit the size of its files.
#pragma once

#include <csignal>
#include <cstdio>
#include <optional>
#include <utility>

namespace veldris {

// As open(2) with O_CLOEXEC, but never one of the first three descriptors: what the process prints would end up in the
// file. Negative with errno set if that fails.
int open_file(const char* name, int flags);

// While one lives, a write of this thread beyond the size limit fails with EFBIG instead of ending the process. The
// signal behind that goes to the writing thread only, which holds it back and takes it; the process keeps its handler.
// No threads may be started meanwhile: they would hold it back for ever.
class SizeLimitFails {
public:
    SizeLimitFails();
    ~SizeLimitFails();
    SizeLimitFails(const SizeLimitFails&) = delete;
    SizeLimitFails& operator=(const SizeLimitFails&) = delete;

private:
    std::optional<sigset_t> before_;  // nothing, if no signal can come: the log opens its file for each line
};

// Written anew or, in the mode "a", continued. Null if it cannot be opened.
class TextFile {
public:
    TextFile(const char* name, const char* mode);
    ~TextFile() { close(); }

    operator std::FILE*() const { return file_; }
    // Whether all was written.
    bool close() {
        std::FILE* const file = std::exchange(file_, nullptr);
        return !file || std::fclose(file) == 0;
    }

private:
    const SizeLimitFails limit_;
    std::FILE* file_ = nullptr;
};

}  // namespace veldris
