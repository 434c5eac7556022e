// The problems and the preconditioners of these tests.
#pragma once

#include "models.hpp"
#include "support/systems.hpp"

namespace zeph_test {

using harness::laplacian;

inline Own<smat> in_full(const harness::Problem& problem) { return as_smat(harness::in_general_storage(problem)); }

// Diffusion on a square. coefficient(x, y, along_y) belongs to the edge from that point to the next; the edges that
// leave the square count if it has a boundary condition.
inline harness::Problem diffusion(int side, const std::function<double(int, int, bool)>& coefficient,
                                  bool boundary_condition = true) {
    std::vector<harness::Entry> entries;
    for (int i = 0; i < side * side; ++i)
        for (const bool along_y : {false, true}) {
            const int x = i % side, y = i / side, place = along_y ? y : x, j = i + (along_y ? side : 1);
            const double c = coefficient(x, y, along_y);
            if (place + 1 < side) entries.insert(entries.end(), {{i, i, c}, {j, j, c}, {i, j, -c}});
            if (boundary_condition && (place == 0 || place + 1 == side)) entries.push_back({i, i, c});
        }
    return harness::from_entries(2, side * side, entries);
}

inline harness::Problem chessboard(int side) {
    return diffusion(side, [=](int x, int y, bool) { return (8 * x / side + 8 * y / side) % 2 ? 1e4 : 1; });
}

// Each entry times ((2, 1), (1, 3)).
inline harness::Problem in_pairs(const harness::Problem& scalar) {
    const double block[2][2] = {{2, 1}, {1, 3}};
    std::vector<harness::Entry> entries;
    for (const harness::Entry& e : harness::entries_of(scalar))
        for (int r : {0, 1})
            for (int c : {0, 1}) entries.push_back({2 * e.row + r, 2 * e.column + c, e.value * block[r][c]});
    return harness::from_entries(2, 2 * scalar.n, entries);
}

inline Own<precon> deep_amg(int bs = 1) { return precon_amg_create_param(25, 200, 1, 1, bs, 0.5); }
inline Own<precon> deep_smaggr(int bs = 1) { return precon_smaggr_create_param(bs, 5, 200, 2, 2, 0.08, 0.5, 2.0 / 3); }
inline Own<precon> deep_aml(double threshold = 1e-4) { return precon_aml_create_param(5, 100, 1, 1, threshold); }
inline std::array<Own<precon>, 3> deep_kinds() { return {deep_amg(), deep_smaggr(), deep_aml()}; }

inline aml& hierarchy_of(const precon* p) {
    return p->name == std::string("SMAGGR") ? **static_cast<aml**>(p->M) : *static_cast<aml*>(p->M);
}

// In place of `start`, which some kinds improve.
inline Values applied(precon* p, const Values& b, const Values& start) {
    const Own x = vector_of(start);
    return values(precon_solve(x, p, vector_of(b)));
}

}  // namespace zeph_test
