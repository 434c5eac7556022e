#include "inverse/saved_values.hpp"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>

namespace veldris {
namespace {

constexpr size_t stage_bytes = 1 << 18;

using Marker = int32_t;

FileName final_name(int number, int count) {
    if (count == 1) return {"veldris_inverse.dat"};
    return number == 0 ? FileName{"veldris_inverse_L.dat"} : FileName{"veldris_inverse_U.dat"};
}

FileName unique_name() {
    static std::atomic<unsigned> given{0};
    FileName name;
    std::snprintf(name.data(), name.size(), "veldris_inverse.%d.%u", int(getpid()), given++);
    return name;
}

}  // namespace

SavedValues::SavedValues(const Analysis& analysis, const Factor& factor)
    : analysis_(analysis), factor_(factor), count_(is_lu(factor.rule) ? 2 : 1), stage_(stage_bytes) {
    FileName names[] = {unique_name(), unique_name()};
    try {
        for (int k = 0; k < count_; ++k) {
            files_[k] = ScratchFile(names[k]);
            write(files_[k], Content(k));
        }
        for (int k = 0; k < count_; ++k) {
            const FileName name = final_name(k, count_);
            if (std::rename(names[k].data(), name.data()) != 0) throw FileFailure{name, "create", errno};
            names[k] = name;
        }
    } catch (const FileFailure&) {
        for (const FileName& name : names) unlink(name.data());
        throw;
    }
}

void SavedValues::restore() const {
    for (int k = 0; k < count_; ++k) read(files_[k], Content(k));
}

template <class Use>
void SavedValues::each_block(Content content, Use use) const {
    const size_t value = value_bytes(factor_.kind);
    for (const Supernode& node : analysis_.supernodes) {
        const size_t row = node.stride * value;
        const std::span<char> lower(factor_.values.as<char>() + node.block * value, node.rows * row);
        use(content == Content::lower ? lower
                                      : std::span(lower.data() + lower.size(), (node.rows - node.columns) * row));
    }
}

int64_t SavedValues::length(Content content) const {
    int64_t bytes = 0;
    each_block(content, [&](std::span<char> block) { bytes += block.size(); });
    return bytes;
}

void SavedValues::write(const ScratchFile& file, Content content) const {
    char* const stage = stage_.as<char>();
    size_t staged = 0;
    int64_t written = 0;
    const auto append = [&](std::span<const char> bytes) {
        while (!bytes.empty()) {
            const size_t count = std::min(bytes.size(), stage_bytes - staged);
            std::copy_n(bytes.data(), count, stage + staged);
            bytes = bytes.subspan(count);
            staged += count;
            if (staged < stage_bytes) break;
            file.write({stage, std::exchange(staged, 0)}, written);
            written += stage_bytes;
        }
    };
    const Marker marker = Marker(std::min<int64_t>(length(content), std::numeric_limits<Marker>::max()));
    append({reinterpret_cast<const char*>(&marker), sizeof marker});
    each_block(content, append);
    append({reinterpret_cast<const char*>(&marker), sizeof marker});
    file.write({stage, staged}, written);
}

void SavedValues::read(const ScratchFile& file, Content content) const {
    const int64_t end = sizeof(Marker) + length(content);
    int64_t next = sizeof(Marker);
    std::span<char> staged;
    each_block(content, [&](std::span<char> block) {
        while (!block.empty()) {
            if (staged.empty()) {
                staged = {stage_.as<char>(), std::min<size_t>(stage_bytes, end - next)};
                file.read(staged, next);
                next += staged.size();
            }
            const size_t count = std::min(block.size(), staged.size());
            std::copy_n(staged.data(), count, block.data());
            block = block.subspan(count);
            staged = staged.subspan(count);
        }
    });
}

}  // namespace veldris
