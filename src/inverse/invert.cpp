#include "inverse/invert.hpp"

#include <cstring>

#include "common/threads.hpp"
#include "inverse/inverse_sweep.hpp"
#include "inverse/saved_values.hpp"
#include "inverse/selection.hpp"
#include "inverse/trial.hpp"

namespace veldris {
namespace {

// None if there is no memory for it.
std::optional<Buffer> copy_of(const Buffer& values, int threads) {
    constexpr int64_t piece = 2 << 20;
    try {
        Buffer copy(values.bytes());
        for_each_piece(threads, int64_t(values.bytes()), piece, [&](int64_t begin, int64_t end) {
            std::memcpy(copy.as<char>() + begin, values.as<char>() + begin, end - begin);
        });
        return copy;
    } catch (const OutOfMemory&) {
        return std::nullopt;
    }
}

}  // namespace

bool invert(const Factorized& system, Factor& factor, const Pattern& pattern, void* a, Keeping keeping, int threads,
            InverseTimes& times) {
    const Selection selection(system, pattern, threads);
    const InverseTrial trial(system, pattern, threads);
    times.prepared = omp_get_wtime();

    const std::unique_ptr<InverseSweep> sweep = InverseSweep::prepare(system.analysis, factor, threads);
    const std::optional<Buffer> copy = keeping == Keeping::copy ? copy_of(factor.values, threads) : std::nullopt;
    std::optional<SavedValues> saved;
    if (keeping != Keeping::nothing && !copy) saved.emplace(system.analysis, factor);

    const Buffer& z = copy ? *copy : factor.values;
    times.root_done = sweep->run(z);
    times.swept = omp_get_wtime();
    const bool sound = selection.write(z, a) && trial.confirms(pattern, a);

    if (keeping == Keeping::nothing) factor.state = Factor::State::inverse;
    if (saved) {
        factor.state = Factor::State::lost;
        saved->restore();
        factor.state = Factor::State::valid;
    }
    return sound;
}

}  // namespace veldris
