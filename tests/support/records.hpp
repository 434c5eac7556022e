// The iterative library's records from literals and back, and what a call writes to its log.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <complex>
#include <functional>
#include <random>
#include <string>
#include <vector>

#include "support/output.hpp"
#include "zeph_system.hpp"

namespace zeph_test {

using Complex = std::complex<double>;
using Values = std::vector<Complex>;
using Table = std::vector<Values>;  // a dense matrix by rows
using Integers = std::vector<int32_t>;
using Indices = std::vector<uint32_t>;
using harness::Own;
using namespace std::complex_literals;
using testing::ElementsAre;
using testing::HasSubstr;

inline Complex value_at(const double* values, size_t k, bool complex) {
    return complex ? Complex(values[2 * k], values[2 * k + 1]) : values[k];
}

inline void set_value(double* values, size_t k, bool complex, Complex value) {
    values[complex ? 2 * k : k] = value.real();
    if (complex) values[2 * k + 1] = value.imag();
}

inline Own<vec> vector_of(const Values& values, bool complex = false) {
    Own v = vec_new_zero(values.size(), complex);
    for (size_t i = 0; i < values.size(); ++i) set_value(v->v, i, complex, values[i]);
    return v;
}

inline Values values(const vec* v) {
    Values all;
    for (size_t i = 0; i < v->n; ++i) all.push_back(value_at(v->v, i, v->is_complex));
    return all;
}

inline Own<perm> perm_of(const Integers& entries) { return perm_new_copy_from(entries.size(), entries.data()); }
inline Integers entries(const perm* p) { return {p->p, p->p + p->n}; }

// From a text like "1001".
inline Own<bitvec> bits_of(const std::string& text) {
    Own bits = bitvec_new(text.size());
    for (size_t i = 0; i < text.size(); ++i)
        if (text[i] == '1') bitvec_set(bits, i);
    return bits;
}

inline std::string text_of(const bitvec* bits) {
    std::string text;
    for (uint32_t i = 0; i < bits->size; ++i) text += bitvec_is_set(bits, i) ? '1' : '0';
    return text;
}

inline constexpr double zero = -0.0;  // a zero that `matrix` stores

// With the entries that are not 0; in symmetric storage those of the upper triangle.
inline Own<smat> matrix(const Table& table, int type = SMAT_GENERAL) {
    const size_t m = table.size(), n = m > 0 ? table[0].size() : 0;
    Own a = smat_new_nnz(m, n, m * n, type);
    uint32_t count = 0;
    for (size_t i = 0; i < m; a->ia[++i] = count)
        for (size_t j = a->sym ? i : 0; j < n; ++j) {
            if (table[i][j] == 0.0 && !std::signbit(table[i][j].real())) continue;
            a->ja[count] = j;
            set_value(a->a, count++, a->is_complex, table[i][j]);
        }
    smat_realloc(a, count);
    return a;
}

// A real matrix with these arrays, sound or not. Without values it is a pattern.
inline Own<smat> from_arrays(uint32_t n, const Indices& ia, const Indices& ja, const std::vector<double>& a = {},
                             int type = SMAT_GENERAL) {
    Own result = (a.empty() ? smat_new_nnz_struct : smat_new_nnz)(ia.size() - 1, n, ja.size(), type);
    std::ranges::copy(ia, result->ia);
    std::ranges::copy(ja, result->ja);
    std::ranges::copy(a, result->a);
    return result;
}

inline Own<smat> as_smat(const harness::Problem& problem) { return smat_copy(harness::ZephSystem(problem).a()); }

inline Indices starts(const smat* a) { return {a->ia, a->ia + a->m + 1}; }
inline Indices columns(const smat* a) { return {a->ja, a->ja + a->nnz}; }

// Both triangles; ones for a pattern. Fails the test unless the record is sound.
inline Table dense(const smat* a) {
    EXPECT_TRUE(a->ia[0] == 0 && a->ia[a->m] == a->nnz);
    EXPECT_TRUE(a->op.data == a && a->op.m == a->m && a->op.n == a->n);
    Table table(a->m, Values(a->n));
    for (uint32_t i = 0; i < a->m; ++i)
        for (uint32_t k = a->ia[i]; k < a->ia[i + 1]; ++k) {
            const uint32_t j = a->ja[k];
            EXPECT_TRUE(k == a->ia[i] ? !a->sym || j >= i : j > a->ja[k - 1]) << "row " << i << ", column " << j;
            table[i].at(j) = a->a ? value_at(a->a, k, a->is_complex) : 1.0;
            if (a->sym) table.at(j)[i] = table[i][j];
        }
    return table;
}

inline Table tabulate(size_t m, size_t n, const std::function<Complex(size_t, size_t)>& entry) {
    Table table(m, Values(n));
    for (size_t i = 0; i < m; ++i)
        for (size_t j = 0; j < n; ++j) table[i][j] = entry(i, j);
    return table;
}

inline Table transposed(const Table& a) {
    return tabulate(a[0].size(), a.size(), [&](size_t i, size_t j) { return a[j][i]; });
}

inline Values times(const Table& a, const Values& x) {
    Values y(a.size());
    for (size_t i = 0; i < a.size(); ++i)
        for (size_t j = 0; j < x.size(); ++j) y[i] += a[i][j] * x[j];
    return y;
}

inline Values times(const smat* a, const Values& x) {
    return values(Own(smat_vecmul(nullptr, a, vector_of(x, a->is_complex))));
}

inline Table times(const Table& a, const Table& b) {
    Table c;
    for (const Values& row : a) c.push_back(times(transposed(b), row));
    return c;
}

// alpha x + beta y
inline Values combined(Complex alpha, Values x, Complex beta, const Values& y) {
    for (size_t i = 0; i < x.size(); ++i) x[i] = alpha * x[i] + beta * y[i];
    return x;
}

// The largest difference; infinite for NaN or another shape.
inline double distance(Complex a, Complex b) { return std::isnan(std::abs(a - b)) ? INFINITY : std::abs(a - b); }
template <class T>
double distance(const std::vector<T>& a, const std::vector<T>& b) {
    double largest = a.size() == b.size() ? 0 : INFINITY;
    for (size_t i = 0; i < std::min(a.size(), b.size()); ++i) largest = std::max(largest, distance(a[i], b[i]));
    return largest;
}

MATCHER_P2(IsWithin, tolerance, expected,
           "is within " + testing::PrintToString(tolerance) + " of " + testing::PrintToString(expected)) {
    return zeph_test::distance(arg, expected) <= tolerance;
}
// A vector may be written as Near({1, 2}).
template <class Expected = Values>
auto Near(const Expected& expected, double tolerance = 1e-13) {
    return IsWithin(tolerance, expected);
}

class Random {
public:
    explicit Random(unsigned seed) : engine_(seed) {}

    Values vector(size_t n, bool complex = false) {
        std::uniform_real_distribution<double> draw(-1, 1);
        Values v(n);
        for (Complex& x : v) x = {draw(engine_), complex ? draw(engine_) : 0};
        return v;
    }

    // A third of the entries, so many rows lack their diagonal; row 1 is empty.
    Table table(size_t m, size_t n, int type) {
        Table t =
            tabulate(m, n, [&](size_t i, size_t) { return i != 1 && engine_() % 3 == 0 ? vector(1, type & 2)[0] : 0; });
        if (type & SMAT_SYMMETRIC)
            t = tabulate(m, n, [&](size_t i, size_t j) { return t[std::min(i, j)][std::max(i, j)]; });
        return t;
    }

    Integers permutation(size_t n) {
        Integers p(n);
        for (size_t i = 0; i < n; ++i) p[i] = int32_t(i);
        std::ranges::shuffle(p, engine_);
        return p;
    }

private:
    std::mt19937 engine_;
};

inline Values random_values(size_t n, unsigned seed = 1, bool complex = false) {
    return Random(seed).vector(n, complex);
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
            const Table table = random.table(m, n, type);
            Sample sample{type, random, table, matrix(table, type)};
            check(sample);
        }
}

// What the call adds to the log, without the prefix of each line.
inline std::string log_of(const std::function<void()>& call, int level = 1) {
    const int usual = zeph_debug_get_level();
    zeph_log_init();
    zeph_debug_set_level(level);
    call();
    zeph_debug_set_level(usual);
    const std::string prefix = "[VELDRIS/ML]>> ";
    std::string text = file_text("veldris-ml.out");
    for (size_t at; (at = text.find(prefix)) != text.npos;) text.erase(at, prefix.size());
    return text;
}

// With the messages of the highest level.
inline std::string whole_log_of(const std::function<void()>& call) { return log_of(call, 2); }

// A call and the text that it has to write.
struct Written {
    std::function<void()> call;
    std::string text;
};

inline std::string repeated(const std::string& text, int times) {
    return times > 0 ? text + repeated(text, times - 1) : "";
}

}  // namespace zeph_test
