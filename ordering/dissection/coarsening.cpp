// Every piece of the vertices is matched by itself, so threads need not agree on anything. The few vertices that would
// rather have a mate in another piece (neighbours have close numbers) wait for a last, sequential round.
#include "ordering/dissection/coarsening.hpp"

#include <bit>
#include <utility>

namespace veldris::dissection {
namespace {

constexpr int unmatched = -1;
constexpr double most_singles = 0.4;  // as a share of all vertices
constexpr uint32_t noise = 0xfffff;   // on the bits of a rating: up to an eighth of it, so that seeds give other pairs

template <bool HasStrengths>
class Matching {
public:
    Matching(const WeightedGraph& graph, int heaviest, uint32_t seed)
        : graph_(graph), heaviest_(heaviest), seed_(seed), mate_(graph.size) {}

    // The mate of every vertex; itself if it has none.
    Uncleared<int> find(Worker worker) && {
        const int n = graph_.size;
        for_pieces(worker, n, [&](int, int begin, int end, Worker) { match_piece(begin, end); });
        int singles = 0;
        for (int v = 0; v < n; ++v) {
            if (mate_[v] == unmatched) join(v, favourite(v, 0, n));
            singles += mate_[v] == v;
        }
        if (singles > n * most_singles) match_siblings();
        return std::move(mate_);
    }

private:
    void join(int v, int u) {
        mate_[v] = u;
        mate_[u] = v;
    }

    // The free neighbour with the strongest edge for its weight, or v. All outside [begin, end) count as free.
    int favourite(int v, int begin, int end) const {
        const int room = heaviest_ - graph_.weight[v];
        uint32_t chance = scramble(seed_, v);
        uint64_t best = 0;  // rating and neighbour in one number, so that the loop needs no branch
        for (int e = graph_.row[v].begin, last = graph_.row[v].end; e < last; ++e) {
            const int u = graph_.adjacent[e], weight = graph_.weight[u];
            const bool inside = unsigned(u - begin) < unsigned(end - begin);
            const bool free = (mate_[inside ? u : v] == unmatched) & (weight <= room);
            const float rating = float(HasStrengths ? graph_.strength[e] : 1) / float(weight);
            chance = chance * 1664525 + 1013904223;
            const uint64_t key = uint64_t(std::bit_cast<uint32_t>(rating) + (chance >> 8 & noise)) << 32 | uint32_t(~u);
            best = std::max(best, key & -uint64_t(free));
        }
        return best >> 32 ? int(~uint32_t(best)) : v;
    }

    void match_piece(int begin, int end) {
        std::fill(&mate_[begin], &mate_[end], unmatched);
        const int first = begin + pick(seed_, end - begin);
        for (const auto& [from, to] : {std::pair(first, end), std::pair(begin, first)})
            for (int v = from; v < to; ++v) {
                if (mate_[v] != unmatched) continue;
                const int u = favourite(v, begin, end);
                if (begin <= u && u < end) join(v, u);
            }
    }

    // Around a hub most vertices find no free neighbour. They pair with each other, or the graph would not shrink.
    void match_siblings() {
        Uncleared<int> waiting_at(graph_.size, unmatched);
        for (int v = 0; v < graph_.size; ++v) {
            if (mate_[v] != v || 2 * int64_t(graph_.weight[v]) > heaviest_ || graph_.degree(v) == 0) continue;
            int& sibling = waiting_at[graph_.neighbours(v).front()];
            if (sibling == unmatched)
                sibling = v;
            else
                join(v, std::exchange(sibling, unmatched));
        }
    }

    const WeightedGraph& graph_;
    int heaviest_;
    uint32_t seed_;
    Uncleared<int> mate_;
};

// A pair belongs to the piece of its first vertex, and the pairs keep the order of their first vertices.
template <bool HasStrengths>
class Contraction {
public:
    Contraction(const WeightedGraph& fine, Uncleared<int> mate)
        : fine_(fine),
          mate_(std::move(mate)),
          pieces_(pieces_of(fine.size)),
          vertex_of_(fine.size),
          first_(fine.size) {}

    Coarsening build(Worker worker) && {
        for_pieces(worker, fine_.size, [&](int p, int begin, int end, Worker) { list_pairs(pieces_[p], begin, end); });
        allocate();
        for_pieces(worker, fine_.size, [&](int p, int begin, int, Worker) { number_pairs(pieces_[p], begin); });
        Array<Uncleared<int>> tables(pieces_of(fine_.size) > 1 ? worker.team.size() : 1);
        for_pieces(worker, fine_.size, [&](int p, int begin, int, Worker helper) {
            Uncleared<int>& table = tables[helper.slot % tables.size()];
            if (!table.data()) table = Uncleared<int>(coarse_.size, -1);
            merge_rows(pieces_[p], begin, table.data());
        });
        for (int p = 0; p < pieces_of(fine_.size); ++p) coarse_.entries += pieces_[p].entries;
        return {std::move(coarse_), std::move(vertex_of_)};
    }

private:
    struct Piece {
        int pairs, entries;
        int first_pair, first_entry;
    };

    void list_pairs(Piece& piece, int begin, int end) {
        int pairs = 0, entries = 0;
        for (int v = begin; v < end; ++v) {
            first_[begin + pairs] = v;
            pairs += mate_[v] >= v;
        }
        for (int k = 0; k < pairs; ++k) {
            const int v = first_[begin + k], u = mate_[v];
            entries += fine_.degree(v) + (u != v ? fine_.degree(u) : 0);
        }
        piece = {pairs, entries, 0, 0};
    }

    void allocate() {
        int room = 0;
        for (int p = 0; p < pieces_of(fine_.size); ++p) {
            pieces_[p].first_pair = coarse_.size;
            pieces_[p].first_entry = room;
            coarse_.size += pieces_[p].pairs;
            room += pieces_[p].entries;
        }
        coarse_.total_weight = fine_.total_weight;
        coarse_.row = Uncleared<WeightedGraph::Row>(coarse_.size);
        coarse_.weight = Uncleared<int>(coarse_.size);
        coarse_.adjacent = Uncleared<int>(room);
        coarse_.strength = Uncleared<int>(room);
    }

    void number_pairs(const Piece& piece, int begin) {
        for (int k = 0; k < piece.pairs; ++k) {
            const int v = first_[begin + k], u = mate_[v], c = piece.first_pair + k;
            vertex_of_[v] = vertex_of_[u] = c;
            coarse_.weight[c] = fine_.weight[v] + (u != v ? fine_.weight[u] : 0);
        }
    }

    // entry_of[c] is where c was last written. A thread takes its pieces in rising order, so whatever lies before the
    // current row is stale and the table needs no clearing. The loop has no branches: they would be unpredictable.
    void merge_rows(Piece& piece, int begin, int* entry_of) {
        int* const adjacent = coarse_.adjacent.data();
        int* const strength = coarse_.strength.data();
        int next = piece.first_entry;
        const int spare = piece.first_entry + piece.entries - 1;  // free as long as edges inside pairs are to come
        for (int k = 0; k < piece.pairs; ++k) {
            const int v = first_[begin + k], c = piece.first_pair + k, row_begin = next;
            const auto merge = [&](int member) {
                for (int e = fine_.row[member].begin, last = fine_.row[member].end; e < last; ++e) {
                    const int neighbour = vertex_of_[fine_.adjacent[e]], known = entry_of[neighbour];
                    const int fresh = -int(known < row_begin), at = known + ((next - known) & fresh);
                    strength[next] = 0;
                    entry_of[neighbour] = at;
                    adjacent[at] = neighbour;
                    strength[at] = unsigned(strength[at]) + (HasStrengths ? fine_.strength[e] : 1);
                    next -= fresh;
                }
            };
            entry_of[c] = spare;
            merge(v);
            if (mate_[v] != v) merge(mate_[v]);
            entry_of[c] = -1;
            coarse_.row[c] = {row_begin, next};
        }
        piece.entries = next - piece.first_entry;
    }

    const WeightedGraph& fine_;
    Uncleared<int> mate_;
    Uncleared<Piece> pieces_;
    Uncleared<int> vertex_of_;
    Uncleared<int> first_;  // from the beginning of each piece: the first vertices of its pairs
    WeightedGraph coarse_;
};

template <bool HasStrengths>
Coarsening match_and_contract(const WeightedGraph& fine, int heaviest, uint32_t seed, Worker worker) {
    Trace& trace = worker.team.trace();
    auto mates =
        trace.time(Activity::matching, [&] { return Matching<HasStrengths>(fine, heaviest, seed).find(worker); });
    return trace.time(Activity::contraction,
                      [&] { return Contraction<HasStrengths>(fine, std::move(mates)).build(worker); });
}

}  // namespace

Coarsening coarsen(const WeightedGraph& fine, int heaviest, uint32_t seed, Worker worker) {
    return fine.strength.data() ? match_and_contract<true>(fine, heaviest, seed, worker)
                                : match_and_contract<false>(fine, heaviest, seed, worker);
}

}  // namespace veldris::dissection
