// George and Liu's orderings by rooted level structures ("Computer Solution of Large Sparse Positive Definite
// Systems"): reverse Cuthill-McKee and automatic nested dissection. All storage is the caller's, and what is stored in
// it counts from 1: nodes as well as positions.
#include <algorithm>
#include <cstdlib>
#include <span>

#include "zeph/orderings.h"

namespace {

using Nodes = std::span<int32_t>;

// The graph among the nodes whose mask is not 0.
struct MaskedGraph {
    const int32_t* xadj;
    const int32_t* adjncy;
    const int32_t* mask;

    std::span<const int32_t> neighbours(int node) const {
        return {adjncy + (std::abs(xadj[node - 1]) - 1), adjncy + (std::abs(xadj[node]) - 1)};
    }
    bool holds(int node) const { return mask[node - 1] != 0; }
    int degree(int node) const {
        return int(std::ranges::count_if(neighbours(node), [&](int other) { return holds(other); }));
    }
};

// A mark that needs no memory: the sign of a node's entry in xadj.
void flip_mark(int32_t* xadj, int node) { xadj[node - 1] = -xadj[node - 1]; }
bool is_marked(const int32_t* xadj, int node) { return xadj[node - 1] < 0; }
void flip_marks(int32_t* xadj, Nodes nodes) {
    for (int node : nodes) flip_mark(xadj, node);
}

void set_masks(int32_t* mask, Nodes nodes, int value) {
    for (int node : nodes) mask[node - 1] = value;
}

// Takes the node's neighbours out of the graph and appends them to a list. Returns the list's new end.
int32_t* take_neighbours(const MaskedGraph& graph, int32_t* mask, int node, int32_t* end) {
    for (int other : graph.neighbours(node))
        if (graph.holds(other)) {
            mask[other - 1] = 0;
            *end++ = other;
        }
    return end;
}

struct LevelStructure {
    int32_t* starts;
    int32_t* nodes;
    int depth = 0;

    Nodes level(int k) const { return {nodes + (starts[k - 1] - 1), nodes + (starts[k] - 1)}; }
    int size() const { return starts[depth] - 1; }
    Nodes component() const { return {nodes, size_t(size())}; }
};

void find_levels(const MaskedGraph& graph, int32_t* mask, int root, LevelStructure& levels) {
    int32_t *next = levels.nodes, *end = next;
    mask[root - 1] = 0;
    *end++ = root;
    levels.depth = 0;
    levels.starts[0] = 1;
    while (next < end) {
        for (const int32_t* level_end = end; next < level_end; ++next) end = take_neighbours(graph, mask, *next, end);
        levels.starts[++levels.depth] = int32_t(next - levels.nodes) + 1;
    }
    set_masks(mask, levels.component(), 1);
}

// Goes to a node of the least degree in the last level, as long as that makes the structure deeper. It cannot become
// shallower: the old root lies that far from the new one. Returns the last root, whose levels are left.
int find_peripheral_levels(const MaskedGraph& graph, int32_t* mask, int root, LevelStructure& levels) {
    find_levels(graph, mask, root, levels);
    for (int depth = 1; levels.depth > depth && levels.depth < levels.size();) {
        depth = levels.depth;
        int least = levels.size();
        for (int node : levels.level(depth))
            if (const int degree = graph.degree(node); degree < least) {
                least = degree;
                root = node;
            }
        find_levels(graph, mask, root, levels);
    }
    return root;
}

// Lists the component breadth first, and returns its size.
int find_degrees(const MaskedGraph& graph, int32_t* xadj, int root, int32_t* degrees, int32_t* list) {
    int size = 0;
    const auto reach = [&](int node) {
        flip_mark(xadj, node);
        list[size++] = node;
    };
    reach(root);
    for (int k = 0; k < size; ++k) {
        degrees[list[k] - 1] = graph.degree(list[k]);
        for (int other : graph.neighbours(list[k]))
            if (graph.holds(other) && !is_marked(xadj, other)) reach(other);
    }
    flip_marks(xadj, {list, size_t(size)});
    return size;
}

// Returns the size of the component.
int number_by_rcm(const MaskedGraph& graph, int32_t* xadj, int32_t* mask, int root, int32_t* order, int32_t* degrees) {
    const int size = find_degrees(graph, xadj, root, degrees, order);
    const auto fewer_neighbours = [&](int a, int b) { return degrees[a - 1] < degrees[b - 1]; };
    mask[root - 1] = 0;
    for (int32_t *next = order, *end = order + 1; next < end; ++next) {
        int32_t* const taken = end;
        end = take_neighbours(graph, mask, *next, end);
        if (!std::is_sorted(taken, end, fewer_neighbours)) std::stable_sort(taken, end, fewer_neighbours);
    }
    std::reverse(order, order + size);
    return size;
}

// The nodes of the middle level that have a neighbour in the next. Returns their number.
int number_separator(const MaskedGraph& graph, int32_t* xadj, int32_t* mask, const LevelStructure& levels,
                     int32_t* separator) {
    int32_t* end = separator;
    if (levels.depth < 3) {
        for (int node : levels.component()) *end++ = node;
    } else {
        const int middle = (levels.depth + 2) / 2;
        flip_marks(xadj, levels.level(middle + 1));
        for (int node : levels.level(middle))
            if (std::ranges::any_of(graph.neighbours(node), [&](int other) { return is_marked(xadj, other); }))
                *end++ = node;
        flip_marks(xadj, levels.level(middle + 1));
    }
    set_masks(mask, {separator, end}, 0);
    return int(end - separator);
}

}  // namespace

void genrcmveldris_(const int32_t* neqns, int32_t* xadj, const int32_t* adjncy, int32_t* perm, int32_t* mask,
                    int32_t* xls) {
    const MaskedGraph graph{xadj, adjncy, mask};
    std::fill_n(mask, *neqns, 1);
    for (int node = 1, numbered = 0; node <= *neqns; ++node) {
        if (!graph.holds(node)) continue;
        LevelStructure levels{xls, perm + numbered};
        const int root = find_peripheral_levels(graph, mask, node, levels);
        numbered += number_by_rcm(graph, xadj, mask, root, perm + numbered, xls);
    }
}

void genndveldris_(const int32_t* neqns, int32_t* xadj, const int32_t* adjncy, int32_t* mask, int32_t* perm,
                   int32_t* xls, int32_t* ls) {
    const MaskedGraph graph{xadj, adjncy, mask};
    LevelStructure levels{xls, ls};
    std::fill_n(mask, *neqns, 1);
    for (int node = 1, numbered = 0; node <= *neqns; ++node)
        while (graph.holds(node)) {
            find_peripheral_levels(graph, mask, node, levels);
            numbered += number_separator(graph, xadj, mask, levels, perm + numbered);
        }
    revrseveldris_(neqns, perm);
}

void rcmveldris_(const int32_t* root, int32_t* xadj, const int32_t* adjncy, int32_t* mask, int32_t* perm,
                 int32_t* ccsize, int32_t* deg) {
    *ccsize = number_by_rcm({xadj, adjncy, mask}, xadj, mask, *root, perm, deg);
}

void degreeveldris_(const int32_t* root, int32_t* xadj, const int32_t* adjncy, const int32_t* mask, int32_t* deg,
                    int32_t* ccsize, int32_t* ls) {
    *ccsize = find_degrees({xadj, adjncy, mask}, xadj, *root, deg, ls);
}

void rootlsveldris_(const int32_t* root, const int32_t* xadj, const int32_t* adjncy, int32_t* mask, int32_t* nlvl,
                    int32_t* xls, int32_t* ls) {
    LevelStructure levels{xls, ls};
    find_levels({xadj, adjncy, mask}, mask, *root, levels);
    *nlvl = levels.depth;
}

void fnrootveldris_(int32_t* root, const int32_t* xadj, const int32_t* adjncy, int32_t* mask, int32_t* nlvl,
                    int32_t* xls, int32_t* ls) {
    LevelStructure levels{xls, ls};
    *root = find_peripheral_levels({xadj, adjncy, mask}, mask, *root, levels);
    *nlvl = levels.depth;
}

void fndsepveldris_(int32_t* root, int32_t* xadj, const int32_t* adjncy, int32_t* mask, int32_t* nsep, int32_t* sep,
                    int32_t* xls, int32_t* ls) {
    const MaskedGraph graph{xadj, adjncy, mask};
    LevelStructure levels{xls, ls};
    *root = find_peripheral_levels(graph, mask, *root, levels);
    *nsep = number_separator(graph, xadj, mask, levels, sep);
}

void revrseveldris_(const int32_t* n, int32_t* perm) {
    if (*n > 1) std::reverse(perm, perm + *n);
}
