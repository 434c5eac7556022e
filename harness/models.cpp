#include "models.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>
#include <utility>

namespace harness {
namespace {

std::vector<Entry> laplacian_entries(int nx, int ny, int nz, double shift) {
    std::vector<Entry> entries;
    for (int i = 0; i < nx * ny * nz; ++i) {
        entries.push_back({i, i, (nz > 1 ? 6 : 4) - shift});
        for (int step : {i % nx ? 1 : 0, i / nx % ny ? nx : 0, i / nx / ny ? nx * ny : 0}) {
            if (step == 0) continue;
            entries.push_back({i - step, i, -1});
            entries.push_back({i, i - step, -1});
        }
    }
    return entries;
}

std::vector<int> random_permutation(int n, unsigned seed) {
    std::vector<int> to(n);
    std::iota(to.begin(), to.end(), 0);
    std::ranges::shuffle(to, std::mt19937(seed));
    return to;
}

// Type 2, with -1 for each edge and a dominant diagonal.
Problem from_edges(int n, const std::vector<std::pair<int, int>>& edges) {
    std::vector<Entry> entries;
    for (const auto& [v, w] : edges) {
        if (v == w) continue;
        entries.insert(entries.end(), {{v, v, 1.1}, {w, w, 1.1}, {std::min(v, w), std::max(v, w), -1}});
    }
    return from_entries(2, n, std::move(entries));
}

int general_type(const Problem& problem) { return problem.width() == 1 ? 11 : 13; }

}  // namespace

Problem laplacian(int nx, int ny, int nz) { return from_entries(2, nx * ny * nz, laplacian_entries(nx, ny, nz, 0)); }

Problem shifted_laplacian(int nx, int ny, int nz, double shift) {
    return from_entries(-2, nx * ny * nz, laplacian_entries(nx, ny, nz, shift));
}

Problem convection(int nx, int ny, int nz) {
    std::vector<Entry> entries = laplacian_entries(nx, ny, nz, 0);
    for (int i = 0; i < nx * ny * nz; ++i) {
        const auto add_flow = [&](double velocity, int place, int places, int stride) {
            const int upwind = velocity > 0 ? -1 : 1;
            entries.push_back({i, i, std::abs(velocity)});
            if (place + upwind >= 0 && place + upwind < places)
                entries.push_back({i, i + upwind * stride, -std::abs(velocity)});
        };
        const int x = i % nx, y = i / nx % ny;
        add_flow(8 * (y + 0.5) / ny - 4, x, nx, 1);
        add_flow(4 - 8 * (x + 0.5) / nx, y, ny, nx);
    }
    return from_entries(11, nx * ny * nz, std::move(entries));
}

Problem coupled_pairs(int nx, int ny) {
    std::vector<Entry> entries;
    for (int p = 0; p < nx * ny; ++p) {
        entries.push_back({2 * p, 2 * p + 1, 1});
        for (int step : {p % nx + 1 < nx ? 1 : 0, p / nx + 1 < ny ? nx : 0}) {
            if (step == 0) continue;
            const int q = p + step;
            entries.push_back({2 * p, 2 * q, 0.1});
            entries.push_back({2 * p, 2 * q + 1, -0.24});
            entries.push_back({2 * p + 1, 2 * q, -0.24});
        }
    }
    return from_entries(-2, 2 * nx * ny, std::move(entries));
}

Problem hubs(int n) {
    std::mt19937 random(1);
    const auto any = [&] { return int(random() % n); };
    std::vector<std::pair<int, int>> edges;
    for (int v = 1; v < n; ++v) edges.push_back({v - 1, v});
    const int count = int(2 * std::sqrt(n));
    for (int k = 0; k < count; ++k)
        for (int hub = any(), neighbour = 0; neighbour < count; ++neighbour) edges.push_back({hub, any()});
    return from_edges(n, edges);
}

Problem coupled_constraints(int unknowns, int constraints, double density) {
    std::mt19937 random(1);
    std::vector<std::pair<int, int>> edges;
    for (int c = 0; c < constraints; ++c)
        for (int v = 0; v < unknowns; ++v)
            if (random() < density * std::mt19937::max()) edges.push_back({v, unknowns + c});
    return from_edges(unknowns + constraints, edges);
}

Problem band(int n, int diagonals) {
    std::vector<Entry> entries;
    for (int i = 0; i < n; ++i)
        for (int j = i; j <= std::min(i + diagonals, n - 1); ++j)
            entries.push_back({i, j, i == j ? 2. * diagonals + 1 : -1.});
    return from_entries(2, n, std::move(entries));
}

Problem box_constraints(int n) {
    const int slacks = n + 2, constraints = slacks + 2 * n, sums = constraints + 2 * n;
    std::vector<Entry> entries;
    for (int i = 0; i < constraints; ++i) entries.push_back({i, i, 1});
    for (int c = 0; c < 2 * n; ++c) {
        entries.push_back({c / 2, constraints + c, 1});
        entries.push_back({n + c % 2, constraints + c, -1});
        entries.push_back({slacks + c, constraints + c, -1});
    }
    for (int i = 0; i < n; ++i) entries.push_back({i, sums + i % 4, 100});
    return from_entries(-2, sums + 4, std::move(entries));
}

Problem sum_constraints(int n) {
    std::mt19937 random(1);
    std::vector<Entry> entries;
    for (int c = 0; c < n; ++c) {
        entries.push_back({c, c, 1e-6});
        entries.push_back({n + c, n + c, std::pow(10, random() % 8001 / 1000. - 4)});
        entries.push_back({n + c, 2 * n + c, -1});
        entries.push_back({c, 2 * n, 1});
        for (int k = 0; c > 0 && k < 3; ++k) entries.push_back({int(random() % n), 2 * n + c, 1});
    }
    return from_entries(-2, 3 * n, std::move(entries));
}

Problem in_general_storage(const Problem& problem) {
    return from_entries(general_type(problem), problem.n, entries_of(problem));
}

Problem with_shuffled_rows(const Problem& problem, unsigned seed) {
    const std::vector<int> to = random_permutation(problem.n, seed);
    std::vector<Entry> entries = entries_of(problem);
    for (Entry& e : entries) e.row = to[e.row];
    return from_entries(general_type(problem), problem.n, std::move(entries));
}

Problem renumbered(const Problem& problem, unsigned seed) {
    return renumbered(problem, random_permutation(problem.n, seed));
}

Problem renumbered(const Problem& problem, const std::vector<int>& place) {
    std::vector<Entry> entries = entries_of(problem);
    for (Entry& e : entries) e = {place[e.row], place[e.column], e.value};
    return from_entries(problem.type, problem.n, std::move(entries));
}

}  // namespace harness
