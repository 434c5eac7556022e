/*
 * Estimates the cost of the stale supernodes, decides from it whether a team of threads is worth
 * waking, and lays out the team's tasks. Schedule::prepare() comes first: it prices the
 * supernodes, has plan() run again where the scope or the number of threads has changed, and
 * resets the progress. The plan leaves whole subtrees in runs_ and the tiles above them in upper_,
 * from which Schedule::run() then hands out work.
 */
#include "factor/schedule.hpp"

#include <utility>

namespace veldris::numeric {
namespace {

// Costs are rough nanoseconds; only the speed depends on them.
constexpr double per_supernode = 60, per_update = 25, per_entry = 0.5, per_multiplication = 0.03;
constexpr double least_for_a_team = 150e3;  // waking threads takes up to 50 microseconds
constexpr double worth_handing_over = 2e3;  // the next thread must fetch what this one has in its cache
constexpr int subtrees_per_thread = 8;

// Panel p holds the strips from p on, so 2 panels of 4 strips make 4 + 3 = 7 tiles.
int tiles_of(const Supernode& node) { return node.panels * (2 * node.strips - node.panels + 1) / 2; }

double cost_of(const Analysis& analysis, double entries, double multiplications) {
    return (per_entry * entries + per_multiplication * multiplications) * (is_real(analysis.type) ? 1 : 3) *
           (stores_triangle(analysis.type) ? 1 : 2);
}

// The source's rows from begin to end are the columns it updates here, each reaching from its own
// row down to the source's last. Rows 2 to 4 of 10 give 2 * (10 - 3) = 14 entries, close to the
// true 8 + 7.
double cost_of(const Analysis& analysis, const Update& update) {
    const Supernode& source = analysis.supernodes[update.source];
    const double reached = (update.end - update.begin) * (source.rows - 0.5 * (update.begin + update.end));
    return per_update + cost_of(analysis, reached, reached * source.columns);
}

// Without the updates of one source.
double cost_of_updates(const Analysis& analysis, int k, int left_out) {
    double cost = 0;
    for (const Update& update : analysis.updates_of(k))
        if (update.source != left_out) cost += cost_of(analysis, update);
    return cost;
}

double cost_of(const Analysis& analysis, int k) {
    const Supernode& node = analysis.supernodes[k];
    const double entries = double(node.rows) * node.columns;
    return per_supernode + cost_of(analysis, entries, entries * node.columns / 2) + cost_of_updates(analysis, k, -1);
}

}  // namespace

void Progress::reset(const Analysis& analysis, Scope scope, const Array<char>& stale, bool shared) {
    first_ = scope.begin;
    shared_ = shared;
    failed_ = false;
    if (!shared) return;
    tile_done_.assign(analysis.tiles, 0);
    open_tiles_.resize(stale.size());
    // A supernode that is not stale has no open tiles, so whoever awaits it goes on at once.
    for (int k = scope.begin; k < scope.end; ++k) open_tiles_[k] = stale[k] ? tiles_of(analysis.supernodes[k]) : 0;
}

int Schedule::prepare(const Analysis& analysis, Scope scope, const Array<char>& stale, int threads) {
    // A new scope voids the plan but not costs_, which depend on the analysis alone.
    if (std::exchange(scope_, scope) != scope) planned_threads_ = 0;
    team_ = 1;
    if (threads > 1) {
        if (costs_.empty()) {
            costs_.resize(stale.size());
            for (size_t k = 0; k < stale.size(); ++k) costs_[k] = float(cost_of(analysis, int(k)));
        }
        double cost = 0;
        for (int k = scope.begin; k < scope.end && cost < least_for_a_team; ++k) cost += stale[k] ? costs_[k] : 0;
        if (cost >= least_for_a_team) {
            if (planned_threads_ != threads) plan(analysis, threads);
            if (worth_a_team_) team_ = threads;
        }
    }
    progress_.reset(analysis, scope, stale, team_ > 1);
    return team_;
}

void Schedule::plan(const Analysis& analysis, int threads) {
    // Stays 0 until both lists are complete, so that an exception on the way leaves no half-built
    // plan to be reused.
    planned_threads_ = 0;
    upper_.clear();
    const SubtreeCosts subtrees(analysis, scope_, [&](int k) { return costs_[k]; });
    Array<float> rests = costs_;  // of a supernode when all beneath it is done
    runs_ = subtrees.cut(subtrees_per_thread * threads, [&](int i, int children) {
        const int k = scope_.supernode(analysis, i);
        const Supernode& node = analysis.supernodes[k];
        if (node.strips == 1) {
            const double done_before = cost_of_updates(analysis, k, children > 0 ? upper_.back().top : -1);
            // The updates from elsewhere are what another thread could do ahead of the child. If
            // they cost less than the handover, k joins the child's task and gets none of its own.
            if (children == 1 && done_before < worth_handing_over) {
                upper_.back().top = k;
                return;
            }
            rests[k] -= float(done_before);
        }
        rests[k] /= float(node.strips);
        // A tile is due when the work beneath it is done. Neighbouring supernodes thus take turns.
        double due = subtrees.of(k) - costs_[k];
        // The extra step keeps the last tile ahead of the parent's first. A subtree of cost 100
        // whose root costs 40 in 3 tiles has them due at 70, 80 and 90.
        const double step = double(costs_[k]) / (tiles_of(node) + 1);
        each_tile(analysis, k, [&](TileId id) {
            due += step;
            upper_.push_back({id, k, due});
        });
    });
    std::ranges::sort(runs_, std::greater(), &Subtrees::cost);
    std::ranges::stable_sort(upper_, {}, &UpperTask::due);
    planned_threads_ = threads;
    worth_a_team_ = subtrees.worth_a_team([&](int k) { return rests[k]; });
    planned_seconds_ = 1e-9 * subtrees.total();
}

size_t Schedule::bytes(const Analysis& analysis, int threads) {
    if (threads <= 1) return 0;
    const size_t count = analysis.supernodes.size();
    const size_t tasks = analysis.tiles - count + 8 * subtrees_per_thread * size_t(threads);  // about
    return count * (sizeof(float) + sizeof(int)) + analysis.tiles + tasks * sizeof(UpperTask);
}

}  // namespace veldris::numeric
