#include "inverse/selection.hpp"

#include <algorithm>
#include <numeric>

#include "analysis/places.hpp"
#include "common/threads.hpp"
#include "inverse/unit_solves.hpp"

namespace veldris {
namespace {

constexpr int64_t entries_of_piece = 1 << 14;

// Calls use(begin, end) for pieces of the rows.
template <class Use>
void pass_over_rows(const Pattern& pattern, int threads, Use use) {
    const int64_t piece = pattern.n / (1 + pattern.entries() / entries_of_piece) + 1;
    for_each_piece(threads, pattern.n, piece, [&](int64_t begin, int64_t end) { use(int(begin), int(end)); });
}

}  // namespace

Selection::Selection(const Factorized& system, const Pattern& pattern, int threads)
    : system_(system), pattern_(pattern), threads_(threads) {
    if (std::ranges::is_sorted(system.analysis.matched_row)) return;
    find_places();
    is_real(system.analysis.type) ? solve_for_strays<double>() : solve_for_strays<Complex>();
}

void Selection::find_places() {
    const Analysis& analysis = system_.analysis;
    places_.resize(pattern_.entries());
    pass_over_rows(pattern_, threads_, [&](int begin, int end) {
        for (int r = begin; r < end; ++r)
            for (int k = pattern_.begin(r); k < pattern_.end(r); ++k)
                places_[k] =
                    find_place(analysis, analysis.invp[r], system_.plan.row_position[pattern_.column(k)]).value_or(-1);
    });

    // A counting sort by columns. The starts first are the ends, and move down as the strays are filled in.
    stray_start_.resize(analysis.n + 1);
    for (int k = 0; k < pattern_.entries(); ++k) stray_start_[pattern_.column(k)] += places_[k] < 0;
    std::partial_sum(stray_start_.begin(), stray_start_.end(), stray_start_.begin());
    strays_.resize(stray_start_.back());
    for (int r = 0; r < analysis.n; ++r)
        for (int k = pattern_.begin(r); k < pattern_.end(r); ++k)
            if (places_[k] < 0) strays_[--stray_start_[pattern_.column(k)]] = {k, r};
}

template <class Input>
void Selection::solve_for_strays() {
    stray_values_.reserve(strays_.size() * sizeof(Input));
    Array<int> columns;
    for (int c = 0; c < pattern_.n; ++c)
        if (stray_start_[c] < stray_start_[c + 1]) columns.push_back(c);
    solve_for_unit_vectors<Input>(system_, columns, threads_, [&](size_t number, std::span<const Input> x) {
        for (int k = stray_start_[columns[number]]; k < stray_start_[columns[number] + 1]; ++k)
            stray_values_.as<Input>()[k] = x[strays_[k].row];
    });
}

bool Selection::write(const Buffer& z, void* a) const {
    return visit(system_.factor.kind, [&]<class K>(K) {
        using Input = typename K::input;
        const auto* const values = z.as<typename K::factor>();
        Input* const result = static_cast<Input*>(a);
        if (places_.empty()) copy_by_loads<K>(values, result);
        for (size_t k = 0; k < strays_.size(); ++k) result[strays_[k].entry] = stray_values_.as<Input>()[k];

        std::atomic<bool> finite{true};
        pass_over_rows(pattern_, threads_, [&](int begin, int end) {
            if (!finish_rows<K>(values, result, begin, end)) finite = false;
        });
        return finite.load();
    });
}

template <class K>
void Selection::copy_by_loads(const typename K::factor* z, typename K::input* a) const {
    const std::span<const Load> loads = system_.analysis.loads;
    for_each_piece(threads_, int64_t(loads.size()), entries_of_piece, [&](int64_t begin, int64_t end) {
        for (const Load& load : loads.subspan(begin, end - begin))
            a[load.entry] = load.mirrored ? K::mirror(z[load.place]) : z[load.place];
    });
}

// Fetches what is still missing, and undoes the scaling. A solve has done both for the strays.
template <class K>
bool Selection::finish_rows(const typename K::factor* z, typename K::input* a, int begin, int end) const {
    const Scaling& scaling = system_.factor.scaling;
    const bool by_places = !places_.empty(), scaled = !scaling.empty();
    for (int r = begin; r < end && (by_places || scaled); ++r)
        for (int k = pattern_.begin(r); k < pattern_.end(r); ++k) {
            if (by_places && places_[k] < 0) continue;
            if (by_places) a[k] = z[places_[k]];
            if (scaled) a[k] = a[k] * scaling.row[pattern_.column(k)] * scaling.column[r];
        }
    return std::all_of(a + pattern_.begin(begin), a + pattern_.begin(end), [](auto v) { return is_finite(v); });
}

}  // namespace veldris
