#include "inverse/descent.hpp"

#include <mutex>
#include <utility>

namespace veldris::numeric {
namespace {

// Costs are rough nanoseconds; only the speed depends on them.
constexpr double per_supernode = 150, per_gathered_entry = 0.4, per_multiplication = 0.02;
constexpr double least_for_a_team = 150e3, least_for_an_offer = 5e3;
constexpr double least_for_a_piece = 20e3;  // of a path, which could not be released before its end
constexpr int subtrees_per_thread = 16;

double cost_of(const Analysis& analysis, const Supernode& node) {
    const double rows = node.rows - 0.5 * node.columns;
    const double arithmetic = rows * rows * (per_gathered_entry + per_multiplication * node.columns);
    return per_supernode + arithmetic * (is_real(analysis.type) ? 1 : 3) * (stores_triangle(analysis.type) ? 1 : 2);
}

constexpr auto less_urgent = [](const auto* a, const auto* b) {
    return std::pair(a->upper, a->cost) < std::pair(b->upper, b->cost);
};

}  // namespace

Descent::Descent(const Analysis& analysis, int threads) : analysis_(analysis) {
    const int count = int(analysis.supernodes.size());
    if (threads > 1) {
        const SubtreeCosts costs(analysis, {0, count},
                                 [&](int k) { return cost_of(analysis, analysis.supernodes[k]); });
        planned_seconds_ = 1e-9 * costs.total();
        const auto rest = [&](int k) {
            const double cost = cost_of(analysis, analysis.supernodes[k]);
            return cost >= least_for_an_offer ? cost / threads : cost;
        };
        if (costs.total() >= least_for_a_team && costs.worth_a_team(rest)) cut(costs, threads);
    }
    offers_ = std::vector<Offer>(pieces_.empty() ? 1 : threads);
    if (pieces_.empty())
        pieces_ = {{0, count, 0, false}, {.begin = 0, .end = 0, .cost = 0, .upper = true, .first_child = 0}};
    ready_.reserve(pieces_.size());
    unfinished_ = pieces_.size() - 1;
    make_ready(pieces_.back().first_child);
    best_ready_ = readiness();
}

// The last piece stands for what is above the roots.
void Descent::cut(const SubtreeCosts& costs, int threads) {
    Array<std::pair<int, int>> upper;  // supernodes, with their pieces
    double own_cost = 0;               // of the last piece
    const Array<Subtrees> runs = costs.cut(subtrees_per_thread * threads, [&](int i, int) {
        const int k = analysis_.postorder[i];
        const double cost = cost_of(analysis_, analysis_.supernodes[k]);
        const bool offers = cost >= least_for_an_offer;
        const bool goes_on = !pieces_.empty() && pieces_.back().end == i && !pieces_.back().offers;
        if (goes_on && !offers && own_cost < least_for_a_piece) {
            pieces_.back().end = i + 1;
            pieces_.back().cost = costs.of(k);
            own_cost += cost;
        } else {
            pieces_.push_back({i, i + 1, costs.of(k), true, offers});
            own_cost = cost;
        }
        upper.emplace_back(k, int(pieces_.size()) - 1);
    });
    for (const Subtrees& run : runs) pieces_.push_back({run.begin, run.end, run.cost, false});
    upper.emplace_back(int(analysis_.supernodes.size()), int(pieces_.size()));
    pieces_.push_back({0, 0, 0, true});

    // A run hangs from the parent of its last subtree: those of the others are the same or lie above it.
    std::ranges::sort(upper);
    for (int piece = 0; piece + 1 < int(pieces_.size()); ++piece) {
        const int parent = analysis_.supernodes[analysis_.postorder[pieces_[piece].end - 1]].parent;
        Piece& above = pieces_[std::ranges::lower_bound(upper, std::pair(parent, 0))->second];
        pieces_[piece].next_sibling = std::exchange(above.first_child, piece);
    }
}

// Null when all are done.
const Descent::Piece* Descent::next_piece(const Piece* finished, int slot) {
    const Piece* piece = finished ? take(Readiness::upper, finished) : nullptr;
    while (!piece && unfinished_ > 0)
        wait_until([&] {
            piece = take(Readiness::upper);
            if (piece || take_turn(slot)) return true;
            piece = take(Readiness::subtrees);
            return piece || unfinished_ == 0;
        });
    return piece;
}

// Under one lock with the release of what hangs beneath a finished piece, so that a chain stays with its thread.
const Descent::Piece* Descent::take(Readiness least, const Piece* finished) {
    if (!finished && best_ready_.load(std::memory_order_relaxed) < least) return nullptr;
    const std::lock_guard guard(lock_);
    if (finished) {
        make_ready(finished->first_child);
        --unfinished_;
    }
    const Piece* piece = nullptr;
    if (readiness() >= least) {
        std::ranges::pop_heap(ready_, less_urgent);
        piece = ready_.back();
        ready_.pop_back();
    }
    best_ready_.store(readiness(), std::memory_order_relaxed);
    return piece;
}

void Descent::make_ready(int first_piece) {
    for (int piece = first_piece; piece >= 0; piece = pieces_[piece].next_sibling) {
        ready_.push_back(&pieces_[piece]);
        std::ranges::push_heap(ready_, less_urgent);
    }
}

Descent::Readiness Descent::readiness() const {
    if (ready_.empty()) return Readiness::nothing;
    return ready_.front()->upper ? Readiness::upper : Readiness::subtrees;
}

void Descent::share_loop(int slot, int count, Turn turn, void* loop) {
    Offer& offer = offers_[slot];
    offer.count = count;
    offer.turn = turn;
    offer.loop = loop;
    offer.unfinished = count;
    offer.untaken = count;
    while (offer.unfinished > 0) wait_until([&] { return offer.unfinished == 0 || take_turn(slot); });
}

// Takes a turn of the thread's own loop if any is left there, else of another's. Returns whether there was one. An
// offer stays as it is while one of its turns is running.
bool Descent::take_turn(int slot) {
    for (int k = 0; k < team(); ++k) {
        Offer& offer = offers_[(slot + k) % team()];
        for (int untaken = offer.untaken; untaken > 0;) {
            if (!offer.untaken.compare_exchange_weak(untaken, untaken - 1)) continue;
            offer.turn(offer.loop, offer.count - untaken, slot);
            --offer.unfinished;
            return true;
        }
    }
    return false;
}

}  // namespace veldris::numeric
