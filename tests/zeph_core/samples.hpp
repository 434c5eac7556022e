// Random sparse matrices of every type and of several shapes.
#pragma once

#include "support/records.hpp"

namespace zeph_test {

// A third of the entries, so many rows lack their diagonal; row 1 is empty.
inline Table random_table(Random& random, size_t m, size_t n, int type) {
    const bool complex = type & SMAT_COMPLEX_GENERAL;
    const auto draw = [&](size_t i, size_t) { return i != 1 && random.one_in(3) ? random.vector(1, complex)[0] : 0; };
    const Table t = tabulate(m, n, draw);
    if (!(type & SMAT_SYMMETRIC)) return t;
    return tabulate(m, n, [&](size_t i, size_t j) { return t[std::min(i, j)][std::max(i, j)]; });
}

// A random matrix, the same as a table, and the generator for more.
struct Sample {
    int type;
    Random& random;
    Table table;
    Own<smat> a;
};

// check(sample) for several shapes in each of the types.
inline void for_each_sample(const std::function<void(Sample&)>& check, std::vector<int> types = {0, 1, 2, 3}) {
    const std::pair<size_t, size_t> shapes[] = {{1, 1}, {12, 12}, {6, 18}, {18, 6}, {150, 150}};
    unsigned seed = 0;
    for (int type : types)
        for (auto [m, n] : shapes) {
            if (type & SMAT_SYMMETRIC && m != n) continue;
            SCOPED_TRACE(testing::Message() << "type " << type << ", " << m << " x " << n << ", seed " << ++seed);
            Random random(seed);
            const Table table = random_table(random, m, n, type);
            Sample sample{type, random, table, matrix(table, type)};
            check(sample);
        }
}

}  // namespace zeph_test
