// The *front* of a narrow supernode is Z(list, list) in one piece. All rows below a supernode's square stand in its
// parent's list too, so a child takes their part of Z from there instead of searching all its ancestors. A thread goes
// through a subtree depth first: its fronts are a stack, which mostly stays in the cache.
#pragma once

#include <new>

#include "analysis/analysis.hpp"
#include "common/lanes.hpp"
#include "common/unrolled.hpp"
#include "factor/parts.hpp"

namespace veldris::numeric {

inline constexpr int most_narrow_columns = 12, most_narrow_rows = 200;  // found by timing

inline bool is_narrow(const Analysis& analysis, const Supernode& node) {
    return node.columns <= most_narrow_columns && node.rows <= most_narrow_rows &&
           analysis.pivot_block_end[node.first] == node.end();
}

template <class V>
class Fronts {
    static constexpr int line_bytes = 64, line = line_bytes / sizeof(V);

public:
    // Of memory: for the longest front, and for a usual stack.
    static size_t bytes(const Analysis& analysis) {
        return 2 * bytes_of_front(std::min(most_narrow_rows, analysis.longest_list));
    }

    Fronts(const Analysis& analysis, void* memory)
        : analysis_(analysis), begin_(static_cast<char*>(memory)), end_(begin_ + bytes(analysis)) {}

    // Puts a front for this supernode on that of its parent. Returns whether Z(below, below) could be taken from there;
    // else it is still to be filled in.
    template <class Isa>
    bool push(int number) {
        const Supernode& node = analysis_.supernodes[number];
        while (top_ && top_->number != node.parent) top_ = top_->under;  // their subtrees are done
        if (top_ && top_->end() + bytes_of_front(node.rows) > end_) top_ = nullptr;

        char* const free = top_ ? top_->end() : begin_;
        V* const values = reinterpret_cast<V*>(free + line_bytes) + (line - node.columns % line) % line;
        top_ = new (free) Front{top_, number, {values, node.rows, node.rows, stride(node.rows)}};
        return top_->under && take_from<Isa>(top_->under->z, node);
    }

    // The columns after the square begin with a cache line, and vectors may reach past the last one.
    DenseView<V> top() const { return top_->z; }

private:
    struct Front {
        Front* under;
        int number;  // of the supernode
        DenseView<V> z;

        char* end() { return reinterpret_cast<char*>(this) + bytes_of_front(z.rows); }
    };
    static_assert(sizeof(Front) <= line_bytes);

    static int stride(int rows) { return stride_of_copy<V>(rows + line - 1); }
    static size_t bytes_of_front(int rows) { return (rows * size_t(stride(rows)) + line) * sizeof(V) + line_bytes; }

    template <class Isa>
    bool take_from(DenseView<const V> parent, const Supernode& node) const {
        using L = Lanes<V, Isa>;
        const Range below{node.columns, node.rows};
        const DenseView<V> to = part(top_->z, below, below);
        int rows[most_narrow_rows + line_bytes / sizeof(int)];
        if (!find_rows<Isa>(node, rows)) return false;

        for (int left = 0; left < to.cols; left += L::count) {
            const int last = std::min(left + L::count, to.cols) - 1;
            const bool neighbours = rows[last] - rows[left] == last - left;
            int64_t columns[L::count];
            unrolled<L::count>([&](int k) { columns[k] = rows[left + k]; });
            for (int i = 0; i < to.rows; ++i) {
                const V* const row = parent.row(rows[i]);
                L::store(neighbours ? L::load(row + columns[0]) : L::collect(row, columns), &to(i, left));
            }
        }
        return true;
    }

    // The rows below the square in the parent's list: there, so many are less. Whole vectors of the node's list are
    // read; another list follows it, except at the very end.
    template <class Isa>
    bool find_rows(const Supernode& node, int* rows) const {
        using L = Lanes<int, Isa>;
        if (node.list + node.rows + L::count > int64_t(analysis_.row_lists.size())) return false;
        const std::span<const int> parent = analysis_.rows_of(analysis_.supernodes[node.parent]);
        for (int i = node.columns; i < node.rows; i += L::count, rows += L::count) {
            const auto positions = L::load(&analysis_.row_lists[node.list + i]);
            typename L::Vec less{};
            for (const int position : parent.first(parent.size() - 1)) less -= position < positions;
            L::store(less, rows);
        }
        return true;
    }

    const Analysis& analysis_;
    char *begin_, *end_;
    Front* top_ = nullptr;
};

}  // namespace veldris::numeric
