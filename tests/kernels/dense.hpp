// Dense matrices for the tests of the exported kernels. They are held as complex and converted for each call, so that
// one test serves all members of a family.
#pragma once

#include <gmock/gmock.h>
#include <veldris/kernels.h>

#include <complex>
#include <random>
#include <utility>
#include <vector>

using Complex = std::complex<double>;

// Column by column, with `padding` more rows that no kernel may touch.
struct Dense {
    static constexpr double untouched = 77;
    int m, n, ld;
    std::vector<Complex> values;

    Dense(int rows, int cols, int padding = 3) : m(rows), n(cols), ld(rows + padding), values(ld * cols, untouched) {}
    Dense(std::initializer_list<std::initializer_list<Complex>> rows) : Dense(rows.size(), rows.begin()->size()) {
        for (int i = 0; i < m; ++i)
            for (int j = 0; j < n; ++j) (*this)(i, j) = rows.begin()[i].begin()[j];
    }
    Complex& operator()(int i, int j) { return values[i + j * ld]; }
    Complex operator()(int i, int j) const { return values[i + j * ld]; }
};

// The values as a kernel takes them; `void` is complex.
template <class V>
struct Passed {
    explicit Passed(Dense& matrix) : Passed(std::as_const(matrix)) { result = &matrix; }
    explicit Passed(const Dense& matrix) {
        for (Complex v : matrix.values)
            if constexpr (std::is_void_v<V>)
                values.push_back(v);
            else
                values.push_back(V(v.real()));
    }
    ~Passed() {
        if (result) result->values.assign(values.begin(), values.end());
    }
    operator V*() { return values.data(); }

    std::vector<std::conditional_t<std::is_void_v<V>, Complex, V>> values;
    Dense* result = nullptr;
};

// `kind` is LAPACK's letter: s, d or z, and h for Hermitian.
inline bool is_complex(char kind) { return kind == 'z' || kind == 'h'; }
inline double tolerance(char kind) { return kind == 's' ? 2e-3 : 1e-11; }
inline Complex mirror(char kind, Complex v) { return kind == 'h' ? std::conj(v) : v; }

// Entries between -1 and 1 that single precision holds exactly.
inline Dense random_matrix(char kind, int m, int n, int padding = 3) {
    Dense a(m, n, padding);
    std::mt19937 random(m + 1000 * n);
    auto draw = [&] { return int(random() % (1 << 21)) * 0x1p-20 - 1; };
    for (int j = 0; j < n; ++j)
        for (int i = 0; i < m; ++i) a(i, j) = Complex{draw(), is_complex(kind) ? draw() : 0};
    return a;
}

inline Dense random_symmetric(char kind, int n) {
    Dense a = random_matrix(kind, n, n);
    for (int j = 0; j < n; ++j) {
        for (int i = 0; i < j; ++i) a(i, j) = mirror(kind, a(j, i));
        if (kind == 'h') a(j, j).imag(0);
    }
    return a;
}

// The largest difference, the padding included; infinite for NaN.
inline double distance(const Dense& a, const Dense& b) {
    double largest = 0;
    for (size_t k = 0; k < a.values.size(); ++k) {
        const double difference = std::abs(a.values[k] - b.values.at(k));
        largest = std::isnan(difference) ? INFINITY : std::max(largest, difference);
    }
    return largest;
}
