#include "problem.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>
#include <tuple>

namespace harness {
namespace {

Complex value_at(const Vector& values, int width, size_t k) {
    return width == 1 ? Complex(values[k]) : Complex(values[2 * k], values[2 * k + 1]);
}

void add_at(Vector& values, int width, size_t k, Complex value) {
    values[width * k] += value.real();
    if (width == 2) values[2 * k + 1] += value.imag();
}

template <class Use>
void each_entry(const Problem& p, bool transposed, Use use) {
    for (int i = 0; i < p.n; ++i)
        for (int k = p.ia[i] - 1; k < p.ia[i + 1] - 1; ++k) {
            const int row = transposed ? p.ja[k] - 1 : i, column = transposed ? i : p.ja[k] - 1;
            const Complex value = value_at(p.a, p.width(), k);
            use(row, column, value);
            if (p.triangular() && row != column) use(column, row, p.hermitian() ? std::conj(value) : value);
        }
}

Vector residual(const Problem& problem, const Vector& x, const Vector& b, bool transposed) {
    Vector r = multiply(problem, x, transposed);
    std::transform(b.begin(), b.end(), r.begin(), r.begin(), std::minus());
    return r;
}

}  // namespace

Problem from_entries(int type, int n, std::vector<Entry> entries) {
    Problem p{type, n, std::vector<int>(n + 1), {}, {}};
    if (p.triangular()) std::erase_if(entries, [](const Entry& e) { return e.row > e.column; });
    for (int i = 0; i < n && type < 10; ++i) entries.push_back({i, i, 0});
    std::ranges::stable_sort(entries, {}, [](const Entry& e) { return std::tuple(e.row, e.column); });
    for (const Entry& e : entries) {
        if (p.ia[e.row + 1] == 0 || p.ja.back() != e.column + 1) {
            ++p.ia[e.row + 1];
            p.ja.push_back(e.column + 1);
            p.a.resize(p.a.size() + p.width());
        }
        add_at(p.a, p.width(), p.ja.size() - 1, e.value);
    }
    p.ia[0] = 1;
    std::partial_sum(p.ia.begin(), p.ia.end(), p.ia.begin());
    return p;
}

Problem from_rows(int type, const std::vector<std::vector<Complex>>& dense) {
    const int n = int(dense.size());
    std::vector<Entry> entries;
    for (int i = 0; i < n; ++i)
        for (int j = 0; j < n; ++j)
            if (dense[i][j] != 0.) entries.push_back({i, j, dense[i][j]});
    return from_entries(type, n, std::move(entries));
}

std::vector<Entry> entries_of(const Problem& problem) {
    std::vector<Entry> entries;
    each_entry(problem, false, [&](int row, int column, Complex value) { entries.push_back({row, column, value}); });
    return entries;
}

Problem grid(int type, int nx, int ny, int nz) {
    const Problem kind{type, 0, {}, {}, {}};
    const Complex coupling = kind.width() == 1 ? Complex(-1) : Complex(-0.8, 0.6);
    const double convection = kind.triangular() ? 0 : 0.3;
    const Complex diagonal(nz > 1 ? 6.1 : 4.1, kind.hermitian() ? 0 : 0.5);
    const int n = nx * ny * nz;
    std::vector<Entry> entries;
    for (int i = 0; i < n; ++i) {
        entries.push_back({i, i, type < 0 && i % 3 == 2 ? -diagonal : diagonal});
        for (int step : {i % nx ? 1 : 0, i / nx % ny ? nx : 0, i / nx / ny ? nx * ny : 0}) {
            if (step == 0) continue;
            entries.push_back({i - step, i, coupling * (1 - convection)});
            entries.push_back({i, i - step, coupling * (1 + convection)});
        }
    }
    return from_entries(type, n, std::move(entries));
}

Problem saddle_point(int nx, int ny, int nz, int constraints, double stiffness) {
    const int unknowns = nx * ny * nz;
    std::vector<Entry> entries = entries_of(grid(2, nx, ny, nz));
    for (Entry& e : entries) e.value *= stiffness;
    for (int c = 0; c < constraints; ++c)
        entries.push_back({int(int64_t(c) * unknowns / constraints), unknowns + c, 1});
    return from_entries(-2, unknowns + constraints, std::move(entries));
}

Vector random_vector(const Problem& problem, int columns, unsigned seed) {
    std::mt19937 random(seed);
    Vector v(size_t(problem.n) * problem.width() * columns);
    for (double& entry : v) entry = std::uniform_real_distribution(-1., 1.)(random);
    return v;
}

Vector multiply(const Problem& problem, const Vector& x, bool transposed) {
    const int width = problem.width();
    Vector y(x.size());
    for (size_t first = 0; first < x.size() / width; first += problem.n)
        each_entry(problem, transposed, [&](int row, int column, Complex value) {
            add_at(y, width, first + row, value * value_at(x, width, first + column));
        });
    return y;
}

double backward_error(const Problem& problem, const Vector& x, const Vector& b, bool transposed) {
    const Vector r = residual(problem, x, b, transposed);
    if (!std::ranges::all_of(r, [](double v) { return std::isfinite(v); })) return INFINITY;
    Vector row_sums(problem.n);
    each_entry(problem, transposed, [&](int row, int, Complex value) { row_sums[row] += std::abs(value); });
    const double norm = std::ranges::max(row_sums);
    double worst = 0;
    for (size_t first = 0; first < x.size() / problem.width(); first += problem.n) {
        auto largest = [&](const Vector& v) {
            double most = 0;
            for (int i = 0; i < problem.n; ++i)
                most = std::max(most, std::abs(value_at(v, problem.width(), first + i)));
            return most;
        };
        if (largest(r) > 0) worst = std::max(worst, largest(r) / (norm * largest(x) + largest(b)));
    }
    return worst;
}

double relative_residual(const Problem& problem, const Vector& x, const Vector& b, bool transposed) {
    auto norm = [](const Vector& v) { return std::sqrt(std::inner_product(v.begin(), v.end(), v.begin(), 0.)); };
    return norm(residual(problem, x, b, transposed)) / norm(b);
}

}  // namespace harness
