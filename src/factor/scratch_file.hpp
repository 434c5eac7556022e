// A file in the working directory that is created anew and then reached through its descriptor alone. Whoever uses the
// name later, in this process or another, takes the name and leaves the contents; a link or a pipe that had the name
// before is replaced and not written through. Closing removes nothing. Every failure is thrown as a FileFailure.
#pragma once

#include <cstdint>
#include <span>
#include <utility>

#include "common/failure.hpp"

namespace veldris {

class ScratchFile {
public:
    ScratchFile() = default;
    explicit ScratchFile(const FileName& name);
    ScratchFile(ScratchFile&& other) noexcept { *this = std::move(other); }
    ScratchFile& operator=(ScratchFile&& other) noexcept {
        std::swap(descriptor_, other.descriptor_);
        std::swap(name_, other.name_);
        return *this;
    }
    ~ScratchFile();

    // All of the bytes, or none that count. Any number of threads may call them at once.
    void write(std::span<const char> bytes, int64_t offset) const;
    void read(std::span<char> bytes, int64_t offset) const;

    void check_length(int64_t bytes) const;
    [[noreturn]] void fail_as_altered() const { throw FileFailure{name_, "read", 0}; }

private:
    [[noreturn]] void fail(const char* action) const;

    int descriptor_ = -1;
    FileName name_{};
};

}  // namespace veldris
