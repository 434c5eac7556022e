// The row or column that a factorization is working on: a dense vector with the list of the places that were touched,
// so that filling and clearing it costs no more than its entries (Gilbert, Moler and Schreiber's sparse accumulator).
#pragma once

#include <span>

#include "common/csr.hpp"

namespace veldris::zeph {

template <class V>
class SparseAccumulator {
public:
    explicit SparseAccumulator(Index n) : values_(n), is_listed_(n), list_(size_t(n) + 1) {}

    V& operator[](Index j) { return values_[j]; }                             // 0 unless j is listed
    std::span<const Index> listed() const { return {list_.data(), count_}; }  // in the order of arrival

    const V* values() const { return values_.data(); }
    bool is_listed(Index j) const { return is_listed_[j]; }

    void add(Index j, V value) {
        list_[count_] = j;
        count_ += !std::exchange(is_listed_[j], 1);
        values_[j] += value;
    }

    // Adds `factor` times the entries of `a` from position `begin` to the end of row i.
    void add_row(V factor, Csr<V> a, Index i, Index begin) {
        for (size_t k = begin, end = a.starts[i + 1]; k < end; ++k) add(a.columns[k], factor * a.values[k]);
    }
    void add_row(V factor, Csr<V> a, Index i) { add_row(factor, a, i, a.starts[i]); }

    void clear() {
        for (Index j : listed()) {
            values_[j] = V();
            is_listed_[j] = 0;
        }
        count_ = 0;
    }

private:
    // Whether a place is new cannot be predicted, so add() always writes it behind the list. The types of the marks and
    // of the count are such that no store in its loop can alias them.
    Scratch<V> values_;
    Scratch<uint16_t> is_listed_;
    Scratch<Index> list_;
    size_t count_ = 0;
};

}  // namespace veldris::zeph
