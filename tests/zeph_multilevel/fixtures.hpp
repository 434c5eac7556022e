// The problems and the preconditioners of these tests.
#pragma once

#include "models.hpp"
#include "zeph_solvers/systems.hpp"
#include "zeph_system.hpp"

using harness::laplacian;
using testing::ElementsAre;
using testing::HasSubstr;

inline Held<smat> as_stored(const harness::Problem& problem) {
    return Held<smat>(smat_copy(harness::ZephSystem(problem).a()));
}
inline Held<smat> in_full(const harness::Problem& problem) { return as_stored(harness::in_general_storage(problem)); }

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

inline Held<precon> deep_amg(int bs = 1) { return Held<precon>(precon_amg_create_param(25, 200, 1, 1, bs, 0.5)); }
inline Held<precon> deep_smaggr(int bs = 1) {
    return Held<precon>(precon_smaggr_create_param(bs, 5, 200, 2, 2, 0.08, 0.5, 2.0 / 3));
}
inline Held<precon> deep_aml(double threshold = 1e-4) {
    return Held<precon>(precon_aml_create_param(5, 100, 1, 1, threshold));
}
inline std::array<Held<precon>, 3> deep_kinds() { return {deep_amg(), deep_smaggr(), deep_aml()}; }

inline aml& hierarchy_of(const Held<precon>& p) {
    return p->name == std::string("SMAGGR") ? **static_cast<aml**>(p->M) : *static_cast<aml*>(p->M);
}

inline Values applied(const Held<precon>& p, const Values& b, const Values& start = {}) {
    const auto x = vector_of(start.empty() ? Values(b.size()) : start);
    return values_of(*precon_solve(x.get(), p.get(), vector_of(b).get()));
}

inline Values times(const smat& a, const Values& x) {
    return values_of(*Held<vec>(smat_vecmul(nullptr, &a, vector_of(x).get())));
}

inline Rows rows_of(const smat& a) {
    Rows rows(a.m, Values(a.n));
    for (uint32_t i = 0; i < a.m; ++i)
        for (uint32_t k = a.ia[i]; k < a.ia[i + 1]; ++k) rows[i].at(a.ja[k]) = a.a[k];
    return rows;
}

// The block kinds print their norms.
inline int set_up(const Held<precon>& p, const Held<smat>& a) {
    testing::internal::CaptureStdout();
    const int result = precon_setup(p.get(), a.get());
    testing::internal::GetCapturedStdout();
    return result;
}
