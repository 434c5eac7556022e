// How the sweeps are cut into tasks. The plan follows from the analysis alone and fixes the order of every sum, so a
// solution has the same bits for any number of threads.
//
// A task is a *run* of whole supernodes or a *strip* of rows of one large supernode near the root:
//
//        |\        strip   Every position has one owner, and only the owner writes it. Forward, a task puts its sums
//        | \       strip   for the rows of others into its outbox, and their owners add the outboxes in task order.
//        |--|      strip   Backward, a task reads the finished rows of others where they are; the strips below the
//        |  |      strip   square, which own nothing, have nothing to do.
//
// The work vector:   | the n positions | outbox of task 0 | outbox of task 1 | ...
//
// Forward a task depends only on tasks with smaller numbers, backward only on those with larger ones.
//
// With two levels no task crosses the border of a part. Out of core, task k is the whole of stretch k.
#pragma once

#include "analysis/analysis.hpp"

namespace veldris {

struct SolveTask {
    int first, last;          // its supernodes are [first, last) of SolvePlan::supernodes
    int top = 0, bottom = 0;  // of a strip: its rows of the block
    int outbox = 0, outbox_end = 0;
    int parcels = 0, parcels_end = 0;  // those that it receives

    bool is_strip() const { return top < bottom; }
};

// Rows [begin, end) of the work vector lie in the outbox of `source` and are all for one task.
struct Parcel {
    int source, begin, end;
};

struct SolvePlan {
    Array<int> supernodes;  // in postorder, by stretches, those of the marked rows last; none of the Schur block
    Array<SolveTask> tasks;
    int first_marked_task = 0;
    int work_rows = 0;
    int unblocked_width = 0;  // supernodes with no more columns than this are one pivot block

    // What threads can gain, at best: 1 if they are not worth starting.
    double speedup = 1, marked_speedup = 1;
    double cost = 0;  // of one sweep, in entries of the factor

    // All empty if no solve is worth threads: the tasks then write each other's rows directly.
    Array<int> owner;      // by position
    Array<int> places;     // Analysis::row_lists as rows of the work vector, forward
    Array<int> addressee;  // the position that row n + k of the work vector is meant for
    Array<Parcel> parcels;
    Array<int> forward_order, backward_order;  // in which threads take the tasks

    Array<int> row_position;  // by index; empty without matched rows
    Array<int> marks;         // the marked indices in increasing order
};

SolvePlan plan_solves(const Analysis& analysis);

}  // namespace veldris
