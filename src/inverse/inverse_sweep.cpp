#include "inverse/inverse_sweep.hpp"

#include <numeric>
#include <utility>

#include "common/prefetch.hpp"
#include "inverse/narrow_step.hpp"
#include "inverse/panel_step.hpp"

namespace veldris {
namespace numeric {
namespace {

template <class K>
class SweepOfKind final : public InverseSweep {
    using V = typename K::factor;

public:
    SweepOfKind(const Analysis& analysis, const Factor& factor, int threads)
        : analysis_(analysis), inversion_{analysis, factor, {factor, analysis.n}}, descent_(analysis, threads) {
        set_up_desks();
        inversion_.counting.resize(analysis.longest_list);
        std::iota(inversion_.counting.begin(), inversion_.counting.end(), 0);
    }

    double run(const Buffer& values) override {
        inversion_.view.values = values.as<V>();
        double last_done = 0;
        descent_.run(std::is_same_v<K, SingleKind>, [&](const Supernode& node, Descent::Leader leader) {
            invert(node, leader);
            if (node.end() == analysis_.n) last_done = omp_get_wtime();
        });
        return last_done;
    }

private:
    // In one allocation, which gets huge pages: the first touch of small ones would hold up the roots of the tree.
    void set_up_desks() {
        const size_t panel = PanelStep<K>::panel_bytes(analysis_);
        const size_t turn = PanelStep<K>::turn_bytes(analysis_);
        const size_t fronts = has_narrow_steps() ? Fronts<V>::bytes(analysis_) : 0;
        const size_t scratch = Shelf<char>::bytes(1, int(PanelStep<K>::scratch_bytes(analysis_)));
        const size_t places = most_places(analysis_);
        memory_.reserve(descent_.team() * (scratch + turn + panel + fronts));
        char* free = memory_.as<char>();
        const auto take = [&](size_t bytes) { return reinterpret_cast<V*>(std::exchange(free, free + bytes)); };
        inversion_.desks.reserve(descent_.team());
        for (int slot = 0; slot < descent_.team(); ++slot)
            inversion_.desks.push_back(
                {{analysis_, places}, {analysis_, take(fronts)}, {take(panel)}, {take(turn)}, take(scratch)});
    }

    bool has_narrow_steps() const { return !is_complex<V> && stores_triangle(analysis_.type); }

    void invert(const Supernode& node, Descent::Leader leader) {
        Desk<K>& desk = inversion_.desks[leader.slot];
        if constexpr (!is_complex<V>)
            if (has_narrow_steps() && is_narrow(analysis_, node)) return invert_narrow(node, desk);
        desk.ancestors.find(inversion_.view, node, analysis_.pivot_block_end[node.first] - node.first);
        for (int end = node.columns; end > 0;) {
            const PanelStep<K> step(inversion_, node, end, leader);
            step.run();
            end = step.first_column();
        }
    }

    void invert_narrow(const Supernode& node, Desk<K>& desk) {
        const int number = int(&node - analysis_.supernodes.data());
        const bool leaf = analysis_.updates_of(number).empty();
        fetch_ahead<false>(inversion_.view.lower(node).data, node.rows * node.columns);
        with_widest_vectors([&]<class Isa>(Isa) {
            if (!desk.fronts.template push<Isa>(number)) {
                const Range below{node.columns, node.rows};
                desk.ancestors.find(inversion_.view, node, below.begin);
                desk.ancestors.gather(below, below, false, part(desk.fronts.top(), below, below));
            }
            with_size<most_narrow_columns>(node.columns, [&](auto width) {
                NarrowStep<K, Isa, width>(inversion_, node, desk.fronts.top()).run(leaf);
            });
        });
    }

    const Analysis& analysis_;
    Inversion<K> inversion_;
    Descent descent_;
    Buffer memory_;
};

}  // namespace
}  // namespace numeric

std::unique_ptr<InverseSweep> InverseSweep::prepare(const Analysis& analysis, const Factor& factor, int threads) {
    return visit(factor.kind, [&]<class K>(K) -> std::unique_ptr<InverseSweep> {
        return std::make_unique<numeric::SweepOfKind<K>>(analysis, factor, threads);
    });
}

}  // namespace veldris
