// The order of work of the selected inversion: from the roots of the tree down to its leaves.
//
// The tree is cut as for the factorization, into whole subtrees and the supernodes above them; small ones of these stay
// together where they follow one another. Each of these pieces is ready when the supernode above it is done, and is led
// by one thread. The leader of a large upper supernode offers the turns of its loops to the others. A free thread
// prefers what most work waits for: an upper supernode, else a turn of one, else the largest subtrees. A leader waits
// only for turns that are running, so the team may have any size.
//
//        E        Let C, D and E be upper supernodes, and A and B whole subtrees: five pieces. E is ready first. The
//       / \       thread of slot 0 takes it, and so leads it. E is large, so slot 0 offers each loop over E, and the
//      C   D      thread of slot 1, which finds nothing ready, takes turns of it. With E done, C and D are ready, and
//     / \         either thread leads one. With C done, A and B are ready, and one thread inverts the whole of each.
//    A   B
#pragma once

#include "common/arithmetic.hpp"
#include "common/spin_lock.hpp"
#include "common/team_size.hpp"
#include "factor/tree_cut.hpp"

namespace veldris::numeric {

class Descent {
public:
    // The thread that leads a supernode.
    struct Leader {
        int slot;
        Descent* helpers;  // null if it works alone

        // Calls body(turn, slot) for the turns 0 to count - 1, each on some thread, and returns when all are done.
        template <class Body>
        void each(int count, Body body) const {
            if (helpers && count > 1) {
                const Turn erased = [](void* loop, int turn, int slot) { (*static_cast<Body*>(loop))(turn, slot); };
                return helpers->share_loop(slot, count, erased, &body);
            }
            for (int turn = 0; turn < count; ++turn) body(turn, slot);
        }
    };

    Descent(const Analysis& analysis, int threads);

    // The threads that are worth starting: all or one.
    int team() const { return int(offers_.size()); }

    // Calls invert(supernode, leader) for every supernode, after those above it. It runs once.
    template <class Invert>
    void run(bool flush_to_zero, Invert invert) {
        const ExpectedWork work(planned_seconds_);
        in_parallel(team(), [&](int slot) {
            const FlushToZero flush(flush_to_zero);
            for (const Piece* piece = nullptr; (piece = next_piece(piece, slot));)
                for (int i = piece->end - 1; i >= piece->begin; --i)
                    invert(analysis_.supernodes[analysis_.postorder[i]], Leader{slot, piece->offers ? this : nullptr});
        });
    }

private:
    struct Piece {
        int begin, end;  // in the postorder
        double cost;     // with all beneath it
        bool upper;
        bool offers = false;  // the turns of its loops
        int first_child = -1, next_sibling = -1;
    };

    using Turn = void (*)(void* loop, int turn, int slot);

    // The loop that a leader is in.
    struct alignas(64) Offer {
        std::atomic<int> untaken{0}, unfinished{0};
        int count = 0;
        Turn turn = nullptr;
        void* loop = nullptr;
    };

    enum class Readiness { nothing, subtrees, upper };

    void cut(const SubtreeCosts& costs, int threads);
    const Piece* next_piece(const Piece* finished, int slot);
    const Piece* take(Readiness least, const Piece* finished = nullptr);
    void make_ready(int first_piece);
    Readiness readiness() const;
    void share_loop(int slot, int count, Turn turn, void* loop);
    bool take_turn(int slot);

    const Analysis& analysis_;
    Array<Piece> pieces_;
    std::vector<Offer> offers_;   // by slot
    double planned_seconds_ = 0;  // of one thread

    SpinLock lock_;
    Array<const Piece*> ready_;  // a heap
    std::atomic<Readiness> best_ready_{Readiness::nothing};
    std::atomic<size_t> unfinished_{0};
};

}  // namespace veldris::numeric
