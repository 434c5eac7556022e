// What the kinds that delay pivots share: their settings, their treatment of small pivots and their messages.
#pragma once

#include <cfloat>

#include "ZEPH/corelib/precons/incomplete/elimination.hpp"

namespace veldris::zeph {

enum SmallPivots { ignore_small, perturb_small, delay_small };
enum PairMode { no_pairs, neighbour_pairs, column_pairs, dominant_pairs };

struct PivotingSettings {
    int drop_style = 0, fill_strategy = 0, small_pivots = 0, pair_mode = 0, compensation = 0;
    double drop = 0, fill = 0, small_pivot = 0, alpha = 0;
    const vec* target = nullptr;
    double kappa = -1;  // the bound on the estimate, if positive
    int estimator = 0;  // a strategy of condest.hpp
    bool leaves_schur = false;

    // The first nine, which lie in the same slots in every kind.
    static PivotingSettings of(const precon& p);
    void write_to(precon& p) const;

    bool compensates() const { return compensation == 1 || compensation == 2; }
    bool drops_by_inverse() const { return drop_style == ZEPH_DROP_BY_INVERSE; }
    double bound() const { return kappa > 0 ? kappa : HUGE_VAL; }

    // The tolerance times size / estimate. Without a tolerance nothing is dropped, whatever the estimate.
    double threshold(double size, double estimate = 1) const { return drop == 0 ? 0 : drop * size / estimate; }
};

// How a kind appears in its messages.
struct PivotingNames {
    Source source;
    const char* name;
    PairMode other_pair_mode;  // beside neighbour_pairs
    const char* eigenvector;   // its word for the target of compensation mode 2
};

// Logs the settings, and ends the setup, or the process, for one that is wrong. Returns the fill limit.
Index announce_setup(const PivotingNames& kind, const PivotingSettings& settings, const smat& a);

// Two of its steps, for a kind that has no 2x2 pivots. The first returns the fill limit.
Index announce_thinning(const Source& source, const PivotingSettings& settings, const smat& a);
void check_drop_style(int style);

// The counts and figures that are set appear in the statistics.
struct PivotCounts {
    Finding perturbed, delayed;
    int32_t bad = 0;  // wanted a delay and could not have one
    double smallest_bad = DBL_MAX;

    const char* word_for_delayed = "Delayed";
    std::optional<int32_t> delayed_pairs, weak_singles, weak_pair_eigenvalues;
    std::optional<double> estimate;
    std::optional<Inertia> inertia;

    void note_bad(double size) {
        ++bad;
        smallest_bad = std::min(smallest_bad, size);
    }
};

void log_factorization(const PivotingNames& kind, const smat& a, const ildlt_info& factor, double seconds,
                       const EliminationCounts& thinned, const PivotCounts& pivots);

// An elimination with these settings; each kind derives its loop from it.
template <class V>
class PivotingRun {
protected:
    PivotingRun(const PivotingSettings& settings, const smat& a, const perm* start, Index limit)
        : settings_(settings),
          limit_(limit),
          elimination_(a, start, settings.compensates() ? settings.target : nullptr) {}

    const PivotQueue& queue() const { return elimination_.queue(); }
    bool has_pivots() const { return settings_.leaves_schur ? queue().fresh() : queue().waiting(); }
    bool has_room_for_pair() const { return (settings_.leaves_schur ? queue().fresh() : queue().waiting()) > 1; }

    // The entry below the diagonal. A small one may be no more than what rounding has left.
    bool neighbour_is_small() const { return modulus(elimination_.below_diagonal()) <= settings_.small_pivot; }
    bool neighbour_is_large(V d) const {
        return !neighbour_is_small() && settings_.alpha * squared_modulus(elimination_.below_diagonal()) > modulus(d);
    }
    // A small pivot that cannot be delayed any more takes its partner from anywhere.
    bool is_stuck(V d) const { return !can_delay() && modulus(d) <= settings_.small_pivot; }
    // The row of the largest entry in the column, if that clearly exceeds the pivot.
    std::optional<Index> find_partner(V d) const {
        if (elimination_.rows().empty()) return {};
        const auto size = [w = elimination_.column()](Index i) { return modulus(w[i]); };
        const Index largest = std::ranges::max(elimination_.rows(), {}, size);
        return settings_.alpha * size(largest) > modulus(d) ? std::optional(largest) : std::nullopt;
    }

    // A row is delayed once. The last fresh one is not, unless that takes it to the Schur complement.
    bool can_delay() const { return settings_.leaves_schur || queue().fresh() > 1; }
    bool try_to_delay() {
        if (!can_delay()) return false;
        counts_.delayed.note(elimination_.position());
        elimination_.delay();
        return true;
    }

    bool is_small(V d, SmallPivots mode) const {
        return settings_.small_pivots == mode && modulus(d) < settings_.small_pivot;
    }

    V perturbed(V d) {
        counts_.perturbed.note(elimination_.position());
        return raised_to(settings_.small_pivot, d);
    }

    // For a pivot that should have been delayed.
    void note_bad(V d) {
        if (settings_.small_pivots == delay_small) counts_.note_bad(modulus(d));
    }
    void complain_once(const char* text) {
        if (!std::exchange(has_complained_, true)) log_error("%s", text);
    }

    const PivotingSettings settings_;
    const Index limit_;
    Elimination<V> elimination_;
    PivotCounts counts_;

private:
    bool has_complained_ = false;
};

}  // namespace veldris::zeph
