// Liu's multiple minimum degree: exact external degrees, mass elimination, indistinguishable vertices merged, and all
// independent vertices of the least degree eliminated before degrees are computed again.
//
// The elimination is followed in the quotient graph. An eliminated vertex becomes an element, whose list holds the
// variables (the vertices still to be eliminated) that it joins to a clique; a variable lists the variables and the
// elements next to it. A variable's list never grows, and the living elements never need more room than the graph:
//
//     lists_:  | variables' lists, where the graph has them | elements' lists, oldest first -> free |
//
// Of vertices with equal degree the one that got it last is taken first; at the start that is the highest. Vertices
// with more than 10 sqrt(n) neighbours are left out and placed last, by degree, since each costs a pass over its list
// whenever one of its neighbours is eliminated.
#pragma once

#include <limits>
#include <span>

#include "ordering/graph.hpp"

namespace veldris {

// Keeps its work arrays from one graph to the next, so a thread that orders many small graphs should keep one object.
// The graph is only read. perm[k] becomes the vertex placed k-th. Throws OutOfMemory.
class MinimumDegree {
public:
    static constexpr double unlimited = std::numeric_limits<double>::infinity();

    // Vertices whose degree exceeds the least by no more than the tolerance are eliminated in the same round.
    explicit MinimumDegree(int tolerance = 0) : tolerance_(tolerance) {}

    // The vertices in `held_back` count in the degrees of the others from the start, but are ordered after them.
    void order(const Graph& graph, std::span<int> perm, std::span<const int> held_back = {});

    // Orders a piece of a larger graph, the n = perm.size() vertices whose lists `start` and `adjacent` hold. The lists
    // may also name the vertices n to n + halo - 1 around the piece, which count in the degrees, have no lists of their
    // own and are not ordered.
    // Gives up and returns false when the squares of the factor's column lengths add up to more than `most_work`. With
    // such a limit, the time that it takes is bounded too.
    bool order_piece(std::span<const int> start, std::span<const int> adjacent, int halo, std::span<int> perm,
                     double most_work = unlimited);

private:
    enum class State : char {
        queued,      // a variable in the queue of its degree
        stale,       // a variable whose degree must be computed again
        outmatched,  // a variable that cannot have the least degree before one of its neighbours is eliminated
        held,        // a variable that may not be eliminated yet; its list is not kept up
        element,
        dense,
        gone,  // merged into another variable, eliminated with one, or an element absorbed by a later one
    };
    struct Node {
        int* list;
        int size;
        int weight;          // how many vertices a variable stands for
        int mark;            // not below the tag of a sweep: met in that sweep
        int next, previous;  // in the queue; the first of degree d has previous = -1 - d
        State state;

        std::span<int> entries() const { return {list, size_t(size)}; }
    };

    void load(std::span<const int> start, std::span<const int> adjacent, int halo, std::span<int> perm);
    void eliminate_free_variables(double most_work = unlimited, double most_looks = unlimited);
    void release(std::span<const int> held_back);
    void place_dense();

    void eliminate(int pivot);
    void attach(int variable, int element);
    void update_degrees(int element);
    int weight_beyond_pair(int variable, int element, int element_tag);
    int weight_beyond(int variable, int element);

    void enqueue(int variable, int degree);
    void dequeue(int variable);
    void place(int variable);
    void retire(int node, State state = State::gone);
    void reserve_tags(int count);
    void pack_elements();

    int tolerance_;
    Array<Node> nodes_;
    Array<int> ring_;      // links the vertices that one variable stands for to a cycle
    Array<int> queue_;     // by degree: its first variable, or -1
    Array<int> elements_;  // oldest first
    Buffer lists_;
    int *first_element_list_ = nullptr, *free_ = nullptr, *end_ = nullptr;
    int least_degree_ = 0, queued_ = 0, tag_ = 0;
    double work_ = 0, looks_ = 0;
    int* placed_ = nullptr;  // where the next vertex goes in perm
};

}  // namespace veldris
