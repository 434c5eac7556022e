// What a dissection tells on standard output about its steps, if it is asked to. It then runs on one thread.
#pragma once

#include <array>
#include <ctime>

namespace veldris::dissection {

struct WeightedGraph;

// The bits of the exported entries' debug word.
enum TraceBit { show_times = 1, show_coarsening = 4, show_first_separators = 16, show_separators = 128 };

enum class Activity {
    total,
    matching,
    contraction,
    growing,
    levels_and_cuts,
    refinement,
    projection,
    splitting,
    count
};

class Trace {
public:
    explicit Trace(int bits) : bits_(bits & (show_times | show_coarsening | show_first_separators | show_separators)) {}
    bool silent() const { return bits_ == 0; }

    // Returns work(), and adds its processor time to that of the activity.
    template <class Work>
    auto time(Activity activity, Work work) {
        const Lap lap(bits_ & show_times ? &clocks_[int(activity)] : nullptr);
        return work();
    }

    // A graph on the way down to `coarsest` vertices, none of which may weigh more than `heaviest`.
    void coarse_graph(const WeightedGraph& graph, int coarsest, int heaviest) const;
    void first_separator(int weight) const;  // of a coarsest graph
    void separator(int vertices, const std::array<int, 3>& weights) const;
    void times() const;

private:
    class Lap {
    public:
        explicit Lap(std::clock_t* sum) : sum_(sum) {
            if (sum_) *sum_ -= std::clock();
        }
        ~Lap() {
            if (sum_) *sum_ += std::clock();
        }

    private:
        std::clock_t* sum_;
    };

    double seconds(Activity activity) const { return double(clocks_[int(activity)]) / CLOCKS_PER_SEC; }

    const int bits_;
    std::array<std::clock_t, int(Activity::count)> clocks_{};
};

}  // namespace veldris::dissection
