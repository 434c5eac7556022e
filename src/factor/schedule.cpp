#include "factor/schedule.hpp"

#include <utility>

namespace veldris::numeric {
namespace {

// Costs are rough nanoseconds; only the speed depends on them.
constexpr double per_supernode = 60, per_update = 25, per_entry = 0.5, per_multiplication = 0.03;
constexpr double least_for_a_team = 150e3;  // waking threads takes up to 50 microseconds
constexpr int subtrees_per_thread = 8;

int tiles_of(const Supernode& node) { return node.panels * (2 * node.strips - node.panels + 1) / 2; }

double cost_of(const Analysis& analysis, int k) {
    const Supernode& node = analysis.supernodes[k];
    double entries = double(node.rows) * node.columns;
    double multiplications = entries * node.columns / 2;
    for (const Update& update : analysis.updates_of(k)) {
        const Supernode& source = analysis.supernodes[update.source];
        const double reached = (update.end - update.begin) * (source.rows - 0.5 * (update.begin + update.end));
        entries += reached;
        multiplications += reached * source.columns;
    }
    const double arithmetic =
        (per_entry * entries + per_multiplication * multiplications) * (is_real(analysis.type) ? 1 : 3);
    return per_supernode +
           (per_update * analysis.updates_of(k).size() + arithmetic) * (stores_triangle(analysis.type) ? 1 : 2);
}

}  // namespace

void Progress::reset(const Analysis& analysis, Scope scope, const Array<char>& stale, bool shared) {
    first_ = scope.begin;
    shared_ = shared;
    failed_ = false;
    if (!shared) return;
    tile_done_.assign(analysis.tiles, 0);
    open_tiles_.resize(stale.size());
    for (int k = scope.begin; k < scope.end; ++k) open_tiles_[k] = stale[k] ? tiles_of(analysis.supernodes[k]) : 0;
}

int Schedule::prepare(const Analysis& analysis, Scope scope, const Array<char>& stale, int threads) {
    if (std::exchange(scope_, scope) != scope) planned_threads_ = 0;
    team_ = 1;
    if (threads > 1) {
        if (costs_.empty()) {
            costs_.resize(stale.size());
            for (size_t k = 0; k < stale.size(); ++k) costs_[k] = float(cost_of(analysis, int(k)));
        }
        double cost = 0;
        for (int k = scope.begin; k < scope.end && cost < least_for_a_team; ++k) cost += stale[k] ? costs_[k] : 0;
        if (cost >= least_for_a_team) team_ = threads;
    }
    if (team_ > 1 && planned_threads_ != team_) plan(analysis, team_);
    progress_.reset(analysis, scope, stale, team_ > 1);
    return team_;
}

void Schedule::plan(const Analysis& analysis, int threads) {
    planned_threads_ = 0;
    tiles_.clear();
    const SubtreeCosts subtrees(analysis, scope_, [&](int k) { return costs_[k]; });
    runs_ = subtrees.cut(subtrees_per_thread * threads, [&](int i) {
        // A tile is due when the work beneath it is done. Neighbouring supernodes thus take turns.
        const int k = scope_.supernode(analysis, i);
        double due = subtrees.of(k) - costs_[k];
        const double step = double(costs_[k]) / (tiles_of(analysis.supernodes[k]) + 1);
        each_tile(analysis, k, [&](TileId id) { tiles_.push_back({id, due += step}); });
    });
    std::ranges::sort(runs_, std::greater(), &Subtrees::cost);
    std::ranges::stable_sort(tiles_, {}, &UpperTile::due);
    planned_threads_ = threads;
    planned_seconds_ = 1e-9 * subtrees.total();
}

size_t Schedule::bytes(const Analysis& analysis, int threads) {
    if (threads <= 1) return 0;
    const size_t count = analysis.supernodes.size();
    const size_t tasks = analysis.tiles - count + 8 * subtrees_per_thread * size_t(threads);  // about
    return count * (sizeof(float) + sizeof(int)) + analysis.tiles + tasks * sizeof(UpperTile);
}

}  // namespace veldris::numeric
