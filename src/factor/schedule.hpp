// The one order of work that every factorization shares.
//
// Threads take tasks from a counter: first whole subtrees, the largest ahead, then the tiles of the supernodes above
// them. Whatever a task waits for stands earlier in the list, so it has been taken by a running thread: nothing can
// deadlock, however small the team turns out. A failure ends all waiting and the handing out.
//
// On a path of small supernodes each waits for the one below, and handing it over takes longer than computing it. So
// the task of the last tile below such a path goes on with the path. What the path waits for still stands earlier in
// the list: the whole subtrees that hang from it, at the head, and the other tiles of that last tile's supernode with
// all that is beneath them. If the whole tree is little more than a path, one thread does it all.
//
// Out of core the same is done for one stretch at a time, with all supernodes before it finished.
#pragma once

#include "common/team_size.hpp"
#include "common/threads.hpp"
#include "factor/tree_cut.hpp"

namespace veldris::numeric {

struct TileId {
    int supernode, panel, strip;
};

// What is finished. One thread writes a tile; the others read it once it is published here.
class Progress {
public:
    // With `shared` false there is no other thread, and nothing is ever waited for.
    void reset(const Analysis& analysis, Scope scope, const Array<char>& stale, bool shared);

    // Both return false after a failure.
    bool await_supernode(int supernode) {
        if (supernode < first_) return true;
        return await([&] { return std::atomic_ref(open_tiles_[supernode]).load(std::memory_order_acquire) == 0; });
    }
    bool await_tile(int tile) {
        return await([&] { return std::atomic_ref(tile_done_[tile]).load(std::memory_order_acquire); });
    }

    void publish(int supernode, const Supernode& node, int tile) {
        if (!shared_) return;
        if (node.strips == 1) return std::atomic_ref(open_tiles_[supernode]).store(0, std::memory_order_release);
        std::atomic_ref(tile_done_[tile]).store(1, std::memory_order_release);
        std::atomic_ref(open_tiles_[supernode]).fetch_sub(1, std::memory_order_acq_rel);
    }

    void fail() { std::atomic_ref(failed_).store(true, std::memory_order_relaxed); }
    bool failed() { return std::atomic_ref(failed_).load(std::memory_order_relaxed); }

private:
    template <class Ready>
    bool await(Ready ready) {
        if (!shared_ || ready()) return true;
        wait_until([&] { return ready() || failed(); });
        return ready();
    }

    Array<int> open_tiles_;  // by supernode
    Array<char> tile_done_;
    int first_ = 0;  // of the scope
    bool shared_ = false, failed_ = false;
};

class Schedule {
public:
    // Returns the threads that are worth starting for the stale supernodes: all or one. Plans only what it has not yet.
    int prepare(const Analysis& analysis, Scope scope, const Array<char>& stale, int threads);
    static size_t bytes(const Analysis& analysis, int threads);

    Progress& progress() { return progress_; }

    // Calls process(tile, slot) for the tiles of the stale supernodes, until one returns false. Returns whether none
    // did.
    template <class Process>
    bool run(const Analysis& analysis, const Array<char>& stale, Process process) {
        const auto run_tile = [&](TileId id, int slot) {
            const Supernode& node = analysis.supernodes[id.supernode];
            if (progress_.failed() || !process(id, slot)) return progress_.fail();
            progress_.publish(id.supernode, node, node.tile_at(id.panel, id.strip));
        };
        const auto run_supernodes = [&](int begin, int end, int slot) {
            for (int i = begin; i < end && !progress_.failed(); ++i)
                if (const int k = scope_.supernode(analysis, i); stale[k])
                    each_tile(analysis, k, [&](TileId id) { run_tile(id, slot); });
        };
        const auto run_upper = [&](const UpperTask& task, int slot) {
            int k = task.tile.supernode;
            if (stale[k]) run_tile(task.tile, slot);
            while (k != task.top && !progress_.failed()) {
                k = analysis.supernodes[k].parent;
                if (stale[k]) run_tile({k, 0, 0}, slot);
            }
        };
        std::atomic<size_t> next{0};
        const ExpectedWork work(planned_seconds_);
        in_parallel(team_, [&](int slot) {
            if (team_ == 1) return run_supernodes(scope_.begin, scope_.end, slot);
            for (size_t t; !progress_.failed() && (t = next++) < runs_.size() + upper_.size();)
                if (t < runs_.size())
                    run_supernodes(runs_[t].begin, runs_[t].end, slot);
                else
                    run_upper(upper_[t - runs_.size()], slot);
        });
        return !progress_.failed();
    }

private:
    // A tile, and then the path of supernodes above its own up to `top`, each of one tile.
    struct UpperTask {
        TileId tile;
        int top;
        double due;
    };

    // Each diagonal tile as early as it can be: the whole next panel waits for it.
    template <class Use>
    static void each_tile(const Analysis& analysis, int k, Use use) {
        const Supernode& node = analysis.supernodes[k];
        for (int panel = 0; panel < node.panels; ++panel)
            for (int strip = panel == 0 ? 0 : panel + 1; strip < node.strips; ++strip) {
                use(TileId{k, panel, strip});
                if (strip == panel + 1 && strip < node.panels) use(TileId{k, strip, strip});
            }
    }

    void plan(const Analysis& analysis, int threads);

    Scope scope_;
    Array<float> costs_;  // by supernode
    Array<Subtrees> runs_;
    Array<UpperTask> upper_;
    int planned_threads_ = 0, team_ = 1;
    bool worth_a_team_ = false;
    double planned_seconds_ = 0;  // of one thread
    Progress progress_;
};

}  // namespace veldris::numeric
