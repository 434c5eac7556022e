// The graphs inside a dissection: subgraphs of the caller's graph, and what becomes of them when vertices are merged.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "ordering/dissection/pool.hpp"
#include "ordering/dissection/team.hpp"

namespace veldris::dissection {

// Rows may leave gaps between them, so that several threads can write them without knowing their lengths.
struct WeightedGraph {
    struct Row {
        int begin, end;
    };

    int size = 0;
    int total_weight = 0;
    int entries = 0;  // of all rows, without the gaps
    Uncleared<Row> row;
    Uncleared<int> weight;    // the caller's vertices that a vertex stands for
    Uncleared<int> adjacent;  // every edge at both its ends
    Uncleared<int> strength;  // beside `adjacent`: the edges that an edge stands for; absent until a graph is coarsened

    int degree(int v) const { return row[v].end - row[v].begin; }
    std::span<const int> neighbours(int v) const { return {adjacent.data() + row[v].begin, size_t(degree(v))}; }
};

// The trials and the halves of a graph with more vertices are worth the attention of other threads.
inline constexpr int size_for_sharing = 1000;

// Loops over the vertices are shared in pieces of this many. Results depend on it, but never on the number of threads.
inline constexpr int piece_size = 8192;
constexpr int pieces_of(int count) { return (count - 1) / piece_size + 1; }

// Calls body(piece, begin, end, worker) for the pieces of [0, count).
template <class Body>
void for_pieces(Worker worker, int count, Body body) {
    worker.for_each(pieces_of(count), true, [&](int piece, Worker helper) {
        const int begin = piece * piece_size;
        body(piece, begin, begin + std::min(piece_size, count - begin), helper);
    });
}

// The subgraph whose vertex k is members[k]. `place` is the inverse, and negative for neighbours that are left out.
// The source is a Graph or a WeightedGraph; `weight` is by its vertices, `strength` (or null) by its entries.
template <class Source>
WeightedGraph subgraph(const Source& source, const int* weight, const int* strength, std::span<const int> members,
                       const int* place, Worker worker) {
    struct Piece {
        int first_entry, entries, weight;
    };
    const int n = int(members.size());
    Uncleared<Piece> pieces(pieces_of(n));
    WeightedGraph graph;
    graph.size = n;
    graph.row = Uncleared<WeightedGraph::Row>(n);
    graph.weight = Uncleared<int>(n);
    for_pieces(worker, n, [&](int p, int begin, int end, Worker) {
        Piece piece{};
        for (int k = begin; k < end; ++k) {
            piece.entries += source.degree(members[k]);
            piece.weight += graph.weight[k] = weight[members[k]];
        }
        pieces[p] = piece;
    });
    int room = 0;
    for (int p = 0; p < pieces_of(n); ++p) {
        pieces[p].first_entry = room;
        room += pieces[p].entries;
        graph.total_weight += pieces[p].weight;
    }
    graph.adjacent = Uncleared<int>(room);
    if (strength) graph.strength = Uncleared<int>(room);
    for_pieces(worker, n, [&](int p, int begin, int end, Worker) {
        int next = pieces[p].first_entry;
        for (int k = begin; k < end; ++k) {
            const int first = next;
            for (const int& u : source.neighbours(members[k])) {
                if (strength) graph.strength[next] = strength[&u - source.adjacent.data()];
                next += (graph.adjacent[next] = place[u]) >= 0;
            }
            graph.row[k] = {first, next};
        }
        pieces[p].entries = next - pieces[p].first_entry;
    });
    for (int p = 0; p < pieces_of(n); ++p) graph.entries += pieces[p].entries;
    return graph;
}

// The vertices of a graph in the order in which a breadth-first search meets them.
struct Levels {
    Uncleared<int> order;
    List<int> start;            // of each level in `order`, and the end of the last
    List<int> component_start;  // likewise
};

enum Mark : uint8_t { met, unmet };

// Visits the `count` vertices that are marked as unmet. When a component is exhausted, it goes on at the lowest.
template <class Source>
Levels search_from(const Source& graph, int origin, int count, Mark* mark) {
    Levels levels{Uncleared<int>(count + size_t(1)), {0}, {0}};
    levels.start.reserve(64);
    int* const order = levels.order.data();
    for (int done = 0, end = 0, lowest = 0; done < count;) {
        while (mark[origin] == met) origin = lowest++;
        order[end++] = origin;
        mark[origin] = met;
        while (done < end) {
            levels.start.push_back(end);
            for (const int level_end = end; done < level_end; ++done)
                for (const int u : graph.neighbours(order[done])) {
                    order[end] = u;
                    end += std::exchange(mark[u], met);
                }
        }
        levels.component_start.push_back(end);
    }
    return levels;
}

inline Levels search_from(const WeightedGraph& graph, int origin) {
    return search_from(graph, origin, graph.size, Uncleared<Mark>(graph.size, unmet).data());
}

// Stands in for chance: the same numbers give the same choice in every run.
constexpr uint32_t scramble(uint32_t seed, uint32_t k) {
    uint32_t x = (seed ^ (seed >> 15)) * 0x85ebca6b + (k + 1) * 0x9e3779b9;
    x = (x ^ (x >> 16)) * 0x7feb352d;
    x = (x ^ (x >> 15)) * 0x846ca68b;
    return x ^ (x >> 16);
}

// One of 0 .. count - 1.
constexpr int pick(uint32_t chance, int count) { return int(uint64_t(chance) * count >> 32); }

}  // namespace veldris::dissection
