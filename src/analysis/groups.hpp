// Vertices that shall stay together are ordered as one vertex of a smaller graph.
#pragma once

#include <span>
#include <utility>

#include "ordering/graph.hpp"

namespace veldris {

class Groups {
public:
    explicit Groups(int vertices) : group_of_(vertices, -1) {
        members_.reserve(vertices);
        start_.reserve(size_t(vertices) + 1);
    }

    void add(int v) { group_of_[v] = size(), members_.push_back(v); }
    void end_group() { start_.push_back(int(members_.size())); }

    int size() const { return int(start_.size()) - 1; }
    int of(int v) const { return group_of_[v]; }  // -1 until it is added
    std::span<const int> operator[](int g) const {
        return {members_.data() + start_[g], members_.data() + start_[g + 1]};
    }

private:
    Array<int> start_{0}, members_, group_of_;
};

// The graph of the groups, without the edges of the vertices for which keeps_edges(v) fails.
template <class KeepsEdges>
Graph contracted(const Graph& graph, const Groups& groups, KeepsEdges keeps_edges) {
    Graph small;
    small.start.reserve(groups.size() + 1);
    small.adjacent.reserve(graph.adjacent.size());
    Array<int> seen_by(groups.size(), -1);
    for (int g = 0; g < groups.size(); ++g) {
        seen_by[g] = g;
        for (int v : groups[g]) {
            if (!keeps_edges(v)) continue;
            for (int w : graph.neighbours(v))
                if (keeps_edges(w) && std::exchange(seen_by[groups.of(w)], g) != g)
                    small.adjacent.push_back(groups.of(w));
        }
        small.start.push_back(int(small.adjacent.size()));
    }
    return small;
}

inline Graph contracted(const Graph& graph, const Groups& groups) {
    return contracted(graph, groups, [](int) { return true; });
}

}  // namespace veldris
