// The iterative library's records from literals and back, and what a call writes to its log.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "support/output.hpp"
#include "support/tables.hpp"
#include "zeph_system.hpp"

namespace zeph_test {

using Integers = std::vector<int32_t>;
using Indices = std::vector<uint32_t>;
using harness::Own;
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

inline Values times(const smat* a, const Values& x) {
    return values(Own(smat_vecmul(nullptr, a, vector_of(x, a->is_complex))));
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

}  // namespace zeph_test
