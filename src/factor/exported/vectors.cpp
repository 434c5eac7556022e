// The exported loops over vectors, and the scatters into a supernode that is stored column by column.
#include "common/vectors.hpp"

#include <cstdlib>

#include "common/value_kind.hpp"
#include "factor/exported/arguments.hpp"

using namespace veldris;
using namespace veldris::kernels;

namespace {

// No order of the steps is fixed here, so a step should write only what no other step reads or
// writes.
template <class Step>
void each(int64_t length, Step step) {
    Vectors::of_length(length).each(step);
}

// The sum itself, without a root: (3, 4) gives 25.
template <class V>
double sum_of_squares(int length, const V* x) {
    return Vectors::of_length(length).sum([=](int64_t i) { return squared_modulus(x[i]); });
}

// The last entry of column j, counted from 1. The other rows are found by their offsets before it.
template <class V>
V* last_of_column(int j, const int64_t* xlnz, V* lnz) {
    // xlnz counts from 1, and xlnz[j] is where the column after j begins. With xlnz = {1, 5, 8},
    // column 1 fills places 1 to 4, and its last entry has index 5 - 2 = 3. The sign of an entry
    // is ignored.
    return lnz + (std::abs(xlnz[j]) - 2);
}

// Adds a dense update to the columns it belongs to. colrel counts columns back from `base`: with
// base = 10 and colrel[k] = 3, column k of the update goes to column 7.
template <class V>
void scatter_add(Columns<const V> update, const int* colrel, const int* rowrel, const int64_t* xlnz, V* lnz, int base) {
    for (int k = 0; update.rows > 0 && k < update.cols; ++k) {
        V* const last = last_of_column(base - colrel[k], xlnz, lnz);
        // rowrel holds distances from the end of the column, so 0 is its last row.
        for (int i = 0; i < update.rows; ++i) last[-rowrel[i]] += update(i, k);
    }
}

// Subtracts x times the mirrored y, one target column for each entry of y. `columns` and `rows`
// count from 1, and `offsets` gives for a row its distance from the end of the column, in the form
// that ldindx_veldris_ writes.
template <class K, class V>
void subtract_outer_product(int m, int q, const int* rows, const int* columns, const V* x, const V* y,
                            const int64_t* xlnz, V* lnz, const int* offsets) {
    for (int k = 0; m > 0 && k < q; ++k) {
        V* const last = last_of_column(columns[k], xlnz, lnz);
        const V factor = K::mirror(y[k]);
        for (int i = 0; i < m; ++i) last[-offsets[rows[i] - 1]] -= x[i] * factor;
    }
}

}  // namespace

// A length of 0 leaves x as it is.
#define CLEAR_ENTRY(name, V)                           \
    void name(const int* n, Given<V>* x) {             \
        each(*n, [=](int64_t i) { typed(x)[i] = 0; }); \
    }
CLEAR_ENTRY(pvclri_, int)
CLEAR_ENTRY(pvclrr_, double)
CLEAR_ENTRY(pvclrr_32_, float)
CLEAR_ENTRY(cclrr_, Complex)

#define COPY_ENTRY(name, Count, V)                               \
    void name(const Count* n, const Given<V>* x, Given<V>* y) {  \
        each(*n, [=](int64_t i) { typed(y)[i] = typed(x)[i]; }); \
    }
COPY_ENTRY(pvmovxy_, int, double)
COPY_ENTRY(pvmovxy_32_, int, float)
COPY_ENTRY(cmovxy_, int, Complex)
COPY_ENTRY(pimovxy_, int, int64_t)
COPY_ENTRY(pjmovxy_, int64_t, int64_t)
COPY_ENTRY(pi4movxy_, int, int)
COPY_ENTRY(pj4movxy_, int64_t, int)

#define SERIAL_COPY_ENTRY(name, V)                      \
    void name(const int* n, const V* x, V* y) {         \
        if (*n > 0) std::memmove(y, x, *n * sizeof(V)); \
    }
SERIAL_COPY_ENTRY(pimrvxy_, int64_t)
SERIAL_COPY_ENTRY(pi4mrvxy_, int)

double pdscap1_(const int* n, const double* x, const double* y) { return Vectors::of_length(*n).dot(x, y); }

veldris_complex zscap1_(const int* n, const void* x, const void* y) {
    const Complex sum = Vectors::of_length(*n).dot(typed(x), typed(y));
    return {sum.real(), sum.imag()};
}

// Returns the square of the norm; a caller who wants the norm has to take the root.
double pvnorm2_(const int* n, const double* x) { return sum_of_squares(*n, x); }
double cnorm2_(const int* n, const void* x) { return sum_of_squares(*n, typed(x)); }

// alpha is read once, before the loop, so its value stays fixed even if it lies among the entries
// being written.
void pvrmxay_(const int* n, const double* alpha, const double* x, double* y) {
    each(*n, [=, factor = *alpha](int64_t i) { y[i] += factor * x[i]; });
}

// Here x is scaled and also receives the result, while y is only read.
void pvrxayx_(const int* n, const double* alpha, double* x, const double* y) {
    each(*n, [=, factor = *alpha](int64_t i) { x[i] = factor * x[i] + y[i]; });
}

void pvaxyrz_(const int* n, const double* x, const double* y, double* z) {
    each(*n, [=](int64_t i) { z[i] = x[i] + y[i]; });
}

void pvsxyry_(const int* n, const double* x, double* y) {
    each(*n, [=](int64_t i) { y[i] -= x[i]; });
}

void pvaxyry_(const int* n, const double* x, double* y) {
    each(*n, [=](int64_t i) { y[i] += x[i]; });
}

// Fills the map of distances for subtract_outer_product. The rows {2, 5, 6, 9} set entries 1, 4, 5
// and 8 of indmap to 3, 2, 1 and 0. Entries of rows not listed keep their old values, so only
// listed rows may be looked up.
void ldindx_veldris_(const int* m, const int* rows, int* indmap) {
    for (int i = 0, count = *m; i < count; ++i) indmap[rows[i] - 1] = count - 1 - i;
}

// Gathers by indices that count from 1: idx[i] = 3 fetches src[2].
void igtr_veldris_(const int* m, const int* idx, const int* src, int* dst) {
    for (int i = 0, count = *m; i < count; ++i) dst[i] = src[idx[i] - 1];
}

// `temp` is packed, its stride being its number of rows m.
#define SCATTER_ENTRY(name, V)                                                                        \
    void name(const int* m, const int* q, const Given<V>* temp, const int* colrel, const int* rowrel, \
              const int64_t* xlnz, Given<V>* lnz, const int* base) {                                  \
        scatter_add<V>({typed(temp), *m, *q, *m}, colrel, rowrel, xlnz, typed(lnz), *base);           \
    }
SCATTER_ENTRY(scatt_veldris_, double)
SCATTER_ENTRY(scatt_32_veldris_, float)
SCATTER_ENTRY(c_scatt_veldris_, Complex)

#define OUTER_PRODUCT_ENTRY(name, K)                                                                       \
    void name(const int* m, const int* q, const int* rowidx, const int* colidx, const Given<K::factor>* x, \
              const Given<K::factor>* y, const int64_t* xlnz, Given<K::factor>* lnz, const int* indmap) {  \
        subtract_outer_product<K>(*m, *q, rowidx, colidx, typed(x), typed(y), xlnz, typed(lnz), indmap);   \
    }
OUTER_PRODUCT_ENTRY(mmpyi_veldris_, RealKind)
OUTER_PRODUCT_ENTRY(mmpyi_32_veldris_, SingleKind)
OUTER_PRODUCT_ENTRY(c_mmpyi_veldris_, ComplexKind)
OUTER_PRODUCT_ENTRY(ch_mmpyi_veldris_, HermitianKind)

void c_scat_cmplx_(const int* n, const int* map, const void* val, void* out, const int* mtype, const int* nrows,
                   const int* ia, const int* ja, const double* colscale, const double* rowscale) {
    // Types up to this one are copied as they are. Above it each value is multiplied by the scales
    // of its row and column, which takes a walk through the rows; the number of entries then comes
    // from ia and not from n.
    constexpr int last_unscaled_type = 10;
    // Places count from 1, and their sign is dropped, so -7 and 7 both lead to index 6. Values are
    // assigned, not added.
    const auto target = [=](int64_t k) -> Complex& { return typed(out)[std::abs(map[k]) - 1]; };
    if (*mtype <= last_unscaled_type) return each(*n, [=](int64_t k) { target(k) = typed(val)[k]; });
    // ia and ja count from 1: with ia = {1, 3, ...}, row 0 owns entries 0 and 1.
    each(*nrows, [=](int64_t i) {
        for (int k = ia[i] - 1; k < ia[i + 1] - 1; ++k) target(k) = typed(val)[k] * (colscale[ja[k] - 1] * rowscale[i]);
    });
}

// A negative place asks for the conjugate: map[k] = -7 stores the conjugate of from[k] at index 6.
// c_scat_cmplx_ ignores that sign.
void ch_scat_cmplx_(const int* n, const int* map, const void* src, void* out) {
    each(*n, [=, from = typed(src), to = typed(out)](int64_t k) {
        to[std::abs(map[k]) - 1] = map[k] < 0 ? conjugate(from[k]) : from[k];
    });
}
