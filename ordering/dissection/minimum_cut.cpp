// Moves of single vertices leave a large separator rough. The best one in a band around it is a minimum cut, found here
// as a maximum flow across the band by the push-relabel method. Each vertex of the band becomes two nodes:
//
//     exits of its neighbours --unlimited--> entrance --its weight--> exit --unlimited--> entrances of its neighbours
#include "ordering/dissection/minimum_cut.hpp"

#include <limits>

namespace veldris::dissection {
namespace {

constexpr double heaviest_side = 0.65;             // as a share of the graph
constexpr double work_between_measurements = 0.5;  // of all distances, as a share of the arcs

constexpr int entrance(int k) { return 2 * k; }
constexpr int exit_of(int k) { return 2 * k + 1; }

class Band {
public:
    Band(const WeightedGraph& graph, const Separator& separator, int depth)
        : graph_(graph),
          separator_(separator),
          place_(graph.size, -1),
          vertices_(separator.vertices),
          sink_side_(separator.weight[left] > separator.weight[right] ? left : right) {
        widen(depth);
        connect();
    }

    void saturate() {
        measure_distances();
        for (int64_t work = 0; !active_.empty();) {
            std::swap(active_, current_);
            active_.clear();
            for (const int node : current_) work += discharge(node);
            if (work < work_between_measurements * start_.back()) continue;
            measure_distances();
            work = 0;
        }
        measure_distances();
    }

    // Of all minimum cuts this is the nearest to the heavier side.
    Side side_after_cut(int k) const {
        if (distance_[exit_of(k)] == cut_off_) return opposite(sink_side_);
        return distance_[entrance(k)] == cut_off_ || fed_[k] ? middle : sink_side_;
    }

    const List<int>& vertices() const { return vertices_; }

private:
    struct Arc {
        int to, room, back;
    };

    // The band takes only so much of a side that no cut in it is badly out of balance.
    void widen(int depth) {
        const int most = int(heaviest_side * graph_.total_weight);
        SideWeights room{most - separator_.weight[right], most - separator_.weight[left], 0};
        for (int k = 0; k < int(vertices_.size()); ++k) place_[vertices_[k]] = k;
        for (size_t k = 0; depth-- > 0;)
            for (const size_t end = vertices_.size(); k < end; ++k)
                for (const int u : graph_.neighbours(vertices_[k])) {
                    if (place_[u] >= 0 || room[separator_.side[u]] < graph_.weight[u]) continue;
                    room[separator_.side[u]] -= graph_.weight[u];
                    place_[u] = int(vertices_.size());
                    vertices_.push_back(u);
                }
    }

    void connect() {
        const int n = int(vertices_.size());
        cut_off_ = 2 * n;
        start_.assign(1, 0);
        excess_.assign(2 * n, 0);
        fed_.assign(n, false);
        for (int k = 0; k < n; ++k) {
            int arcs = 1;
            std::array<bool, 3> borders{};
            for (const int u : graph_.neighbours(vertices_[k])) {
                arcs += place_[u] >= 0;
                borders[place_[u] >= 0 ? middle : separator_.side[u]] = true;
            }
            for (int node = 0; node < 2; ++node) start_.push_back(start_.back() + arcs);
            if (borders[sink_side_]) sinks_.push_back(exit_of(k));
            if ((fed_[k] = borders[opposite(sink_side_)])) excess_[entrance(k)] = graph_.weight[vertices_[k]];
        }
        arcs_ = Uncleared<Arc>(start_.back());
        next_arc_ = start_;
        const auto join = [&](int from, int to, int room) {
            const int there = next_arc_[from]++, back = next_arc_[to]++;
            arcs_[there] = {to, room, back};
            arcs_[back] = {from, 0, there};
        };
        for (int k = 0; k < n; ++k) join(entrance(k), exit_of(k), graph_.weight[vertices_[k]]);
        for (int k = 0; k < n; ++k)
            for (const int u : graph_.neighbours(vertices_[k]))
                if (place_[u] >= 0) join(exit_of(k), entrance(place_[u]), std::numeric_limits<int>::max() / 2);
    }

    // From every node to the nearest sink, along arcs that have room.
    void measure_distances() {
        distance_.assign(cut_off_, cut_off_);
        next_arc_ = start_;
        active_.clear();
        current_ = sinks_;
        for (const int sink : sinks_) distance_[sink] = 0;
        for (size_t k = 0; k < current_.size(); ++k) {
            const int node = current_[k];
            if (excess_[node] > 0 && distance_[node] > 0) active_.push_back(node);
            for (int a = start_[node]; a < start_[node + 1]; ++a) {
                const Arc& arc = arcs_[a];
                if (distance_[arc.to] != cut_off_ || arcs_[arc.back].room == 0) continue;
                distance_[arc.to] = distance_[node] + 1;
                current_.push_back(arc.to);
            }
        }
    }

    // Passes the node's excess on towards the sinks. Returns the arcs looked at to correct its distance.
    int discharge(int node) {
        int work = 0;
        while (distance_[node] < cut_off_) {
            for (int& a = next_arc_[node]; a < start_[node + 1]; ++a) {
                Arc& arc = arcs_[a];
                if (arc.room == 0 || distance_[arc.to] >= distance_[node]) continue;
                const int amount = std::min(arc.room, excess_[node]);
                arc.room -= amount;
                arcs_[arc.back].room += amount;
                if (excess_[arc.to] == 0 && distance_[arc.to] > 0) active_.push_back(arc.to);
                excess_[arc.to] += amount;
                if ((excess_[node] -= amount) == 0) return work;
            }
            int nearest = cut_off_ - 1;
            for (int a = next_arc_[node] = start_[node]; a < start_[node + 1]; ++a)
                nearest = std::min(nearest, arcs_[a].room > 0 ? distance_[arcs_[a].to] : cut_off_);
            distance_[node] = nearest + 1;
            work += start_[node + 1] - start_[node];
        }
        return work;
    }

    const WeightedGraph& graph_;
    const Separator& separator_;
    Uncleared<int> place_;  // in the band; negative outside
    List<int> vertices_;
    Side sink_side_;
    List<char> fed_;  // by vertex of the band: it borders on the side that the flow comes from

    int cut_off_ = 0;  // the distance of a node that reaches no sink
    Uncleared<Arc> arcs_;
    List<int> start_, next_arc_, excess_, distance_;  // by node
    List<int> sinks_, active_, current_;
};

}  // namespace

void move_to_minimum_cut(const WeightedGraph& graph, Separator& separator, Balance balance, int depth) {
    if (graph.entries + int64_t(graph.size) > std::numeric_limits<int>::max() / 2) return;  // too many arcs
    Band band(graph, separator, depth);
    band.saturate();
    const List<int>& vertices = band.vertices();
    SideWeights weight = separator.weight;
    for (int k = 0; k < int(vertices.size()); ++k) {
        weight[separator.side[vertices[k]]] -= graph.weight[vertices[k]];
        weight[band.side_after_cut(k)] += graph.weight[vertices[k]];
    }
    if (balance.cost(weight) >= balance.cost(separator.weight)) return;
    separator.weight = weight;
    separator.vertices.clear();
    for (int k = 0; k < int(vertices.size()); ++k)
        if ((separator.side[vertices[k]] = band.side_after_cut(k)) == middle) separator.vertices.push_back(vertices[k]);
}

}  // namespace veldris::dissection
