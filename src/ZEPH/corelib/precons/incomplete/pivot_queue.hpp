// The two books that a left-looking elimination keeps on its rows. A row is known by its label, which is the position
// that it had at the start.
#pragma once

#include "common/owned.hpp"

namespace veldris::zeph {

// The rows that wait for their turn. A delayed row goes to the back, behind those that are still fresh:
//
//     | done or delayed | fresh ... | delayed ... |
//                       ^ front
class PivotQueue {
public:
    explicit PivotQueue(Index n) : places_(n) { labels_.reserve(n); }

    // The next labels, up to `end`, join the queue, which is empty.
    void admit(Index end) {
        while (admitted_ < end) push(admitted_++);
        fresh_end_ = labels_.size();
    }

    Index waiting() const { return labels_.size() - front_; }
    Index fresh() const { return fresh_end_ > front_ ? fresh_end_ - front_ : 0; }
    Index front() const { return labels_[front_]; }
    Index second() const { return labels_[front_ + 1]; }

    Index pop() { return labels_[front_++]; }
    void delay_front() { push(pop()); }
    void exchange_with_second(Index label) {
        const Index other = second();
        std::swap(labels_[places_[label]], labels_[front_ + 1]);
        std::swap(places_[label], places_[other]);
    }

private:
    void push(Index label) {
        places_[label] = labels_.size();
        labels_.push_back(label);
    }

    Scratch<Index> labels_, places_;
    size_t front_ = 0, fresh_end_ = 0;
    Index admitted_ = 0;
};

// For each waiting row, the finished columns that have an entry in it. The lists share one pool, and the nodes of a
// row that is done are used again, so the pool stays small and in the cache.
class ColumnsOfRows {
public:
    explicit ColumnsOfRows(Index n) : heads_(n, none) {}

    void add(Index row, Index column) {
        if (unused_ == none) {
            unused_ = nodes_.size();
            nodes_.push_back({0, none});
        }
        const Index node = std::exchange(unused_, nodes_[unused_].next);
        nodes_[node] = {column, std::exchange(heads_[row], node)};
    }

    template <class F>
    void for_each(Index row, F f) const {
        for (Index node = heads_[row]; node != none; node = nodes_[node].next) f(nodes_[node].column);
    }

    // As for_each, for the last time.
    template <class F>
    void drain(Index row, F f) {
        for (Index node = heads_[row]; node != none;) {
            f(nodes_[node].column);
            const Index next = std::exchange(nodes_[node].next, unused_);
            unused_ = std::exchange(node, next);
        }
    }

private:
    struct Node {
        Index column, next;
    };
    static constexpr Index none = ~Index(0);

    Scratch<Index> heads_;
    Scratch<Node> nodes_;
    Index unused_ = none;
};

}  // namespace veldris::zeph
