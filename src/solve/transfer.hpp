// The way between the caller's columns and the work vector: gather before the sweeps, scatter after them.
#pragma once

#include "solve/solve.hpp"

namespace veldris {

// Some of the caller's columns, and the work vector that holds them side by side.
struct ColumnGroup {
    const double* b;
    double* x;
    int64_t length;  // of a column, in doubles
    int sides;
    int parts;  // doubles of a value
    double* work;
    int width;  // at least `sides`; the other sides are zero

    double* row(int position) const { return work + int64_t(position) * parts * width; }
};

// Where the entries of a column lie in the work vector, and by what they are scaled on the way.
class Transfer {
public:
    enum class Order {
        rows,     // the caller's: the right-hand side of A x = b, the solution of the transposed system
        columns,  // the caller's: the other two
        factor,   // between the stages of a solve
    };
    enum class Entries {
        all,
        marked,   // the others are passed over
        compact,  // the column holds only the marked ones
    };

    Transfer(const Factorized& system, Order order, Entries entries, bool scaled);

    int count() const { return entries_ == Entries::all ? analysis_.n : analysis_.marked; }

    // The entries [begin, end) of count(), numbered in any order.
    void gather(const ColumnGroup& group, int begin, int end) const;
    void scatter(const ColumnGroup& group, int begin, int end) const;

private:
    template <class Use>
    void with_route(bool by_position, Use use) const;

    const Analysis& analysis_;
    const Array<int>& marks_;
    Order order_;
    Entries entries_;
    const int* position_;  // by index
    const double* scale_;  // by index, or null
};

}  // namespace veldris
